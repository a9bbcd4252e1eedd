#pragma once

#include <new>

namespace yemmet {

// Free blocks of one size. The last one given back is the next one taken; the links are kept inside the
// blocks.
class free_list {
public:
    bool empty() const { return first_ == nullptr; }
    void push(void* block) { first_ = new (block) link{first_}; }
    void* pop() {
        link* block = first_;
        first_ = block->next;
        return block;
    }

private:
    struct link {
        link* next;
    };
    link* first_ = nullptr;
};

// A list of items that know their neighbours: each item has the members `next` and `previous`.
template <class Item>
class chain {
public:
    Item* first() const { return first_; }
    void push(Item& item) {
        item.next = first_;
        item.previous = nullptr;
        if (first_ != nullptr) first_->previous = &item;
        first_ = &item;
    }
    void remove(Item& item) {
        if (item.previous != nullptr)
            item.previous->next = item.next;
        else
            first_ = item.next;
        if (item.next != nullptr) item.next->previous = item.previous;
    }

private:
    Item* first_ = nullptr;
};

} // namespace yemmet
