/*
 * Says whether a file may be used: yes if stat fails, or if the effective user or root owns it and
 * neither group nor others can write it. Otherwise a note is written.
 */
#include "engine/commands/own_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include "engine/kernel/kernel.h"

namespace karst {

bool mayObey(KSTTYPE& ks, const std::string& path) {
  struct stat file;
  if (stat(path.c_str(), &file) != 0) return true;
  const bool own = file.st_uid == geteuid() || file.st_uid == 0;
  if (own && (file.st_mode & (S_IWGRP | S_IWOTH)) == 0) return true;
  writeWholeLine(ks, "  " + path + " is left alone: others than you can write it.");
  writeBlank(ks);
  return false;
}

}  // namespace karst
