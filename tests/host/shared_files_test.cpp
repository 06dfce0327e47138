#include <atomic>
#include <thread>

#include "tests/host/host_test.h"

// Files that other programs use at the same time, or that can't be replaced.

namespace {

class SharedFiles : public HostTest {
 protected:
  static constexpr int SOLVE = 0;
  const std::string folder = ownFolder();
};

TEST_F(SharedFiles, AreReadInOneVersionWhileOthersOverwriteThem) {
  constexpr int count = 20000;
  const std::string file = folder + "figures.txt";
  const auto fill = [&](const char* line) {
    std::ofstream text(file);
    for (int i = 0; i < count; ++i) text << line;
  };
  fill("1\n");
  std::atomic<bool> ended = false;
  std::thread other([&] {
    while (!ended) {
      for (const char* line : {"2\n", "1\n"}) {
        fill(line);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
      }
    }
  });
  load("SETS: S/1.." + std::to_string(count) + "/: V; ENDSETS\r\nDATA: V = @TEXT('" + file +
       "'); ENDDATA\r\nCALC: SPREAD = @MAX(S: V) - @MIN(S: V); ENDCALC\r\nMAX = X; X >= 1; X <= 1 - "
       "SPREAD;\r\n");
  for (int time = 0; time < 15; ++time) EXPECT_NE(run(SOLVE).find("Global optimal"), std::string::npos);
  ended = true;
  other.join();
}

}  // namespace
