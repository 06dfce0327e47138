/*
 * Checks that TabStyle, when it polishes a palette with a dark field and black hint text, lightens
 * the hints to above 150.
 */
#include "frontend/windows/tab_style.h"

#include <gtest/gtest.h>

#include <QPalette>

namespace karst {
namespace {

TEST(TabStyle, HintsAreReadableOnDarkFields) {
  QPalette dark;
  dark.setColor(QPalette::Base, QColor(0x1b1e20));
  dark.setColor(QPalette::Text, Qt::white);
  dark.setColor(QPalette::PlaceholderText, Qt::black);
  TabStyle().polish(dark);
  EXPECT_GT(dark.color(QPalette::PlaceholderText).lightness(), 150);
}

}  // namespace
}  // namespace karst
