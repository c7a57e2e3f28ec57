/* Printers. */
#ifndef TEBOSDK_PRINTER_H
#define TEBOSDK_PRINTER_H

#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Appends the id of each USB printer that is there, the name of its section in the printer settings. 0 or -1. */
int TEBOPrinterProcUsbtabIdEnum(PTLIBSZLIST *ids);

int TEBOPrinterIsActive(void); /* 1 when printers are shared, else 0 */

TEBO_API_END
#endif
