#pragma once

#include <functional>
#include <optional>

#include "links/nimba/quadratic/quadratic_search.h"

namespace karst::nimba {

// Searches the best whole numbers of a convex problem through the tangents of its functions, among them
// perspective cuts (see convex_form.h): each round is a linear search, and the next one has the tangents at
// what this one found.
//
// `offer` takes solutions and gives the best objective that is known then; `known` is the one to begin with,
// infinite without any. `relaxed` is the continuous optimum. Nothing where the problem is of another kind.
std::optional<QuadraticSearchResult> searchByTangents(
    NBmodel& model, const ModelData& data, const Solution& relaxed, double known, RunWatch& watch,
    const std::function<double(const std::vector<double>&)>& offer);

}  // namespace karst::nimba
