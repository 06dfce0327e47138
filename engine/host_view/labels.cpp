/*
 * Joins the labels of a set's members into one string in which each label ends with a NUL. Arc
 * sets are resolved through the primitive sets behind their two index positions.
 */
#include <array>

#include "engine/host_view/host_view.h"
#include "engine/kernel/kernel.h"

namespace karst {

namespace {

void appendLabel(std::string& labels, std::string_view label) {
  labels.append(label) += '\0';
}

/// The primitive set behind an index position of a derived set, from 0.
int setBehind(KSTTYPE& ks, int set, int position) {
  return at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, set) + position);
}

}  // namespace

std::string memberLabels(KSTTYPE& ks, int set) {
  std::string labels;
  for (int member = 1; member <= memberCount(ks, set); ++member)
    appendLabel(labels, nameOfMember(ks, set, member));
  // A set without members gives just this one NUL.
  return labels += '\0';
}

std::string arcLabels(KSTTYPE& ks, int set) {
  std::string labels;
  std::array<int, MAX_DIMENSION> tuple;
  // Goes through all arcs once for each end: three arcs give three first nodes, then three second
  // nodes. The set needs at least two index positions.
  for (const int end : {0, 1}) {
    const int nodes = setBehind(ks, set, end);
    for (int member = 1; member <= memberCount(ks, set); ++member) {
      tupleOfMember(ks, set, member, tuple);
      appendLabel(labels, nameOfMember(ks, nodes, tuple[end]));
    }
  }
  return labels += '\0';
}

std::string secondIndexLabels(KSTTYPE& ks, int set) {
  std::string labels = memberLabels(ks, setBehind(ks, set, 1));
  // Takes off the NUL that closes the list; the one of the last label stays.
  labels.pop_back();
  return labels;
}

}  // namespace karst
