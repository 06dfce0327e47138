/*
 * Builds the table of message parts and the table from run statuses to messages at compile time,
 * out of two .def files, and looks numbers up in them. The static assertions check the order of
 * both tables, so an entry in the wrong place stops the build instead of spoiling a look-up.
 * Unknown numbers and statuses fall back to general messages.
 */
#include "engine/kernel/message_table.h"

#include <algorithm>

#include "engine/kernel/message_numbers.h"
#include "engine/kernel/message_places.h"
#include "engine/kernel/option_table.h"
#include "engine/kernel/run_status.h"

namespace karst {

namespace {

OptionKind kindOf(int number) {
  // A number outside the options counts as Special, so option() is never called with it from here.
  return number >= 1 && number <= OPTION_COUNT ? option(number).kind : OptionKind::Special;
}

bool hasText(std::string_view text) {
  return text.find_first_not_of(' ') != std::string_view::npos;
}

// Each condition in messages.def becomes the body of a function without captures, and may
// therefore use ks and m by these names. NO_TEXT adds no entry, so such a number gets the message
// about an unexpected error.
constexpr MessagePart PARTS[] = {
#define PART(number, more, once, ending, condition, text)                                              \
  {number,                                                                                             \
   more,                                                                                               \
   once,                                                                                               \
   MessageEnding::ending,                                                                              \
   []([[maybe_unused]] KSTTYPE& ks, [[maybe_unused]] const MessageArguments& m) { return condition; }, \
   text},
#define MESSAGE(number, name, ending, text) PART(number, false, false, ending, true, text)
#define MESSAGE_ONCE(number, name, ending, text) PART(number, false, true, ending, true, text)
#define MESSAGE_IF(number, name, ending, condition, text) PART(number, false, false, ending, condition, text)
#define ALSO(number, ending, text) PART(number, true, false, ending, true, text)
#define ALSO_IF(number, ending, condition, text) PART(number, true, false, ending, condition, text)
#define NO_TEXT(number, name)
#include "engine/kernel/messages.def"
#undef PART
#undef MESSAGE
#undef MESSAGE_ONCE
#undef MESSAGE_IF
#undef ALSO
#undef ALSO_IF
#undef NO_TEXT
};
static_assert(std::ranges::adjacent_find(PARTS,
                                         [](const MessagePart& above, const MessagePart& part) {
                                           // Looks for a neighbouring pair that breaks the order:
                                           // 5, 5 with more set, 7 passes, but a second 5 without
                                           // it, or an added part numbered 6 behind 5, fails.
                                           return part.more ? part.number != above.number
                                                            : part.number <= above.number;
                                         }) == std::end(PARTS),
              "messages.def: numbers ascend, and each stands once but for the lines that follow it");

constexpr struct {
  RunStatus status;
  msg::Message message;
} RUN_ERRORS[] = {
#define RUN_ERROR(status, message) {RunStatus::message, msg::message},
#define RUN_ERROR_AS(status, name, message) {RunStatus::name, msg::message},
#include "engine/kernel/run_errors.def"
#undef RUN_ERROR
#undef RUN_ERROR_AS
};
// Comparing with greater_equal rejects equal statuses too, so each status has one message.
static_assert(std::ranges::adjacent_find(RUN_ERRORS, std::ranges::greater_equal{},
                                         [](const auto& e) { return e.status; }) == std::end(RUN_ERRORS),
              "run_errors.def: statuses ascend");

}  // namespace

std::span<const MessagePart> messageParts(int number) {
  // The binary search depends on the ascending order asserted above. Parts of one number are
  // neighbours, so the range found is the whole message in printing order.
  const auto find = [](int n) { return std::ranges::equal_range(PARTS, n, {}, &MessagePart::number); };
  if (number >= msg::OptimizerFailure) return find(msg::OptimizerFailure);
  const auto found = find(number);
  // showMessage reads the first part without a test, so an empty range must not be returned.
  return found.empty() ? find(msg::UnexpectedError) : found;
}

int runErrorMessage(int status) {
  const auto found = std::ranges::find(RUN_ERRORS, RunStatus{status}, [](const auto& e) { return e.status; });
  return found == std::end(RUN_ERRORS) ? msg::InternalSolverError : found->message;
}

}  // namespace karst
