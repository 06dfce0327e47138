/*
 * Compiles small models and compares the warning about names that occur both as set members and as
 * names in the model.
 */
#include <gtest/gtest.h>

#include "engine/commands/commands.h"
#include "engine/compiler/compiler.h"
#include "engine/generator/generator.h"
#include "engine/solver/solver.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

std::string warning(const std::string& text) {
  test::Engine engine;
  createSolverEnvironment(engine.ks);
  loadModelText(engine.ks, text);
  EXPECT_TRUE(compileModel(engine.ks, 0));
  test::host.window.clear();
  warnOfNameClashes(engine.ks);
  return test::host.window;
}

// In the second model X, T, Y and the row name R all clash, but R comes fourth and is left out.
TEST(NameClashes, AreShownUpToThree) {
  EXPECT_EQ(warning("SETS: S/A,B/: X; ENDSETS\rY = 2;\r"), "");
  EXPECT_EQ(warning("SETS: S/A,X/: X; T/T,U,Y,R/; ENDSETS\r[R] Y = 2;\r"),
            "[146]\n  The following names appeared in the model and the data:\n    X\n    T\n    Y\n\n");
}

}  // namespace
