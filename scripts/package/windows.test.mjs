/*
 * Takes the Windows installer through a first installation, an update, a failed update and an
 * uninstall under Wine, and checks exit codes and files after each. The phases share one copied
 * Wine prefix and build on one another, so their order matters. `installer` packs a small laid-out
 * application whose `version` file later tells which release is installed; `run` executes shell
 * lines in a box and waits for Wine to end.
 */
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir, userInfo } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { needPeer } from '../../tests/harness/peers.ts';
import { root, step } from '../steps.mjs';
import { boxed, missingForWine, prefix, prepareWine, temporary, wine } from '../wine.mjs';
import { make } from './windows.mjs';

it('installs, updates while Lumivane still quits, stays whole on a full disk, and leaves the user’s data', async (test) => {
  needPeer(test, 'makensis');
  const missing = missingForWine();
  if (missing.length > 0) test.skip(`${missing} is missing; "npm run peers" fetches it`);
  const failure = await prepareWine();
  if (failure) test.skip(failure);

  const folder = mkdtempSync(join(tmpdir(), 'installer-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const place = (...path) => join(folder, ...path);
  const own = join('drive_c', 'users', userInfo().username);
  const windows = join('drive_c', 'windows');
  // Wine’s Windows folder is left out of the copy. The empty one made next is where `run` mounts
  // the original, read-only.
  cpSync(prefix, folder, { recursive: true, verbatimSymlinks: true, filter: (file) => file !== join(prefix, windows) });
  mkdirSync(place(windows));

  /** Runs lines of a shell, in which `wine` is at hand, to the end of all that they start. */
  const run = async (lines, mounts = []) => {
    // Mounts take effect in their order, so `mounts` come last and can cover a part of `folder`.
    const allowed = ['--bind', folder, folder, '--ro-bind', join(prefix, windows), place(windows), ...mounts];
    // The exit code is that of the last command in `lines`, kept aside because the wait would
    // replace it. Without the wait, programs could still be writing when the test reads their
    // files.
    const script = `wine() { ${wine} "$@"; }\n${lines}\ncode=$?; /usr/lib/wine/wineserver64 -w; exit $code`;
    return (await boxed(allowed, { WINEPREFIX: folder }, 'timeout', '60', 'sh', '-c', script)).code;
  };

  const app = place('laid-out');
  mkdirSync(join(app, 'dist', '.vite'), { recursive: true });
  await step('makensis', ['-V2', `-DOUT=${join(app, 'node.exe')}`, join(root, 'scripts/package/stand-in.nsi')]);
  writeFileSync(join(app, 'dist', '.vite', 'noending'), '');
  const installer = (version, content) => {
    writeFileSync(join(app, 'version'), content ?? version);
    return make(app, { version, system: 'win-x64', out: folder });
  };
  const data = place(own, 'AppData', 'Roaming', 'lumivane');
  const busy = join(data, 'busy');
  const installed = place(own, 'AppData', 'Local', 'Programs', 'Lumivane');
  const programs = `C:\\users\\${userInfo().username}\\AppData\\Local\\Programs\\Lumivane`;
  const shortcut = place(own, 'AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Lumivane.lnk');
  const cli = place(own, 'AppData', 'Local', 'Microsoft', 'WindowsApps', 'lumivane.cmd');
  for (const path of [data, dirname(cli)]) mkdirSync(path, { recursive: true });
  writeFileSync(cli, `@echo off\r\n"${programs}\\app\\node.exe" "x" %*\r\n`);
  // Registry files double each backslash: `Software\Wine\Drivers` is written as
  // `Software\\Wine\\Drivers`.
  const registry = (key, name, value) => `\n[Software\\${key}]\n"${name}"="${value}"\n`.replaceAll('\\', '\\\\');
  const atLogin = registry(
    'Microsoft\\Windows\\CurrentVersion\\Run',
    'Lumivane',
    `${programs}\\Lumivane.exe --background`,
  );
  // Wine draws the windows nowhere.
  writeFileSync(place('user.reg'), registry('Wine\\Drivers', 'Graphics', 'null') + atLogin, { flag: 'a' });
  const version = () => readFileSync(join(installed, 'app', 'version'), 'utf8');
  const command = `"${programs}\\app\\node.exe" "${programs}\\app\\start.mjs" `;
  // Each line ends with a break, so the last piece of the split is empty and is dropped.
  const notes = () => readFileSync(join(data, 'notes.txt'), 'utf16le').split('\n').slice(0, -1);

  const first = await installer('1.0.0');
  expect(await run(`wine ${first} /S`)).toBe(0);
  expect(readdirSync(join(installed, 'app'), { recursive: true })).toEqual(readdirSync(app, { recursive: true }));
  expect([existsSync(shortcut), readdirSync(data)]).toEqual([true, []]);

  writeFileSync(busy, '');
  const second = await installer('1.1.0');
  const update = `wine ${second} /S --updated --force-run`;
  const opened = `wine '${programs}\\Lumivane.exe' 'D:\\my notes\\中.pdf'`;
  // With `busy` there, installing must end with 2; any other code skips the update and fails the
  // test. The update starts while `busy` still exists, and loses it two seconds later.
  expect(await run(`${opened}; wine ${first} /S; [ $? = 2 ] && { (sleep 2; rm ${busy}) & ${update}; }`)).toBe(0);
  // The first `ended` comes before the second start, so the old program had quit by then.
  // `--force-run` opens the new one without a file.
  expect(notes()).toEqual([`${command}"D:\\my notes\\中.pdf"`, 'ended', command, 'ended']);
  expect([version(), readdirSync(installed).sort()]).toEqual(['1.1.0', ['Lumivane.exe', 'Uninstall.exe', 'app']]);

  const large = await installer('1.2.0', Buffer.alloc(3_000_000));
  // The `version` file alone takes 3,000,000 of these 4,000,000 bytes. `--size` applies to the
  // `--tmpfs` that follows it.
  const smallDisk = ['--size', '4000000', '--tmpfs', place(temporary())];
  expect(await run(`wine ${large} /S --force-run`, smallDisk)).toBe(2);
  // The first four notes are from the update. After the failure the old release is still there and
  // was started once more.
  expect([version(), notes().slice(4)]).toEqual(['1.1.0', [command, 'ended']]);

  expect(await run(`wine '${programs}\\Uninstall.exe' /S`)).toBe(0);
  expect([installed, shortcut, cli].filter(existsSync)).toEqual([]);
  expect(readdirSync(data)).toEqual(['notes.txt']);
  expect(readFileSync(place('user.reg'), 'utf8')).not.toContain('Local\\\\Programs');
});
