#pragma once

#include <QByteArray>
#include <QString>
#include <QtGlobal>
#include <optional>
#include <vector>

namespace karst {

/// What the windows show all texts in, unless a text says otherwise.
inline const QString WINDOW_FONT = QStringLiteral("Courier New");
constexpr int WINDOW_HALF_POINTS = 20;

/// How a piece of text looks where it isn't as the window shows all texts.
struct TextStyle {
  QString font;                   ///< empty = the window's own
  int halfPoints = 0;             ///< the size; 0 = the window's own
  std::optional<quint32> colour;  ///< 0xRRGGBB
  bool bold = false, italic = false, underlined = false, struckOut = false;

  bool operator==(const TextStyle&) const = default;
};

/// A text whose lines end with "\n".
struct StyledText {
  struct Run {
    int start;
    int length;
    TextStyle style;
  };
  /// A picture or the like that came with a file. It stands in the text as one character and is only kept.
  struct Object {
    int position;
    QByteArray source;
  };
  static constexpr QChar OBJECT = QChar::ObjectReplacementCharacter;

  QString text;
  std::vector<Run> runs;  ///< only where the style is a special one, from left to right
  std::vector<Object> objects;
};

}  // namespace karst
