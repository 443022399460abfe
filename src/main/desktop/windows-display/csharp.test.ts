/*
 * Compiles C# classes that the app keeps as text and runs them against a small C library which
 * answers in place of Windows. `WINDOWS` holds that library with its fixed displays, windows and
 * setup calls; `compile` builds a program around one expression and returns a function that runs
 * it with arguments. The tests compare what the program prints. Some setup functions of the
 * library print too, so their test sees the order of the clean-up as well as the final code.
 * Expected values follow from the tables in `WINDOWS`, so the two must be changed together.
 */
import { execFileSync } from 'node:child_process';
import { expect, it, type TestContext } from 'vitest';
import { compileCSharp } from '../../../../tests/harness/csharp.ts';
import { DISPLAYS_CS } from './display-query.ts';
import { parseDisplays, pickVddScreen } from './layout.ts';
import { SETUP_CS } from './setup-class.ts';
import { WINDOW_AT_CS } from './window-at-query.ts';

/** Stands in for Windows' libraries. Without headers, so that a compiler alone will do. */
const WINDOWS = String.raw`
typedef unsigned short wide;
typedef struct { int left, top, right, bottom; } rect;
typedef struct { int size; wide name[32], text[128]; unsigned flags; wide id[128], key[128]; } device;
typedef struct { int size; rect area, work; unsigned flags; wide name[32]; } monitor;
int printf(const char *, ...);
int fflush(void *);
int *__errno_location(void);
static void copy(wide *to, const wide *from) { while ((*to++ = *from++)); }
static int same(const wide *a, const wide *b) { while (*a && *a == *b) a++, b++; return *a == *b; }
static int isAware;
void *SetThreadDpiAwarenessContext(void *context) { isAware = context == (void *)-4; return (void *)1; }

static struct { const wide *name, *text, *id; unsigned flags; const wide *monitor; } sources[] = {
  { u"\\\\.\\DISPLAY1", u"Karte \"X\"\t显卡", u"PCI\\VEN_10DE", 5, u"MONITOR\\GSM1" },
  { u"\\\\.\\DISPLAY2", u"Karte", u"PCI\\VEN_10DE", 0, 0 },
  { u"\\\\.\\DISPLAY5", u"Virtual Display Driver", u"Root\\MttVDD", 1, u"MONITOR\\MTT1337" },
};
int EnumDisplayDevicesW(const wide *parent, unsigned index, device *found, unsigned flags) {
  if (found->size != sizeof(device) || flags) return 0;
  if (!parent) {
    if (index >= 3) return 0;
    copy(found->name, sources[index].name); copy(found->text, sources[index].text); copy(found->id, sources[index].id);
    found->flags = sources[index].flags;
    return 1;
  }
  for (int i = 0; i < 3; i++) if (same(parent, sources[i].name) && sources[i].monitor && !index) {
    copy(found->name, parent); copy(found->text, u"Monitor"); copy(found->id, sources[i].monitor);
    found->flags = 3;
    return 1;
  }
  return 0;
}
int EnumDisplayMonitors(void *dc, void *clip, int (*each)(long, void *, rect *, long), long data) {
  for (long i = 1; i <= 3; i++) if (!each(i, 0, 0, data)) return 0;
  return 1;
}
int GetMonitorInfoW(long which, monitor *info) {
  if (info->size != sizeof(monitor) || which == 2) return 0;
  info->area = which == 1 ? (rect){ 0, 0, 3840, 2160 } : (rect){ -1920, -40, 0, 1040 };
  info->flags = which == 1;
  copy(info->name, sources[which - 1].name);
  return 1;
}

/* From front to back: the pointer's overlay, a hidden one, one on another desktop, a pane that clicks pass, and two more. */
static struct { long id; unsigned pid; int visible, cloaked, style; rect area; } windows[] = {
  { 100, 10, 1, 0, 0x80008, { 0, 0, 1920, 1080 } },
  { 101, 12, 0, 0, 0, { 0, 0, 1920, 1080 } },
  { 102, 12, 1, 2, 0, { 0, 0, 1920, 1080 } },
  { 103, 11, 1, 0, 0x80020, { 0, 0, 1920, 1080 } },
  { 104, 12, 1, 0, 0, { 100, 100, 300, 300 } },
  { 105, 13, 1, 0, 8, { -50, 0, 1000, 1000 } },
};
static int at(long id) { for (int i = 0; i < 6; i++) if (windows[i].id == id) return i; return 0; }
int EnumWindows(int (*each)(long, long), long data) {
  for (int i = 0; i < 6; i++) if (!each(windows[i].id, data)) return 0;
  return 1;
}
int IsWindowVisible(long id) { return windows[at(id)].visible; }
int GetWindowRect(long id, rect *area) { *area = windows[at(id)].area; return 1; }
unsigned GetWindowThreadProcessId(long id, unsigned *pid) { *pid = id == 7 ? 14 : windows[at(id)].pid; return 1; }
int GetWindowLongW(long id, int index) { return id == 7 || index != -20 ? 0 : windows[at(id)].style; }
int DwmGetWindowAttribute(long id, int which, int *value, int size) { *value = windows[at(id)].cloaked; return which != 14 || size != 4; }
/* A part of the overlay; left of it the desktop itself; far out nothing. */
long WindowFromPoint(struct { int x, y; } point) { return !isAware || point.x < -1000 ? 0 : point.x < -100 ? 7 : 900; }
int GetCursorPos(struct { int x, y; } *point) { point->x = -3000; point->y = isAware ? 40 : 0; return 1; }
long GetAncestor(long id, unsigned which) { return which != 2 ? 0 : id == 900 ? 100 : id; }
long OpenProcess(unsigned access, int inherit, unsigned pid) { return access == 0x1000 && pid != 13 ? pid : 0; }
int CloseHandle(long handle) { return 1; }
int QueryFullProcessImageNameW(long pid, unsigned flags, wide *path, unsigned *size) {
  copy(path, pid == 10 ? u"/Tool 工具\\Pointer.exe" : pid == 11 ? u"/Tool 工具箱\\glass.exe" : u"C:\\Editor\\edit.v2.exe");
  return *size == 1024;
}

static void note(const char *call) { printf("%s ", call); fflush(0); }
static int fails(const char *call, int error) { note(call); *__errno_location() = error; return 0; }
int SetupDiGetINFClassW(const wide *inf, int *type, wide *name, unsigned size, void *needed) {
  type[0] = 77;
  copy(name, u"Display");
  return same(inf, u"C:\\驱动\\MttVDD.inf") && size == 64 ? 1 : fails("inf", 2);
}
long SetupDiCreateDeviceInfoList(int *type, void *parent) { return type[0] == 77 ? 5 : -1; }
int SetupDiCreateDeviceInfoW(long list, const wide *name, int *type, void *text, void *parent, unsigned flags, int *device) {
  return list == 5 && same(name, u"Display") && device[0] == 32 && flags == 1 ? 1 : fails("create", 3);
}
int SetupDiSetDeviceRegistryPropertyW(long list, int *device, unsigned property, const wide *ids, unsigned size) {
  int isList = size >= 4 && !ids[size / 2 - 1] && !ids[size / 2 - 2] && ids[size / 2 - 3];
  return property == 1 && isList ? 1 : fails("ids", 4);
}
int SetupDiCallClassInstaller(unsigned function, long list, int *device) { return function == 0x19 ? 1 : fails("register", 5); }
int UpdateDriverForPlugAndPlayDevicesW(void *parent, const wide *id, const wide *inf, unsigned flags, int *restart) {
  *restart = same(id, u"Root\\Later");
  return flags == 1 && !same(id, u"Root\\Wrong") ? 1 : fails("update", 0xe0000203);
}
int SetupDiRemoveDevice(long list, int *device) { note("removed"); *__errno_location() = 6; return 1; }
int SetupDiDestroyDeviceInfoList(long list) { note("closed"); return 1; }
`;

/**
 * The names under which the classes import their functions, such as `user32` in `DISPLAYS_CS`; the
 * one C source has the functions for all of them.
 */
const LIBRARIES = ['user32', 'dwmapi', 'kernel32', 'setupapi', 'newdev'];

/** Runs a line with a class. */
function compile(test: TestContext, source: string, line: string) {
  // `line` is a C# expression that may use the program's `args`. `Write` adds no line end, so the
  // output can be compared as it is.
  const body = `System.Console.Write(${line});`;
  const [program, args] = compileCSharp(test, { source, body, windows: WINDOWS, libraries: LIBRARIES });
  // One build serves many runs. No shell stands in between, so backslashes and spaces need no
  // quoting, and a program that exits with an error throws here.
  return (...more: (string | number)[]) => execFileSync(program, [...args, ...more.map(String)], { encoding: 'utf8' });
}

it('tells how the displays lie', (test) => {
  const output = compile(test, DISPLAYS_CS, 'JxWinDisplays.Query()')();
  const layout = parseDisplays(output);
  expect(layout.dpi).toBe(true);
  // The second source has no monitor, so the inner query ends at once and gives an empty list
  // instead of failing.
  expect(layout.sources.map(({ name, monitors }) => [name, monitors.length])).toEqual([
    ['\\\\.\\DISPLAY1', 1],
    ['\\\\.\\DISPLAY2', 0],
    ['\\\\.\\DISPLAY5', 1],
  ]);
  expect(layout.sources[0]).toMatchObject({ string: 'Karte "X"\t显卡', id: 'PCI\\VEN_10DE', flags: 5 });
  // JSON allows no raw tab within a string, so it must be escaped, while characters beyond ASCII
  // are written as they are.
  expect(output).toContain('\\u0009显卡');
  // The library's rectangle runs from (-1920, -40) to (0, 1040), so the width is 0 + 1920 = 1920
  // and the height 1040 + 40 = 1080. Monitor 2 gives no information and is left out of the
  // screens.
  const bounds = { x: -1920, y: -40, width: 1920, height: 1080 };
  expect(pickVddScreen(layout)).toEqual({ screen: { name: '\\\\.\\DISPLAY5', bounds, primary: false } });
});

it('tells whose window a click would reach', (test) => {
  const ask = compile(test, WINDOW_AT_CS, 'JxWinAt.At(int.Parse(args[0]), int.Parse(args[1]), args[2])');
  const at = (x: number, y: number, skip = '') => JSON.parse(ask(x, y, skip));
  // At (150, 150) the overlay 100 is skipped as the tool's own, 101 is hidden, 102 is on another
  // desktop and 103 lets clicks pass, so 104 is reached. The hits still list 100 and 103. The
  // folder of 103 merely begins with the same characters as the skipped one, so `ours` must stay
  // false for it.
  const through = at(150, 150, '/Tool 工具');
  expect(through).toMatchObject({ top: 104, topOwner: { pid: 12, owner: 'edit.v2', layer: 0, ours: false } });
  expect(through.hits.map(({ id, ours }: { id: number; ours: boolean }) => [id, ours])).toEqual([
    [100, true],
    [103, false],
    [104, false],
    [105, false],
  ]);
  expect(through.hits[0]).toEqual({
    ...{ id: 100, pid: 10, owner: 'Pointer', layer: 1, alpha: 1, ours: true },
    bounds: { x: 0, y: 0, width: 1920, height: 1080 },
  });
  // The right edge is outside.
  expect(at(300, 150, '/Tool 工具')).toMatchObject({ top: 105, topOwner: { layer: 1 } });
  // Window 104 ends at 300 and 105 at 1000, so beside the pane only the tool's overlay is left
  // here, and it is named with `ours` set.
  expect(at(1500, 50, '/Tool 工具')).toMatchObject({ top: 100, topOwner: { ours: true } });
  expect(at(150, 150)).toMatchObject({ top: 100, topOwner: { owner: 'Pointer', ours: false } });
  // No window of the table covers x = -200, so `hits` is empty, yet the system still names window
  // 7 there, the desktop itself.
  expect(at(-200, 0)).toEqual({ top: 7, topOwner: { pid: 14, owner: 'edit.v2', layer: 0, ours: false }, hits: [] });
  expect(at(-2000, 0)).toEqual({ top: 0, hits: [] });
  // The library gives y = 40 only to a thread that was made DPI-aware beforehand, and 0 otherwise.
  expect(compile(test, WINDOW_AT_CS, 'JxWinAt.Cursor()')()).toBe('{"x":-3000,"y":40}');
});

it('creates the driver’s device, and removes it when no driver fits', (test) => {
  const install = compile(test, SETUP_CS, 'JxVddSetup.Install(args[0], args[1])');
  const inf = 'C:\\驱动\\MttVDD.inf';
  // `closed` is printed by the library and the number by the program, so the device list is seen
  // to be closed on success too.
  expect(install(inf, 'Root\\MttVDD')).toBe('closed 0');
  expect(install(inf, 'Root\\Later')).toBe('closed 3010');
  // The update's error must be kept before the clean-up, because removing the device sets the
  // error to 6. `| 0` turns it into the signed 32-bit number that C# prints: 0xe0000203 =
  // 3758096899 becomes -536870397.
  expect(install(inf, 'Root\\Wrong')).toBe(`update removed closed ${0xe0000203 | 0}`);
  // The very first step fails before a device list exists, so there is nothing to remove or close.
  expect(install('C:\\other.inf', 'Root\\MttVDD')).toBe('inf 2');
});
