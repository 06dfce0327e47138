/*
 * Chooses where ticks fall on an axis of dates and times and writes their labels. Times are
 * seconds counted from a base year, and the calendar functions convert them to dates and back.
 * Ticks are found by picking a step with room for its label, then walking from one start of a unit
 * to the next and keeping those that are multiples of the step. The length of the axis decides how
 * much of a date each label shows. Conversions here ignore failure, so times should have passed
 * isTime first.
 */
#include "frontend/charts/time_axis.h"

#include <QLocale>
#include <algorithm>

#include "numerics/calendar.h"

namespace karst::charts {

namespace {

// The order counts: units are compared by size and index the tables in secondsIn and placeOf.
enum Unit { Second, Minute, Hour, Day, Month, Year };

constexpr double MINUTE = 60, HOUR = 3600, DAY = 24 * HOUR;

DateTime dateOf(int baseYear, double time) {
  DateTime date;
  fromStandardTime(baseYear, time, date);
  return date;
}

/// Infinite behind the last year of the calendar, which ends every walk along an axis.
double timeOf(int baseYear, const DateTime& date) {
  double time;
  return standardTime(baseYear, date, time) ? time : std::numeric_limits<double>::infinity();
}

// Clears everything smaller than the unit, as the conditions add up. For 17 May 14:35:20, Hour
// gives 14:00:00 that day and Month gives 1 May at midnight.
DateTime startOf(DateTime t, Unit unit) {
  t.second = static_cast<int>(t.second);
  if (unit >= Minute) t.second = 0;
  if (unit >= Hour) t.minute = 0;
  if (unit >= Day) t.hour = 0;
  if (unit >= Month) t.day = 1;
  if (unit >= Year) t.month = 1;
  return t;
}

double secondsIn(Unit unit) {
  // Months and years are rough here, which is enough for choosing a step; startAfter uses this
  // table for the exact units below a month.
  constexpr double seconds[] = {1, MINUTE, HOUR, DAY, 30 * DAY, 365 * DAY};
  return seconds[unit];
}

/// The start of the unit after so many others.
double startAfter(int baseYear, const DateTime& start, Unit unit, int count) {
  if (unit < Month) return timeOf(baseYear, start) + count * secondsIn(unit);
  // Counts months from 0 so that division carries into the year: November and 3 months is 13,
  // which is February of the next year. The day is dropped, so the moment passed in must already
  // start its unit.
  const int months = start.month - 1 + count * (unit == Year ? 12 : 1);
  return timeOf(baseYear, {start.year + months / 12, months % 12 + 1});
}

/// The largest unit that starts at a moment.
Unit unitAt(const DateTime& t) {
  return t.second != 0   ? Second
         : t.minute != 0 ? Minute
         : t.hour != 0   ? Hour
         : t.day != 1    ? Day
         : t.month != 1  ? Month
                         : Year;
}

/// A number within the next larger unit, from 0, so that ticks fall on multiples of their step.
int placeOf(const DateTime& t, Unit unit) {
  // Days and months count from 0, so steps of 5 days fall on the 1st, 6th and 11th. The year stays
  // whole, and steps of 5 years fall on multiples of 5.
  const int places[] = {static_cast<int>(t.second), t.minute, t.hour, t.day - 1, t.month - 1, t.year};
  return places[unit];
}

struct Step {
  Unit unit;
  int count;
};
// Must run from short to long, since timeTicks takes the first step that fits.
constexpr Step STEPS[] = {{Second, 1}, {Second, 5}, {Second, 15}, {Minute, 1}, {Minute, 5}, {Minute, 15},
                          {Hour, 1},   {Hour, 3},   {Hour, 6},    {Hour, 12},  {Day, 1},    {Day, 2},
                          {Day, 5},    {Day, 10},   {Month, 1},   {Month, 3},  {Month, 6},  {Year, 1},
                          {Year, 2},   {Year, 5},   {Year, 10},   {Year, 50},  {Year, 100}, {Year, 1000}};

/// The smallest unit that the labels of an axis tell apart: a shorter step would write some of them twice.
Unit smallestLabel(double span) {
  return span > 365 * DAY ? Month : span > 7 * DAY ? Day : span > DAY ? Hour : span > HOUR ? Minute : Second;
}

QString monthName(int month) {
  return QLocale::c().monthName(month, QLocale::ShortFormat);
}

QString clockText(const DateTime& t) {
  // Hour 0 becomes 12 am, 12 becomes 12 pm and 13 becomes 1 pm.
  return QString::asprintf("%02d:%02d %s", (t.hour + 11) % 12 + 1, t.minute, t.hour < 12 ? "am" : "pm");
}

/// The first label of an axis names the units that all of it shares.
Tick tickAt(double time, const DateTime& t, double span, bool first) {
  // Treating the first tick as the start of a year selects the fullest label in each of the cases
  // below.
  const Unit unit = first ? Year : unitAt(t);
  const QString date = monthName(t.month) + ' ' + QString::number(t.day);
  const QString year = QString::number(t.year);
  if (span > 365 * DAY)
    return unit == Year ? Tick{time, monthName(t.month) + ' ' + year, true} : Tick{time, monthName(t.month)};
  if (span > 7 * DAY) {
    if (unit == Year) return {time, year + '\n' + date, true};
    return unit == Month ? Tick{time, date, true} : Tick{time, QString::number(t.day)};
  }
  if (span > DAY) {
    if (unit == Year) return {time, year + ' ' + date + '\n' + clockText(t), true};
    return unit >= Day ? Tick{time, date + '\n' + clockText(t), true} : Tick{time, clockText(t)};
  }
  if (span > HOUR) {
    if (unit >= Day) return {time, year + ' ' + date + '\n' + clockText(t), true};
    return {time, clockText(t), unit == Hour};
  }
  if (span > MINUTE) {
    if (unit >= Hour) return {time, date + '\n' + clockText(t), true};
    if (unit == Minute) return {time, clockText(t), true};
    return {time, QString::asprintf("%02d:%02d", t.minute, static_cast<int>(t.second))};
  }
  // The seconds go in behind the five characters of hours and minutes: 03:07 pm becomes 03:07:30
  // pm.
  if (unit >= Minute)
    return {time, clockText(t).insert(5, QString::asprintf(":%02d", static_cast<int>(t.second))), true};
  return {time, QString::asprintf(":%04.1f", t.second)};
}

}  // namespace

bool isTime(int baseYear, double time) {
  DateTime date;
  // Rounding up in wholeUnits adds at most a month, so the calendar must reach 31 days further
  // than the time itself.
  const double roomForRounding = 31 * DAY;
  return fromStandardTime(baseYear, time, date) && fromStandardTime(baseYear, time + roomForRounding, date);
}

std::pair<double, double> wholeUnits(int baseYear, double first, double last) {
  const double span = last - first;
  const Unit unit = span > 365 * DAY ? Month : span > 7 * DAY ? Day : span > HOUR ? Hour : Second;
  // The end moves on even when it already starts a unit: with days, midnight on 3 May becomes 4
  // May.
  return {timeOf(baseYear, startOf(dateOf(baseYear, first), unit)),
          startAfter(baseYear, startOf(dateOf(baseYear, last), unit), unit, 1)};
}

std::vector<Tick> timeTicks(int baseYear, double first, double last, double pixels) {
  constexpr double roomForLabel = 38;
  const double span = last - first;
  // Ten days on 500 pixels give 50 for a single day, which is enough; on 300 pixels a day has 30,
  // so steps of two days are taken.
  const auto step = std::ranges::find_if(STEPS, [&](const Step& s) {
    return s.unit >= smallestLabel(span) && s.count * secondsIn(s.unit) / span * pixels >= roomForLabel;
  });
  // If even the longest step is too narrow, it is used all the same.
  const auto [unit, count] = step == std::end(STEPS) ? STEPS[std::size(STEPS) - 1] : *step;

  std::vector<Tick> ticks;
  // Starts at or before the first time and moves by single units, not whole steps, so that months
  // of different length don't shift the ticks.
  for (double time = timeOf(baseYear, startOf(dateOf(baseYear, first), unit)); time <= last;) {
    const DateTime date = dateOf(baseYear, time);
    // The last days of a month would stand too close to the next one.
    const bool crowds = unit == Day && count > 1 && date.day > 31 - count;
    // The list is still empty at the first tick that is kept, so that one gets the full label,
    // wherever the walk began.
    if (time >= first && placeOf(date, unit) % count == 0 && !crowds)
      ticks.push_back(tickAt(time, date, span, ticks.empty()));
    time = startAfter(baseYear, date, unit, 1);
  }
  return ticks;
}

QString timeText(int baseYear, double time) {
  const DateTime t = dateOf(baseYear, time);
  // Fractions of a second are cut, not rounded: 59.9 is written as 59.
  return monthName(t.month) + QString::asprintf(" %02d %02d:%02d:%02d, %d", t.day, t.hour, t.minute,
                                                static_cast<int>(t.second), t.year);
}

}  // namespace karst::charts
