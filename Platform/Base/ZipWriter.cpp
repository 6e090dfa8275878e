#include "Platform/Base/ZipWriter.h"

#include "Platform/Base/LongWork.h"

#include <fcntl.h>

namespace Ks {

namespace {

/// If a size or position is larger than this, it is written to an extra field. An entry gets room for that
/// field if its expected size is above the second limit, since compressed content may become a little larger
/// than the original.
constexpr std::uint64_t largest = 0xffffffff, nearlyLargest = 0xf0000000;
constexpr std::size_t largestCount = 0xffff;

/// Writes numbers in the byte order of the format, with the lowest byte first.
class Record {
public:
    explicit Record(std::uint32_t signature) { add<4>(signature); }
    template <int bytes>
    Record& add(std::uint64_t value) {
        for (int i = 0; i < bytes; ++i)
            text_ += char(value >> (8 * i));
        return *this;
    }
    Record& add(std::string_view text) {
        text_ += text;
        return *this;
    }
    const std::string& text() const { return text_; }

private:
    std::string text_;
};

/// Writes the fields that occur in both headers of an entry. The time is always the same, so that the same
/// content always gives the same file.
void describe(Record& record, bool isLarge, std::uint16_t method, const ZipWriter::Content& content,
              std::uint64_t packedSize, std::size_t nameLength) {
    constexpr std::uint16_t version = 20, versionForLarge = 45, namesAreUtf8 = 1 << 11, noon = 12 << 11,
                            firstDayOf1980 = (1 << 5) | 1;
    record.add<2>(isLarge ? versionForLarge : version).add<2>(namesAreUtf8).add<2>(method);
    record.add<2>(noon).add<2>(firstDayOf1980).add<4>(content.checksum);
    record.add<4>(isLarge ? largest : packedSize).add<4>(isLarge ? largest : content.size);
    record.add<2>(nameLength);
}

}  // namespace

ZipWriter::ZipWriter(const std::filesystem::path& file, std::uint64_t expectedSize, Settled settled)
    : progress_(Progress::current()),
      expectedSize_(std::max<std::uint64_t>(expectedSize, 1)),
      settled_(std::move(settled)),
      file_(file, O_TRUNC) {}

std::string ZipWriter::headerOf(const Entry& entry) const {
    Record header(0x04034b50);
    describe(header, entry.isLarge, entry.method, entry.content, entry.packedSize, entry.name.size());
    header.add<2>(entry.isLarge ? 20 : 0).add(entry.name);
    if (entry.isLarge)
        header.add<2>(1).add<2>(16).add<8>(entry.content.size).add<8>(entry.packedSize);
    return header.text();
}

void ZipWriter::begin(const std::string& name, Method method, std::uint64_t size) {
    entries_.push_back({name, method, file_.size(), 0, size > nearlyLargest, {}});
    put(headerOf(entries_.back()), file_.size());
    contentAt_ = file_.size();
}

void ZipWriter::write(std::string_view bytes) {
    entries_.back().packedSize += bytes.size();
    // Writes in blocks, so that the user can cancel between them.
    constexpr std::size_t blockSize = 512 << 10;
    for (; !bytes.empty() && error() == 0; bytes.remove_prefix(std::min(bytes.size(), blockSize))) {
        put(bytes.substr(0, blockSize), file_.size());
        settled_(contentAt_, file_.size());
    }
}

void ZipWriter::end(const Content& content) {
    Entry& entry = entries_.back();
    entry.content = content;
    if (!entry.isLarge && std::max(content.size, entry.packedSize) > largest && error() == 0)
        fail(EFBIG);  // the content grew while it was read
    put(headerOf(entry), entry.at);
}

void ZipWriter::list() {
    const std::uint64_t start = file_.size();
    std::string list;
    for (const Entry& entry : entries_) {
        const bool isFar = entry.at >= largest, isFolder = entry.name.ends_with('/');
        constexpr std::uint16_t madeOnUnix = 3 << 8 | 45;
        constexpr std::uint32_t folder = 040755u << 16 | 16, file = 0100644u << 16;
        Record record(0x02014b50);
        record.add<2>(madeOnUnix);
        describe(record, entry.isLarge, entry.method, entry.content, entry.packedSize, entry.name.size());
        const int extra = (entry.isLarge ? 16 : 0) + (isFar ? 8 : 0);
        record.add<2>(extra ? extra + 4 : 0).add<2>(0).add<2>(0).add<2>(0);
        record.add<4>(isFolder ? folder : file).add<4>(isFar ? largest : entry.at).add(entry.name);
        if (extra)
            record.add<2>(1).add<2>(extra);
        if (entry.isLarge)
            record.add<8>(entry.content.size).add<8>(entry.packedSize);
        if (isFar)
            record.add<8>(entry.at);
        list += record.text();
    }
    const std::size_t count = entries_.size();
    const bool isLarge = start + list.size() >= largest || count >= largestCount;
    if (isLarge) {
        Record record(0x06064b50);
        record.add<8>(44).add<2>(45).add<2>(45).add<4>(0).add<4>(0);
        record.add<8>(count).add<8>(count).add<8>(list.size()).add<8>(start);
        Record locator(0x07064b50);
        locator.add<4>(0).add<8>(start + list.size()).add<4>(1);
        list += record.text() + locator.text();
    }
    const std::uint64_t listSize = isLarge ? largest : list.size();
    const std::uint64_t shownCount = isLarge ? largestCount : count;
    Record record(0x06054b50);
    record.add<2>(0).add<2>(0).add<2>(shownCount).add<2>(shownCount);
    record.add<4>(listSize).add<4>(isLarge ? largest : start).add<2>(0);
    put(list + record.text(), file_.size());
    if (error() == 0)
        settled_(0, file_.size());
}

void ZipWriter::fail(int code, const std::filesystem::path& source) {
    if (error() != 0)
        return;
    error_ = code;
    source_ = source;
}

int ZipWriter::finish() {
    file_.finish();
    return error();
}

void ZipWriter::put(std::string_view bytes, std::uint64_t at) {
    if (progress_.isCancelled())
        fail(ECANCELED);
    if (error() != 0)
        return;
    file_.write(bytes, at);
    progress_.report(std::min(1.0, double(file_.size()) / double(expectedSize_)));
}

}  // namespace Ks
