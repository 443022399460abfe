import { powershell } from '../shell/index.ts';

/** The title reaches the window a moment after the page. */
export const WINDOW_CS = `using System;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;

public static class LumivaneWindow {
  delegate bool Each(IntPtr window, IntPtr data);
  [DllImport("user32.dll")] static extern bool EnumWindows(Each each, IntPtr data);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowTextW(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll")] static extern bool ShowWindow(IntPtr window, int how);
  const int HIDE = 0, SHOW_AS_IT_IS = 8;

  static IntPtr Find(string title) {
    IntPtr found = IntPtr.Zero;
    EnumWindows(delegate(IntPtr window, IntPtr data) {
      StringBuilder text = new StringBuilder(512);
      GetWindowTextW(window, text, text.Capacity);
      if (text.ToString().Contains(title)) found = window;
      return found == IntPtr.Zero;
    }, IntPtr.Zero);
    return found;
  }

  public static long Hide(string title) {
    for (int tries = 0; tries < 50; tries++) {
      IntPtr window = Find(title);
      if (window != IntPtr.Zero) {
        ShowWindow(window, HIDE);
        return window.ToInt64();
      }
      Thread.Sleep(40);
    }
    return 0;
  }

  public static void Show(long window) { ShowWindow(new IntPtr(window), SHOW_AS_IT_IS); }
}`;

export const script = (call: string): string =>
  `Add-Type -TypeDefinition @'\n${WINDOW_CS}\n'@\n[LumivaneWindow]::${call}`;

/** Milliseconds, in which PowerShell also compiles the above. */
const PATIENCE = 15_000;

/** Takes the window with this in its title out of sight and out of the taskbar; gives what brings it back. */
export async function hideOnWindows(title: string): Promise<(() => Promise<void>) | null> {
  const window = Number(await powershell(script(`Hide('${title}')`), PATIENCE));
  return window ? async () => void (await powershell(script(`Show(${window})`), PATIENCE)) : null;
}
