#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "engine/karst.h"
#include "tests/own_folder.h"
#include "tests/typing_host.h"

/// A host that knows nothing but the public header: it gives the engine its memory and calls it piece by
/// piece.
class HostTest : public testing::Test {
 protected:
  static constexpr int POOL_BYTES = 8 << 20;

  void SetUp() override {
    typingHost = {};
    INIT(state);
    KARNHEAPSZ(state, &POOL_BYTES);
    INTMEM(pool.data(), state);
    ASSERT_EQ(CREATENIMBA(state), 1);
    path = ownFolder() + "karst_host_output.txt";
  }
  void TearDown() override {
    RLSCOMPANDGEN(pool.data(), state);
    DELETENIMBA(state);
    FREELIBRARY(state);
    std::filesystem::remove(path);
  }

  /// What the engine writes into a file of the host's own meanwhile.
  template <class Action>
  std::string written(Action action) {
    int status = -1;
    DVRTOUT(state, path.c_str(), static_cast<int>(path.size()), &status);
    EXPECT_EQ(status, 0);
    action();
    RVRTOUT(state);
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  void load(const std::string& text) {
    const int length = static_cast<int>(text.size());
    LOADMODEL(pool.data(), state, text.c_str(), length, &length);
  }

  /// Runs an operation and returns what it writes.
  std::string run(int operation, const std::string& file = " ") {
    const int none = 0, outline = 1, yes = -1;
    return written([&] {
      EXPECT_EQ(SOLVER(pool.data(), state, &operation, &none, nullptr, &outline, &none, file.c_str(),
                       static_cast<int>(file.size()), &yes),
                -1);
    });
  }

  /// A record lives as long as its host.
  static KarstState* newRecord() {
    static auto& records = *new std::deque<std::vector<char>>;
    records.emplace_back(static_cast<std::size_t>(SIZEOFKSTTYPE()), 'x');
    return reinterpret_cast<KarstState*>(records.back().data());
  }

  KarstState* const state = newRecord();
  std::vector<KarstPool> pool = std::vector<KarstPool>(POOL_BYTES / sizeof(KarstPool));
  std::string path;
};
