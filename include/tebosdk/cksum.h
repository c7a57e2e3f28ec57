/* Checks a copied folder against the list "checksum.tebo" in it: every file with its CRC, its size and the sum of four
 * bytes somewhere in it. Functions return 0, or the code of the failure. */
#ifndef TEBOSDK_CKSUM_H
#define TEBOSDK_CKSUM_H

#include <stdint.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

int ErrTEBOUpdateCksum(const char *folder);  /* the list must end with its totals */
int ErrTEBOUpdateCksum1(const char *folder); /* it may lack them */
int ErrTEBOICheckDir(const char *folder, int strict);

/* The sum of four bytes of a file. The offset is their place plus the file's size, or negative for any place; afterwards it
 * is their place. */
int ErrTEBOICheckSum(const char *path, int64_t *offset, int64_t *sum, int64_t *size);

/* Whether the CRC and the size that were written down last, in /tmp/cksum.tmp, are these. */
int ErrTEBOIParseTwoCols(const char *crc, const char *size);

TEBO_API_END
#endif
