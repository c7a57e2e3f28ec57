#pragma once

#include <tebosdk/usb.h>

int KindOfUsbName(std::string_view name);  // USB_KIND_..., as its first letters tell

// The names of the devices that are there, of the kinds that are asked for.
std::vector<std::string> UsbNames(int kinds);
