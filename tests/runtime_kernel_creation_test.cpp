#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <iostream>
#include <memory>

#include "platform/device_runtime.h"
#include "source_key.h"
#include "tests/host.h"
#include "zelk/enciphered_source.h"
#include "zelk/kernel_binaries.h"
#include "zelk/kernel_creation.h"

namespace brivon::zelk::ops::test {
namespace {

// "xxxx__kernel void deciphered(__global int* p) {}" and 16 bytes of 0, under the key 00 01 02 ...
// 0f.
constexpr char kEnciphered[] =
    "VLXENCRYPT\x40\0\0\0"
    "\xb5\x63\x22\xa2\x8b\xa5\xf6\x13\x44\x74\xac\x0c\x67\xeb\xd9\xab"
    "\x7d\xd8\xf5\x9d\x03\x58\xc0\x7d\xf0\x5b\xf0\x2d\x71\x27\x1f\x57"
    "\x4b\xe7\xf8\x38\x91\x10\x60\x27\xc7\xa8\x68\xa8\x35\xbf\x73\x37"
    "\xc6\xa1\x3b\x37\x87\x8f\x5b\x82\x6f\x4f\x81\x62\xa1\xc8\xd8\x79";

class RuntimeKernelCreationTest : public testing::Test {
 protected:
  ~RuntimeKernelCreationTest() override {
    clinfo = {};
    EXPECT_EQ(zelk_platform::LiveObjects(), "");
  }

  // Creates the kernel from source text and returns what that printed.
  std::string Output(const std::vector<const char*>& sources, const char* name) {
    testing::internal::CaptureStdout();
    kernel = CreateKernel(clinfo.context, clinfo.device, sources, "-DX", name, false);
    return testing::internal::GetCapturedStdout();
  }

  OpenCLInfo_V2_0 clinfo = OpenDevice();
  cl::Kernel kernel;
};

TEST_F(RuntimeKernelCreationTest, DeviceProgramsGiveTheirKernelsOrEndTheProcess) {
  zelk_platform::AddKernel("empty_test_bin", "empty");
  const auto* header = reinterpret_cast<const char*>(::empty_test_bin);
  const auto* executable = reinterpret_cast<const char*>(argmax_s8_bin);
  const auto from_header = [&](size_t size, const char* name) {
    return CreateKernelWithCLBinary(clinfo.context, clinfo.device, header, size, name);
  };
  const auto from_executable = [&](size_t size, const char* name) {
    return CreateKernelWithBinary(clinfo.context, clinfo.device, executable, size, name);
  };
  EXPECT_EQ(from_header(612, "empty").getInfo<CL_KERNEL_FUNCTION_NAME>(), "empty");
  EXPECT_EQ(
      from_executable(sizeof argmax_s8_bin, "kernel_entry").getInfo<CL_KERNEL_FUNCTION_NAME>(),
      "kernel_entry");

  const auto dying = [](auto create, size_t size, const char* name) {
    dup2(STDERR_FILENO, STDOUT_FILENO);  // death tests read standard error
    create(size, name);
  };
  EXPECT_DEATH(dying(from_header, 608, "empty"),
               "The device refuses empty_test_bin of 608 bytes with kernel empty, err: -42\n"
               "CreateKernelWithCLBinary: Build program fail -44\n");
  EXPECT_DEATH(dying(from_header, 612, "full"),
               "with kernel full, err: -46\nCreateKernelWithCLBinary: Create kernel fail -46\n");
  EXPECT_DEATH(dying(from_executable, 40, "kernel_entry"),
               "CreateKernel: Create kernel fail -42\n");
}

TEST_F(RuntimeKernelCreationTest, SourcesAreDecipheredAndBuiltTogether) {
  if (zelk_source_key.empty()) {
    EXPECT_EQ(Output({kEnciphered}, "deciphered"),
              "Error: DecryptKernel: the library was built without a key!\n"
              "CreateKernel: Create program fail -30\n");
    EXPECT_EQ(kernel(), nullptr);
    return;
  }
  if (zelk_source_key[0] != 0 || zelk_source_key[15] != 15)
    GTEST_SKIP() << "built with another key";
  EXPECT_EQ(Output({"kernel void plain() {}", kEnciphered}, "deciphered"), "");
  EXPECT_NE(kernel(), nullptr);

  const auto decipher = [](const char* source) {
    return std::unique_ptr<unsigned char, decltype(&std::free)>(
        DecryptKernel(reinterpret_cast<const unsigned char*>(source)), &std::free);
  };
  EXPECT_STREQ(reinterpret_cast<char*>(decipher(kEnciphered).get()),
               "\n\n\n\n__kernel void deciphered(__global int* p) {}");
  EXPECT_STREQ(reinterpret_cast<char*>(decipher("VLXENCRYPT\0\0\0\0").get()), "");
  EXPECT_EQ(Output({"VLXENCRYPT\x14\x01\x02\x03"}, "any"),
            "Error: DecryptKernel: payload_len=50462996 is not multiple of 16\n"
            "CreateKernel: Create program fail -30\n");
  EXPECT_FALSE(IsEncryptKernel("VLXENCRYP"));
  EXPECT_FALSE(IsEncryptKernel("VLXENCRYPS"));
}

TEST_F(RuntimeKernelCreationTest, SourcesThatGiveNoKernelAreReported) {
  std::cout << std::hex;  // the host's own business
  EXPECT_EQ(Output({}, "k"), "CreateKernel: Create program fail -30\n");
  std::cout << std::dec;
  EXPECT_EQ(Output({nullptr}, "k"), "CreateKernel: Create program fail -30\n");

  const char* option = std::getenv("VLXNN_ZELK_KERNEL_OPTION");
  const std::string options = std::string("-DX ") + (option != nullptr ? option : "");
  const std::string start =
      "CreateKernel: Build OpenCL program completed, kernel:k, cl_flags:" + options +
      "\n==== BUILD LOG START ====\n";
  const std::string end = "\n==== BUILD LOG END ====\n";
  EXPECT_EQ(Output({"kernel void k() {"}, "k"),
            start + "error: unbalanced braces\noptions: " + options + end +
                "===== CreateKernel: Build program fail -11\n");
  EXPECT_EQ(Output({"kernel void other() {}"}, "k"),
            start + end + "CreateKernel: Create kernel fail -46\n");
  EXPECT_EQ(kernel(), nullptr);
}

}  // namespace
}  // namespace brivon::zelk::ops::test
