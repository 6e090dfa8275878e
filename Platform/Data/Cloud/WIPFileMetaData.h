#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// A saved design that its project has refused, so that it is only on this computer.
class WIPFileMetaData {
public:
    WIPFileMetaData() = default;
    WIPFileMetaData(IString name, IString projectName, IString projectId, IString designFilePath)
        : name_(std::move(name)),
          projectName_(std::move(projectName)),
          projectId_(std::move(projectId)),
          designFilePath_(std::move(designFilePath)) {}

    const IString& name() const { return name_; }
    const IString& projectName() const { return projectName_; }
    const IString& projectId() const { return projectId_; }
    const IString& designFilePath() const { return designFilePath_; }

private:
    IString name_, projectName_, projectId_, designFilePath_;
};

}  // namespace Ks
