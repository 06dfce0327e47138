#include "links/spreadsheet/package.h"

#include <zip.h>

#include <cerrno>
#include <cstring>
#include <filesystem>

#include "links/files/atomic_file.h"
#include "links/spreadsheet/spreadsheet_link.h"

namespace karst {

namespace {

using Archive = std::unique_ptr<zip_t, decltype(&zip_discard)>;

/// Fast, and hardly larger than the best.
constexpr int COMPRESSION_LEVEL = 1;

/// Blanks in texts count, and whatever else stands in a document is kept.
constexpr unsigned READING = pugi::parse_default | pugi::parse_ws_pcdata_single | pugi::parse_declaration |
                             pugi::parse_comments | pugi::parse_pi;

Archive open(const std::string& path, int flags) {
  Archive archive(zip_open(path.c_str(), flags, nullptr), &zip_discard);
  if (archive == nullptr) throw SheetResult::Failed;
  return archive;
}

SheetResult writeFailure(int error) {
  return isLackOfRoom(error) ? SheetResult::NoRoom : SheetResult::Failed;
}

zip_uint64_t find(zip_t* archive, const std::string& part) {
  const zip_int64_t index = zip_name_locate(archive, part.c_str(), ZIP_FL_NOCASE);
  if (index < 0) throw SheetResult::Failed;
  return static_cast<zip_uint64_t>(index);
}

/// Some programs write <x:row> for <row>. Without these prefixes one reader serves all.
void dropPrefix(pugi::xml_document& document) {
  pugi::xml_node root = document.document_element();
  const char* colon = std::strchr(root.name(), ':');
  if (colon == nullptr) return;
  const std::string prefix(root.name(), colon + 1);
  if (root.attribute("xmlns")) throw SheetResult::Failed;
  root.append_attribute("xmlns").set_value(
      root.attribute(("xmlns:" + prefix.substr(0, prefix.size() - 1)).c_str()).value());

  struct Renaming : pugi::xml_tree_walker {
    explicit Renaming(const std::string& prefix) : prefix_(prefix) {}
    bool for_each(pugi::xml_node& node) override {
      const std::string name = node.name();
      if (name.starts_with(prefix_)) node.set_name(name.c_str() + prefix_.size());
      return true;
    }

   private:
    const std::string& prefix_;
  } renaming(prefix);
  document.traverse(renaming);
}

/// The folder of a part, with '/' at its end.
std::string folder(const std::string& part) {
  return part.substr(0, part.rfind('/') + 1);
}

std::string relationsOf(const std::string& part) {
  return folder(part) + "_rels/" + part.substr(folder(part).size()) + ".rels";
}

/// The part at which a relation points: "styles.xml", "../theme.xml" or, from the top, "/xl/styles.xml".
std::string target(const pugi::xml_node& relation, const std::string& owner) {
  const std::string address = relation.attribute("Target").value();
  if (address.starts_with('/')) return address.substr(1);
  return std::filesystem::path(folder(owner) + address).lexically_normal().generic_string();
}

}  // namespace

Package::Stamp::Stamp(const std::string& path) {
  struct stat state {};
  if (stat(path.c_str(), &state) != 0 || !S_ISREG(state.st_mode)) throw SheetResult::Failed;
  device = state.st_dev;
  file = state.st_ino;
  size = state.st_size;
  time = state.st_mtim.tv_sec * 1'000'000'000LL + state.st_mtim.tv_nsec;
}

// A link is followed here, so that saving replaces the file and not the link.
Package::Package(const std::string& path) : path_(std::filesystem::canonical(path).string()), stamp_(path_) {}

bool Package::changed() const {
  return stamp_ != Stamp(path_);
}

Document Package::read(const std::string& part) const {
  const Archive archive = open(path_, ZIP_RDONLY);
  const zip_uint64_t index = find(archive.get(), part);
  zip_stat_t about;
  if (zip_stat_index(archive.get(), index, 0, &about) != 0) throw SheetResult::Failed;
  // A guard against zip bombs: numbers compress to a twentieth, repeated ones to a fiftieth, and no real
  // workbook to less than 1/200.
  constexpr zip_uint64_t harmless = 64 << 20, mostFold = 200;
  if (about.size > harmless && about.size / mostFold > about.comp_size) throw SheetResult::Failed;
  const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(zip_fopen_index(archive.get(), index, 0),
                                                                &zip_fclose);
  if (file == nullptr) throw SheetResult::Failed;

  // The document owns the text: most of its names and values point into it.
  auto* text = static_cast<char*>(pugi::get_memory_allocation_function()(about.size + 1));
  if (text == nullptr) throw std::bad_alloc();
  const zip_int64_t size = zip_fread(file.get(), text, about.size);
  auto document = std::make_unique<pugi::xml_document>();
  const auto parsed =
      document->load_buffer_inplace_own(text, size > 0 ? static_cast<std::size_t>(size) : 0, READING);
  if (parsed.status == pugi::status_out_of_memory) throw std::bad_alloc();
  if (!parsed || size != static_cast<zip_int64_t>(about.size)) throw SheetResult::Failed;
  if (auto encoding = document->first_child().attribute("encoding"))
    encoding.set_value("UTF-8");  // when saved
  dropPrefix(*document);
  return document;
}

std::vector<Relation> Package::relations(const std::string& part) const {
  std::vector<Relation> relations;
  const Document document = read(relationsOf(part));
  for (const pugi::xml_node& node : document->document_element().children("Relationship")) {
    const std::string type = node.attribute("Type").value();
    relations.push_back({node.attribute("Id").value(), type.substr(type.rfind('/') + 1), target(node, part)});
  }
  return relations;
}

void Package::remove(const std::string& part, const std::string& owner) {
  const Document pointers = read(relationsOf(owner));
  for (pugi::xml_node node : pointers->document_element().children("Relationship")) {
    if (target(node, owner) == part) {
      node.parent().remove_child(node);
      break;
    }
  }
  replace(relationsOf(owner), *pointers);

  const Document types = read("[Content_Types].xml");
  types->document_element().remove_child(
      types->document_element().find_child_by_attribute("Override", "PartName", ("/" + part).c_str()));
  replace("[Content_Types].xml", *types);
  changes_.push_back({part, {}, true});
}

void Package::replace(const std::string& part, const pugi::xml_document& document) {
  struct Writer : pugi::xml_writer {
    std::string text;
    void write(const void* data, std::size_t size) override {
      text.append(static_cast<const char*>(data), size);
    }
  } writer;
  document.save(writer, "", pugi::format_raw);
  changes_.push_back({part, std::move(writer.text)});
}

void Package::save() {
  if (!mayWrite(path_)) throw SheetResult::Failed;
  // The library would put a file of its own in the place of this one, whoever owns it.
  AtomicFile file(path_);
  if (file.path() != path_ && !copyContents(path_, file.path())) throw writeFailure(errno);
  Archive archive = open(file.path(), 0);
  for (const Change& change : changes_) {
    const zip_uint64_t index = find(archive.get(), change.part);
    const std::string name = zip_get_name(archive.get(), index, 0);
    if (zip_delete(archive.get(), index) != 0) throw SheetResult::Failed;
    if (change.removed) continue;
    zip_source_t* source = zip_source_buffer(archive.get(), change.text.data(), change.text.size(), 0);
    if (source == nullptr) throw std::bad_alloc();
    const zip_int64_t added = zip_file_add(archive.get(), name.c_str(), source, 0);
    if (added < 0) {
      zip_source_free(source);
      throw SheetResult::Failed;
    }
    // Only a part that is new can have a level of its own.
    zip_set_file_compression(archive.get(), added, ZIP_CM_DEFLATE, COMPRESSION_LEVEL);
  }
  if (zip_close(archive.get()) != 0) throw writeFailure(zip_error_code_system(zip_get_error(archive.get())));
  (void)archive.release();
  const Stamp saved(file.path());  // once it is in its place, others may write
  if (!file.commit()) throw writeFailure(errno);
  changes_.clear();
  stamp_ = saved;
}

}  // namespace karst
