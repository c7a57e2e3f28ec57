#include "common/common.h"

#include <tebosdk/iscsikernel.h>

int TEBOiSCSIIETLIOSupport() {
  if (!TLIBCSupportGet("support_iscsi_target")) return ISCSI_NONE;
  const std::string type = KeyValue(kDefaults, "iscsi_target_type").value_or("");
  return type == "lio" ? ISCSI_LIO : type == "iet" ? ISCSI_IET : ISCSI_NONE;
}
