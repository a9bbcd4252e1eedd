#include "companions/converter/xml.h"

#include "platform/text/text.h"

#include <algorithm>
#include <expat.h>
#include <memory>
#include <optional>

namespace tarnwick {
namespace {

using platform::equal_ignoring_case;

constexpr std::string_view blanks = " \t\r\n";

std::string trim(const std::string& text) {
    const std::size_t begin = text.find_first_not_of(blanks);
    return begin == text.npos ? "" : text.substr(begin, text.find_last_not_of(blanks) - begin + 1);
}

// Adds the elements of one parse to a list, the root first.
class tree_builder {
public:
    // The encoding overrides the declared one; null leaves it to the document.
    tree_builder(std::deque<xml_element>& elements, std::string_view root_name, const char* encoding)
        : elements_(elements), root_name_(root_name), parser_(XML_ParserCreate(encoding), XML_ParserFree) {
        if (!parser_) throw std::bad_alloc();
        XML_SetUserData(parser_.get(), this);
        XML_SetElementHandler(parser_.get(), start_element, end_element);
        XML_SetCharacterDataHandler(parser_.get(), add_text);
        XML_SetUnknownEncodingHandler(parser_.get(), note_encoding, this);
    }

    bool parse(std::string_view text) {
        constexpr std::size_t piece_size = 1 << 20; // the parser counts in int
        XML_Status status = XML_STATUS_OK;
        bool last = false;
        while (status == XML_STATUS_OK && !last) {
            const std::string_view piece = text.substr(0, piece_size);
            text.remove_prefix(piece.size());
            last = text.empty();
            status = XML_Parse(parser_.get(), piece.data(), static_cast<int>(piece.size()), last);
        }
        return status == XML_STATUS_OK;
    }

    // Returns the declared encoding if the parser does not know it.
    const std::string& unknown_encoding() const { return unknown_encoding_; }

    xml_error error() const {
        return wrong_root_ ? *wrong_root_ : error_here(XML_ErrorString(XML_GetErrorCode(parser_.get())));
    }

private:
    xml_error error_here(const char* text) const {
        return {text, XML_GetCurrentLineNumber(parser_.get()), XML_GetCurrentColumnNumber(parser_.get()) + 1};
    }

    static tree_builder& self(void* data) { return *static_cast<tree_builder*>(data); }

    static void start_element(void* data, const char* name, const char** attributes) {
        self(data).start(name, attributes);
    }
    void start(const char* name, const char** attributes) {
        if (open_.empty() && !equal_ignoring_case(name, root_name_)) {
            wrong_root_ = error_here("The root element has another name.");
            wrong_root_->wrong_root = true;
            XML_SetElementHandler(parser_.get(), nullptr, nullptr); // or an empty element would still end
            XML_StopParser(parser_.get(), XML_FALSE);
            return;
        }
        xml_element& added = elements_.emplace_back();
        added.name = name;
        for (; *attributes; attributes += 2) added.attributes.emplace_back(attributes[0], attributes[1]);
        if (!open_.empty()) {
            end_text();
            open_.back().element->children.push_back(&added);
        }
        open_.push_back({&added});
    }

    static void end_element(void* data, const char*) {
        self(data).end_text();
        self(data).open_.pop_back();
    }

    static void add_text(void* data, const char* text, int length) {
        open_element& open = self(data).open_.back();
        if (!open.has_text) open.element->text.append(text, static_cast<std::size_t>(length));
    }
    void end_text() {
        open_element& open = open_.back();
        if (open.has_text) return;
        open.element->text = trim(open.element->text);
        open.has_text = !open.element->text.empty();
    }

    static int note_encoding(void* data, const char* name, XML_Encoding*) {
        self(data).unknown_encoding_ = name;
        return XML_STATUS_ERROR;
    }

    struct open_element {
        xml_element* element;
        bool has_text = false; // its first text is complete
    };

    std::deque<xml_element>& elements_;
    const std::string_view root_name_;
    const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser_;
    std::vector<open_element> open_; // from the root to the innermost
    std::string unknown_encoding_;
    std::optional<xml_error> wrong_root_;
};

} // namespace

const xml_element* xml_element::child(std::string_view wanted) const {
    const auto found =
        std::ranges::find_if(children, [&](auto* each) { return equal_ignoring_case(each->name, wanted); });
    return found == children.end() ? nullptr : *found;
}

const std::string* xml_element::attribute(std::string_view wanted) const {
    const auto found =
        std::ranges::find_if(attributes, [&](auto& each) { return equal_ignoring_case(each.first, wanted); });
    return found == attributes.end() ? nullptr : &found->second;
}

xml_document::xml_document(std::string_view text, std::string_view root_name) {
    tree_builder builder(elements_, root_name, nullptr);
    if (builder.parse(text)) return;
    const std::string& encoding = builder.unknown_encoding();
    if (!equal_ignoring_case(encoding, "GB2312") && !equal_ignoring_case(encoding, "GBK"))
        throw builder.error();

    const std::string converted = platform::to_utf8(*platform::from_code_page(platform::gbk_code_page, text));
    tree_builder second(elements_, root_name, "UTF-8");
    if (!second.parse(converted)) throw second.error();
}

} // namespace tarnwick
