/*
 * Feeds the plain reader damaged text: comments and quoted texts that never close must neither
 * hang it nor spoil the record before them, and a mere sign counts as 0.
 */
#include "plain_reader.h"

#include <gtest/gtest.h>

TEST(PlainReader, GetsToTheEndOfDamagedFiles) {
    const std::string before = "HEADER;ENDSEC;DATA;#1=A('it''s',1.);";
    for (const char* damage : {"#2=B(1.) /* never ends;", "#2=B('never ends);", "#2=B(/*/);", "/*", "'", "#2=B('"}) {
        PlainFile file = plain_file(before + damage);
        EXPECT_EQ(file.records.size(), 1u) << damage;
        EXPECT_EQ(file.records[1], "A('it`s',1)") << damage;
    }
    EXPECT_EQ(plain_form("( B ( -, 2. ) A ( 'a /* b' ) ) /* c"), "(A('a /* b')B(0,2))");
}
