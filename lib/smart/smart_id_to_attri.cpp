#include "common/common.h"

#include <tebosdk/smart.h>

static constexpr struct {
  int id;
  const char *name;
} kAttributes[] = {
    {1, "Raw_Read_Error_Rate"},
    {2, "Throughput_Performance"},
    {3, "Spin_Up_Time"},
    {4, "Start_Stop_Count"},
    {5, "Reallocated_Sector_Ct"},
    {6, "Read_Channel_Margin"},
    {7, "Seek_Error_Rate"},
    {8, "Seek_Time_Performance"},
    {9, "Power_On_Hours"},
    {10, "Spin_Retry_Count"},
    {11, "Calibration_Retry_Count"},
    {12, "Power_Cycle_Count"},
    {13, "Read_Soft_Error_Rate"},
    {187, "Reported_Uncorrect"},
    {189, "High_Fly_Writes"},
    {190, "Airflow_Temperature_Cel"},
    {191, "G-Sense_Error_Rate"},
    {192, "Power-Off_Retract_Count"},
    {193, "Load_Cycle_Count"},
    {194, "Temperature_Celsius"},
    {195, "Hardware_ECC_Recovered"},
    {196, "Reallocated_Event_Count"},
    {197, "Current_Pending_Sector"},
    {198, "Offline_Uncorrectable"},
    {199, "UDMA_CRC_Error_Count"},
    {200, "Multi_Zone_Error_Rate"},
    {201, "Soft_Read_Error_Rate"},
    {202, "TA_Increase_Count"},
    {203, "Run_Out_Cancel"},
    {204, "Shock_Count_Write_Opern"},
    {205, "Shock_Rate_Write_Opern"},
    {206, "Flying_Height"},
    {207, "Spin_High_Current"},
    {208, "Spin_Buzz"},
    {209, "Offline_Seek_Performnce"},
    {220, "Disk_Shift"},
    {221, "G-Sense_Error_Rate"},
    {222, "Loaded_Hours"},
    {223, "Load_Retry_Count"},
    {224, "Load_Friction"},
    {225, "Load_Cycle_Count"},
    {226, "Load-in_Time"},
    {227, "Torq-amp_Count"},
    {228, "Power-off_Retract_Count"},
    {230, "Head_Amplitude"},
    {231, "Temperature_Celsius"},
    {240, "Head_Flying_Hours"},
    {250, "Read_Error_Retry_Rate"},
};

const char *SmartID2Attri(int id) {
  for (const auto &each : kAttributes)
    if (each.id == id) return each.name;
  return nullptr;
}
