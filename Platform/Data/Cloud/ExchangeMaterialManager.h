#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Simulates the download of the materials that the service offers, one at a time in the background. It only
/// counts them. Must be used on the user-interface thread.
class ExchangeMaterialManager {
public:
    static ExchangeMaterialManager* GetInstance();

    void EnableDownload(bool enable);
    /// The material that is being downloaded is put back into the queue.
    void CancelDownloadMaterials();

    void offer(int materials);
    /// Returns for example "on: 3 downloaded, 2 waiting".
    HString state() const;

private:
    void downloadNext();

    bool enabled_ = false;
    bool running_ = false;
    /// Incremented to ignore the result of the running download.
    int round_ = 0;
    int waiting_ = 0;
    int downloaded_ = 0;
};

}  // namespace Ks
