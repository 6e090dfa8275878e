#pragma once

#include <QtCore/QByteArray>

#include <array>
#include <cstdint>

namespace Ks::Store {

/// Computes the BLAKE2b hashes, with 256 bits, of four equally long texts at once. The processor handles them
/// together in its wide registers, so this takes about as long as the hash of one text.
class FourHashes {
public:
    static constexpr std::size_t count = 4;

    /// Whether the processor has these registers. Without them, the other functions must not be called.
    static bool isSupported();

    FourHashes();
    /// Adds `size` bytes to each text, a multiple of 128. `isEnd` is set for the last ones.
    void add(const std::array<const char*, count>& bytes, std::size_t size, bool isEnd);
    QByteArray result(std::size_t text) const;

private:
    /// For each word of a hash, its present values for the four texts.
    alignas(32) std::array<std::array<std::uint64_t, count>, 8> words_;
    std::uint64_t size_ = 0;
};

}  // namespace Ks::Store
