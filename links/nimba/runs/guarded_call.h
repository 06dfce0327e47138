#pragma once

#include <new>
#include <stdexcept>

#include "links/nimba/nimba.h"
#include "links/nimba/runs/algebra_scope.h"

namespace karst::nimba {

// Runs the body of an interface function; what it throws becomes a result code.
template <class Body>
int guardedCall(Body body) noexcept {
  try {
    const AlgebraScope algebra;
    return body();
  } catch (const std::bad_alloc&) {
    return NB_ERR_MEMORY;
  } catch (const std::length_error&) {
    return NB_ERR_MEMORY;
  } catch (...) {  // the linear solver throws objects of its own kind
    return NB_ERR_NUMERIC;
  }
}

}  // namespace karst::nimba
