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

/* An IPv6 address of an interface. */
typedef struct NET_V6_ADDR_INFO {
  char address[48];
  int32_t prefixLength;
  int32_t scope; /* 0 global, IFA_LINK */
  int32_t flags; /* 0x08 another host has it, 0x40 that is being found out */
} NET_V6_ADDR_INFO;

/* Where an interface's IPv6 addresses come from. */
enum { IPV6_AUTO = 0, IPV6_OFF = 1, IPV6_DHCP = 2, IPV6_STATIC = 3, IPV6_AUTO_DHCP = 4 };
typedef enum TEBOIPV6IPCMD { IPV6_ADD = 0, IPV6_DELETE = 1 } TEBOIPV6IPCMD;

/* What a DHCPv6 client asks for. */
enum { DHCPV6_ADDRESS = 1, DHCPV6_INFO = 2, DHCPV6_PREFIX = 4 };
enum { DHCPV6_TUNNEL_NAME = 1 }; /* an option: the far end of a tunnel for IPv4 */

/* Several ports that act as one interface. */
enum { BOND_NONE = 0, BOND_802_3AD = 1, BOND_BALANCE_ALB = 2, BOND_ACTIVE_BACKUP = 3, BOND_BALANCE_RR = 4 };
typedef struct NET_LINK_AGGR_INFO {
  char name[16];
  int32_t mode;      /* BOND_... */
  int32_t noPartner; /* 802.3ad: 1 when the switch doesn't take part */
  int32_t count;
  char slaves[NET_INTERFACES_MAX][16]; /* its ports, sorted */
} NET_LINK_AGGR_INFO;
typedef struct NET_BOND_MODE {
  const char *number, *name; /* as the kernel has them */
  const char *options;       /* as an interface's configuration has them */
} NET_BOND_MODE;

/* An interface of a virtual network on another interface: "eth0.10". */
typedef struct NET_VLAN_INFO {
  char name[16];
  char base[16];
  int32_t id; /* 1 to 4094 */
} NET_VLAN_INFO;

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
/* What the configuration says, and the kernel where that says nothing. */
int TEBONetIFGetIPConfig(const char *interface, NET_CARD_INFO *card); /* 0, also without an address yet; -1 */
int BlTEBOLnxIsDHCP(const char *interface);                           /* 1 or 0, as the next two */
int TEBONetIfIsStaticIP(const char *interface);
int TEBONetIfIsBondingPassive(const char *interface); /* a member of a bond */

/* ---- Ports that are open here: for TCP those that somebody listens on ---- */

enum { NET_PROTOCOL_TCP = 1, NET_PROTOCOL_UDP = 2 };
int TEBONetIsPortRangeUsed(int first, int last, int protocol); /* whether one of them is: 1 or 0 */
/* Those from first to last: *count is how many fit, then how many there are. 0 or -1. */
int TEBONetGetPortUsedInRange(int *ports, int *count, int first, int last, int protocol);
/* ---- Changes: of the configuration and the kernel at once. Unless a comment says otherwise 0 or -1; after a failure the
 *      machine can be reached as before ---- */

/* -2: the address comes, but will be asked for no more after a restart. A port with an address of its own isn't in its bond any
 * more after that. -1 where it has joined one while the call waited for its turn. */
int TEBONetSetCard1(const NET_CARD_INFO *card);
int TEBOILnxSetIPNetmask(const char *interface, const char *ip, const char *netmask);
int TEBOILnxSetDHCP(const char *interface);
int TEBOIGetDHCPTestNetInfo(NET_CARD_INFO *card);           /* the address that the network would give */
int TEBOIIpConflict(const char *interface, const char *ip); /* 1 when another host has the address, 0, -1 */
/* A key's value up to a character. Its whole length, 0 when it is absent, -1. */
int NETIGetFirstFromList(const char *path, const char *key, int separator, char *text, int size);

int TEBOLnxGetHostname(char *name);       /* up to its first dot, into 64 bytes. 1, 0 when there is none, -1 */
int TEBOLnxSetHostname(const char *name); /* another name than before takes all others out of /etc/hosts */

int TEBONetDefaultGatewayGet(char *gateway, int size);     /* what the kernel has; "" when there is none */
int TEBONetDefaultGatewaySet(const char *gateway);         /* NULL: none; -1: no other host can be it */
int TEBONetDefaultGatewayGetConf(char *gateway, int size); /* what is stored for the next start */
int TEBONetDefaultGatewaySetConf(const char *gateway);

int TEBOConfGetMTUValue(const char *interface, char *mtu, int size); /* stored, "1500" when none is */
int TEBOConfSetMTUValue(const char *mtu, const char *interface);     /* also for what the interface lies on */
int TEBONetSetMTUEth(const char *mtu, const char *interface);        /* in the kernel */
int TEBONetSetMTUValue(const char *mtu, const char *interface); /* both, where the link is fast. Takes five seconds */

/* 1 or 0 */
int TLIBNetIfUp(const char *interface);
int TLIBNetIfDown(const char *interface);
int TLIBNetISetIfFlags(const char *interface, int flag); /* IFF_...; a negative one is cleared */
int TLIBNetReInitIf(const char *interface);
int TLIBNetSetIfCfg(const char *interface, const uint32_t *ip, const uint32_t *netmask); /* in network order */
int TLIBNetSendArp(void); /* nothing to do any more, as the next one */
int TEBORecoverIPSetting(void);

int TEBONetWOLEnable(const char *interface, int enable); /* whether a packet may wake the machine */

/* ---- Name servers ---- */

int TEBONetDNSGet(char *server, int size); /* the first one in use, or "" */
int TEBONetDNSSet(const char *server);
int TEBONetDNSListGet(PTLIBSZLIST *servers);
int TEBONetDNSListSet(PTLIBSZLIST servers);
int TEBONetDNSModeSet(const char *mode); /* "static", or "auto": those that the network tells */
int TEBONetDNSUpdate(void);              /* after a change of what the network tells */

/* ---- Routes to the subnets of interfaces: 0 adds, 1 deletes. 0 or -1 ---- */

int NetRoutetableEdit(int action, const char *ip, const char *netmask, const char *device);
int NetRoutetableHandler(int action, const char *interface);
int NetRoutetableCheck(void); /* puts those of interfaces without a cable behind others */

/* ---- IPv6. 0 or -1 unless told otherwise ---- */

extern const int IFA_LINK; /* the scope of addresses that reach only the next machines */

/* Where an interface's addresses come from: IPV6_AUTO, ... Only IPV6_STATIC takes an address, and a router or NULL. Also 2:
 * the address is link-local; 3: the router is in another network; else above 0: another host has the address. */
int TEBONetIPv6ConfSet(int mode, const char *interface, const char *ip, int prefixLength, const char *gateway);
/* 1; 0 when nothing was set; -1. Both buffers have 46 bytes or more. */
int TEBONetIPv6ConfGet(const char *interface, int *mode, char *ip, int ipSize, int *prefixLength, char *gateway,
                       int gatewaySize);
int TEBONetIpv6Init(void); /* at the start of the system */
int TEBONetIpv6Enable(const char *interface);
int TEBONetIpv6Disable(const char *interface);
int TEBOLnxIPv6ProcAction(const char *interface, int disable);
/* Whether an interface keeps its link-local address while its IPv6 is off. */
int TEBONetIpv6SetPersistedLinkLocal(const char *interface, int persist);
int TEBONetIpv6IsPersistedLinkLocal(const char *interface); /* 1 or 0 */

/* Fills up to `size` records. How many addresses there are, or -1. */
int TEBOLnxV6IPGet(const char *interface, NET_V6_ADDR_INFO *addresses, int size);
/* Removes those that another host has: their number, or -1. The records may be NULL. */
int TEBONetIPv6RemoveDADFailedIP(const char *interface, NET_V6_ADDR_INFO *removed, int size);
/* An address, or with a gateway the default route: the tool's exit status, or -1. */
int TEBONetIPv6IPAction(int action, const char *interface, const char *ip, int prefixLength, const char *gateway);

/* The DHCPv6 client of an interface: DHCPV6_ADDRESS, _INFO or _PREFIX comes or goes, the others go on. */
int Dhcpv6Start(const char *interface, int mode);
int Dhcpv6Stop(const char *interface, int mode);
int Dhcpv6OptionQuery(const char *interface, int options); /* DHCPV6_TUNNEL_NAME: asks for it */
int Dhcpv6OptionClean(const char *interface, int options);
int TLIBNetDHCPServerRestart(void); /* the machine's own server: its script's exit status, or -1 */
/* Restarts it so that it tells of no longer frames than dialled connections take; 0: of any. */
int TEBODhcpv6ServerSyncMtu(int enable);

/* ---- Bonds. 0 or -1 unless told otherwise ---- */

extern const NET_BOND_MODE grgBondDesc[5]; /* by BOND_... */

int TEBONetLinkAggrEnum(PTLIBSZLIST *bonds); /* how many the kernel has; the names of those with ports */
int TEBONetLinkAggrPhyGet(const char *bond, PTLIBSZLIST *ports); /* their number, or -1 */
int TEBONetLinkAggrGet(const char *bond, NET_LINK_AGGR_INFO *info);
int TEBONetLinkAggrOptSlsaveAdd(NET_LINK_AGGR_INFO *info, const char *port); /* into the record */
int TEBONetLinkAggrSet(NET_LINK_AGGR_INFO *info); /* makes it so: BOND_NONE takes the bond apart */
/* Configurations alone. */
int TEBONetLinkAggrConfSetSlave(const char *port, int join, const char *bond);
int TEBONetLinkAggrConfDel(const NET_LINK_AGGR_INFO *info);
void TEBONetLinkAggrConfUpdateBootProto(const char *path, PTLIBSZHASH *keys);

/* ---- Virtual networks ---- */

int TLIBNetVlanValidId(int id);                                 /* 0 or -1 */
int TLIBNetVlanEnum(NET_VLAN_INFO **vlans, int *count);         /* released with free(). 0 or -1 */
int TLIBNetVlanGet(const char *interface, NET_VLAN_INFO *vlan); /* 1; 0 when it is none; -1 */
int TLIBNetVlanGetByRowDev(const char *base, int id, NET_VLAN_INFO *vlan);
/* The new one takes the place of its base, with IPv6 settings, rules and limits, and gives them back. 0 or -1 */
int TLIBNetVlanCreate(const char *base, int id, const NET_CARD_INFO *address);
int TLIBNetVlanRemove(const char *name);

/* ---- Other machines ---- */

typedef struct NET_LOOKUP_ADDR {
  char address[48];
  int32_t family; /* AF_INET or AF_INET6 */
} NET_LOOKUP_ADDR;

/* Fill up to `size` addresses of a host, also one that only Windows names know. How many there are, with countAll also those
 * that don't fit; NULL only counts. The port may be -1. */
int TEBONetLookupIP(const char *host, NET_LOOKUP_ADDR *addresses, int size, int countAll);
int TEBONetLookupIPWithPort(const char *host, int port, NET_LOOKUP_ADDR *addresses, int size, int countAll);
int BlTLIBIsConnected(const char *host, int port, int seconds); /* 1 when it answers there, else 0 */

char *TEBOExternalIPGet(void); /* what the internet sees, released with free(); NULL on failure */
/* Adds who is connected to a port of this machine, or to any for 0. 0 or -1 */
int TEBONetGetTCPConByPort(PTLIBSZLIST *peers, int port, int ipv4, int ipv6);

/* ---- What this machine is in its network ---- */

typedef struct TOPOLOGY_INFO {
  int32_t id;
  char name[64];
  char interface[16];
  int32_t first, second;
} TOPOLOGY_INFO;

extern const TOPOLOGY_INFO gTopologyInfo[5]; /* by id: "unknown", "client", "bridge", "router", "repeater" */
int TLIBNetTopologyGet(
    TOPOLOGY_INFO *topology); /* the record of its id, or for 0 of what the machine is: the id, or -1 */
int TLIBNETSetTopologyConfigs(const TOPOLOGY_INFO *topology); /* 0 or -1 */

/* Tell plug-ins of a cable. 0 or -1 */
int TLIBNetIfLinkUpEvent(const char *interface);
int TLIBNetIfLinkDownEvent(const char *interface);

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
