/*
 * Turns the raw text between the quotes of an exchange file into UTF-8 and back. decode_text takes
 * out line breaks first; decode then walks the text, leaves long directives to read_wide and
 * writes characters by append. A backslash that begins nothing it can read makes it start again
 * with the short directives switched off. encode_text goes the other way and has at most one long
 * directive open at a time. Both directions and make_utf8 rely on next_character to tell what is
 * UTF-8.
 */
#include <veld/part21/text.h>

#include <algorithm>
#include <iterator>

namespace p21 {

namespace {

// The upper half of the alphabets that \PB\ to \PI\ choose (ISO 8859-2 to 8859-9); \PA\ is ISO 8859-1, whose
// characters are numbered alike in Unicode.
constexpr char16_t none = u'\uFFFD';
// Indexed by the directive's letter less 'B', then by the character code less 0xA0, so the order
// of the characters is what gives them their meaning. Gaps hold `none`, to keep those behind them
// in place.
constexpr const char16_t* alphabets[] = {
    u"\u00A0Ą˘Ł¤ĽŚ§¨ŠŞŤŹ\u00ADŽŻ°ą˛ł´ľśˇ¸šşťź˝žżŔÁÂĂÄĹĆÇČÉĘËĚÍÎĎĐŃŇÓÔŐÖ×ŘŮÚŰÜÝŢßŕáâăäĺćçčéęëěíîďđńňóôőö÷řůúűüý"
    u"ţ˙",
    u"\u00A0Ħ˘£¤\uFFFDĤ§¨İŞĞĴ\u00AD\uFFFDŻ°ħ²³´µĥ·¸ışğĵ½\uFFFDżÀÁÂ\uFFFDÄĊĈÇÈÉÊËÌÍÎÏ\uFFFDÑÒÓÔĠÖ×ĜÙÚÛÜŬŜßàáâ"
    u"\uFFFDäċĉçèéêëìíîï\uFFFDñòóôġö÷ĝùúûüŭŝ˙",
    u"\u00A0ĄĸŖ¤ĨĻ§¨ŠĒĢŦ\u00ADŽ¯°ą˛ŗ´ĩļˇ¸šēģŧŊžŋĀÁÂÃÄÅÆĮČÉĘËĖÍÎĪĐŅŌĶÔÕÖ×ØŲÚÛÜŨŪßāáâãäåæįčéęëėíîīđņōķôõö÷øųúûüũ"
    u"ū˙",
    u"\u00A0ЁЂЃЄЅІЇЈЉЊЋЌ\u00ADЎЏАБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя№ёђѓєѕіїјљњћќ§"
    u"ўџ",
    u"\u00A0\uFFFD\uFFFD\uFFFD¤\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\u060C\u00AD\uFFFD\uFFFD\uFFFD\uFFFD"
    u"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\u061B\uFFFD\uFFFD\uFFFD\u061F\uFFFD\u0621\u0622"
    u"\u0623\u0624\u0625\u0626\u0627\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F\u0630\u0631\u0632\u0633"
    u"\u0634\u0635\u0636\u0637\u0638\u0639\u063A\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\u0640\u0641\u0642\u0643\u0644"
    u"\u0645\u0646\u0647\u0648\u0649\u064A\u064B\u064C\u064D\u064E\u064F\u0650\u0651\u0652\uFFFD\uFFFD\uFFFD"
    u"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD",
    u"\u00A0‘’£€₯¦§¨©\u037A«¬\u00AD\uFFFD―°±²³΄΅Ά·ΈΉΊ»Ό½ΎΏΐΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡ\uFFFDΣΤΥΦΧΨΩΪΫάέήίΰαβγδεζηθικλμνξ"
    u"οπρςστυφχψωϊϋόύώ\uFFFD",
    u"\u00A0\uFFFD¢£¤¥¦§¨©×«¬\u00AD®¯°±²³´µ¶·¸¹÷»¼½¾\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD"
    u"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD"
    u"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD‗\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8\u05D9\u05DA"
    u"\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9\u05EA\uFFFD"
    u"\uFFFD\u200E\u200F\uFFFD",
    u"\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏĞÑÒÓÔÕÖ×ØÙÚÛÜİŞßàáâãäåæçèéêëìíîïğñòóôõö÷øùúûüı"
    u"şÿ",
};

void append(std::string& text, char32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    // U+20AC needs two more bytes: the lead is 0xE0 | 2, and 0x82 and 0xAC follow.
    int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    static constexpr unsigned char leads[] = {0, 0xC0, 0xE0, 0xF0};
    text += static_cast<char>(leads[more] | character >> (6 * more));
    while (more--) text += static_cast<char>(0x80 | (character >> (6 * more) & 0x3F));
}

// The UTF-8 character at p, or 0 when there is none; p moves past it.
char32_t next_character(const char*& p, const char* end) {
    auto lead = static_cast<unsigned char>(*p);
    int more = lead < 0x80 ? 0 : lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
    char32_t character = more == 0 ? lead : lead & (0x3F >> more);
    // Bytes below 0xC2 only continue a character or would begin one written too long. On failure p
    // stays where it is, so the caller chooses how to go on. A NUL gives 0 as well, but p moves
    // past it.
    if ((lead >= 0x80 && lead < 0xC2) || lead > 0xF4 || end - p <= more) return 0;
    for (int i = 1; i <= more; ++i) {
        auto next = static_cast<unsigned char>(p[i]);
        if ((next & 0xC0) != 0x80) return 0;
        character = character << 6 | (next & 0x3F);
    }
    static constexpr char32_t smallest[] = {0, 0x80, 0x800, 0x10000};
    // Refuses what a shorter form could write, such as E0 80 80, and the halves of surrogate
    // pairs.
    if (character < smallest[more] || character > 0x10FFFF || (character >= 0xD800 && character < 0xE000)) return 0;
    p += more + 1;
    return character;
}

// The number that `count` hexadecimal digits at p write; false when there are not so many.
bool read_hex(const char* p, const char* end, int count, char32_t& number) {
    if (end - p < count) return false;
    number = 0;
    for (int i = 0; i < count; ++i) {
        int digit = hex_digit(p[i]);
        if (digit < 0) return false;
        number = number << 4 | static_cast<unsigned>(digit);
    }
    return true;
}

bool starts_with(const char* p, const char* end, const char* what) {
    for (; *what; ++p, ++what)
        if (p >= end || *p != *what) return false;
    return true;
}

// Characters of 4 or 8 digits each up to \X0\. Null when it is not that; `sound` turns false when it is, but holds
// what is no character.
const char* read_wide(const char* p, const char* end, int digits, std::string& text, bool& sound) {
    std::size_t before = text.size();
    char32_t character, high = 0;
    bool good = true;
    for (; read_hex(p, end, digits, character); p += digits) {
        // The second half of a UTF-16 pair. D83D and DE00 give 0x10000 + (0x3D << 10) + 0x200 =
        // 0x1F600. A wrong second half makes `good` false, so the number computed from it is not
        // appended.
        if (high) {
            good &= character >= 0xDC00 && character < 0xE000;
            character = 0x10000 + ((high - 0xD800) << 10) + (character - 0xDC00);
            high = 0;
        } else if (character >= 0xD800 && character < 0xDC00 && digits == 4) {
            high = character;
            continue;
        }
        good &= character != 0 && character <= 0x10FFFF && !(character >= 0xD800 && character < 0xE000);
        if (good) append(text, character);
    }
    // Without the closing directive the digits were ordinary text, so what they added is taken
    // back and `sound` is left alone.
    if (!starts_with(p, end, "\\X0\\")) {
        text.resize(before);
        return nullptr;
    }
    // A first half still waiting here never got its second one.
    sound &= good && !high;
    return p + 4;
}

// Nobody escapes the backslashes of "D:\PC\part.stp", so there \PC\ and other short directives stand for themselves.
bool begins_like_path(Span raw) {
    return raw.size() > 3 && is_letter(*raw.begin) && raw.begin[1] == ':' && raw.begin[2] == '\\' &&
           raw.begin[3] != '\\';
}

bool decode(Span raw, std::string& text, bool escaped) {
    text.clear();
    const char* end = raw.end;
    // Decided once for the whole text: a single byte that is not UTF-8 makes all bytes from 0x80
    // on count as ISO 8859-1.
    bool utf8 = is_utf8(raw), sound = true;
    int alphabet = 0;
    for (const char* p = raw.begin; p < end;) {
        char c = *p;
        char32_t code;
        if (c == '\'') {
            text += c;
            p += p + 1 < end && p[1] == '\'' ? 2 : 1;
        } else if (c != '\\') {
            if (static_cast<unsigned char>(c) >= 0x80 && !utf8)
                append(text, static_cast<unsigned char>(c));
            else
                text += c;
            sound &= c != '\0';
            ++p;
        } else if (starts_with(p, end, "\\\\")) {
            // Without escapes, two backslashes at the very beginning stay two; elsewhere a pair
            // becomes one.
            if (!escaped && p == raw.begin) text += c;  // of a path into the network
            text += c;
            p += 2;
        } else if (const char* after = starts_with(p, end, "\\X2\\")   ? read_wide(p + 4, end, 4, text, sound)
                                       : starts_with(p, end, "\\X4\\") ? read_wide(p + 4, end, 8, text, sound)
                                                                       : nullptr) {
            p = after;
        } else if (escaped && starts_with(p, end, "\\X\\") && read_hex(p + 3, end, 2, code)) {
            sound &= code != 0;
            append(text, code);
            p += 5;
        } else if (escaped && starts_with(p, end, "\\S\\") && end - p > 3 && p[3] >= ' ' && p[3] < 0x7F) {
            // The character stands for the one 0x80 above it. Behind \PB\, "\S\1" gives 0x31 +
            // 0x80 = 0xB1, which is place 0x11 of the first alphabet, 'ą'; with no alphabet chosen
            // it stays U+00B1. The range checked above keeps the index between 0 and 94.
            code = static_cast<unsigned char>(p[3]) + 0x80u;
            if (alphabet) code = alphabets[alphabet - 1][code - 0xA0];
            sound &= code != none;
            append(text, code);
            // A quote is doubled here too, and both must go, or the second would be read as a
            // character of its own.
            p += end - p > 4 && p[3] == '\'' && p[4] == '\'' ? 5 : 4;
        } else if (escaped && end - p > 3 && p[1] == 'P' && p[2] >= 'A' && p[2] <= 'I' && p[3] == '\\') {
            alphabet = p[2] - 'A';
            p += 4;
        } else if (escaped) {
            // Starts over from the beginning, so short directives already decoded become plain
            // text again. This happens once at most, as the second pass cannot get here.
            return decode(raw, text, false);  // it means itself, and so do others
        } else {
            text += c;
            ++p;
        }
    }
    return sound;
}

}  // namespace

bool is_utf8(Span text) {
    // An empty text passes; one with a NUL does not.
    for (const char* p = text.begin; p < text.end;)
        if (!next_character(p, text.end)) return false;
    return true;
}

// Works in place and keeps the length: each byte that begins no character becomes one question
// mark, and the search goes on at the next byte.
void make_utf8(char* text) {
    const char* end = text + std::strlen(text);
    while (text != end) {
        const char* next = text;
        if (next_character(next, end))
            text += next - text;
        else
            *text++ = '?';
    }
}

bool decode_text(Span raw, std::string& text) {
    // A break can split a directive or a character, so it has to go before either is looked for.
    // The joined text has none left, so the call below goes no deeper.
    if (std::any_of(raw.begin, raw.end, is_break)) {
        std::string joined = joined_text(raw);
        return decode_text({joined.data(), joined.data() + joined.size()}, text);
    }
    return decode(raw, text, !begins_like_path(raw));
}

std::string joined_text(Span raw) {
    std::string text;
    std::remove_copy_if(raw.begin, raw.end, std::back_inserter(text), is_break);
    return text;
}

std::string encode_text(const char* text) {
    std::string out;
    int open = 0;  // how many digits each character has in the directive that was begun
    auto begin = [&](int digits) {
        // Characters with equally many digits share a directive; a change closes the old one
        // before the next opens.
        if (digits == open) return;
        if (open) out += "\\X0\\";
        if (digits) out += digits == 4 ? "\\X2\\" : "\\X4\\";
        open = digits;
    };
    while (*text) {
        char c = *text;
        if (c >= ' ' && c < 0x7F) {
            begin(0);
            // Backslashes and quotes are written twice.
            if (!is_plain(c)) out += c;
            out += c;
            ++text;
            continue;
        }
        // Stops at the terminator, so a character cut short at the end of the text is not read
        // beyond it.
        const char* end = text;
        while (*end && end - text < 4) ++end;
        char32_t code = next_character(text, end);
        if (!code) code = static_cast<unsigned char>(*text++);  // not UTF-8: taken for ISO 8859-1
        int digits = code >= 0x10000 ? 8 : code >= 0x100 || open == 4 ? 4 : 2;
        begin(digits == 2 ? 0 : digits);
        if (digits == 2) out += "\\X\\";
        while (digits--) out += "0123456789ABCDEF"[code >> 4 * digits & 0xF];
    }
    begin(0);
    return out;
}

}  // namespace p21
