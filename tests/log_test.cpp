/*
 * Checks which severities an environment variable lets through, that a silenced line formats
 * nothing, that numbers ignore the global locale, and that a fatal line ends the process. The
 * fixture clears the variable and holds written lines back until TakeLog hands them over. Tests
 * change the variable midway and expect the next line to obey it.
 */
#include "framework/log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <locale>

#include "framework/support_check.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops {
namespace {

// Tests read the last words of a process that ends, which no run may silence.
const bool hears_last_words = [] {
  // Level 6 mutes ERROR but still lets FATAL through, so death tests can match its text.
  if (!IsLogEnabled(OPLogSeverity::FATAL)) setenv("VLXNN_LOG_LEVEL", "6", 1);
  return true;
}();

class LogTest : public testing::Test {
 protected:
  // Members are built before this body runs, so log_ still meets the run's own level.
  LogTest() { unsetenv("VLXNN_LOG_LEVEL"); }

  static std::string Written() {
    ZELK_LOG(DEBUG) << "d";
    ZELK_LOG(INFO) << "i";
    ZELK_LOG(WARNING) << "w";
    ZELK_LOG(ERROR) << "e";
    std::string lines;
    for (const auto& line : zelk_platform::TakeLog()) {
      EXPECT_EQ(line.tag, "hjx2_algo");
      lines += std::to_string(line.priority) + line.text + ";";
    }
    return lines;
  }

  test::KeptLog log_{1};  // gives the run its level back
};

TEST_F(LogTest, LevelDecidesWhichSeveritiesAreWritten) {
  const std::string all = "3DEBUG: d;4INFO: i;5WARNING: w;6ERROR: e;";
  const std::string no_debug = "4INFO: i;5WARNING: w;6ERROR: e;";
  EXPECT_EQ(Written(), no_debug);
  // The number is the lowest severity written: 4 leaves ERROR alone. Text such as "off" silences
  // the four severities, while an empty or negative value writes them all.
  const std::pair<const char*, std::string> cases[] = {
      {"0", all}, {"1", all},  {"2", no_debug}, {"4", "6ERROR: e;"}, {"6", ""},        {"10", ""},
      {"9", ""},  {"off", ""}, {"-5", all},     {"", all},           {"\xC3\xBC", ""},
  };
  for (const auto& [level, lines] : cases) {
    setenv("VLXNN_LOG_LEVEL", level, 1);
    EXPECT_EQ(Written(), lines) << "level '" << level << "'";
  }
}

TEST_F(LogTest, NothingIsFormattedWhileTheSeverityIsOff) {
  int formatted = 0;
  auto text = [&] { return ++formatted; };
  ZELK_LOG(DEBUG) << text();
  EXPECT_EQ(formatted, 0);
  ZELK_LOG(INFO) << text();
  EXPECT_EQ(formatted, 1);
}

TEST_F(LogTest, NumbersStayPlainWhateverTheHostsLocale) {
  // Groups of 3 would turn 131072 into 131,072.
  struct Grouping : std::numpunct<char> {
    std::string do_grouping() const override { return "\3"; }
  };
  const std::locale before = std::locale::global(std::locale(std::locale::classic(), new Grouping));
  ZELK_LOG(INFO) << 131072;
  ZelkOpInfo_V2_0 info;
  info.inputs.resize(1);
  info.inputs[0].shape.dims = {131073};
  std::string reason;
  EXPECT_FALSE(SupportCheck(info, reason).InputDimensions(0));
  std::locale::global(before);
  EXPECT_EQ(zelk_platform::TakeLog().at(0).text, "INFO: 131072");
  EXPECT_EQ(reason, "Dim 0 of Input 0(131073) is not between 1 and 131072");
}

TEST_F(LogTest, FatalEndsTheProcessEvenWhenSilenced) {
  zelk_platform::KeepLog(false);
  EXPECT_DEATH(ZELK_LOG(FATAL) << "broken", "hjx2_algo: FATAL: broken");
  // Level 10 drops the text, yet the process must still end.
  setenv("VLXNN_LOG_LEVEL", "10", 1);
  EXPECT_DEATH(ZELK_LOG(FATAL) << "broken", testing::Not(testing::HasSubstr("broken")));
}

}  // namespace
}  // namespace brivon::zelk::ops
