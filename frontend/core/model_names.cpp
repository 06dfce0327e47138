/*
 * Fetches names from the engine one by one: a state item gives their count, and a getter fills in
 * each name by its number, from 1. The public functions differ in the item and getter they pass to
 * names(). Variables can also be filtered by their class, while splitTexts() needs no engine and
 * takes apart a list already at hand.
 */
#include "frontend/core/model_names.h"

#include <algorithm>
#include <array>

namespace karst {
namespace {

using GetName = decltype(&GETSETNAME);

QStringList names(EngineCalls& engine, StateItem countItem, GetName getName) {
  QStringList names;
  const int count = engine.integerItem(countItem);
  names.reserve(count);
  for (int number = 1; number <= count; ++number) {
    std::array<char, 64> name;
    int length = 0;
    getName(engine.pool, engine.state, &number, name.data(), int(name.size()), &length);
    // The length comes from the getter, so the buffer needs no NUL.
    names += QString::fromUtf8(name.data(), length);
  }
  return names;
}

}  // namespace

QStringList namesOfSets(EngineCalls& engine) {
  return names(engine, StateItem::Sets, GETSETNAME);
}
QStringList namesOfAttributes(EngineCalls& engine) {
  return names(engine, StateItem::Attributes, GTATTR);
}
QStringList namesOfRows(EngineCalls& engine) {
  return names(engine, StateItem::NamedRows, GTROWN);
}
QStringList namesOfVariables(EngineCalls& engine) {
  return names(engine, StateItem::ScalarVariables, GTSCLR);
}

QStringList namesOfDecidedVariables(EngineCalls& engine) {
  constexpr int firstFixedClass = 4;
  QStringList variables = namesOfVariables(engine);
  variables.removeIf([&](const QString& name) {
    const QByteArray text = name.toUtf8();
    return GETSCALARCLASS(engine.pool, engine.state, text, int(text.size())) >= firstFixedClass;
  });
  return variables;
}

QStringList splitTexts(std::string_view texts, int count) {
  QStringList result;
  for (; count > 0; --count) {
    const std::string_view text = texts.substr(0, texts.find('\0'));
    result += QString::fromUtf8(text.data(), qsizetype(text.size()));
    // The last text may lack its NUL, so no more is removed than is there. "A", NUL, "B" with a
    // count of 3 gives "A", "B" and an empty text.
    texts.remove_prefix(std::min(text.size() + 1, texts.size()));
  }
  return result;
}

}  // namespace karst
