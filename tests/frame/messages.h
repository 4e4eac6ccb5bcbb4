// Collects what the library has to say while it is alive.
#pragma once

#include <veld/message.h>

#include <string>

class Messages {
public:
    Messages() {
        veld_on_message([this](const VeldMessage& message) { m_text += message.text; });
    }
    ~Messages() { veld_on_message({}); }
    const std::string& text() const { return m_text; }
    bool hold(const char* part) const { return m_text.find(part) != std::string::npos; }

private:
    std::string m_text;
};
