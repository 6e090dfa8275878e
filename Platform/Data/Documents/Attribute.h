#pragma once

#include <utility>

namespace Ks {

/// A plain member with its getter and setter: read as `document.url()`, written as `document.url(value)`.
template <class T>
class Attribute {
public:
    Attribute() = default;
    Attribute(T value) : value_(std::move(value)) {}
    Attribute(const Attribute&) = default;
    Attribute& operator=(const Attribute&) = delete;

    const T& operator()() const { return value_; }
    void operator()(T value) { value_ = std::move(value); }

private:
    T value_{};
};

}  // namespace Ks
