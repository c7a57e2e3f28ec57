#include <tebosdk/external.h>

#include "tests/test.h"

namespace {

// Four bays, two eSATA ports behind hosts 4 and 5, two USB ports; an expansion unit hangs on the first eSATA port.
void PutModel() {
  Put("/etc.defaults/teboinfo.conf",
      "internalportcfg=\"0xf\"\nesataportcfg=\"0x30\"\nusbportcfg=\"0xc0\"\ncacheportcfg=\"0x100\"\n");
  Shell("mount -t tmpfs classes /sys/class");
  Put("/sys/class/scsi_host/host4/tebo_pm_info", "deviceid=\"3726\"\ntebo_device_list=\"/dev/sdea,/dev/sdeb\"\n");
  Put("/sys/class/scsi_host/host5/tebo_pm_info", "tebo_device_list=\"\"\n");
}

std::string Join(PTLIBSZLIST list) {
  std::string all;
  for (int i = 0; i < list->count; i++) all += std::string(i ? " " : "") + list->items[i];
  TLIBCSzListFree(list);
  return all;
}

}  // namespace

TEST("a disk's name tells its port") {
  PutModel();
  const struct {
    const char *path;
    DISK_PORT_TYPE type;
  } cases[] = {
      {"sda", INTERNAL_DEVICE},
      {"/dev/sdc5", INTERNAL_DEVICE},
      {"sdc5", INTERNAL_DEVICE},
      {"sdab", INTERNAL_DEVICE},
      {"/dev/sdea", EUNIT_DEVICE},
      {"sdf", EXTERNAL_SATA_DEVICE},
      {"/dev/sdg1", EXTERNAL_USB_DEVICE},
      {"sdi", CACHE_DEVICE},
      {"sdz", OTHER_SD_DEVICE},
      {"teboboot", BOOT_DEVICE},
      {"/dev/teboboot1", BOOT_DEVICE},
      {"isda", ISD_DEVICE},
      {"md2", UNKNOWN_DEVICE},
      {"sd", UNKNOWN_DEVICE},
      {"/dev/sd", UNKNOWN_DEVICE},
      {"/dev/sdaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", UNKNOWN_DEVICE},
      {nullptr, UNKNOWN_DEVICE},
  };
  for (const auto &each : cases) {
    if (TEBODiskPortCheck(each.path) != each.type)
      TestFailed(__FILE__, __LINE__, Format("%s is on port type %d", each.path, TEBODiskPortCheck(each.path)));
  }
}

TEST("without port bitmaps only the boot device is known") {
  Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0xf\"\n");
  EQUAL(TEBODiskPortCheck("sda"), UNKNOWN_DEVICE);
  EQUAL(TEBODiskPortCheck("teboboot"), BOOT_DEVICE);
}

TEST("the disks that are present are listed by port type") {
  PutModel();
  Shell("mount -t tmpfs disks /sys/block && cd /sys/block && mkdir sdb sda sdg sdea md2");
  PTLIBSZLIST list = TLIBCSzListAlloc(8);
  EQUAL(TEBODiskPortEnum(INTERNAL_DEVICE, &list), 0);
  EQUAL(TEBODiskPortEnum(BOOT_DEVICE, &list), 0);
  CHECK(TEBODiskPortEnum(OTHER_SD_DEVICE, &list) < 0);
  EQUAL(Join(list), "sda sdb");
  list = TLIBCSzListAlloc(8);
  EQUAL(TEBODiskPortEnum(EUNIT_DEVICE, &list), 0);
  EQUAL(Join(list), "sdea");
}

TEST("the disks that a model has room for are listed by port type") {
  PutModel();
  const struct {
    DISK_PORT_TYPE type;
    const char *names;
  } cases[] = {{INTERNAL_DEVICE, "sda sdb sdc sdd"},
               {EXTERNAL_SATA_DEVICE, "sdf"},  // an expansion unit hangs on the other port
               {EXTERNAL_USB_DEVICE, "sdg sdh"},
               {EUNIT_DEVICE, "sdea sdeb"}};
  for (const auto &each : cases) {
    PTLIBSZLIST list = TLIBCSzListAlloc(8);
    EQUAL(TEBODiskPortEnumAll(each.type, &list), 0);
    EQUAL(Join(list), each.names);
  }
  PTLIBSZLIST list = TLIBCSzListAlloc(8);
  EQUAL(TEBODiskPortEnumAll(CACHE_DEVICE, &list), -1);
  EQUAL(TLIBCErrGet(), kErrPortType);
  TLIBCSzListFree(list);
}

TEST("the names of expansion-unit disks that do not fit are a failure") {
  PutModel();
  char names[10];
  EQUAL(TEBOEnumAllEUnitsDisks(0, names, sizeof names), -1);
  EQUAL(TLIBCErrGet(), kErrTooSmall);
  EQUAL(names, "sdea ");
  char all[11];
  EQUAL(TEBOEnumAllEUnitsDisks(0, all, sizeof all), 0);
  EQUAL(all, "sdea sdeb ");
  EQUAL(TEBOEnumAllEUnitsDisks(1, all, sizeof all), -1);  // neither can be opened
}

TEST("an eSATA port gives its disk name") {
  Put("/etc.defaults/teboinfo.conf", "usbportcfg=\"0x80\"\nesataportcfg=\"0x50\"\n");
  char name[8];
  EQUAL(TEBOExternalEsataPortGet(1, name, sizeof name), 0);
  EQUAL(name, "sde");
  EQUAL(TEBOExternalEsataPortGet(2, name, sizeof name), -1);
  EQUAL(TEBOExternalEsataPortGet(3, name, sizeof name), 0);
  EQUAL(name, "sdg");
}
