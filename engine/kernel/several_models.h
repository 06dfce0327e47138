#pragma once

#include "engine/kernel/state.h"

// An engine works on one model at a time and can keep others meanwhile, each with its text, what was
// generated from it and its solution. Options, open files, diversions and command files belong to none of
// them.

namespace karst {

/// What became of a request; hosts see the numbers.
enum class ModelChoice : int { Done = 0, AtWork = 1, NoSuchModel = 2 };

/// During a run, from which callbacks come, the model can't be put away, dropped or compiled anew.
bool isAtWork(const KSTTYPE& ks);
/// Goes on with the model of that number, from 0; one that is new has no text yet.
ModelChoice chooseModel(KSTTYPE& ks, int number);
/// Forgets all of it; the model in work keeps its number and is empty then.
ModelChoice dropModel(KSTTYPE& ks, int number);
int modelInWork(const KSTTYPE& ks);

/// The number that a host has given to what commands begin or change, so that its own models stay as they
/// are; -1: commands work on any model.
int modelOfCommands(const KSTTYPE& ks);
void setModelOfCommands(KSTTYPE& ks, int number);

/// When memory runs out: of the model that has waited longest only the text stays, so that it is generated
/// anew when its turn comes. False when there is none left that holds more.
bool shrinkWaitingModel(KSTTYPE& ks);

void forgetWaitingModels(KSTTYPE& ks);  ///< their blocks are gone, or go with the pool

}  // namespace karst
