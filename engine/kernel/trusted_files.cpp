/*
 * Judges by a file's owner and mode bits whether others than the current user and root may write
 * it, and on request says on standard output that such a file is left alone.
 */
#include "engine/kernel/trusted_files.h"

#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string_view>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {
namespace {

/// Many systems give each user a group of the same name, which may write all that the user makes.
bool isOwnGroup(gid_t number, uid_t user) {
  // Each lookup needs its own buffer, since the names in both results point into them and are
  // compared below.
  char names[2][4096];
  struct passwd owner;
  struct group group;
  struct passwd* foundOwner = nullptr;
  struct group* foundGroup = nullptr;
  if (getpwuid_r(user, &owner, names[0], sizeof names[0], &foundOwner) != 0 || foundOwner == nullptr ||
      getgrgid_r(number, &group, names[1], sizeof names[1], &foundGroup) != 0 || foundGroup == nullptr)
    return false;
  const std::string_view name = owner.pw_name;
  if (group.gr_name != name) return false;
  // The group may list no members or just its namesake; one other name makes it a shared group.
  for (char** member = group.gr_mem; *member != nullptr; ++member)
    if (*member != name) return false;
  return true;
}

bool mayOthersWrite(const struct stat& file) {
  // Another owner is enough whatever the mode says, since an owner can change the mode.
  if (file.st_uid != geteuid() && file.st_uid != 0) return true;
  if ((file.st_mode & S_IWOTH) != 0) return true;
  return (file.st_mode & S_IWGRP) != 0 && !isOwnGroup(file.st_gid, file.st_uid);
}

}  // namespace

bool isTrustedFile(KSTTYPE& ks, const std::string& path, bool tell) {
  struct stat file;
  if (stat(path.c_str(), &file) != 0 || !mayOthersWrite(file)) return true;
  if (!tell) return false;
  // Sends the message to standard output and puts the former unit back on return.
  const Restore output(ks.io.outputUnit, ks.io.standardOutputUnit);
  writeWholeLine(ks, "  " + path + " is left alone: others than you can write it.");
  writeBlank(ks);
  return false;
}

}  // namespace karst
