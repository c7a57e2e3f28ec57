/* Network interfaces, and the checks and conversions of addresses. */
#ifndef TEBOSDK_NET_H
#define TEBOSDK_NET_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/plugin.h>

/* An interface as the kernel has it. */
typedef struct NET_INTERFACE_INFO {
  char name[16];
  uint8_t mac[6];
  char ip[64];   /* IPv4 */
  uint32_t link; /* 2 when it is connected, else 0 */
  int32_t flags; /* IFF_... */
  char netmask[20];
} NET_INTERFACE_INFO;

/* An interface with the IPv4 address that it is to have. */
typedef struct NET_CARD_INFO {
  uint32_t isStatic; /* 0: the network gives the address */
  uint32_t linkUp;
  char name[16];
  uint8_t mac[6];
  char ip[20];
  char netmask[20];
} NET_CARD_INFO;

/* What an interface has received and sent. */
typedef struct NET_STAT_INFO {
  int32_t valid; /* always 1 */
  char name[16];
  int64_t receivedBytes, sentBytes, receivedPackets, sentPackets;
} NET_STAT_INFO;

enum { NET_INTERFACES_MAX = 128 };

/* Kinds of interfaces that are up. Loopback is none of them, and NET_KIND_HA_ADDRESS can be joined: then there are none
 * while high availability runs. */
enum {
  NET_KIND_MEMBERS = 1, /* no bonds, but what they are made of; no point-to-point links */
  NET_KIND_BONDS = 2,   /* the other way round */
  NET_KIND_LINKS = 8,   /* as the last, and point-to-point links */
  NET_KIND_ALL = 11,
  NET_KIND_HEARTBEAT = 0x4, /* a bit: also that between two machines of high availability */
  NET_KIND_HA_ADDRESS = 0x10
};

TEBO_API_BEGIN

/* ---- Interfaces ---- */

/* Fills up to `count` records, which the caller has zeroed; NULL only counts. Their number, or -1. */
int TLIBNetGetInterfaceInfo(NET_INTERFACE_INFO *interfaces, int count, int kind);
int TLIBNetInterfaceEnum(NET_INTERFACE_INFO *interfaces, int count, int flags); /* NET_KIND_LINKS and these flags */
int TEBONetEnumCard(int kind);                                                  /* how many there are */
int TEBONetIsDevTypeMatch(const char *interface, int kind);

/* One interface: 1 when it is up, 0 when not, -1. Either record may be NULL. The second form fails while high availability
 * runs, as that of the next one does. */
int TEBONetIFGetInfo(const char *interface, NET_INTERFACE_INFO *info, NET_CARD_INFO *card);
int TEBONetIFGetInfoEx(const char *interface, NET_INTERFACE_INFO *info, NET_CARD_INFO *card);
/* The interface with this IPv4 address, or when ip is NULL that of this index: 1, 0 when there is none, -1. */
int TEBONetGetCard1(int index, const char *ip, NET_CARD_INFO *card);
int TEBONetGetCard1Ex(int index, const char *ip, NET_CARD_INFO *card);

int TEBONetIsIFUp(const char *interface);
int TEBONetInternalLanNumGet(void);               /* the number of the machine's own Ethernet ports: eth0, eth1, ... */
int TLIBNetGetLocalLanConfig(PTLIBSZLIST *names); /* those of the model: their number, or -1; the list may be NULL */
int TEBONetWOLIsEnabled(const char *interface);   /* 1 when a packet may wake the machine through it, else 0 */
int TEBONetRenameEth(const char *oldName, const char *newName); /* one that is down. 0 or -1 */
int TEBONetGetEthInfo(int info[3], const char *interface);      /* Mb/s, 1 for full duplex, MTU; -1 unknown. 0 or -1 */
int TEBOGetMTUSetting(const char *interface);                   /* 0 when the kernel has none, -1 */

/* ---- Their addresses ---- */

/* What the kernel has: 1; 0 and "0.0.0.0"; -1 for bad arguments. */
int TEBOILnxGetIP(const char *interface, char *ip, int size);
int TEBOILnxGetMask(const char *interface, char *netmask, int size);
int TLIBNetGetIfCfg(const char *interface, uint32_t *ip, uint32_t *netmask); /* in network order. 1 or 0 */
int TEBONetIP2If(const char *ip, char *interface, int size);                 /* who has the address. 1 or 0 */
/* What the configuration says. */
int TEBONetIFGetIPConfig(const char *interface, NET_CARD_INFO *card); /* 0, also without an address yet; -1 */
int BlTEBOLnxIsDHCP(const char *interface);                           /* 1 or 0, as the next two */
int TEBONetIfIsStaticIP(const char *interface);
int TEBONetIfIsBondingPassive(const char *interface); /* a member of a bond */

/* ---- Ports that are open here: for TCP those that somebody listens on ---- */

enum { NET_PROTOCOL_TCP = 1, NET_PROTOCOL_UDP = 2 };
int TEBONetIsPortRangeUsed(int first, int last, int protocol); /* whether one of them is: 1 or 0 */
/* Those from first to last: *count is how many fit, then how many there are. 0 or -1. */
int TEBONetGetPortUsedInRange(int *ports, int *count, int first, int last, int protocol);

/* ---- Traffic and bridges ---- */

NET_STAT_INFO *TLIBNetStatInit(unsigned int count); /* records for as many interfaces */
void TLIBNetStatFree(NET_STAT_INFO *stats);
int TLIBNetStatGetAll(NET_STAT_INFO *stats, int count);               /* sorted by name: their number, or -1 */
int TLIBNetStatGetSingle(const char *interface, NET_STAT_INFO *stat); /* 0 or -1 */
int TLIBNetBridgeIfIsSlave(const char *interface);
int TLIBNetBridgeIfIsMaster(const char *interface);
int TLIBNetBridgeSlaveEnum(const char *bridge, PTLIBSZLIST names); /* their number, or -1 */

/* The arguments of the event "net/ifname_change". 0 or -1 */
int TLIBNetIFChgPluginSetArgs(PTLIBPLUGIN plugin, const char **origins, int originCount, const char **names, int count,
                              int result);

/* ---- Checks of texts: 1 or 0. A part of an IPv4 address may be written in decimal, "0x" hexadecimal or "0" octal digits.
 *      Texts that aren't const are written anew in decimal ones ---- */

int BlTLIBIsIpAddr(const char *ip); /* the address of a host, but for 127.x.x.x */
int BlTLIBIsIpMask(char *netmask);
int BlTLIBIsValidIpMask(const char *ip, const char *netmask); /* and the address isn't the broadcast address */
int BlTLIBIsSubNet(char *network, const char *netmask);       /* a network's own address */
int BlTLIBIsv6IpAddrValid(const char *ip);                    /* with or without "/64" */
int BlTLIBIsAtom(const char *text);                           /* a part of a domain's name */
int BlTLIBIsDomain(const char *text);
int BlTLIBIsMailbox(const char *text);
int BlTLIBIsHostname(const char *text); /* up to 15 letters, digits, "-" and "_" */
int TEBONetIsPrivateIP(const char *ip);
int TEBONetGetAddrType(const char *ip); /* AF_INET, AF_INET6 or 0 */
int TEBONetIsSameSubnet(const char *a, const char *b, const char *netmask);
int TEBONetIPv6IsSameSubnet(const char *a, const char *b, int prefixLength); /* or -1 */

/* ---- Conversions ---- */

int cTLIBISepIP(const char *ip, int parts[4]); /* the number of parts read; 4 for a whole address */
int cTLIBICalMask(const int parts[4]);         /* the prefix length of a netmask, or 0 */
/* "192.168.1.7/255.255.255.0" to "192.168.1.0/24" and back, in place where out is NULL. Up to 63 characters. 0 or -1 */
int ErrTLIBIpMaskToSubnet(char *in, char *out);
int ErrTLIBSubnetToIpMask(char *in, char *out);
char *TEBONetNtoa(uint32_t ip); /* valid until the next call */

TEBO_API_END
#endif
