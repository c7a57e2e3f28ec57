/* Steps of the functions of tebosdk/pppoe.h, for whoever must take one alone. */
#ifndef TEBOSDK_STEPS_PPPOE_H
#define TEBOSDK_STEPS_PPPOE_H

#include <tebosdk/pppoe.h>

TEBO_API_BEGIN

/* Replaces the lines of a file that hold a text, or adds the line. */
int ModifyConfig(const char *path, const char *match, const char *line);

TEBO_API_END
#endif
