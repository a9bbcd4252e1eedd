#pragma once

#include <new>

namespace yemmet {

// A LIFO list of free blocks of one size. The links are stored inside the blocks.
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

// An intrusive doubly linked list: each item has the members `next` and `previous`.
template <class Item>
class intrusive_list {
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
