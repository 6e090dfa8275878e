/*
 * Creates both event sources on first use and never deletes them, so they survive static
 * destruction.
 */
#include "Platform/Data/Documents/DocumentEvents.h"

namespace Ks {

DocumentEventSource* DocumentEventSource::get() {
    static auto* instance = new DocumentEventSource;
    return instance;
}

AssetEventSource* AssetEventSource::get() {
    static auto* instance = new AssetEventSource;
    return instance;
}

}  // namespace Ks
