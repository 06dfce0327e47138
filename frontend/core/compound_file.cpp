/*
 * Takes a document out of a compound file and packs one into such a file, using libgsf on memory
 * alone. In both directions the document is the content of a single named stream in the file's
 * root folder. Each libgsf object is held by an owner that releases its reference on every way
 * out.
 */
#include "frontend/core/compound_file.h"

// GLib's headers use Qt's word "signals" as a name.
#undef signals
#include <gsf/gsf-infile-msole.h>
#include <gsf/gsf-input-memory.h>
#include <gsf/gsf-outfile-msole.h>
#include <gsf/gsf-output-memory.h>

#include <memory>

namespace karst {
namespace {

constexpr char STREAM[] = "Contents";

struct Release {
  void operator()(void* object) const { g_object_unref(object); }
};
template <class Object>
using Owned = std::unique_ptr<Object, Release>;

}  // namespace

bool isCompoundFile(const QByteArray& file) {
  return file.startsWith("\xD0\xCF\x11\xE0");
}

std::optional<QByteArray> documentIn(const QByteArray& compoundFile) {
  const auto bytes = reinterpret_cast<const guint8*>(compoundFile.constData());
  // `false` leaves the bytes with the caller: the input only borrows them.
  const Owned<GsfInput> input(gsf_input_memory_new(bytes, compoundFile.size(), false));
  const Owned<GsfInfile> folder(gsf_infile_msole_new(input.get(), nullptr));
  if (!folder) return {};
  const Owned<GsfInput> stream(gsf_infile_child_by_name(folder.get(), STREAM));
  if (!stream) return {};
  // The size comes from the file itself, so one larger than the whole file is refused before
  // memory is set aside for it.
  if (gsf_input_size(stream.get()) > compoundFile.size()) return {};
  QByteArray document(gsf_input_size(stream.get()), Qt::Uninitialized);
  // An empty document is a valid result; without this, a read of nothing could pass for a failure.
  if (document.isEmpty()) return document;
  if (gsf_input_read(stream.get(), document.size(), reinterpret_cast<guint8*>(document.data())) == nullptr)
    return {};
  return document;
}

QByteArray compoundFileOf(const QByteArray& document) {
  const Owned<GsfOutput> memory(gsf_output_memory_new());
  const Owned<GsfOutfile> folder(gsf_outfile_msole_new(memory.get()));
  const Owned<GsfOutput> stream(gsf_outfile_new_child(folder.get(), STREAM, false));
  gsf_output_write(stream.get(), document.size(), reinterpret_cast<const guint8*>(document.constData()));
  // The stream has to be closed before its folder, and the folder before the bytes are fetched,
  // since closing it completes the file in memory.
  gsf_output_close(stream.get());
  gsf_output_close(GSF_OUTPUT(folder.get()));
  const auto* file = GSF_OUTPUT_MEMORY(memory.get());
  // Copies the bytes, which belong to `memory` and go away with it.
  return QByteArray(
      reinterpret_cast<const char*>(gsf_output_memory_get_bytes(const_cast<GsfOutputMemory*>(file))),
      gsf_output_size(memory.get()));
}

}  // namespace karst
