#pragma once

namespace karst {

/// Credentials and state of the links to files, spreadsheets, databases and R.
struct DataLinks {
  char odbcUser[128];
  char odbcPassword[128];
  int odbcUserLength;
  int odbcPasswordLength;
};

}  // namespace karst
