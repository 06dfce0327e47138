/*
 * Checks the pool from which the engine takes its blocks, first through bare handles, then through
 * typed blocks that grow and shrink. The tests fill a small pool exactly, force blocks to close
 * up, let threads allocate side by side, and ask for more than the pool holds. Sizes and positions
 * are worked out by hand from the number given to the engine, which counts units of four bytes:
 * 1000 of them appear as 4000 in the statistics.
 */
#include <gtest/gtest.h>
#include <omp.h>

#include <cstdint>
#include <vector>

#include "tests/engine/test_host.h"

using namespace karst;

namespace {

// Size and handle go in and come back changed, hence a pair of expected values. Handle 0 asks for
// a new block, another number resizes that block.
struct Request {
  Element type;
  std::int64_t n;
  int handle;
  std::int64_t n_after;
  int handleAfter, status;
};

void play(KSTTYPE& ks, const std::vector<Request>& requests) {
  for (std::size_t i = 0; i < requests.size(); ++i) {
    Request r = requests[i];
    const int status = allocateBlock(ks, r.type, r.n, r.handle);
    EXPECT_EQ(r.n, r.n_after) << "request " << i;
    EXPECT_EQ(r.handle, r.handleAfter) << "request " << i;
    EXPECT_EQ(status, r.status) << "request " << i;
  }
}

constexpr Element C = Element::Character, I = Element::Integer, R = Element::Real;

TEST(BlockPool, GivesRoundsCompactsAndRunsOut) {
  test::Engine engine(1000);
  KSTTYPE& ks = engine.ks;
  // One character is rounded up to 8 and five integers to 6. In units of four bytes the blocks
  // take 2 + 6 + 200 + 300 = 508.
  play(ks, {{C, 1, 0, 8, 3, 0}, {I, 5, 0, 6, 4, 0}, {R, 100, 0, 100, 5, 0}, {I, 300, 0, 300, 6, 0}});
  int released = 4;
  releaseBlock(ks, released);
  at(ks, Block<double>{5}, 100) = 2.5;
  // Block 3 grows from 2 to 8 units over the 6 that block 4 gave back. So the 400 integers begin
  // behind unit 508, at 509, and reuse handle 4.
  play(ks, {{I, 8, 3, 8, 3, 0}, {I, 400, 0, 400, 4, 0}});
  EXPECT_EQ(ks.blocks.start[4 - 1], 509);
  // 908 units are taken, so a request for 1000 gets the remaining 92. After that a block that
  // can't grow keeps its handle and contents, and a new one gets handle 0.
  play(ks, {{I, 1000, 0, 92, 7, POOL_PARTIAL},
            {R, 200, 5, 200, 5, POOL_NO_MEMORY},
            {I, 2, 0, 2, 0, POOL_NO_MEMORY}});
  EXPECT_EQ(at(ks, Block<double>{5}, 100), 2.5);

  showPoolStatistics(ks);
  EXPECT_EQ(test::host.window,
            "\n"
            "  Total generator memory                  4000\n"
            "  Peak generator memory usage             4000\n"
            "  Current generator memory usage          4000\n"
            "\n"
            "  Total handles                         100000\n"
            "  Peak handle usage                          7\n"
            "  Current handle usage                       7\n"
            "\n"
            "  Total bytes moved                          0\n"
            "  Total blocks moved                         0\n"
            "  Total heap compacts                        1\n"
            "\n"
            "  Fragmentation ratio                    0.000\n"
            "\n");
}

TEST(BlockPool, BlocksKeepTheirContentsWhenTheyMove) {
  test::Engine engine(1000);
  KSTTYPE& ks = engine.ks;
  Block<int> blocks[4] = {};
  for (int b = 0; b < 4; ++b) {
    ASSERT_EQ(resize(ks, blocks[b], 100), POOL_DONE);
    for (int i = 1; i <= 100; ++i) at(ks, blocks[b], i) = 1000 * b + i;
  }
  const auto expectKept = [&](int b) {
    for (int i = 1; i <= 100; ++i) ASSERT_EQ(at(ks, blocks[b], i), 1000 * b + i) << b;
  };
  ASSERT_EQ(resize(ks, blocks[0], 300), POOL_DONE);  // into the gap at the end
  release(ks, blocks[2]);
  // The end has 300 free elements, and block 1 with the gap behind it makes 200; but 500 are free
  // in total, enough for 350 once the gaps are joined.
  ASSERT_EQ(resize(ks, blocks[1], 350), POOL_DONE);  // only after the blocks have closed up
  expectKept(0);
  expectKept(1);
  expectKept(3);
  // Beyond 2147483647, the largest int: the size must be refused, not wrapped to a smaller one.
  std::int64_t huge = 3000000000;
  int handle = 0;
  EXPECT_EQ(allocateBlock(ks, I, huge, handle), POOL_NO_MEMORY);
}

TEST(BlockPool, ThreadsAllocateWhileOthersHoldAddresses) {
  test::Engine engine(8 << 20);
  KSTTYPE& ks = engine.ks;
  int changed = 0, failed = 0;
#pragma omp parallel num_threads(8) reduction(+ : changed, failed)
  {
    Block<int> held{};
    failed += resize(ks, held, 100) != POOL_DONE;
    // The bare address is kept while the other threads allocate and release, so the block must not
    // move in the meantime.
    int* const address = view(ks, held).data();
    for (int i = 0; i < 100; ++i) address[i] = omp_get_thread_num() * 100 + i;
    for (int round = 0; round < 10000; ++round) {
      Block<int> other{};
      failed += resize(ks, other, 10) != POOL_DONE;
      failed += resize(ks, other, 1000) != POOL_DONE;
      view(ks, other)[1000] = round;
      release(ks, other);
    }
    for (int i = 0; i < 100; ++i) changed += address[i] != omp_get_thread_num() * 100 + i;
#pragma omp barrier
    release(ks, held);
  }
  EXPECT_EQ(changed, 0);
  EXPECT_EQ(failed, 0);
  EXPECT_EQ(ks.blocks.free, ks.blocks.total);
  // An empty pool has 2 of its 100000 handles in use, which is why the first block above got
  // handle 3.
  EXPECT_EQ(ks.blocks.freeHandles, 99998);
}

TEST(BlockPool, LargeBlocksOfTheEngineLeaveThePool) {
  test::Engine engine(100000);
  KSTTYPE& ks = engine.ks;
  GrowingBlock<int> list{};
  for (int i = 1; i <= 3000000; ++i) ASSERT_TRUE(append(ks, list, i));
  // Three million integers can't fit into 100000 units, and the pool is untouched: the list lives
  // outside it.
  EXPECT_EQ(ks.blocks.free, ks.blocks.total);
  Block<double> other{};
  EXPECT_EQ(resize(ks, other, 200000), POOL_DONE);
  EXPECT_EQ(resize(ks, list.block, 2000000), POOL_DONE);
  // A refused size must leave the list as it was; the loop below counts changed elements.
  EXPECT_EQ(resize(ks, list.block, LARGEST_CAPACITY + 1LL), POOL_NO_MEMORY);
  int changed = 0;
  for (int i = 1; i <= 2000000; ++i) changed += at(ks, list, i) != i;
  EXPECT_EQ(changed, 0);
  release(ks, list);
  release(ks, other);

  Block<char> shared{};
  // A block bound to the pool can't leave it: 100000 units of four bytes hold 400000 characters.
  EXPECT_EQ(resizeInPool(ks, shared, 1000000), POOL_PARTIAL);
  EXPECT_EQ(view(ks, shared).size(), 400000);
}

}  // namespace
