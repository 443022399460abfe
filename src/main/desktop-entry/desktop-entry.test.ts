/*
 * Checks what each desktop is given to start the program, above all that odd characters in paths
 * survive, and which existing files are replaced or removed. The texts for Linux, Windows and
 * macOS are compared on any platform. What touches files works in temporary folders with handmade
 * shortcuts and fake tools; the last test installs twice and reads from a log what was called.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { installDesktopEntry } from './index.ts';
import { desktopEntry } from './linux.ts';
import { openerScript, removeOldOpener } from './mac.ts';
import { shortcutsToWrite } from './shortcuts.ts';
import { registryFile } from './windows.ts';

it('names the program so that desktops take it literally', () => {
  const entry = desktopEntry(['/opt/my node', '/home/a"b$c\\d/100%.mjs'], '/x.svg');
  // Two escapings lie on top of each other: inside the quotes `$` becomes `\$`, then the entry's
  // own rule doubles the backslash to `\\$`. One backslash thus ends up as four. `%` is doubled
  // because it would begin a field code.
  expect(entry).toContain(String.raw`Exec="/opt/my node" "/home/a\\"b\\$c\\\\d/100%%.mjs" %F`);
});

it('writes the command for Windows’ registry, where a path may hold blanks', () => {
  const text = registryFile(['C:\\conhost.exe', '--headless', 'C:\\my node.exe'], ['pdf'], 'C:\\a.ico');
  // Only the part with a blank needs quotes, but `%1` has them too, since the file's path put
  // there may hold blanks.
  expect(text.split('\r\n')).toEqual(
    expect.arrayContaining([
      String.raw`@="C:\\conhost.exe --headless \"C:\\my node.exe\" \"%1\""`,
      String.raw`[HKEY_CURRENT_USER\Software\Classes\.pdf\OpenWithProgids]`,
      '"Lumivane.File"=""',
      String.raw`"ApplicationIcon"="C:\\a.ico,0"`,
    ]),
  );
});

it('replaces what the browser has put among the icons, and nothing else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'icons-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [programs, desktop] = [join(folder, 'Programs'), join(folder, 'Desktop')];
  // One byte and then the command in UTF-16, so the text starts at an odd offset. That is enough
  // of a shortcut, as `shortcutsToWrite` searches the raw bytes.
  const link = (path: string, line: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    // Its texts may begin at any byte.
    writeFileSync(join(folder, path), Buffer.concat([Buffer.from('L'), Buffer.from(line, 'utf16le')]));
  };
  const look = async (command: string[]) =>
    (await shortcutsToWrite({ programs, others: [desktop], data: 'C:\\data' }, command)).map((file) =>
      relative(folder, file),
    );
  const clone = ['node', 'C:\\a\\start.mjs'];
  const browsers = 'chrome_proxy.exe --user-data-dir=C:\\data\\browser --app-id=abc';

  link('Programs/Chrome Apps/Lumivane.lnk', browsers);
  link('Desktop/Lumivane (2).lnk', browsers);
  link('Desktop/Lumivane.lnk', 'chrome_proxy.exe --app-id=another');
  // The Start menu has no `Lumivane.lnk` of its own yet, so that is wanted; the browser's on the
  // desktop is to be overwritten in place. The one with another app's id lacks the data folder and
  // is left out.
  expect(await look(clone)).toEqual(['Programs/Lumivane.lnk', 'Desktop/Lumivane (2).lnk']);
  // The browser's shortcut is gone and its emptied folder with it; the new one has only been
  // named, not written.
  expect(readdirSync(programs)).toEqual([]);

  // In turn: the browser's own, one for sources in another folder, one that is current, and an
  // installed program, which doesn't mention `start.mjs` and so is never outdated.
  for (const [line, isWritten] of [
    [browsers, true],
    ['node C:\\before\\start.mjs', true],
    ['node C:\\a\\start.mjs', false],
    ['C:\\Programs\\Lumivane\\Lumivane.exe', false],
  ] as const) {
    link('Programs/Lumivane.lnk', line);
    expect((await look(clone)).includes('Programs/Lumivane.lnk')).toBe(isWritten);
  }
});

it('hands files on a Mac to the command, whatever its path holds', () => {
  const script = openerScript(['/opt/my "node"', "/it's/start.mjs"]);
  // Quoted for the shell first, then for the script: the apostrophe becomes `'\''`, whose
  // backslash the script's string doubles.
  expect(script).toContain(String.raw`do shell script "'/opt/my \"node\"' '/it'\\''s/start.mjs'" & paths`);
});

it('takes away what it had put among a Mac’s programs, and nothing else of that name', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'applications-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Only the opener's own identifier lets the folder go. For the last entry `plutil` fails, and
  // what can't be identified stays.
  const identifiers = { 'lumivane.opener': false, lumivane: true, '': true };
  for (const [identifier, stays] of Object.entries(identifiers)) {
    const app = join(folder, 'Lumivane.app');
    mkdirSync(app, { recursive: true });
    await removeOldOpener(app, async (program) => {
      if (program === 'plutil' && !identifier) throw new Error('No value at that key path');
      return { stdout: `${identifier}\n` };
    });
    expect(existsSync(app)).toBe(stays);
  }
});

it.runIf(process.platform === 'linux')('is offered for files without taking them from other programs', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-entry-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const log = join(folder, 'log');
  // Each fake tool logs its name and arguments before it answers.
  const tool = (name: string, lines: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\necho ${name} "$@" >> '${log}'\n${lines}\n`, { mode: 0o755 });
  // `$2` is the type asked about. Markdown has a default but no recommended applications, the case
  // that `keepDefaults` passes over.
  tool(
    'gio',
    `case $2 in
      application/pdf | text/html) echo "Default application for “$2”: $(basename $2).desktop" ;;
      text/markdown) printf 'Default application for “text/markdown”: editor.desktop\\nNo recommended applications\\n' ;;
      *) echo "No default applications for “$2”" ;;
    esac`,
  );
  tool('update-desktop-database', '');
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);

  const data = join(folder, 'share');
  await installDesktopEntry(data);
  const done = readFileSync(log, 'utf8');
  // The pattern needs a word after the type, so it finds the calls that set a default and not
  // those that ask.
  expect(done.match(/gio mime \S+ \S+/g)).toEqual([
    'gio mime application/pdf pdf.desktop',
    'gio mime text/html html.desktop',
  ]);
  // It must come last, because it indexes the entry just written.
  expect(done.trimEnd().split('\n').at(-1)).toBe(`update-desktop-database ${data}/applications`);
  expect(readFileSync(join(data, 'applications/lumivane.desktop'), 'utf8')).toContain('application/pdf;');
  await installDesktopEntry(data);
  // The entry is unchanged, so the second run returns before it calls any tool.
  expect(readFileSync(log, 'utf8')).toBe(done);
});
