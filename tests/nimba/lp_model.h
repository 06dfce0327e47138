/*
 * Gives each test a fresh environment and model, which load() fills from LP text by way of a
 * temporary file.
 */
#pragma once

#include <gtest/gtest.h>

#include <fstream>

#include "links/nimba/nimba.h"
#include "tests/own_folder.h"

/// A model that a test writes down in the LP format.
class LpModel : public testing::Test {
 protected:
  void SetUp() override {
    int error = 0;
    env_ = NBcreateEnv(&error, nullptr);
    model_ = NBcreateModel(env_, &error);
  }
  void TearDown() override { NBdeleteEnv(&env_); }

  void load(const char* lp) {
    const std::string path = ownFolder() + "model.lp";
    // The unnamed stream closes at the end of this statement, so the text is on disk before the
    // solver reads it.
    std::ofstream(path) << lp;
    ASSERT_EQ(0, NBreadLPFile(model_, path.c_str()));
    std::remove(path.c_str());
  }

  NBenv* env_ = nullptr;
  NBmodel* model_ = nullptr;
};
