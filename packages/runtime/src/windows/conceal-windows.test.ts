import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { compileCSharp } from '../../../../tests/harness/csharp.ts';
import { faultsIn } from '../../../../tests/harness/powershell.ts';
import { script, WINDOW_CS } from './conceal-windows.ts';

/** Three windows, of which the second gets its title late. */
const WINDOWS = `
int printf(const char *, ...);
int fflush(void *);
static int looks;
int EnumWindows(int (*each)(long, long), long data) { looks++; for (long i = 1; i <= 3; i++) if (!each(i, data)) break; return 1; }
int GetWindowTextW(long window, unsigned short *text, int size) {
  const unsigned short *title = window == 2 && looks > 2 ? u"mark - Chromium" : u"别的";
  while ((*text++ = *title++));
  return 1;
}
int ShowWindow(long window, int how) { printf("%ld %d;", window, how); fflush(0); return 1; }
`;

it('hides the window with a title, and shows it again', async (test) => {
  const body = 'LumivaneWindow.Show(LumivaneWindow.Hide("mark"));';
  const [program, args] = compileCSharp(test, { source: WINDOW_CS, body, windows: WINDOWS, libraries: ['user32'] });
  expect(execFileSync(program, args, { encoding: 'utf8' })).toBe('2 0;2 8;');
  expect(await faultsIn(script("Hide('mark')"))).toEqual([]);
});
