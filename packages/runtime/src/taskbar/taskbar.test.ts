/*
 * Runs the C# class for taskbar windows and shortcuts against small C functions that take the
 * place of those in user32 and shell32. They print a line for each property that is set, and the
 * test compares these lines with the expected ones. The PowerShell script that carries the same
 * class is then checked for faults.
 */
import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { compileCSharp } from '../../../../tests/harness/csharp.ts';
import { faultsIn } from '../../../../tests/harness/powershell.ts';
import { script } from './index.ts';
import { LINKS_CS } from './shell-links.ts';

/** Two windows of the process 7 and one of another, with properties that tell what they are set to. */
const WINDOWS = `
#include <stdio.h>
typedef struct { void **calls; long window; } Store;
static int ask(Store *store, void *kind, void **found) { *found = store; return 0; }
static int count(Store *store) { return 1; }
static int set(Store *store, char *key, char *value) {
  unsigned short *text = *(unsigned short **)(value + 8);
  printf("%ld %d ", store->window, *(int *)(key + 16));
  while (*text) putchar(*text++);
  puts(*value == 31 ? "" : "!");
  fflush(0);
  return 0;
}
static void *calls[] = { ask, count, count, 0, 0, 0, set, count };
static Store stores[] = { { calls, 0 }, { calls, 1 }, { calls, 2 }, { calls, 3 } };
int EnumWindows(int (*each)(long, long), long data) { for (long i = 1; i <= 3; i++) if (!each(i, data)) break; return 1; }
int GetWindowThreadProcessId(long window, int *process) { *process = window == 2 ? 8 : 7; return 1; }
int SHGetPropertyStoreForWindow(long window, void *kind, void **found) { *found = &stores[window]; return 0; }
`;

it('tells the taskbar how the application’s windows are started', async (test) => {
  const body = 'LumivaneLinks.NameWindows(new int[] { 7 }, "a.exe", "b.ico");';
  const libraries = ['user32', 'shell32'];
  const [program, args] = compileCSharp(test, { source: LINKS_CS, body, windows: WINDOWS, libraries });
  // Number 5 comes last because the taskbar reads the other properties when that one changes, so
  // the order is part of what is tested.
  const set = (window: number) => ['2 a.exe', '4 Lumivane', '3 b.ico', '5 Lumivane'].map((line) => `${window} ${line}`);
  // Window 2 reports process 8, which isn't in the list: `NameWindows` must pass over it and still
  // reach window 3.
  expect(execFileSync(program, args, { encoding: 'utf8' }).trim().split('\n')).toEqual([...set(1), ...set(3)]);
  expect(await faultsIn(script(["NameWindows(@(1,2), 'a', 'b')", "Save('a', 'b', 'c', 'd')"]))).toEqual([]);
});
