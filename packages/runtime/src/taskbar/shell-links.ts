/**
 * Says to Windows what an icon stands for. The browser's own words would have it start the browser alone. Properties are
 * named by their numbers in Windows' list for programs.
 */
export const LINKS_CS = `using System;
using System.Runtime.InteropServices;
using System.Runtime.InteropServices.ComTypes;

[StructLayout(LayoutKind.Sequential, Pack = 4)]
public struct LumivaneKey { public Guid List; public int Number; }

[StructLayout(LayoutKind.Sequential)]
public struct LumivaneText { public long Kind; public IntPtr Text, Rest; }

[ComImport, InterfaceType(ComInterfaceType.InterfaceIsIUnknown), Guid("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99")]
public interface ILumivaneProperties {
  void GetCount(out int count);
  void GetAt(int index, out LumivaneKey key);
  void GetValue(ref LumivaneKey key, out LumivaneText value);
  void SetValue(ref LumivaneKey key, ref LumivaneText value);
  void Commit();
}

[ComImport, InterfaceType(ComInterfaceType.InterfaceIsIUnknown), Guid("000214F9-0000-0000-C000-000000000046")]
public interface ILumivaneLink {
  void GetPath(IntPtr text, int size, IntPtr found, int how);
  void GetIDList(out IntPtr list);
  void SetIDList(IntPtr list);
  void GetDescription(IntPtr text, int size);
  void SetDescription([MarshalAs(UnmanagedType.LPWStr)] string text);
  void GetWorkingDirectory(IntPtr text, int size);
  void SetWorkingDirectory([MarshalAs(UnmanagedType.LPWStr)] string folder);
  void GetArguments(IntPtr text, int size);
  void SetArguments([MarshalAs(UnmanagedType.LPWStr)] string line);
  void GetHotkey(out short key);
  void SetHotkey(short key);
  void GetShowCmd(out int how);
  void SetShowCmd(int how);
  void GetIconLocation(IntPtr text, int size, out int index);
  void SetIconLocation([MarshalAs(UnmanagedType.LPWStr)] string file, int index);
  void SetRelativePath([MarshalAs(UnmanagedType.LPWStr)] string path, int reserved);
  void Resolve(IntPtr window, int how);
  void SetPath([MarshalAs(UnmanagedType.LPWStr)] string path);
}

public static class LumivaneLinks {
  delegate bool Each(IntPtr window, IntPtr data);
  [DllImport("user32.dll")] static extern bool EnumWindows(Each each, IntPtr data);
  [DllImport("user32.dll")] static extern int GetWindowThreadProcessId(IntPtr window, out int process);
  [DllImport("shell32.dll")] static extern int SHGetPropertyStoreForWindow(IntPtr window, ref Guid kind, [MarshalAs(UnmanagedType.Interface)] out ILumivaneProperties found);
  const int COMMAND = 2, ICON = 3, NAME = 4, ID = 5, TEXT = 31;

  static void Set(ILumivaneProperties properties, int number, string text) {
    LumivaneKey key = new LumivaneKey();
    key.List = new Guid("9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3");
    key.Number = number;
    LumivaneText value = new LumivaneText();
    value.Kind = TEXT;
    value.Text = Marshal.StringToCoTaskMemUni(text);
    properties.SetValue(ref key, ref value);
    Marshal.FreeCoTaskMem(value.Text);
  }

  public static void NameWindows(int[] processes, string command, string icon) {
    EnumWindows(delegate(IntPtr window, IntPtr data) {
      int process;
      GetWindowThreadProcessId(window, out process);
      if (Array.IndexOf(processes, process) < 0) return true;
      Guid kind = typeof(ILumivaneProperties).GUID;
      ILumivaneProperties properties;
      if (SHGetPropertyStoreForWindow(window, ref kind, out properties) != 0) return true;
      Set(properties, COMMAND, command);
      Set(properties, NAME, "Lumivane");
      Set(properties, ICON, icon);
      // The taskbar reads all others when this one changes.
      Set(properties, ID, "Lumivane");
      return true;
    }, IntPtr.Zero);
  }

  public static void Save(string file, string program, string arguments, string icon) {
    object link = Activator.CreateInstance(Type.GetTypeFromCLSID(new Guid("00021401-0000-0000-C000-000000000046")));
    ((ILumivaneLink)link).SetPath(program);
    ((ILumivaneLink)link).SetArguments(arguments);
    ((ILumivaneLink)link).SetIconLocation(icon, 0);
    Set((ILumivaneProperties)link, ID, "Lumivane");
    ((ILumivaneProperties)link).Commit();
    ((IPersistFile)link).Save(file, true);
  }
}`;
