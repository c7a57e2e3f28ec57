#include "common/common.h"

#include "user/user_internal.h"

PTLIBSZLIST TLIBUserPrivilegeConvertOld(int bits) {
  constexpr const char *kApps[] = {"TEBO.FTP",
                                   "TEBO.OPX.App.DocuPort3.Instance",
                                   "TEBO.OPX.TunePort.Application",
                                   "TEBO.OPX.FetchPort.Application",
                                   "TEBO.OPX.CamPort",
                                   "TEBO.WebDav"};
  Owned<TLIBSZLIST, TLIBCSzListFree> apps(TLIBCSzListAlloc(0));
  if (!apps) return FAILED_BY("TLIBCSzListAlloc failed");
  for (size_t bit = 0; bit < std::size(kApps); bit++)
    if (bits & 1 << bit && TLIBCSzListPush(Out(apps), kApps[bit]) < 0)
      return FAILED_BY("TLIBCSzListPush(%s) failed", kApps[bit]);
  return apps.release();
}
