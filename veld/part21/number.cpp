/*
 * Reads and writes numbers, with a short way for common ones and the standard library for the
 * rest. Reading gathers the digits in an integer and scales it by one power of ten; where that may
 * not be exact, std::from_chars reads the same text again. Writing looks for a decimal of 15
 * digits that gives the value back, and otherwise takes the digits of std::to_chars. The readers
 * get no end, so a character that can't belong to the number must follow it, and on failure p
 * stays where they stopped.
 */
#include <veld/part21/number.h>

#include <veld/part21/scan.h>

#include <charconv>
#include <climits>
#include <cmath>

namespace p21 {

namespace {

constexpr double powers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                             1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
// The last power of ten that a double holds exactly, as 5 to the power of 22 still fits into 53
// bits.
constexpr int largest_exact_power = 22;
constexpr std::uint64_t exact_integers = std::uint64_t{1} << 53;

constexpr int sure_digits = 15;  // two decimals of so many digits are never the same double

// Copies of a fixed size are faster; there is room for them in every buffer here.
constexpr int most_digits = 20;
char* copy_digits(char* out, const char* digits, int count) {
    // Writes 20 characters whatever the count, so later parts must be written after it, over the
    // surplus, and both sides need that much room.
    std::memcpy(out, digits, most_digits);
    return out + count;
}

void write_eight(char* out, std::uint32_t value) {
    static constexpr char pairs[] =
        "00010203040506070809101112131415161718192021222324252627282930313233343536373839404142434445464748495051525354"
        "555657585960616263646566676869707172737475767778798081828384858687888990919293949596979899";
    std::uint32_t high = value / 10000, low = value % 10000;
    std::memcpy(out, pairs + high / 100 * 2, 2);
    std::memcpy(out + 2, pairs + high % 100 * 2, 2);
    std::memcpy(out + 4, pairs + low / 100 * 2, 2);
    std::memcpy(out + 6, pairs + low % 100 * 2, 2);
}

// The digits times ten to the power of `point - count`, the shorter way of the two.
char* write_decimal(char* out, const char* digits, int count, int point) {
    if (point > 0 && point < count) {
        std::memcpy(out, digits, most_digits);
        out[point] = '.';
        return copy_digits(out + point + 1, digits + point, count - point);
    }
    int fixed = point <= 0 ? 2 - point + count : point + 1;
    int exponent = point - 1;
    int exponent_length = exponent > 99 || exponent < -99 ? 5 : 4;
    // The digit 1 with point 6 takes 7 characters as 100000. and 6 as 1.E+05, so it gets the
    // exponent. With point -3 both forms take 6 and it stays 0.0001. What passes here needs at
    // most four extra zeros, well within one copy.
    if (fixed > count + 1 + exponent_length) {
        *out++ = digits[0];
        *out++ = '.';
        out = copy_digits(out, digits + 1, count - 1);
        *out++ = 'E';
        *out++ = exponent < 0 ? '-' : '+';
        unsigned size = static_cast<unsigned>(exponent < 0 ? -exponent : exponent);
        if (size > 99) *out++ = static_cast<char>('0' + size / 100);
        *out++ = static_cast<char>('0' + size / 10 % 10);
        *out++ = static_cast<char>('0' + size % 10);
        return out;
    }
    static constexpr char zeros[most_digits + 1] = "00000000000000000000";
    if (point <= 0) {
        *out++ = '0';
        *out++ = '.';
        return copy_digits(copy_digits(out, zeros, -point), digits, count);
    }
    out = copy_digits(copy_digits(out, digits, count), zeros, point - count);
    *out++ = '.';
    return out;
}

}  // namespace

bool read_real(const char*& p, double& value) {
    const char* first = p;
    bool negative = *p == '-';
    if (negative || *p == '+') ++p;
    const char* digits = p;
    std::uint64_t mantissa = 0;
    while (is_digit(*p)) mantissa = mantissa * 10 + static_cast<unsigned>(*p++ - '0');
    auto length = p - digits;
    int exponent = 0;
    if (*p == '.') {
        const char* fraction = ++p;
        while (is_digit(*p)) mantissa = mantissa * 10 + static_cast<unsigned>(*p++ - '0');
        length += p - fraction;
        // This is -1 for 12.5, whose mantissa is 125. With E-3 behind it the sum is -4, and 125 /
        // 1e4 gives 0.0125.
        exponent = static_cast<int>(fraction - p);
    }
    if (length == 0) return false;
    if ((*p | 0x20) == 'e') {
        const char* sign = ++p;
        if (*p == '-' || *p == '+') ++p;
        if (!is_digit(*p)) return false;
        int written = 0;
        for (; is_digit(*p); ++p)
            if (written < 100000) written = written * 10 + (*p - '0');
        exponent += *sign == '-' ? -written : written;
    }
    // Both the digits and the power of ten are exact doubles, so one operation rounds correctly.
    if (length < 20 && mantissa < exact_integers && exponent >= -largest_exact_power && exponent <= largest_exact_power) {
        auto exact = static_cast<double>(mantissa);
        exact = exponent < 0 ? exact / powers[-exponent] : exact * powers[exponent];
        value = negative ? -exact : exact;
        return true;
    }
    if (*first == '+') ++first;
    double parsed = 0;
    if (std::from_chars(first, p, parsed).ec != std::errc()) {
        // The number is below ten to the power of length + exponent. If that is at most 1, it
        // can't have been too large, so it was too small: 1E-400, with length 1 and exponent -400,
        // becomes zero, while 1E400 fails.
        if (exponent > 0 || -exponent < length) return false;
        parsed = negative ? -0.0 : 0.0;  // smaller than any
    }
    value = parsed;
    return true;
}

bool read_integer(const char*& p, int& value) {
    const char* first = p;
    bool negative = *p == '-';
    if (negative || *p == '+') ++p;
    const char* digits = p;
    std::int64_t size = 0;
    // The size stops growing once it is above INT_MAX, which is enough for the range check and
    // can't overflow, but p still passes the remaining digits.
    for (; is_digit(*p); ++p)
        if (size <= INT_MAX) size = size * 10 + (*p - '0');
    if (p == digits) return false;
    if (*p == '.' || (*p | 0x20) == 'e') {
        p = first;
        double real;
        if (!read_real(p, real) || !(real >= INT_MIN && real <= INT_MAX) || real != std::floor(real)) return false;
        value = static_cast<int>(real);
        return true;
    }
    if (negative) size = -size;
    if (size < INT_MIN || size > INT_MAX) return false;
    value = static_cast<int>(size);
    return true;
}

char* write_integer(char* out, std::uint64_t value) {
    constexpr std::uint32_t limit = 100000000;
    // 1234567890 is written as 12 and then 34567890. The last eight digits keep their leading
    // zeros, which 100000005 needs.
    if (value >= limit) {
        out = write_integer(out, value / limit);
        write_eight(out, static_cast<std::uint32_t>(value % limit));
        return out + 8;
    }
    auto small = static_cast<std::uint32_t>(value);
    int count = 1 + (small >= 10) + (small >= 100) + (small >= 1000) + (small >= 10000) + (small >= 100000) +
                (small >= 1000000) + (small >= 10000000);
    char digits[16];
    write_eight(digits, small);
    // Copies eight characters for any count, so out needs that much room even for one digit. For
    // 42 the copy starts at the seventh digit, and out moves by 2.
    std::memcpy(out, digits + 8 - count, 8);
    return out + count;
}

char* write_real(char* out, double value) {
    if (std::signbit(value)) {
        *out++ = '-';
        value = -value;
    }
    if (value < 100000 && value == static_cast<int>(value)) {
        out = write_integer(out, static_cast<std::uint64_t>(value));
        *out++ = '.';
        return out;
    }
    char digits[2 * most_digits];
    // Most numbers were typed or rounded by somebody: scaled up to 15 digits they are whole. As no other decimal of
    // so many digits is the same double, it is the shortest.
    if (value >= 1e-8 && value < 1e15) {
        // Digits before the point and places make 15 together: 123.45 gets 12 places. Zeros behind
        // the point don't count, so 0.00123 gets 17. From 1e-8 on, 22 places suffice, which is
        // where the powers end.
        int places = sure_digits;
        if (value >= 1)
            for (int i = 1; --places && value >= powers[i]; ++i) {}
        else
            while (places < largest_exact_power && value * powers[places] < powers[sure_digits - 1]) ++places;
        auto scaled = static_cast<std::uint64_t>(value * powers[places] + 0.5);
        // Both operands are exact doubles, so the quotient is what reading this decimal gives. If
        // it isn't the value, 15 digits are too few.
        if (static_cast<double>(scaled) / powers[places] == value) {
            write_eight(digits, static_cast<std::uint32_t>(scaled / 100000000));
            write_eight(digits + 8, static_cast<std::uint32_t>(scaled % 100000000));
            int first = 0, end = 16;
            while (digits[first] == '0') ++first;
            while (digits[end - 1] == '0') --end;
            // 123.45 was scaled to 123450000000000 and stands in digits as 0123450000000000.
            // Without the outer zeros 12345 is left, first is 1, and the point is 16 - 1 - 12 = 3.
            return write_decimal(out, digits + first, end - first, 16 - first - places);
        }
    }
    char text[longest_number];
    char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific).ptr;
    char* exponent = text;
    int count = 0;
    for (; *exponent != 'e'; ++exponent)
        if (*exponent != '.') digits[count++] = *exponent;
    int power = 0;
    std::from_chars(exponent[1] == '+' ? exponent + 2 : exponent + 1, end, power);
    return write_decimal(out, digits, count, power + 1);
}

char* write_whole(char* out, double value) {
    // Below 1e18 a whole value fits into 64 bits and is written without a point. A larger one
    // looks as write_real leaves it.
    if (value == std::floor(value) && std::fabs(value) < 1e18) {
        auto whole = static_cast<std::int64_t>(value);
        return std::to_chars(out, out + longest_number, whole).ptr;
    }
    return write_real(out, value);
}

}  // namespace p21
