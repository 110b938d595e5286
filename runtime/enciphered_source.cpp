#include "zelk/enciphered_source.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "framework/log.h"
#include "source_key.h"
#ifdef ZELK_SOURCE_KEY
#include <mbedtls/aes.h>
#endif

using brivon::zelk::ops::PrintLine;

namespace {

constexpr char kMarker[] = "VLXENCRYPT";
constexpr size_t kMarkerLength = sizeof kMarker - 1;

}  // namespace

bool IsEncryptKernel(const unsigned char* source) {
  return IsEncryptKernel(reinterpret_cast<const char*>(source));
}

bool IsEncryptKernel(const char* source) {
  return std::strncmp(source, kMarker, kMarkerLength) == 0;
}

#ifdef ZELK_SOURCE_KEY
namespace {

constexpr size_t kHeaderLength = kMarkerLength + 4;
constexpr uint32_t kBlockLength = 16;
constexpr size_t kOverwrittenLength = 4;  // what enciphering put before the text

uint32_t PayloadLength(const unsigned char* source) {
  const unsigned char* bytes = source + kMarkerLength;
  return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t{bytes[3]} << 24;
}

}  // namespace

unsigned char* DecryptKernel(const unsigned char* source) {
  const uint32_t length = PayloadLength(source);
  if (length % kBlockLength != 0) {
    PrintLine("Error: DecryptKernel: payload_len=", length, " is not multiple of ", kBlockLength);
    return nullptr;
  }
  auto* text = static_cast<unsigned char*>(std::malloc(size_t{length} + 1));
  if (text == nullptr) {
    PrintLine("Error: DecryptKernel: kernelSource malloc fail!");
    return nullptr;
  }
  std::memcpy(text, source + kHeaderLength, length);
  text[length] = '\0';

  // Expanded once: the first expansion of a process also fills tables that all threads share.
  static mbedtls_aes_context key;
  [[maybe_unused]] static const int expanded = [] {
    mbedtls_aes_init(&key);
    return mbedtls_aes_setkey_dec(&key, zelk_source_key.data(), 128);
  }();
  for (size_t block = 0; block < length; block += kBlockLength) {
    mbedtls_aes_crypt_ecb(&key, MBEDTLS_AES_DECRYPT, text + block, text + block);
  }

  if (length > 0) std::memset(text, '\n', kOverwrittenLength);
  return text;
}
#else
unsigned char* DecryptKernel(const unsigned char*) {
  PrintLine("Error: DecryptKernel: the library was built without a key!");
  return nullptr;
}
#endif
