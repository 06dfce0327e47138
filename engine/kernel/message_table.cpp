#include "engine/kernel/message_table.h"

#include <algorithm>

#include "engine/commands/option_table.h"
#include "engine/kernel/message_places.h"

namespace karst {

namespace {

OptionKind kindOf(int number) {
  return number >= 1 && number <= optionCount ? option(number).kind : OptionKind::Special;
}

bool hasText(std::string_view text) {
  return text.find_first_not_of(' ') != std::string_view::npos;
}

const MessagePart parts[] = {
#define MESSAGE(number, ending, text) {number, MessageEnding::ending, false, nullptr, text},
#define MESSAGE_ONCE(number, ending, text) {number, MessageEnding::ending, true, nullptr, text},
#define MESSAGE_IF(number, ending, condition, text)                                                    \
  {number, MessageEnding::ending, false,                                                               \
   []([[maybe_unused]] KSTTYPE& ks, [[maybe_unused]] const MessageArguments& m) { return condition; }, \
   text},
#include "engine/kernel/messages.def"
#undef MESSAGE
#undef MESSAGE_ONCE
#undef MESSAGE_IF
};

constexpr struct {
  int status, message;
} runErrors[] = {
#define RUN_ERROR(status, message) {status, message},
#include "engine/kernel/run_errors.def"
#undef RUN_ERROR
};

constexpr int INTERNAL_ERROR = 172;

}  // namespace

std::span<const MessagePart> messageParts(int number) {
  const auto find = [](int n) { return std::ranges::equal_range(parts, n, {}, &MessagePart::number); };
  if (number >= OPTIMIZER_FAILURE) return find(OPTIMIZER_FAILURE);
  const auto found = find(number);
  return found.empty() ? find(UNEXPECTED_ERROR) : found;
}

int runErrorMessage(int status) {
  const auto found = std::ranges::find(runErrors, status, [](const auto& e) { return e.status; });
  return found == std::end(runErrors) ? INTERNAL_ERROR : found->message;
}

}  // namespace karst
