#include "engine/base/rpc_value.h"

namespace Quellex {

std::size_t QXRpcValue::size() const {
  switch (getType()) {
    case String:
      return peek<std::string>()->size();
    case Base64:
      return peek<Bytes>()->size();
    case Array:
      return peek<Elements>()->size();
    case Struct:
      return peek<Members>()->size();
    default:
      return 0;
  }
}

bool QXRpcValue::hasMember(std::string_view name) const {
  const Members* members = peek<Members>();
  return members && members->find(name) != members->end();
}

bool QXRpcValue::setType(Type type) {
  if (getType() != Invalid) return false;
  switch (type) {
    case Invalid:
      break;
    case Boolean:
      asBool();
      break;
    case Int:
      asInt();
      break;
    case Double:
      asDouble();
      break;
    case String:
      asString();
      break;
    case DateTime:
      asDateTime();
      break;
    case Base64:
      asBytes();
      break;
    case Array:
      asArray();
      break;
    case Struct:
      asStruct();
      break;
  }
  return true;
}

QXRpcValue& QXRpcValue::member(std::string_view name) {
  Members& members = asStruct();
  const auto found = members.lower_bound(name);
  if (found != members.end() && found->first == name) return found->second;
  return members.emplace_hint(found, name, QXRpcValue())->second;
}

QXRpcValue& QXRpcValue::element(std::size_t index) {
  Elements& elements = asArray();
  if (index >= elements.size()) elements.resize(index + 1);
  return elements[index];
}

}  // namespace Quellex
