/* The byte cipher that obscures stored passwords which the appliance must be able to read back. One operation encrypts and
 * decrypts. Data decrypts only with the key setting it was written with. */
#ifndef TEBOSDK_CRYPT_H
#define TEBOSDK_CRYPT_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Builds the tables from the key setting; every operation below does so itself. 0 or -1. */
int TEBOICryptInit(void);
extern unsigned char t1[256], t2[256], t3[256], deck[256];

/* Transforms a buffer. *outputSize is the room, at least the input's length, then that length. 0 or -1. */
int TEBOBufCrypt(const void *input, int length, void *output, unsigned int *outputSize);
int TEBOBufEncrypt(const void *input, int length, void *output, unsigned int *outputSize);
int TEBOBufDecrypt(const void *input, int length, void *output, unsigned int *outputSize);

/* Transforms a whole file in place, keeping its owner and mode; a link stays one. 0; -1 with the file as it was, also when
 * it has further names, which would keep the old content. */
int TEBOFileCrypt(const char *path);

/* Encrypts a text into Base64, and back. The output, or NULL: it must have (length + 2) / 3 * 4 + 1 bytes, and
 * (length + 3) / 4 * 3 + 1 on the way back. */
char *TLIBCryptSzEncrypt(const char *plain, char *encrypted, int size);
char *TLIBCryptSzDecrypt(const char *encrypted, char *plain, int size);

TEBO_API_END
#endif
