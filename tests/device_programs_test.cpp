#include <dlfcn.h>
#include <elf.h>
#include <gtest/gtest.h>
#include <link.h>

#include <cstring>
#include <fstream>
#include <set>
#include <sstream>
#include <string>

#include "zelk/kernel_binaries.h"

namespace brivon::zelk::ops {
namespace {

// The functions that an executable program defines.
std::set<std::string> Functions(const unsigned char* program, std::size_t size) {
  Elf32_Ehdr header;
  std::memcpy(&header, program, sizeof header);
  std::set<std::string> names;
  auto section = [&](std::size_t index) {
    Elf32_Shdr found{};
    std::size_t offset = header.e_shoff + index * sizeof found;
    if (offset + sizeof found <= size) std::memcpy(&found, program + offset, sizeof found);
    return found;
  };
  for (int i = 0; i < header.e_shnum; ++i) {
    Elf32_Shdr symbols = section(i);
    if (symbols.sh_type != SHT_SYMTAB) continue;
    Elf32_Shdr texts = section(symbols.sh_link);
    for (Elf32_Word at = 0; at < symbols.sh_size; at += sizeof(Elf32_Sym)) {
      Elf32_Sym symbol;
      std::memcpy(&symbol, program + symbols.sh_offset + at, sizeof symbol);
      if (ELF32_ST_TYPE(symbol.st_info) != STT_FUNC || symbol.st_shndx == SHN_UNDEF) continue;
      names.insert(reinterpret_cast<const char*>(program) + texts.sh_offset + symbol.st_name);
    }
  }
  return names;
}

TEST(DevicePrograms, EveryListedProgramIsExportedWellFormed) {
  std::ifstream list(ZELK_PROGRAM_LIST);
  std::string line;
  int count = 0;
  while (std::getline(list, line)) {
    SCOPED_TRACE(line);
    std::string name, kind, size_text;
    std::istringstream(line) >> name >> kind >> size_text;
    const std::string scope = "brivon::zelk::ops::";
    if (name.starts_with(scope)) {
      name = name.substr(scope.size());
      name = "_ZN6brivon4zelk3ops" + std::to_string(name.size()) + name + "E";
    }
    const auto* program = static_cast<const unsigned char*>(dlsym(RTLD_DEFAULT, name.c_str()));
    ASSERT_NE(program, nullptr);
    ++count;
    Dl_info info;
    const ElfW(Sym)* symbol = nullptr;
    ASSERT_NE(dladdr1(program, &info, (void**)&symbol, RTLD_DL_SYMENT), 0);
    const char* body = reinterpret_cast<const char*>(program) + (kind == "header" ? 32 : 52);
    if (size_text != "-" && std::string_view(body, 8) == "stand-in") {
      EXPECT_EQ(symbol->st_size, std::stoul(size_text));
    }
    if (kind == "header") {
      std::uint32_t words[8];
      std::memcpy(words, program, sizeof words);
      EXPECT_EQ(words[0], 0x04000011u);
      EXPECT_EQ(words[1], symbol->st_size);
      EXPECT_EQ(words[4] | words[5] | words[6] | words[7], 0u);
    } else {
      Elf32_Ehdr header;
      std::memcpy(&header, program, sizeof header);
      EXPECT_EQ(std::memcmp(header.e_ident,
                            "\x7f"
                            "ELF\1\1",
                            6),
                0);
      EXPECT_EQ(header.e_type, ET_EXEC);
      EXPECT_EQ(header.e_machine, EM_RISCV);
      EXPECT_EQ(header.e_entry, 0u);
      EXPECT_EQ(Functions(program, symbol->st_size),
                (std::set<std::string>{"kernel_entry", "kernel_wrapper"}));
    }
  }
  EXPECT_GE(count, 1479);  // that hosts know
}

TEST(DevicePrograms, SizesAreKnownWhenCompiling) {
  const auto size_in_header = [](const unsigned char* program) {
    std::uint32_t size;
    std::memcpy(&size, program + 4, sizeof size);
    return size;
  };
  EXPECT_EQ(sizeof vlxapi_tile_exp_f32f32_l1_bin, size_in_header(vlxapi_tile_exp_f32f32_l1_bin));
  EXPECT_EQ(sizeof fill_u8_l1_bin, size_in_header(fill_u8_l1_bin));
  static_assert(sizeof(::empty_test_bin) == 612 && sizeof(ops::empty_test_bin) == 612);
  EXPECT_EQ(std::memcmp(::empty_test_bin, ops::empty_test_bin, 612), 0);
}

}  // namespace
}  // namespace brivon::zelk::ops
