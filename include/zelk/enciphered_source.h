// Enciphered kernel sources, as hosts pass them in: the marker "VLXENCRYPT", the payload's length
// in four bytes, little-endian, and the payload, enciphered with AES-128 in ECB mode: four bytes of
// any value, the text, and NULs up to a multiple of 16 bytes; no other padding.
#pragma once

// Whether the text starts with the marker.
bool IsEncryptKernel(const unsigned char* source);
bool IsEncryptKernel(const char* source);

// The text of a marked source behind four line feeds, to be released with free(); null after a
// message when there is none.
unsigned char* DecryptKernel(const unsigned char* source);
