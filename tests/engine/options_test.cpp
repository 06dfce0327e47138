/*
 * Checks the options of the engine on three ways in: direct changes by name, the SET command with
 * its questions, and the configuration file. All three end in the same integer and real values of
 * an engine, which the tests read back. The tests of the file write it from one engine and read it
 * into another, or put a prepared text in its place. They also cover faulty lines and a write that
 * fails.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "engine/commands/commands.h"
#include "engine/kernel/option.h"
#include "engine/kernel/option_table.h"
#include "tests/engine/test_host.h"
#include "tests/own_folder.h"

using namespace karst;
using test::host;

namespace {

// Gives each test a fresh engine. Within one test the changes add up, so the old value that a
// later SET prints is the one left by the call before.
class Options : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;

  /// What SET prints for a command line and the answers to its questions.
  std::string set(std::deque<std::string> lines) {
    // The first line is the command itself; those behind it answer the questions that the command
    // asks.
    host.answers = std::move(lines);
    host.window.clear();
    // Drops what is left of the line from an earlier call, so that the prompt takes the new
    // command.
    ks.line.length = 0;
    promptForItem(ks, ": ");
    setCommand(ks);
    return host.window;
  }
};

TEST_F(Options, TakeValuesUpToTheirBounds) {
  // This constant hides the fixture's method of the same name, so the SET command can't be called
  // that way in this test.
  constexpr OptionResult set = OptionResult::Set, refused = OptionResult::Refused;
  const struct {
    const char* name;
    int integer;
    double real;
    OptionResult result;
  } cases[] = {
      {"LINLEN", 64, 0, set},
      {"LINLEN", 63, 0, refused},
      {"LINLEN", 801, 0, refused},
      {"TIMLIM", 2147483640, 0, set},
      {"TIMLIM", 2147483641, 0, refused},
      {"SPMAXS", -1, 0, set},
      {"ILFTOL", 0, 1e307, set},
      {"ILFTOL", 0, 0, refused},
      {"HURDLE", 1, -100, set},
      {"HURDLE", 2, 5, refused},
      {"XSOLVR", 7, 0, refused},
      {"linlen", 64, 0, OptionResult::Unknown},
  };
  for (const auto& c : cases)
    EXPECT_EQ(changeOption(ks, c.name, c.integer, c.real), c.result)
        << c.name << " " << c.integer << " " << c.real;

  // The refused values 63 and 801 left the 64 in place.
  EXPECT_EQ(integerOption(ks, opt::LINLEN), 64);
  EXPECT_EQ(realOption(ks, opt::HURDLE), -100);
  // DEFAUL puts back all defaults. For HURDLE the integer tells whether a hurdle is set, so it
  // returns to 0.
  EXPECT_EQ(changeOption(ks, "DEFAUL", 0, 0), set);
  EXPECT_EQ(integerOption(ks, opt::LINLEN), 85);
  EXPECT_EQ(integerOption(ks, opt::HURDLE), 0);
}

// Searches the sources of engine and frontend for the text opt::NAME. An option that no .cpp or
// .def file mentions this way must be marked Kept in the table; a mention in a header does not
// count.
TEST_F(Options, AreReadUnlessTheTableSaysOtherwise) {
  std::stringstream code;
  for (const char* folder : {"/../engine", "/../frontend"})
    for (const auto& file : std::filesystem::recursive_directory_iterator(TESTS + std::string(folder)))
      if (const auto kind = file.path().extension(); kind == ".cpp" || kind == ".def")
        code << std::ifstream(file.path()).rdbuf();
  for (const Option& option : OPTION_TABLE) {
    const std::string name(option.name);
    EXPECT_TRUE(option.effect == OptionEffect::Kept || code.str().find("opt::" + name) != std::string::npos)
        << name;
  }
}

TEST_F(Options, SetCommandListsTheChange) {
  EXPECT_EQ(set({"SET ILFTOL 1E-5"}),
            "\n"
            "   Parameter        Old Value     New Value\n"
            "    ILFTOL         0.300000E-05  0.100000E-04\n"
            "\n");
  // An option may be chosen by its number, here 10 for TIMLIM. The command lowers 3000000000 to
  // the largest value allowed, whereas changeOption refuses a value that is too large.
  EXPECT_EQ(set({"set 10", "3000000000"}),
            "\n"
            "   Parameter        Old Value     New Value\n"
            "    TIMLIM             0    2147483640\n"
            "\n");
  EXPECT_EQ(set({"SET HURDLE -100"}),
            "\n"
            "   Parameter        Old Value     New Value\n"
            "    HURDLE              NONE      -100.000\n"
            "\n");
  // Blanks inside the word NONE do not matter.
  EXPECT_EQ(set({"SET HURDLE N O N E"}),
            "\n"
            "   Parameter        Old Value     New Value\n"
            "    HURDLE          -100.000          NONE\n"
            "\n");
  // An empty answer changes nothing and shows the current value, still 1E-5 from the first call,
  // beside the default.
  EXPECT_EQ(set({"SET ILFTOL", ""}),
            "  Current value for parameter ILFTOL is: 1e-005\n"
            "         Default value for parameter is: 3e-006\n"
            "\n");
}

TEST_F(Options, SetCommandAsksAgainAfterAnError) {
  // ILF is not taken as short for ILFTOL, the number after it is one too high, and 2.5 is no
  // option number. LINLEN 0 names an option but lies below its minimum of 64, and 100.5 is not
  // whole, so only the last answer counts.
  const std::string text =
      set({"SET ILF 5", std::to_string(OPTION_COUNT + 1), "2.5", "LINLEN 0", "100.5", "100"});
  EXPECT_NE(text.find("not recognized: ILF\n"), std::string::npos) << text;
  EXPECT_NE(text.find("between 1 and " + std::to_string(OPTION_COUNT) + "."), std::string::npos) << text;
  EXPECT_EQ(integerOption(ks, opt::LINLEN), 100);

  EXPECT_EQ(set({"SET"}), "[61]\n  Command disregarded.\n\n") << "the input ends";
  set({"SET DEFAULT"});
  EXPECT_EQ(integerOption(ks, opt::LINLEN), 85);
}

// The quotes are removed, but blanks and small letters of the path stay. Choosing solver 0 clears
// the path again.
TEST_F(Options, ExternalSolverKeepsItsModuleAsTyped) {
  set({"SET XSOLVR", "3", "\"/opt/My Solver/lib.so\""});
  EXPECT_EQ(integerOption(ks, opt::XSOLVR), 3);
  EXPECT_STREQ(ks.options.externalSolverLibrary, "/opt/My Solver/lib.so");
  set({"SET XSOLVR 0"});
  EXPECT_STREQ(ks.options.externalSolverLibrary, "");
}

// Points the engine to a configuration folder of the test's own through the environment, which
// belongs to the whole process and is therefore cleaned up after each test.
class ConfigurationFile : public Options {
 protected:
  const std::filesystem::path folder = ownFolder() + "karst_configuration";
  const std::filesystem::path file = folder / "KARST.CNF";

  void SetUp() override {
    std::filesystem::create_directories(folder);
    setenv("KARST_18_HOME", folder.c_str(), 1);
    // A value inherited from the surrounding shell must not influence where the test reads and
    // writes.
    unsetenv("KARST_18_CNF_FILE");
  }
  void TearDown() override {
    unsetenv("KARST_18_HOME");
    std::filesystem::remove_all(folder);
  }
  std::string text() const {
    std::stringstream all;
    all << std::ifstream(file).rdbuf();
    return all.str();
  }
};

// Only changed options are written, in the order of the table and not of the changes: LNBIGM is
// changed first but comes after CUTOFF.
TEST_F(ConfigurationFile, BringsChangedOptionsBack) {
  changeOption(ks, "LNBIGM", 0, 200000);
  changeOption(ks, "ITRLIM", 1000, 0);
  changeOption(ks, "CUTOFF", 0, 1e-6);
  changeOption(ks, "HURDLE", 1, -5);
  changeOption(ks, "XSOLVR", 2, 0);
  // std::string::copy adds no terminating zero, so the array must already hold zeros behind the
  // path.
  std::string("/opt/My Solver/lib.so").copy(ks.options.externalSolverLibrary, 100);
  ASSERT_TRUE(writeConfiguration(ks));
  EXPECT_EQ(configurationPlace(ks), file.string());
  EXPECT_EQ(text(),
            "! KARST Custom Configuration Data:\n"
            "ITRLIM=  1000\n"
            "HURDLE=  -5.0000000    \n"
            "CUTOFF=  0.10000000E-05\n"
            "LNBIGM=   200000.00    \n"
            "XSOLVR=  2 \"/opt/My Solver/lib.so\"\n");

  // A second engine starts with the defaults, so the values found in it must come from the file.
  test::Engine other;
  const ConfigurationRead read = readConfiguration(other.ks);
  EXPECT_TRUE(read.found);
  EXPECT_FALSE(read.faulty);
  EXPECT_EQ(integerOption(other.ks, opt::ITRLIM), 1000);
  EXPECT_EQ(realOption(other.ks, opt::CUTOFF), 1e-6);
  EXPECT_EQ(integerOption(other.ks, opt::HURDLE), 1);
  EXPECT_EQ(realOption(other.ks, opt::HURDLE), -5);
  EXPECT_STREQ(other.ks.options.externalSolverLibrary, "/opt/My Solver/lib.so");
}

TEST_F(ConfigurationFile, BringsEveryValueBackWhateverTheLineEnds) {
  for (const bool upper : {false, true}) {
    // The first round takes the smallest value of each option, the second the largest. A maximum
    // of -1 means that there is no bound, and the third argument is used instead.
    const auto bound = [&](double minimum, double maximum, double none) {
      return !upper ? minimum : maximum == -1 ? none : maximum;
    };
    for (const Option& o : OPTION_TABLE)
      changeOption(ks, o.name,
                   o.kind == OptionKind::Special
                       ? 1
                       : static_cast<int>(bound(o.integerMinimum, o.integerMaximum, LARGEST_CAPACITY)),
                   bound(o.realMinimum, o.realMaximum, 1e307));
    // Set directly to values that are hard to write: an exponent of three digits, and 15
    // significant digits.
    realOption(ks, opt::STARTP) = upper ? 1.23456789012345 : -1e-199;
    ASSERT_TRUE(writeConfiguration(ks));
    std::string lines = text();
    // Turns each line end into CR LF. The step of 2 passes the inserted CR and the LF; a smaller
    // one would find the same LF again and never finish.
    for (std::size_t end = 0; (end = lines.find('\n', end)) != std::string::npos; end += 2)
      lines.insert(end, 1, '\r');
    std::ofstream(file) << lines;

    test::Engine other;
    EXPECT_FALSE(readConfiguration(other.ks).faulty);
    for (int number = 1; number <= OPTION_COUNT; ++number) {
      // Compared exactly, so the text must carry enough digits to restore each number.
      EXPECT_EQ(other.ks.options.integers[number - 1], ks.options.integers[number - 1])
          << option(number).name;
      EXPECT_EQ(other.ks.options.reals[number - 1], ks.options.reals[number - 1]) << option(number).name;
    }
  }
}

TEST_F(ConfigurationFile, FilesOfEarlierVersionsAndOfEditorsAreRead) {
  // The text begins with a UTF-8 byte order mark. Exponents of three digits stand without an E:
  // -0.10000000+101 is -0.1 * 10^101 = -1e100.
  std::ofstream(file) << "\xEF\xBB\xBFHURDLE=  -0.10000000+101\nIPTOLR=  0.10000000-119\n";
  EXPECT_FALSE(readConfiguration(ks).faulty);
  EXPECT_EQ(realOption(ks, opt::HURDLE), -1e100);
  EXPECT_EQ(realOption(ks, opt::IPTOLR), 1e-120);
}

TEST_F(ConfigurationFile, FaultyLinesDontHideTheOthers) {
  // The number, the missing value, the 5 below the minimum of 64, the small letters and the
  // unknown name each spoil one line. The last line counts although it has a blank for the equals
  // sign, a comment behind the comma and a CR.
  std::ofstream(file) << "TIMLIM=abc\nMXMEMB=\nLINLEN= 5\nitrlim= 7\nNOSUCH= 7\nPRECIS 9, comment\r\n";
  const ConfigurationRead read = readConfiguration(ks);
  EXPECT_TRUE(read.found);
  EXPECT_TRUE(read.faulty);
  EXPECT_EQ(integerOption(ks, opt::PRECIS), 9);
  EXPECT_EQ(integerOption(ks, opt::LINLEN), 85);
  EXPECT_EQ(integerOption(ks, opt::ITRLIM), 0);
  EXPECT_EQ(configurationPlace(ks), "") << "a faulty file is not the one that is written later";
}

TEST_F(ConfigurationFile, AFullDiskKeepsTheOldFile) {
  std::ofstream(file) << "ITRLIM= 7\n";
  ASSERT_FALSE(readConfiguration(ks).faulty);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Lowers only the soft limit, as a lowered hard limit could not be raised again by an ordinary
  // process.
  const rlimit nothing{0, before.rlim_max};
  // Going over the size limit raises SIGXFSZ, which would end the test program; ignored, it lets
  // the write fail with an error instead.
  std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &nothing);
  const bool written = writeConfiguration(ks);
  // The limit is restored before the expectations, so that the test program can write its own
  // output to a file again.
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, SIG_DFL);
  EXPECT_FALSE(written);
  EXPECT_EQ(text(), "ITRLIM= 7\n");
}

}  // namespace
