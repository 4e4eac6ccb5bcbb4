// Numbers as exchange files write them.
#pragma once

#include <cstdint>

namespace p21 {

// The number at p, with or without a point; p moves past it. False when there is none or no double can hold it.
bool read_real(const char*& p, double& value);

// The same for whole numbers, which may be written with a point and an exponent, too. False for those beyond an int.
bool read_integer(const char*& p, int& value);

// Whether the value that was read from this text is another whole number than stands there.
bool is_rounded(const char* begin, const char* end, double value);

// Room that each of the functions below needs; the number itself is shorter.
inline constexpr int longest_number = 64;

// The shortest text that reads back to the same value, with a point; returns its end. The value must be finite.
char* write_real(char* out, double value);
// Without a point when it is a whole number. It can take more room.
char* write_whole(char* out, double value);
inline constexpr int longest_whole_number = 320;
char* write_integer(char* out, std::uint64_t value);

}  // namespace p21
