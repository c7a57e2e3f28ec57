#pragma once

#include <string>

// Room for expansion units, none of them there yet. Their hosts' files come below /sys/class/scsi_host.
void PutExpansionPorts();

// The files of a chip, with these keys ("EMID=\"1\"\n") before those that all chips have alike. Its power is on.
void PutChip(int host, const std::string &disks, const std::string &keys);
