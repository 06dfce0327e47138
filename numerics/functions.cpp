#include "numerics/functions.h"

namespace karst {}
