import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { installDesktopEntry } from './index.ts';
import { desktopEntry } from './linux.ts';
import { openerScript } from './mac.ts';
import { registryFile } from './windows.ts';

it('names the program so that desktops take it literally', () => {
  const entry = desktopEntry(['/opt/my node', '/home/a"b$c\\d/100%.mjs'], '/x.svg');
  expect(entry).toContain(String.raw`Exec="/opt/my node" "/home/a\\"b\\$c\\\\d/100%%.mjs" %F`);
});

it('writes the command for Windows’ registry, where a path may hold blanks', () => {
  const text = registryFile(['C:\\conhost.exe', '--headless', 'C:\\my node.exe'], ['pdf']);
  expect(text.split('\r\n')).toEqual(
    expect.arrayContaining([
      String.raw`@="C:\\conhost.exe --headless \"C:\\my node.exe\" \"%1\""`,
      String.raw`[HKEY_CURRENT_USER\Software\Classes\.pdf\OpenWithProgids]`,
      '"Lumivane.File"=""',
    ]),
  );
});

it('hands files on a Mac to the command, whatever its path holds', () => {
  const script = openerScript(['/opt/my "node"', "/it's/start.mjs"]);
  expect(script).toContain(String.raw`do shell script "'/opt/my \"node\"' '/it'\\''s/start.mjs'" & paths`);
});

it.runIf(process.platform === 'linux')('is offered for files without taking them from other programs', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-entry-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const log = join(folder, 'log');
  const tool = (name: string, lines: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\necho ${name} "$@" >> '${log}'\n${lines}\n`, { mode: 0o755 });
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
  expect(done.match(/gio mime \S+ \S+/g)).toEqual([
    'gio mime application/pdf pdf.desktop',
    'gio mime text/html html.desktop',
  ]);
  expect(done.trimEnd().split('\n').at(-1)).toBe(`update-desktop-database ${data}/applications`);
  expect(readFileSync(join(data, 'applications/lumivane.desktop'), 'utf8')).toContain('application/pdf;');
  await installDesktopEntry(data);
  expect(readFileSync(log, 'utf8')).toBe(done);
});
