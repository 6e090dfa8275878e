#include "UI/Client/Sessions/AssetSession.h"

#include "UI/Client/Framework/CommandMgr.h"

namespace Ku {

AssetSession::AssetSession(Ks::Asset* asset, DocumentSession* documentSession)
    : asset_(asset), documentSession_(documentSession), commandManager_(std::make_unique<CommandMgr>(this)) {}

AssetSession::~AssetSession() = default;

}  // namespace Ku
