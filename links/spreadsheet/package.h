// The file of a workbook: a zip archive of parts, most of them XML documents that point to each other.
#pragma once

#include <sys/stat.h>

#include <memory>
#include <pugixml.hpp>
#include <string>
#include <vector>

namespace karst {

using Document = std::unique_ptr<pugi::xml_document>;

/// A part that another part points to.
struct Relation {
  std::string id;
  std::string type;  ///< the last word of its address: "worksheet", "sharedStrings"
  std::string part;
};

class Package {
 public:
  /// Throws SheetResult::Failed, like everything here, when the file isn't what it should be.
  explicit Package(const std::string& path);

  /// Whether another program has written the file since this object read or wrote it.
  bool changed() const;

  Document read(const std::string& part) const;
  std::vector<Relation> relations(const std::string& part) const;

  /// Forgets a part and all that points to it.
  void remove(const std::string& part, const std::string& owner);

  /// Puts these documents in place of the parts of their names; all other parts stay as they are.
  void replace(const std::string& part, const pugi::xml_document& document);

  /// Writes what was replaced and removed. The old file stays until the new one is whole.
  void save();

 private:
  struct Stamp {
    explicit Stamp(const std::string& path);
    bool operator==(const Stamp&) const = default;

   private:
    dev_t device = 0;
    ino_t file = 0;
    off_t size = 0;
    long long time = 0;
  };
  struct Change {
    std::string part;
    std::string text;
    bool removed = false;
  };

  std::string path_;
  Stamp stamp_;
  std::vector<Change> changes_;
};

}  // namespace karst
