/*
 * Reads and writes numbers, and tells whether a large one changed when it was read. Reading scales
 * the digits by one power of ten if that is exact, and otherwise leaves the text to
 * read_carefully, which also copes with exponent marks that the library doesn't know. Writing
 * splits a value below 1e15 into its whole part and a fraction and prints both from a table of
 * four-digit groups. Values that this doesn't give back, or that may be shorter with an exponent,
 * go through std::to_chars and write_decimal.
 */
#include <veld/part21/numerals.h>

#include <veld/part21/scan.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <string>
#if defined(VELD_FAST_FLOAT)
#include <fast_float/fast_float.h>
#endif

namespace p21 {

namespace {

#if defined(VELD_FAST_FLOAT)
using fast_float::from_chars;
#else
using std::from_chars;
#endif

constexpr double powers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                             1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
constexpr int largest_exact_power = 22;
constexpr std::uint64_t exact_integers = std::uint64_t{1} << 53;

constexpr int sure_digits = 15;  // two decimals of so many digits are never the same double

char* copy(char* out, const char* text, int length) {
    std::memcpy(out, text, static_cast<std::size_t>(length));
    return out + length;
}

char* zeros(char* out, int count) {
    std::memset(out, '0', static_cast<std::size_t>(count));
    return out + count;
}

// The digits times ten to the power of `point - count`, the shorter way of the two.
char* write_decimal(char* out, const char* digits, int count, int point) {
    int fixed = point <= 0 ? 2 - point + count : (point > count ? point : count) + 1;
    int exponent = point - 1;
    int exponent_length = exponent > 99 || exponent < -99 ? 5 : 4;
    // On a tie the plain form wins: 0.0001 and 1.E-04 both have 6 characters, while 1.E-05 is
    // shorter than 0.00001.
    if (fixed > count + 1 + exponent_length) {
        *out++ = digits[0];
        *out++ = '.';
        out = copy(out, digits + 1, count - 1);
        *out++ = 'E';
        *out++ = exponent < 0 ? '-' : '+';
        unsigned size = static_cast<unsigned>(exponent < 0 ? -exponent : exponent);
        if (size > 99) *out++ = static_cast<char>('0' + size / 100);
        *out++ = static_cast<char>('0' + size / 10 % 10);
        *out++ = static_cast<char>('0' + size % 10);
        return out;
    }
    if (point <= 0) {
        *out++ = '0';
        *out++ = '.';
        return copy(zeros(out, -point), digits, count);
    }
    if (point >= count) {
        out = zeros(copy(out, digits, count), point - count);
        *out++ = '.';
        return out;
    }
    out = copy(out, digits, point);
    *out++ = '.';
    return copy(out, digits + point, count - point);
}

// As the standard library does; false when no double can hold the number.
bool read_carefully(const char* p, const char* end, double& value) {
    auto result = from_chars(p, end, value);
    // An infinite result counts as a failure even if the library reports no error for it.
    if (result.ec != std::errc() || std::isinf(value)) return false;
    if (result.ptr == end) return true;
    std::string usual(p, end);  // it stopped at a 'D'
    std::replace_if(usual.begin(), usual.end(), is_exponent_mark, 'E');
    // The copy has E as its only mark, so the library reads it to the end and this goes no deeper.
    return read_carefully(usual.data(), usual.data() + usual.size(), value);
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
        exponent = static_cast<int>(fraction - p);
    }
    if (length == 0) return false;
    if (is_exponent_mark(*p)) {
        const char* sign = ++p;
        if (*p == '-' || *p == '+') ++p;
        if (!is_digit(*p)) return false;
        int written = 0;
        for (; is_digit(*p); ++p)
            if (written < 100000) written = written * 10 + (*p - '0');
        exponent += *sign == '-' ? -written : written;
    }
    // Both the digits and the power of ten are exact doubles, so one operation rounds correctly.
    if (length < 20 && mantissa < exact_integers && exponent >= -largest_exact_power &&
        exponent <= largest_exact_power) {
        // 1.5D3 comes here with mantissa 15 and exponent -1 + 3 = 2, which gives 15 * 100 = 1500.
        auto exact = static_cast<double>(mantissa);
        exact = exponent < 0 ? exact / powers[-exponent] : exact * powers[exponent];
        value = negative ? -exact : exact;
        return true;
    }
    if (*first == '+') ++first;
    double parsed = 0;
    if (!read_carefully(first, p, parsed)) {
        // Tells too small from too large. 0.5E-400 has length 2 and exponent -401, so it is below
        // 1 and becomes a zero that keeps the sign; a number that may be above 1 fails.
        if (exponent > 0 || -exponent < length) return false;
        parsed = negative ? -0.0 : 0.0;  // smaller than any
    }
    value = parsed;
    return true;
}

// Without sign, point and the zeros around them.
static std::string significant_digits(const char* p, const char* end) {
    // 0012.500E3 gives 125. The exponent can be left out because is_rounded compares a text with
    // the value read from it, so the sizes agree anyway.
    std::string digits;
    for (; p != end && !is_exponent_mark(*p); ++p)
        if (is_digit(*p) && (*p != '0' || !digits.empty())) digits += *p;
    return digits.erase(digits.find_last_not_of('0') + 1);
}

bool is_rounded(const char* begin, const char* end, double value) {
    if (std::fabs(value) < exact_integers) return false;
    char exact[longest_whole_number];
    // 9007199254740993 is read as 9007199254740992, so the digits differ and it was rounded. 1E22
    // is exact: its value is written with 22 zeros, and without them both sides are 1.
    return significant_digits(begin, end) != significant_digits(exact, write_whole(exact, value));
}

bool read_integer(const char*& p, int& value) {
    const char* first = p;
    bool negative = *p == '-';
    if (negative || *p == '+') ++p;
    const char* digits = p;
    std::int64_t size = 0;
    for (; is_digit(*p); ++p)
        if (size <= INT_MAX) size = size * 10 + (*p - '0');
    if (p == digits) return false;
    if (*p == '.' || is_exponent_mark(*p)) {
        p = first;
        double real;
        if (!read_real(p, real) || !(real >= INT_MIN && real <= INT_MAX) || real != std::floor(real)) return false;
        // The text -0. is read as -0.0, which also equals 0, so the sign has to come from the
        // text.
        if (real == 0 && negative) return false;  // no whole number has this sign
        value = static_cast<int>(real);
        return true;
    }
    if (negative) size = -size;
    if (size < INT_MIN || size > INT_MAX) return false;
    value = static_cast<int>(size);
    return true;
}

namespace {

// All groups of four digits.
struct Groups {
    char text[10000][4] = {};
    constexpr Groups() {
        for (int i = 0; i < 10000; ++i)
            for (int k = 3, rest = i; k >= 0; --k, rest /= 10) text[i][k] = static_cast<char>('0' + rest % 10);
    }
};
constexpr Groups groups;

char* write_group(char* out, std::uint32_t value) {
    std::memcpy(out, groups.text[value], 4);
    return out + 4;
}

char* write_first_group(char* out, std::uint32_t value) {
    int zeros = (value < 10) + (value < 100) + (value < 1000);
    // Copies four characters though fewer may count: for 42 these are 42 and the first two of the
    // next group, and out moves by 2. The last group has no leading zeros, so the copy never
    // leaves the table, but out needs room for all four.
    std::memcpy(out, groups.text[value] + zeros, 4);
    return out + 4 - zeros;
}

}  // namespace

char* write_integer(char* out, std::uint64_t value) {
    if (value < 10000) return write_first_group(out, static_cast<std::uint32_t>(value));
    // 123456789 is split into 12345 and 6789, and 12345 into 1 and 2345. Only the very first group
    // drops its leading zeros.
    out = value < 100000000 ? write_first_group(out, static_cast<std::uint32_t>(value / 10000))
                            : write_integer(out, value / 10000);
    return write_group(out, static_cast<std::uint32_t>(value % 10000));
}

char* write_real(char* out, double value) {
    if (std::signbit(value)) {
        *out++ = '-';
        value = -value;
    }
    // Most numbers were typed or rounded by somebody: scaled up to 15 digits they are whole. As no other decimal of
    // so many digits is the same double, it is the shortest.
    if (value < 1e15) {
        auto whole = static_cast<std::int64_t>(value);
        int length = (whole >= 1) + (whole >= 10) + (whole >= 100) + (whole >= 1000) + (whole >= 10000);
        if (length == 5)
            while (value >= powers[length]) ++length;
        int places = sure_digits - length;
        auto scaled = static_cast<std::int64_t>(value * powers[places] + 0.5);
        std::int64_t fraction = scaled - whole * static_cast<std::int64_t>(powers[places]);
        // True where the plain form can't be the longer one. A whole 100000. would lose to 1.E+05,
        // and below 0.001 the zeros behind the point may cost more than an exponent, so there
        // write_decimal has to compare.
        bool fixed_is_short = fraction ? value >= 0.001 : whole < 100000;
        // The quotient is what reading the decimal gives. The test also refuses a value that
        // rounding has carried up to the next whole number, so the fraction printed below stays
        // under 1.
        if (fixed_is_short && static_cast<double>(scaled) / powers[places] == value) {
            out = write_integer(out, static_cast<std::uint64_t>(whole));
            *out++ = '.';
            if (!fraction) return out;
            // Sixteen digits, four at a time.
            constexpr std::int64_t last_twelve = 1000000000000;
            // Fills the fraction up to 16 places. For 0.00125 it grows from 1250000000000 to
            // 12500000000000, whose groups are 0012 and 5000; without the zeros at the end 0.00125
            // is left.
            fraction *= static_cast<std::int64_t>(powers[length + 1]);
            for (; fraction; fraction = fraction % last_twelve * 10000)
                out = write_group(out, static_cast<std::uint32_t>(fraction / last_twelve));
            while (out[-1] == '0') --out;
            return out;
        }
    }
    char digits[longest_number];
    char text[longest_number];
    char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific).ptr;
    char* exponent = text;
    int count = 0;
    for (; *exponent != 'e'; ++exponent)
        if (*exponent != '.') digits[count++] = *exponent;
    int power = 0;
    std::from_chars(exponent[1] == '+' ? exponent + 2 : exponent + 1, end, power);
    // For 1.25e-05 the digits are 125 and the power is -5. The point stands behind the first digit
    // there, while write_decimal counts from before it, hence the 1.
    return write_decimal(out, digits, count, power + 1);
}

char* write_whole(char* out, double value) {
    if (value != std::floor(value)) return write_real(out, value);
    // The fixed form writes a whole value with all its digits, without point or exponent: 1e20
    // takes 21 characters. The caller's buffer must have room for longest_whole_number of them, as
    // that is the limit given here.
    return std::to_chars(out, out + longest_whole_number, value, std::chars_format::fixed).ptr;
}

}  // namespace p21
