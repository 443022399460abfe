/*
 * Checks the dialogs by their effects. Two tests, run only on Linux, put a shell script named
 * `zenity` first on the PATH, so the real code for starting a program runs without a dialog on
 * screen. What the script writes into a temporary folder tells which arguments it got, or which
 * process to look for. The table at the end checks file names for both platforms on whichever
 * system runs it.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { possibleName } from './folders.ts';
import { showSaveDialog } from './index.ts';

function isRunning(pid: number): boolean {
  try {
    // Signal 0 is not delivered; it only tests for the process, and throws when there is none.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

it.runIf(process.platform === 'linux')('saves among the documents first, then where the last file went', async () => {
  const home = mkdtempSync(join(tmpdir(), 'dialogs-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  const [documents, elsewhere, asked] = ['Dokumente', 'elsewhere', 'asked'].map((name) => join(home, name));
  // Both folders must be there, since `placeIn` passes over one that is missing.
  for (const folder of [documents!, elsewhere!]) mkdirSync(folder);
  writeFileSync(join(home, 'user-dirs.dirs'), 'XDG_DOCUMENTS_DIR="$HOME/Dokumente"\n');
  // Before each save the script is also called with `--help-file-selection`. The grep drops that
  // argument, so `asked` gets two lines for each dialog.
  const script = `#!/bin/sh\nfor arg; do echo "$arg"; done | grep -e title -e filename >> ${asked}\necho ${elsewhere}/a.pdf\n`;
  writeFileSync(join(home, 'zenity'), script, { mode: 0o755 });
  const env = {
    HOME: home,
    XDG_CONFIG_HOME: home,
    PATH: `${home}:${process.env.PATH}`,
    DISPLAY: ':0',
    KQ_WINDOW_QUIET: '',
  };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);

  expect(await showSaveDialog(null, { defaultPath: 'Map.pdf' })).toBe(`${elsewhere}/a.pdf`);
  await showSaveDialog(null, { defaultPath: 'Map.pdf' });
  const begun = readFileSync(asked!, 'utf8').trim().split('\n');
  expect(begun).toEqual([documents, elsewhere].flatMap((folder) => ['--title=Save', `--filename=${folder}/Map.pdf`]));
});

it.runIf(process.platform === 'linux')('closes a file dialog with the application', async () => {
  const home = mkdtempSync(join(tmpdir(), 'dialogs-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const shown = join(home, 'shown');
  // With `exec` the sleep keeps the shell's process number, so the number in the file is that of
  // the process to be ended.
  writeFileSync(join(home, 'zenity'), `#!/bin/sh\necho $$ > ${shown}\nexec sleep 60\n`, { mode: 0o755 });
  // The dialog is ended on the `exit` event, so this needs a process of its own. An empty file
  // counts as not shown yet.
  const application = `
    const { showOpenDialog } = await import(${JSON.stringify(new URL('index.ts', import.meta.url))});
    showOpenDialog(null, {});
    const { readFileSync } = await import('node:fs');
    const isShown = () => { try { return readFileSync(${JSON.stringify(shown)}, 'utf8').trim(); } catch {} };
    setInterval(() => isShown() && process.exit(), 20);`;
  const env = { HOME: home, PATH: `${home}:${process.env.PATH}`, DISPLAY: ':0' };
  spawnSync(process.execPath, ['--input-type=module', '--eval', application], {
    env,
    stdio: 'inherit',
    timeout: 30_000,
  });
  const dialog = Number(readFileSync(shown, 'utf8'));
  // The signal takes effect a little after the application is gone, hence the polling.
  await expect.poll(() => isRunning(dialog)).toBe(false);
});

it.each([
  ['Notes: one.md', 'Notes one.md'],
  ['a/b\\c?.pdf', 'a b c.pdf'],
  ['Why?', 'Why'],
  ['nul.txt', 'nul_.txt'],
  ['console. ', 'console'],
  ['???', '_'],
])('saves %j on Windows as %j', (name, saved) => {
  expect(possibleName(name, 'win32')).toBe(saved);
  expect(possibleName(name, 'linux')).toBe(name);
});
