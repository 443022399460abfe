import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { inProject } from '../../../../tests/harness/project.ts';
import { setFolder } from '../application/index.ts';
import { findBrowser, type Instance, launch, startFrom } from '../browser/index.ts';
import { launchOnMac } from './index.ts';

/** Stands in for the commands of macOS on a bundle whose `Info.plist` holds JSON. */
function standIns(calls: string[], folder: string, hasTools: () => boolean) {
  return async (command: string, args: string[]) => {
    // Without the temporary folder, the calls can be compared with fixed texts.
    calls.push([command, ...args].join(' ').replaceAll(folder, ''));
    if (command === 'cp') {
      // Cloning fails each time, so the plain `cp` must follow.
      if (args[0] === '-c') throw new Error('Cross-device link');
      cpSync(args.at(-2)!, args.at(-1)!, { recursive: true, verbatimSymlinks: true });
    }
    // Leaves a trace of the signature, by which a script below refuses to run.
    if (command === 'codesign') writeFileSync(join(args.at(-1)!, 'Contents', 'signed'), '');
    if (command === 'xcode-select' && !hasTools()) throw new Error('No developer tools');
    if (command !== 'plutil') return;
    const [order, key, kind, text] = args;
    const value = kind === '-json' ? JSON.parse(text!) : text;
    const info = JSON.parse(readFileSync(args.at(-1)!, 'utf8'));
    if (order === '-remove' && !(key! in info)) throw new Error('No value to remove');
    // For `-remove` the value is `undefined`, and `JSON.stringify` drops the key.
    writeFileSync(args.at(-1)!, JSON.stringify({ ...info, [key!]: order === '-replace' ? value : undefined }));
  };
}

/**
 * Called again, it replaces the program and version in the same place, as an update would.
 */
function install(folder: string, script: string, version: string): string {
  const contents = join(folder, 'Chromium.app', 'Contents');
  const program = join(contents, 'MacOS', 'Chromium');
  for (const part of ['MacOS', 'Resources/de.lproj']) mkdirSync(join(contents, part), { recursive: true });
  const info = { CFBundleIdentifier: 'org.chromium.Chromium', CFBundleURLTypes: ['http'], CFBundleVersion: version };
  writeFileSync(join(contents, 'Info.plist'), JSON.stringify(info));
  writeFileSync(join(contents, 'Resources/de.lproj/InfoPlist.strings'), 'NSMicrophoneUsageDescription = "…";');
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
  return program;
}

it.skipIf(process.platform === 'win32')(
  'starts the browser from a bundle of its own, made once for each version, and without one when that fails',
  { timeout: 300_000 },
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'mac-'));
    const quiet = vi.spyOn(console, 'error').mockReturnValue();
    setFolder('userData', folder);
    const calls: string[] = [];
    // Asked anew at each `xcode-select`, so a later change counts for the starts that follow.
    let tools = true;
    const started: Instance[] = [];
    onTestFinished(async () => {
      startFrom(undefined);
      await Promise.all(started.map((browser) => browser.kill()));
      rmSync(folder, { recursive: true, maxRetries: 5 });
    });
    const start = () => {
      // Removed before each start, so that the note can only come from the latest one.
      rmSync(join(folder, 'from'), { force: true });
      const browser = launch({ profile: join(folder, 'browser'), port: 1, offScreen: true, main: false });
      started.push(browser);
      return browser;
    };
    /** Tells whether the browser that came up was started from the clone, and the commands that this took. */
    const begin = async (program: string) => {
      calls.length = 0;
      startFrom(undefined);
      const browser = await launchOnMac(
        start,
        program,
        standIns(calls, folder, () => tools),
        0,
      );
      // An answer proves that a real browser has come up, which the script becomes only after
      // writing its note.
      await browser.send('Browser.getVersion');
      await browser.kill();
      const from = join(folder, 'from');
      // When the clone is given up, `launch` starts what `findBrowser` finds, not the script, so
      // no note is written.
      return existsSync(from) ? readFileSync(from, 'utf8').trim().replace(folder, '') : 'the installed one';
    };
    // Writes the note only when an argument names the windows' profile. Starts with another
    // profile leave none.
    const real = `case "$*" in *=${folder}/browser*) echo "$0" > ${folder}/from;; esac; exec ${findBrowser()} "$@"`;
    // The browser's program keeps its name in the clone. `CFBundleExecutable` names another one
    // beside it, the script that a click on the icon runs.
    const own = '/browser-app/Lumivane.app/Contents/MacOS/Chromium';

    const program = install(folder, real, '1');
    expect(await begin(program)).toBe(own);
    const clone = '/browser-app/Lumivane.app';
    const copying = [`cp -c -R /Chromium.app ${clone}`, `cp -R /Chromium.app ${clone}`, `xattr -c -r ${clone}`];
    const signing = `codesign --force --deep --sign - ${clone}`;
    // The edits by `plutil` are judged by the `Info.plist` that results.
    const steps = () => calls.filter((call) => !call.startsWith('plutil'));
    expect(steps()).toEqual(['xcode-select -p', ...copying, signing]);
    const contents = join(folder, 'browser-app', 'Lumivane.app', 'Contents');
    expect(JSON.parse(readFileSync(join(contents, 'Info.plist'), 'utf8'))).toEqual({
      CFBundleIdentifier: 'lumivane.browser',
      CFBundleName: 'Lumivane',
      CFBundleDisplayName: 'Lumivane',
      CFBundleIconFile: 'lumivane.icns',
      CFBundleExecutable: 'Lumivane',
      CrProductDirName: 'lumivane/no-profile',
      LSArchitecturePriority: [process.arch === 'arm64' ? 'arm64' : 'x86_64'],
      CFBundleVersion: '1',
    });
    expect(existsSync(join(contents, 'Resources', 'lumivane.icns'))).toBe(true);
    expect(existsSync(join(contents, 'Resources', 'de.lproj', 'InfoPlist.strings'))).toBe(true);
    // A click on its icon runs this.
    const script = readFileSync(join(contents, 'MacOS', 'Lumivane'), 'utf8');
    expect(script).toContain(`'${process.execPath}' '${inProject('scripts/start.mjs')}' > /dev/null 2>&1 &`);
    // The array is filled from left to right, so `calls` is looked at after the start. The same
    // version takes no command at all.
    expect([await begin(program), calls]).toEqual([own, []]);

    // Killed while the next one was being made.
    rmSync(join(folder, 'browser-app', 'made.json'));
    // Without `made.json` a clone counts as unfinished, even if all else is there, and is made
    // again from the beginning.
    expect([await begin(program), steps()]).toEqual([own, ['xcode-select -p', ...copying, signing]]);

    /** The next clone is made a while after the start. */
    const renewed = () => vi.waitUntil(() => existsSync(join(folder, 'browser-app-next', 'made.json')), 60_000);
    const version = () => JSON.parse(readFileSync(join(contents, 'Info.plist'), 'utf8')).CFBundleVersion;
    install(folder, real, '1.1');
    // The update doesn't hold up this start, which still uses the clone of version 1. The new one
    // is made beside it and serves from the next start on.
    expect([await begin(program), version()]).toEqual([own, '1']);
    await renewed();
    expect([await begin(program), version()]).toEqual([own, '1.1']);

    // A version that refuses to run from anywhere but its place.
    install(folder, `case "$0" in */browser-app*) exit 1;; esac; ${real}`, '1.1.1');
    // This is still the clone of 1.1; only the next one has the script that refuses.
    expect(await begin(program)).toBe(own);
    await renewed();
    expect(await begin(program)).toBe('the installed one');
    // The failure is remembered for this version: the second start tries no command again.
    expect([await begin(program), calls]).toEqual(['the installed one', []]);
    // Up to here, falling back to the installed browser is no error to report.
    expect(quiet).not.toHaveBeenCalled();

    // One that runs unsigned only; without the developer tools nobody asks for a signature.
    install(folder, `[ -e "$(dirname "$0")/../signed" ] && exit 1; ${real}`, '1.1.1.1');
    // With the former version given up, the clone is made before this start. Its signed form exits
    // with 1, so it is copied afresh and left unsigned, hence `copying` twice.
    expect([await begin(program), steps()]).toEqual([own, ['xcode-select -p', ...copying, signing, ...copying]]);
    tools = false;
    // Takes the finished clone away, or the same version would need no commands.
    rmSync(join(folder, 'browser-app'), { recursive: true });
    expect([await begin(program), steps()]).toEqual([own, ['xcode-select -p', ...copying]]);

    // One that is tried in vain once it has the windows.
    install(folder, `case "$0 $*" in */browser-app/*=${folder}/browser*) exit 1;; esac; ${real}`, '1.1.1.1.1');
    rmSync(join(folder, 'browser-app'), { recursive: true });
    // The script fails only when the clone is started with the windows' profile. A trial with
    // another profile would pass, so the fault shows at the real start.
    expect(await begin(program)).toBe('the installed one');
    // This failure, too, is remembered without another attempt.
    expect([await begin(program), calls]).toEqual(['the installed one', []]);
  },
);
