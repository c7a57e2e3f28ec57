#include "common/common.h"

#include <tebosdk/system.h>

#include "system/system_image.h"

static int RunningDatabaseAlignment() {
  constexpr char kTool[] = "/usr/bin/pg_controldata";
  const ToolOutput output = RunForOutput({kTool, "--dump-alignment"});
  if (output.status < 0) return FAIL(kErrCommand, "failed to popen [%s], errno=%m", kTool);
  if (output.text.empty()) return FAIL(kErrRead, "failed to fgets contents from [%s], errno=%m", kTool);
  return ParseNumber(output.text).value_or(-1);
}

int TEBOSysMaxAlignGet(const char *root, const char *platform) {
  const AsRoot asRoot;
  if (!root && !platform) return RunningDatabaseAlignment();
  if (const auto alignment = ImageNumber(root, "pgsql_alignment", "alignment")) return *alignment;
  if (!platform) return -1;
  return BeginsWithOneOf(platform, {"ppc", "powerpc", "88f6281", "88f6282", "88f6180"}) ? 8 : 4;
}
