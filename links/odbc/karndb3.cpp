#include "links/odbc/odbc_link.h"

// The library that the engine loads when a model first uses a database.
extern "C" __attribute__((visibility("default"))) karst::OdbcLink* makeLink() {
  return new karst::OdbcLink;
}
