/** Creates the driver's device. The same calls as the install command of `devcon`; answers 0, 3010 or an error's code. */
export const SETUP_CS = String.raw`
using System;
using System.Runtime.InteropServices;
using System.Text;

public static class JxVddSetup {
  const uint DICD_GENERATE_ID = 1, SPDRP_HARDWAREID = 1, DIF_REGISTERDEVICE = 0x19, INSTALLFLAG_FORCE = 1;

  [StructLayout(LayoutKind.Sequential)]
  public struct SP_DEVINFO_DATA {
    public int cbSize;
    public Guid ClassGuid;
    public uint DevInst;
    public IntPtr Reserved;
  }

  [DllImport("setupapi.dll", CharSet = CharSet.Unicode, SetLastError = true)]
  static extern bool SetupDiGetINFClassW(string inf, out Guid type, StringBuilder name, uint size, IntPtr needed);
  [DllImport("setupapi.dll", SetLastError = true)]
  static extern IntPtr SetupDiCreateDeviceInfoList(ref Guid type, IntPtr parent);
  [DllImport("setupapi.dll", CharSet = CharSet.Unicode, SetLastError = true)]
  static extern bool SetupDiCreateDeviceInfoW(IntPtr list, string name, ref Guid type, string description, IntPtr parent, uint flags, ref SP_DEVINFO_DATA device);
  [DllImport("setupapi.dll", SetLastError = true)]
  static extern bool SetupDiSetDeviceRegistryPropertyW(IntPtr list, ref SP_DEVINFO_DATA device, uint property, byte[] value, uint size);
  [DllImport("setupapi.dll", SetLastError = true)]
  static extern bool SetupDiCallClassInstaller(uint function, IntPtr list, ref SP_DEVINFO_DATA device);
  [DllImport("setupapi.dll", SetLastError = true)]
  static extern bool SetupDiRemoveDevice(IntPtr list, ref SP_DEVINFO_DATA device);
  [DllImport("setupapi.dll")]
  static extern bool SetupDiDestroyDeviceInfoList(IntPtr list);
  [DllImport("newdev.dll", CharSet = CharSet.Unicode, SetLastError = true)]
  static extern bool UpdateDriverForPlugAndPlayDevicesW(IntPtr parent, string id, string inf, uint flags, out bool restart);

  static int LastError() {
    int error = Marshal.GetLastWin32Error();
    return error == 0 ? 1 : error;
  }

  public static int Install(string inf, string id) {
    Guid type;
    StringBuilder name = new StringBuilder(64);
    if (!SetupDiGetINFClassW(inf, out type, name, 64, IntPtr.Zero)) return LastError();
    IntPtr list = SetupDiCreateDeviceInfoList(ref type, IntPtr.Zero);
    if (list == new IntPtr(-1)) return LastError();
    try {
      SP_DEVINFO_DATA device = new SP_DEVINFO_DATA();
      device.cbSize = Marshal.SizeOf(typeof(SP_DEVINFO_DATA));
      if (!SetupDiCreateDeviceInfoW(list, name.ToString(), ref type, null, IntPtr.Zero, DICD_GENERATE_ID, ref device)) return LastError();
      byte[] ids = Encoding.Unicode.GetBytes(id + "\0\0");
      if (!SetupDiSetDeviceRegistryPropertyW(list, ref device, SPDRP_HARDWAREID, ids, (uint)ids.Length)) return LastError();
      if (!SetupDiCallClassInstaller(DIF_REGISTERDEVICE, list, ref device)) return LastError();
      bool restart;
      if (UpdateDriverForPlugAndPlayDevicesW(IntPtr.Zero, id, inf, INSTALLFLAG_FORCE, out restart)) return restart ? 3010 : 0;
      int error = LastError();
      SetupDiRemoveDevice(list, ref device);
      return error;
    } finally { SetupDiDestroyDeviceInfoList(list); }
  }
}
`;
