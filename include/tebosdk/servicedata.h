/* The data of services: web pages, photos, databases. Each lies in a share or a folder on a volume, and programs reach it by
 * a link in /var/services. */
#ifndef TEBOSDK_SERVICEDATA_H
#define TEBOSDK_SERVICEDATA_H

#include <stdint.h>
#include <tebosdk/api.h>
#include <tebosdk/volume.h>

enum {
  SERVICE_DATA_WEB = 1,
  SERVICE_DATA_PHOTO,
  SERVICE_DATA_NETBACKUP,
  SERVICE_DATA_DOWNLOAD,
  SERVICE_DATA_VIDEO,
  SERVICE_DATA_MUSIC,
  SERVICE_DATA_MYSQL,
  SERVICE_DATA_PRINTER,
  SERVICE_DATA_SURVEILLANCE,
  SERVICE_DATA_HOMES,
  SERVICE_DATA_PGSQL,
  SERVICE_DATA_NONE /* ends lists of them */
};

enum { SERVICE_DATA_IN_FOLDER = 0, SERVICE_DATA_IN_SHARE = 1, SERVICE_DATA_IN_DATABASES = 2 };

typedef struct TEBO_SERVICE_SETTING {
  uint32_t id;          /* SERVICE_DATA_... */
  uint32_t onVolume;    /* 1 when the link leads to a folder */
  char share[52];       /* the name of the share or folder */
  char link[52];        /* "/var/services/web" */
  char runkey[52];      /* the setting that switches the service, or empty */
  char target[52];      /* where the link points, or empty */
  char volumePath[52];  /* the volume of that, or empty */
  char sharePath[128];  /* the data below the volume's folder for shares: "web", "@spool", "@database/pgsql" */
  uint32_t supported;   /* 1 when the model has the service */
  uint32_t shareKind;   /* SERVICE_DATA_IN_... */
  uint32_t noCluster;   /* 1: volumes of the cluster file system are no place for a new share */
  uint32_t volumeTypes; /* VOLUME_ bits that the data may lie on */
  int32_t skipFs;       /* FS_FILTER_ bits that it may not lie on */
  uint32_t external;    /* 1 when it lies on an external disk */
} TEBO_SERVICE_SETTING;

TEBO_API_BEGIN

/* Unless a comment says otherwise a function returns 0 or -1. */

/* ---- What there is ---- */

int TEBOServiceSettingGet(int id, TEBO_SERVICE_SETTING *setting); /* 1 when the data is there, 0 when not, -1 */
int TEBOServiceIDGet(const char *name); /* of web, photo, video, music, surveillance or homes, where supported; or 0 */
int TEBOServiceShareIDGetByShareName(const char *share); /* or SERVICE_DATA_NONE */
/* Where a link leads, and the volume of that: 1 when a folder is there, 0 when not, -1 when it is no link. */
int TEBOServiceVolumeGetbyLink(const char *link, char *target, int targetSize, char *volume, int volumeSize);

/* ---- Where data lies, and where it could. 1 and the volume's path; 0; -1 ---- */

int TEBOServiceVolumeGetbyShare(const char *share, char *volume, int size);
/* Looks through volumes, NULL for all that are mounted. */
int TEBOServiceDataSearch(MOUNT_VOL_INFO *volumes, const TEBO_SERVICE_SETTING *setting, char *volume, int size);
int TEBOServiceNewVolumeDecide(const TEBO_SERVICE_SETTING *setting, char *volume, int size);
int TEBOServiceNewVolumeDecideWithVol(MOUNT_VOL_INFO *volumes, const TEBO_SERVICE_SETTING *setting, char *volume,
                                      int size);
int TEBOServiceVolumePolicy(const MOUNT_VOL_INFO *volume); /* whether the model puts data there: 1 or 0 */
/* 1 when the data lies on a volume; 2 when only its link leads there; 0 or -1. */
int TEBOServiceIsOnVolume(int id, const char *volume);
/* The services with data on a volume: *count is how many ids fit, then how many there are. Without ids it is 0 first. */
int TEBOServiceGetbyVolume(int *ids, int *count, const char *volume);

/* ---- Giving it a place ---- */

/* Gives the data of a service a place on a volume. What lies on another one moves, while the service pauses; it stays there
 * when that fails. A share stays where it is. */
int TEBOServiceSet(int id, const char *volume);
int TEBOServiceVolumeChange(const TEBO_SERVICE_SETTING *setting,
                            const char *volume); /* the move alone, with the link */
/* The same where it lies, or on a volume that suits it. While the volume that its link names is away: -1 and kErrNoVolume. */
int TEBOServiceShareSet(int id);
int TEBOServiceShareSetByName(const char *share);
int TEBOServiceLinkSet(int id, const char *target);
int TEBOServiceLinkRemove(int id);
int TEBOServiceShareCreate(const TEBO_SERVICE_SETTING *setting, const char *path);
int TEBOServiceShareGen(const TEBO_SERVICE_SETTING *setting, char *name,
                        int size); /* "web", "@spool": its length if cut */
int TEBOServiceShareUpdate(const char *oldShare, const char *newShare, const char *path); /* one was renamed */

/* Functions of the appliance's share library. */
int TLIBServiceShareDefaultShareCreateWrapper(const char *name, const char *path);
int TLIBServiceShareMoveWraper(const char *name, const char *volume, uint32_t first, uint32_t second);

/* ---- Volumes that come and go ---- */

enum { SERVICE_ON_VOLUME = 0, PACKAGE_ON_VOLUME = 1 };
/* Remember what lives on a USB volume, on models that have that. */
int TEBOServiceVolumeRegister(const char *name, const char *volume, int kind);
int TEBOServiceVolumeUnregister(const char *name, int kind);
int TEBOServiceStopbyVolume(const char *volume);             /* before a USB volume goes */
int TEBOServiceStartbyVolume(const char *volume);            /* when it is back */
int TEBOServiceRemovebyVolume(const char *volume);           /* it has gone for good: its services are switched off */
int TEBOServiceDisableSet(int id);                           /* switches one off */
int TEBOServiceThirdPartyRemovebyVolume(const char *volume); /* uninstalls its packages: the tool's result; 1: none */
int TEBOServiceRestartfromVolumeNone(int event);             /* the first volume is there; the event is 3 */
int TEBOServiceRestore(const char *volume);                  /* links services to data found there: how many, or -1 */

TEBO_API_END
#endif
