/*
 * Builds a PowerShell script that compiles a C# class and prints one JSON object with `dpi`,
 * `sources` and `screens`. `Query` makes the thread DPI-aware first, because the coordinates read
 * afterwards depend on it. It then walks up to 64 display devices with up to 16 monitors each, and
 * lastly the desktop's monitors through a callback. A source and a screen have only the device
 * name in common, so a reader has to join them by it. A monitor that gives no information is left
 * out, and where Windows lacks the awareness call, `dpi` stays false and the query goes on.
 */
import { addType, JSON_TEXT_CS } from './csharp.ts';

/** Asks Windows which displays there are and how they lie. */
export const DISPLAYS_CS = String.raw`
using System;
using System.Collections.Generic;
using System.Globalization;
using System.Runtime.InteropServices;
using System.Text;

public static class JxWinDisplays {
  [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
  public struct DISPLAY_DEVICE {
    public int cb;
    [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 32)] public string DeviceName;
    [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 128)] public string DeviceString;
    public uint StateFlags;
    [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 128)] public string DeviceID;
    [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 128)] public string DeviceKey;
  }

  [StructLayout(LayoutKind.Sequential)]
  public struct RECT { public int Left, Top, Right, Bottom; }

  [StructLayout(LayoutKind.Sequential, CharSet = CharSet.Unicode)]
  public struct MONITORINFOEX {
    public int cbSize;
    public RECT rcMonitor;
    public RECT rcWork;
    public uint dwFlags;
    [MarshalAs(UnmanagedType.ByValTStr, SizeConst = 32)] public string szDevice;
  }

  public delegate bool MonitorEnumProc(IntPtr monitor, IntPtr context, IntPtr area, IntPtr data);

  [DllImport("user32.dll", EntryPoint = "EnumDisplayDevicesW", CharSet = CharSet.Unicode)]
  static extern bool EnumDisplayDevices(string device, uint index, ref DISPLAY_DEVICE found, uint flags);
  [DllImport("user32.dll", EntryPoint = "GetMonitorInfoW", CharSet = CharSet.Unicode)]
  static extern bool GetMonitorInfo(IntPtr monitor, ref MONITORINFOEX info);
  [DllImport("user32.dll")]
  static extern bool EnumDisplayMonitors(IntPtr context, IntPtr clip, MonitorEnumProc callback, IntPtr data);
  [DllImport("user32.dll")]
  static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);
${JSON_TEXT_CS}
  static string Number(long value) { return value.ToString(CultureInfo.InvariantCulture); }

  static List<DISPLAY_DEVICE> Devices(string parent, uint most) {
    List<DISPLAY_DEVICE> devices = new List<DISPLAY_DEVICE>();
    for (uint index = 0; index < most; index++) {
      DISPLAY_DEVICE device = new DISPLAY_DEVICE();
      device.cb = Marshal.SizeOf(typeof(DISPLAY_DEVICE));
      if (!EnumDisplayDevices(parent, index, ref device, 0)) break;
      devices.Add(device);
    }
    return devices;
  }

  static string Fields(DISPLAY_DEVICE device) {
    return "\"name\":" + Text(device.DeviceName) + ",\"string\":" + Text(device.DeviceString)
      + ",\"id\":" + Text(device.DeviceID) + ",\"flags\":" + Number(device.StateFlags);
  }

  static string Source(DISPLAY_DEVICE source) {
    List<string> monitors = new List<string>();
    foreach (DISPLAY_DEVICE monitor in Devices(source.DeviceName, 16)) monitors.Add("{" + Fields(monitor) + "}");
    return "{" + Fields(source) + ",\"monitors\":[" + string.Join(",", monitors.ToArray()) + "]}";
  }

  static string Screen(MONITORINFOEX info) {
    RECT area = info.rcMonitor;
    return "{\"name\":" + Text(info.szDevice) + ",\"x\":" + Number(area.Left) + ",\"y\":" + Number(area.Top)
      + ",\"width\":" + Number(area.Right - area.Left) + ",\"height\":" + Number(area.Bottom - area.Top)
      + ",\"primary\":" + ((info.dwFlags & 1) != 0 ? "true" : "false") + "}";
  }

  public static string Query() {
    bool dpi = false;
    // Per monitor, version 2: all that follows is in physical pixels.
    try { dpi = SetThreadDpiAwarenessContext(new IntPtr(-4)) != IntPtr.Zero; }
    catch (EntryPointNotFoundException) { }

    List<string> sources = new List<string>();
    foreach (DISPLAY_DEVICE source in Devices(null, 64)) sources.Add(Source(source));

    List<string> screens = new List<string>();
    MonitorEnumProc callback = delegate(IntPtr monitor, IntPtr context, IntPtr area, IntPtr data) {
      MONITORINFOEX info = new MONITORINFOEX();
      info.cbSize = Marshal.SizeOf(typeof(MONITORINFOEX));
      if (GetMonitorInfo(monitor, ref info)) screens.Add(Screen(info));
      return true;
    };
    EnumDisplayMonitors(IntPtr.Zero, IntPtr.Zero, callback, IntPtr.Zero);
    GC.KeepAlive(callback);

    return "{\"dpi\":" + (dpi ? "true" : "false") + ",\"sources\":[" + string.Join(",", sources.ToArray())
      + "],\"screens\":[" + string.Join(",", screens.ToArray()) + "]}";
  }
}
`;

/**
 * The class sits in a single-quoted here-string, so PowerShell expands nothing in it, but a source
 * line that begins with `'@` would end it early. `Write` adds no line end, which leaves just the
 * JSON in the output. Sizes are worked out from the edges: left -1920 and right 0 give a width of
 * 1920. Numbers are written in the invariant culture, so the user's regional settings can't change
 * the minus sign. `GC.KeepAlive` holds the callback until the enumeration has returned, since
 * native code calls it and the collector can't see that.
 */
export const DISPLAYS_PS = `${addType(DISPLAYS_CS)}[Console]::Out.Write([JxWinDisplays]::Query())\n`;
