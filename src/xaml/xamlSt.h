#pragma once

#include <memory>
#include <vector>

// The base of the states that the walks over a page carry.
class xamlSt {
public:
    xamlSt(const xamlSt&) = delete;
    xamlSt& operator=(const xamlSt&) = delete;

    // The state's one object of type T, made on first use: buffers that are to be reused from node to node.
    template <class T>
    T& scratch() {
        for (const Scratch& entry : scratch_) {
            if (entry.tag == &Tag<T>::kAddress) {
                return *static_cast<T*>(entry.object.get());
            }
        }
        return *static_cast<T*>(scratch_.emplace_back(Scratch{&Tag<T>::kAddress, std::make_shared<T>()}).object.get());
    }

protected:
    xamlSt() = default;
    ~xamlSt() = default;

private:
    // Not const, so that no linker can merge the tags of two types.
    template <class T>
    struct Tag {
        static inline char kAddress = 0;
    };
    struct Scratch {
        const void* tag;
        std::shared_ptr<void> object;
    };

    std::vector<Scratch> scratch_;
};
