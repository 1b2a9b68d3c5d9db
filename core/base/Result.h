#pragma once

#include <cassert>
#include <string>
#include <utility>
#include <variant>

/// Why something didn't work, in a sentence for the user.
struct Failure {
    std::string reason;

    /// What a run ends with that the user stopped.
    static Failure cancelled() { return {"Cancelled"}; }
};

/// A value, or the reason why there is none.
template <class T>
class Result {
public:
    Result(T value) : held_(std::move(value)) {}
    Result(Failure failure) : held_(std::move(failure)) {}

    explicit operator bool() const { return held_.index() == 0; }
    const T& value() const& { assert(*this); return std::get<0>(held_); }
    T& value() & { assert(*this); return std::get<0>(held_); }
    T&& value() && { assert(*this); return std::get<0>(std::move(held_)); }
    const T& operator*() const& { return value(); }
    T& operator*() & { return value(); }
    T&& operator*() && { return std::move(*this).value(); }
    const T* operator->() const { return &value(); }
    T* operator->() { return &value(); }
    const std::string& reason() const { assert(!*this); return std::get<1>(held_).reason; }
    Failure failure() const { return {reason()}; }
    /// Whether it only failed because the user stopped it.
    bool cancelled() const { return !*this && reason() == Failure::cancelled().reason; }

private:
    std::variant<T, Failure> held_;
};

/// The outcome of work that has nothing to return.
template <>
class Result<void> {
public:
    Result() = default;
    Result(Failure failure) : reason_(std::move(failure.reason)), failed_(true) {}

    explicit operator bool() const { return !failed_; }
    const std::string& reason() const { assert(failed_); return reason_; }
    Failure failure() const { return {reason()}; }
    /// Whether it only failed because the user stopped it.
    bool cancelled() const { return !*this && reason() == Failure::cancelled().reason; }

private:
    std::string reason_;
    bool failed_ = false;
};
