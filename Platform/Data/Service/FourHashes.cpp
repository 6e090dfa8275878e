/*
 * Computes four BLAKE2b hashes in step: each vector holds the same word of all four texts, so one
 * operation in `mix` advances them together. The constructor sets the start values, `add` mixes in
 * blocks of 128 bytes, and `result` picks out the words of one text. Between calls the state rests
 * in `words_` and `size_`. The last call of `add` must set `isEnd`, and `result` gives the
 * finished hash only after it.
 */
#include "Platform/Data/Service/FourHashes.h"

#include <cstring>

namespace Ks::Store {

namespace {

using Word = std::uint64_t;
/// One word of each text.
using Words = Word __attribute__((vector_size(FourHashes::count * sizeof(Word))));

constexpr std::size_t blockSize = 128;

// These constants are part of BLAKE2b, see RFC 7693.
constexpr std::array<Word, 8> start{0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b,
                                    0xa54ff53a5f1d36f1, 0x510e527fade682d1, 0x9b05688c2b3e6c1f,
                                    0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};
constexpr int rounds = 12;
constexpr std::array<std::array<std::uint8_t, 16>, 10> order{{
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
    {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4},
    {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13},
    {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11},
    {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5},
    {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0},
}};

/// Mixes the next 128 bytes of each text into `hash`. `size` is the length with these bytes.
[[gnu::always_inline]] inline void mix(Words* hash, const std::array<const char*, FourHashes::count>& bytes,
                                       std::size_t at, Word size, bool isEnd) {
    Words text[16], v[16];
    for (std::size_t i = 0; i < 16; ++i) {
        for (std::size_t each = 0; each < FourHashes::count; ++each) {
            Word word;
            // Copies the bytes, since a text needn't be aligned for words. BLAKE2b reads words
            // with the lowest byte first, as the processor does here.
            std::memcpy(&word, bytes[each] + at + i * sizeof word, sizeof word);
            text[i][each] = word;
        }
    }
    for (std::size_t i = 0; i < 8; ++i) {
        v[i] = hash[i];
        v[i + 8] = Words{} + start[i];
    }
    // The length counter has 128 bits in BLAKE2b. Its upper half would go into `v[13]`, which
    // stays as it is because `size` has only 64 bits.
    v[12] ^= size;
    if (isEnd)
        v[14] = ~v[14];
#pragma clang loop unroll(full)
    for (std::size_t round = 0; round < rounds; ++round) {
        // There are 12 rounds but 10 rows, so rounds 10 and 11 use rows 0 and 1 again.
        const auto& next = order[round % order.size()];
        // First the four columns of `v`, seen as a square, then its diagonals.
#pragma clang loop unroll(full)
        for (std::size_t i = 0; i < 8; ++i) {
            // 0 for the columns and 1 for the diagonals. With `i` = 5, the words are `v[1]`,
            // `v[6]`, `v[11]` and `v[12]`.
            const std::size_t turn = i / 4;
            Words &a = v[i % 4], &b = v[4 + (i + turn) % 4], &c = v[8 + (i + 2 * turn) % 4],
                  &d = v[12 + (i + 3 * turn) % 4];
            a += b + text[next[2 * i]];
            d ^= a;
            // Rotates each word to the right by 32 bits. The lines below do the same by 24, 16 and
            // 63.
            d = d >> 32 | d << 32;
            c += d;
            b ^= c;
            b = b >> 24 | b << 40;
            a += b + text[next[2 * i + 1]];
            d ^= a;
            d = d >> 16 | d << 48;
            c += d;
            b ^= c;
            b = b >> 63 | b << 1;
        }
    }
    for (std::size_t i = 0; i < 8; ++i)
        hash[i] ^= v[i] ^ v[i + 8];
}

}  // namespace

bool FourHashes::isSupported() {
#ifdef __x86_64__
    return __builtin_cpu_supports("avx2");
#else
    return false;
#endif
}

FourHashes::FourHashes() {
    // The length of the result goes into the first start value, so this hash isn't the beginning
    // of the 512-bit one.
    constexpr Word resultSize = 32, noKeyAndOneText = 0x01010000;
    for (std::size_t i = 0; i < words_.size(); ++i)
        words_[i].fill(i == 0 ? start[i] ^ noKeyAndOneText ^ resultSize : start[i]);
}

#ifdef __x86_64__
[[gnu::target("avx2")]]
#endif
void FourHashes::add(const std::array<const char*, count>& bytes, std::size_t size, bool isEnd) {
    Words hash[8];
    std::memcpy(hash, words_.data(), sizeof hash);
    for (std::size_t at = 0; at < size; at += blockSize) {
        // Counts the block before mixing it, since the counter includes it: 256 bytes in a first
        // call give 128, then 256. With a `size` of 0 nothing is mixed, and `isEnd` has no effect.
        size_ += blockSize;
        mix(hash, bytes, at, size_, isEnd && at + blockSize == size);
    }
    std::memcpy(words_.data(), hash, sizeof hash);
}

QByteArray FourHashes::result(std::size_t text) const {
    QByteArray hash;
    // Four of the eight words make up the 32 bytes.
    for (std::size_t i = 0; i < 4; ++i)
        hash.append(reinterpret_cast<const char*>(&words_[i][text]), sizeof(Word));
    return hash;
}

}  // namespace Ks::Store
