import { addType, JSON_TEXT_CS } from './csharp.ts';

/** Tells which windows lie at a point, which of them a click there would reach, and where the mouse stands. */
export const WINDOW_AT_CS = String.raw`
using System;
using System.Collections.Generic;
using System.Diagnostics;
using System.Globalization;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;

public static class JxWinAt {
  const int MostHits = 24;
  const int GWL_EXSTYLE = -20, WS_EX_TOPMOST = 0x8, WS_EX_TRANSPARENT = 0x20, WS_EX_LAYERED = 0x80000;

  [StructLayout(LayoutKind.Sequential)]
  public struct RECT { public int Left, Top, Right, Bottom; }
  [StructLayout(LayoutKind.Sequential)]
  public struct POINT { public int X, Y; }
  public delegate bool EnumWindowsProc(IntPtr window, IntPtr data);

  [DllImport("user32.dll")]
  static extern IntPtr SetThreadDpiAwarenessContext(IntPtr context);
  [DllImport("user32.dll")]
  static extern bool EnumWindows(EnumWindowsProc callback, IntPtr data);
  [DllImport("user32.dll")]
  static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")]
  static extern bool GetWindowRect(IntPtr window, out RECT area);
  [DllImport("user32.dll")]
  static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
  [DllImport("user32.dll")]
  static extern int GetWindowLongW(IntPtr window, int index);
  [DllImport("user32.dll")]
  static extern IntPtr WindowFromPoint(POINT point);
  [DllImport("user32.dll")]
  static extern bool GetCursorPos(out POINT point);
  [DllImport("user32.dll")]
  static extern IntPtr GetAncestor(IntPtr window, uint flags);
  [DllImport("dwmapi.dll")]
  static extern int DwmGetWindowAttribute(IntPtr window, int attribute, out int value, int size);
  [DllImport("kernel32.dll")]
  static extern IntPtr OpenProcess(uint access, bool inherit, uint pid);
  [DllImport("kernel32.dll", CharSet = CharSet.Unicode)]
  static extern bool QueryFullProcessImageNameW(IntPtr process, uint flags, StringBuilder path, ref uint size);
  [DllImport("kernel32.dll")]
  static extern bool CloseHandle(IntPtr handle);

  class Owner { public string Name = ""; public bool Ours; }
  class Hit { public IntPtr Window; public uint Pid; public Owner Owner; public RECT Area; public int Layer; public bool Through; }
${JSON_TEXT_CS}
  static string Number(long value) { return value.ToString(CultureInfo.InvariantCulture); }

  static bool IsCloaked(IntPtr window) {
    int cloaked;
    try { return DwmGetWindowAttribute(window, 14, out cloaked, 4) == 0 && cloaked != 0; }
    catch (DllNotFoundException) { return false; }
    catch (EntryPointNotFoundException) { return false; }
  }

  static string ImagePath(uint pid) {
    IntPtr process = OpenProcess(0x1000, false, pid);
    if (process == IntPtr.Zero) return "";
    try {
      uint size = 1024;
      StringBuilder path = new StringBuilder((int)size);
      return QueryFullProcessImageNameW(process, 0, path, ref size) ? path.ToString() : "";
    } finally { CloseHandle(process); }
  }

  static Owner OwnerOf(uint pid, string skip, Dictionary<uint, Owner> known) {
    Owner owner;
    if (known.TryGetValue(pid, out owner)) return owner;
    owner = new Owner();
    string path = ImagePath(pid);
    if (path != "") {
      owner.Name = Path.GetFileNameWithoutExtension(path.Substring(path.LastIndexOf('\\') + 1));
      owner.Ours = skip != "" && path.StartsWith(skip, StringComparison.OrdinalIgnoreCase);
    } else {
      try { using (Process process = Process.GetProcessById((int)pid)) owner.Name = process.ProcessName; }
      catch (Exception) { }
    }
    known[pid] = owner;
    return owner;
  }

  static int LayerOf(int style) { return (style & WS_EX_TOPMOST) != 0 ? 1 : 0; }

  static Hit HitOf(IntPtr window, int x, int y, string skip, Dictionary<uint, Owner> known) {
    Hit hit = new Hit();
    hit.Window = window;
    if (!IsWindowVisible(window) || IsCloaked(window) || !GetWindowRect(window, out hit.Area)) return null;
    if (x < hit.Area.Left || x >= hit.Area.Right || y < hit.Area.Top || y >= hit.Area.Bottom) return null;
    GetWindowThreadProcessId(window, out hit.Pid);
    hit.Owner = OwnerOf(hit.Pid, skip, known);
    int style = GetWindowLongW(window, GWL_EXSTYLE);
    hit.Layer = LayerOf(style);
    hit.Through = (style & WS_EX_LAYERED) != 0 && (style & WS_EX_TRANSPARENT) != 0;
    return hit;
  }

  static string Fields(uint pid, Owner owner, int layer) {
    return "\"pid\":" + Number(pid) + ",\"owner\":" + Text(owner.Name) + ",\"layer\":" + Number(layer);
  }

  static string Ours(Owner owner) { return ",\"ours\":" + (owner.Ours ? "true" : "false") + "}"; }

  static string Json(Hit hit) {
    RECT area = hit.Area;
    return "{\"id\":" + Number(hit.Window.ToInt64()) + "," + Fields(hit.Pid, hit.Owner, hit.Layer)
      + ",\"alpha\":1,\"bounds\":{\"x\":" + Number(area.Left) + ",\"y\":" + Number(area.Top)
      + ",\"width\":" + Number((long)area.Right - area.Left) + ",\"height\":" + Number((long)area.Bottom - area.Top)
      + "}" + Ours(hit.Owner);
  }

  // Per monitor, version 2: all that follows is in physical pixels.
  static void CountInPixels() {
    try { SetThreadDpiAwarenessContext(new IntPtr(-4)); }
    catch (EntryPointNotFoundException) { }
  }

  public static string Cursor() {
    CountInPixels();
    POINT point;
    return GetCursorPos(out point) ? "{\"x\":" + Number(point.X) + ",\"y\":" + Number(point.Y) + "}" : "null";
  }

  public static string At(int x, int y, string skip) {
    CountInPixels();
    string prefix = string.IsNullOrEmpty(skip) ? "" : Path.GetFullPath(skip).TrimEnd('\\') + "\\";
    Dictionary<uint, Owner> known = new Dictionary<uint, Owner>();

    List<Hit> hits = new List<Hit>();
    EnumWindowsProc callback = delegate(IntPtr window, IntPtr data) {
      try {
        Hit hit = HitOf(window, x, y, prefix, known);
        if (hit != null) hits.Add(hit);
      } catch (Exception) { }
      return hits.Count < MostHits;
    };
    EnumWindows(callback, IntPtr.Zero);
    GC.KeepAlive(callback);

    POINT point = new POINT();
    point.X = x;
    point.Y = y;
    IntPtr top = WindowFromPoint(point);
    if (top != IntPtr.Zero) {
      IntPtr root = GetAncestor(top, 2);
      if (root != IntPtr.Zero) top = root;
    }
    string answer = "{\"top\":";
    if (top == IntPtr.Zero) answer += "0";
    else {
      uint pid;
      GetWindowThreadProcessId(top, out pid);
      Owner owner = OwnerOf(pid, prefix, known);
      if (owner.Ours) {
        // Our own pointer can't be clicked: the click reaches what lies below it.
        int at = hits.FindIndex(delegate(Hit hit) { return hit.Window == top; });
        Hit below = at < 0 ? null : hits.Find(delegate(Hit hit) {
          return hits.IndexOf(hit) > at && !hit.Through && !hit.Owner.Ours;
        });
        if (below != null) { top = below.Window; pid = below.Pid; owner = below.Owner; }
      }
      answer += Number(top.ToInt64()) + ",\"topOwner\":{"
        + Fields(pid, owner, LayerOf(GetWindowLongW(top, GWL_EXSTYLE))) + Ours(owner);
    }
    List<string> texts = new List<string>();
    foreach (Hit hit in hits) texts.Add(Json(hit));
    return answer + ",\"hits\":[" + string.Join(",", texts.ToArray()) + "]}";
  }
}
`;

/** Answers a question on every line, until its input ends. */
export const WINDOW_AT_PS = `${addType(WINDOW_AT_CS)}
$questions = New-Object System.IO.StreamReader([Console]::OpenStandardInput(), (New-Object System.Text.UTF8Encoding $false))
[Console]::Out.WriteLine('{"ready":true}')
while ($null -ne ($line = $questions.ReadLine())) {
  if (-not $line.Trim()) { continue }
  $id = 0
  try {
    $question = ConvertFrom-Json $line
    $id = [int]$question.id
    if ($question.cursor) { $data = [JxWinAt]::Cursor() }
    else { $data = [JxWinAt]::At([int]$question.x, [int]$question.y, [string]$question.skip) }
    $answer = '{"id":' + $id + ',"ok":true,"data":' + $data + '}'
  } catch {
    $message = ConvertTo-Json ([string]$_.Exception.Message)
    $answer = '{"id":' + $id + ',"ok":false,"error":{"code":"INTERNAL","message":' + $message + '}}'
  }
  [Console]::Out.WriteLine($answer)
}
`;
