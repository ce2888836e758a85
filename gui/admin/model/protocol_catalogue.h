#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "gui/common/messenger.h"

namespace Quellex::admin {

// What a transport protocol offers.
struct CProtocol {
  // False, with nothing changed, for what is no socket; errno tells why.
  bool GetBySocketHandle(int socket);

  bool Connectionless = false;
  bool GuaranteedDelivery = false;
  bool GuaranteedOrder = false;
  bool MessageOriented = false;
  bool PseudoStream = false;
  bool GracefulClose = false;
  bool ExpeditedData = false;
  bool ConnectData = false;
  bool DisconnectData = false;
  bool SupportBroadcast = false;
  bool SupportMultipoint = false;
  bool MultipointControlPlane = false;
  bool MultipointDataPlane = false;
  bool QoSSupport = false;
  bool UniSend = false;
  bool UniRecv = false;
  bool IFSHandles = false;
  bool PartialMessage = false;
  bool MultipleProtoEntries = false;
  bool RecommendedProtoEntry = false;
  bool MatchesProtocolZero = false;
  std::string ProviderId = {};
  int32_t CatalogEntryId = 0;
  int32_t Version = 0;
  int32_t AddressFamily = 0;
  int32_t MaxSockAddr = 0;
  int32_t MinSockAddr = 0;
  int32_t SocketType = 0;
  int32_t Protocol = 0;
  int32_t ProtocolMaxOffset = 0;
  int32_t NetworkByteOrder = 0;  // 0: the highest byte comes first
  int32_t SecurityScheme = 0;
  int32_t MessageSize = 0;  // 0: no limit
  std::string ProtocolName = {};
};

// Starts with TCP and UDP. Indexes count from 1; one that is not there, like an unknown key,
// throws std::out_of_range.
class CProtocols {
 public:
  CProtocols();

  CProtocol& Add(CProtocol protocol, std::string key = {});
  const CProtocol& Item(size_t index) const { return protocols_.at(index - 1); }
  const CProtocol& Item(std::string_view key) const { return Item(indexOf(key)); }
  size_t Count() const { return protocols_.size(); }
  void Remove(size_t index);
  void Remove(std::string_view key) { Remove(indexOf(key)); }
  const std::vector<CProtocol>& NewEnum() const { return protocols_; }

  // Warns the user when the socket can't be asked.
  static std::optional<CProtocol> GetProtocolInfoBySocketHandle(int socket, Messenger& messenger);

 private:
  size_t indexOf(std::string_view key) const;  // 0 when there is none

  std::vector<CProtocol> protocols_;
  std::vector<std::string> keys_;
};

}  // namespace Quellex::admin
