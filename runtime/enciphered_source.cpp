#include "zelk/enciphered_source.h"

#include <mbedtls/aes.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <iostream>

#include "source_key.h"

namespace {

constexpr char kMarker[] = "VLXENCRYPT";
constexpr size_t kMarkerLength = sizeof kMarker - 1;
constexpr size_t kHeaderLength = kMarkerLength + 4;
constexpr uint32_t kBlockLength = 16;
constexpr size_t kOverwrittenLength = 4;  // what enciphering put before the text

[[maybe_unused]] uint32_t PayloadLength(const unsigned char* source) {
  const unsigned char* bytes = source + kMarkerLength;
  return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t{bytes[3]} << 24;
}

}  // namespace

bool IsEncryptKernel(const unsigned char* source) {
  return IsEncryptKernel(reinterpret_cast<const char*>(source));
}

bool IsEncryptKernel(const char* source) {
  return std::strncmp(source, kMarker, kMarkerLength) == 0;
}

unsigned char* DecryptKernel(const unsigned char* source) {
  if constexpr (zelk_source_key.empty()) {
    std::cout << "Error: DecryptKernel: the library was built without a key!" << std::endl;
    return nullptr;
  } else {
    const uint32_t length = PayloadLength(source);
    if (length % kBlockLength != 0) {
      std::cout << "Error: DecryptKernel: payload_len=" << length << " is not multiple of "
                << kBlockLength << std::endl;
      return nullptr;
    }
    auto* text = static_cast<unsigned char*>(std::malloc(size_t{length} + 1));
    if (text == nullptr) {
      std::cout << "Error: DecryptKernel: kernelSource malloc fail!" << std::endl;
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
}
