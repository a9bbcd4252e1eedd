// Reading XML files into a tree. Names match ignoring the case of A to Z.
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tarnwick {

struct xml_element {
    std::string name;
    std::string text; // up to the first child after it, without surrounding blanks
    std::vector<std::pair<std::string, std::string>> attributes;
    std::vector<const xml_element*> children;

    // Each returns null if there is none.
    const xml_element* child(std::string_view wanted) const;
    const std::string* attribute(std::string_view wanted) const;
};

struct xml_error {
    std::string text;
    unsigned long line = 0, column = 0; // from 1
    bool wrong_root = false;
};

class xml_document {
public:
    // Parses UTF-8, UTF-16, or what is declared as GB2312 or GBK. External entities are not read. Throws
    // xml_error if the text is not well-formed, or its root has another name.
    xml_document(std::string_view text, std::string_view root_name);
    xml_document(xml_document&&) = default;

    const xml_element& root() const { return elements_.front(); }

private:
    std::deque<xml_element> elements_; // in one place, so that no depth of nesting exhausts the stack
};

} // namespace tarnwick
