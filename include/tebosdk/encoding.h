/* Password hashes for Windows clients, and conversions between encodings of texts and bytes. */
#ifndef TEBOSDK_ENCODING_H
#define TEBOSDK_ENCODING_H

#include <stddef.h>
#include <stdint.h>
#include <tebosdk/api.h>

/* A double-byte character in code page 932 and in the classic Mac OS Japanese encoding: lead byte * 256 + trail byte. */
typedef struct TEBO_DCHAR_PAIR {
  uint32_t dos, mac;
} TEBO_DCHAR_PAIR;

TEBO_API_BEGIN

/* Password hashes. The password is UTF-8; a hash has 16 bytes. 0, or -1 for broken UTF-8 and short buffers. */
int TLIBSmbLmHash(const char *password, unsigned char *hash, int size);
int TLIBSmbMd4Hash(const char *password, unsigned char *hash, int size); /* the NT hash, of the first 127 characters */
int TLIBSmbNtEncrypt(const char *password, char *text, int size);        /* the NT hash as 32 hexadecimal digits */
uint32_t TLIBISmbLshift(uint32_t value, int bits);                       /* rotates to the left */

/* Base64. Encoding writes whole groups as long as they fit, always terminated; with stopAtNul it ends before a group that
 * begins with a zero byte. The texts that these functions return live until the next call. */
int SzBase64EncodeFull(const void *input, int length, char *output, int unused, int size, int alsoUnused,
                       int stopAtNul);
char *SzBase64EncodeBuf(const void *input, int length, int stopAtNul);
char *SzBase64EncodeBuffer(const void *input, int length);
char *SzBase64EncodeOneLine(const void *input, int length);
char CBase64Table(int value); /* the character of the low six bits */
/* 1 when the whole text was decoded. *size is the room at first, then the bytes written. */
int TEBOEncodingBase64Decode(const char *text, size_t length, void *output, size_t *size);

/* Japanese double-byte characters. Codes without a counterpart stay as they are. */
extern const TEBO_DCHAR_PAIR rg932DosMac[316];
uint32_t TLIBDcharDos2Mac(uint32_t code);
uint32_t TLIBDcharMac2Dos(uint32_t code);
char *SzTLIBStrMacIE2Unix(char *text, char *output); /* in place when output is NULL; gives the converted text */
char *SzTLIBStrUnix2MacIE(char *text, char *output);
int ErrConvertSJIStoJIS(unsigned char *first, unsigned char *second); /* one character in place, to JIS X 0208 */

/* Replaces HTML's named Latin-1 entities in place by bytes of ISO 8859-1. 0, or -1 for NULL. */
int TLIBILatinDecode(char *text);
extern const char *const rgszLatinCode[96]; /* the entities' names, from U+00A0 on */

/* Percent-encodes a URI component. The length written, or -1 when it does not fit. */
int TEBOEncodingURIEncode(const char *input, char *output, int size);

TEBO_API_END
#endif
