import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { setFolder } from '../application/index.ts';
import { findBrowser, type Instance, launch, startFrom } from '../browser/index.ts';
import { launchOnMac } from './index.ts';

/** Stands in for the commands of macOS on a bundle whose `Info.plist` holds JSON. */
function standIns(calls: string[], folder: string) {
  return async (command: string, args: string[]) => {
    calls.push([command, ...args].join(' ').replaceAll(folder, ''));
    if (command === 'cp') {
      if (args[0] === '-c') throw new Error('Cross-device link');
      cpSync(args.at(-2)!, args.at(-1)!, { recursive: true, verbatimSymlinks: true });
    }
    if (command !== 'plutil') return;
    const [order, key, , value] = args;
    const info = JSON.parse(readFileSync(args.at(-1)!, 'utf8'));
    if (order === '-remove' && !(key! in info)) throw new Error('No value to remove');
    writeFileSync(args.at(-1)!, JSON.stringify({ ...info, [key!]: order === '-replace' ? value : undefined }));
  };
}

function install(folder: string, script: string, version: string): string {
  const contents = join(folder, 'Chromium.app', 'Contents');
  const program = join(contents, 'MacOS', 'Chromium');
  for (const part of ['MacOS', 'Resources/de.lproj']) mkdirSync(join(contents, part), { recursive: true });
  const info = { CFBundleIdentifier: 'org.chromium.Chromium', CFBundleURLTypes: ['http'], CFBundleVersion: version };
  writeFileSync(join(contents, 'Info.plist'), JSON.stringify(info));
  writeFileSync(join(contents, 'Resources/de.lproj/InfoPlist.strings'), 'CFBundleName = "Chromium";');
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
    const started: Instance[] = [];
    onTestFinished(async () => {
      startFrom(undefined);
      await Promise.all(started.map((browser) => browser.kill()));
      rmSync(folder, { recursive: true, maxRetries: 5 });
    });
    const start = () => {
      rmSync(join(folder, 'from'), { force: true });
      const browser = launch({ profile: join(folder, 'browser'), port: 1, offScreen: true, main: false });
      started.push(browser);
      return browser;
    };
    /** Tells whether the browser that came up was started from the clone, and the commands that this took. */
    const begin = async (program: string) => {
      calls.length = 0;
      startFrom(undefined);
      const browser = await launchOnMac(start, program, standIns(calls, folder));
      await browser.send('Browser.getVersion');
      await browser.kill();
      const from = join(folder, 'from');
      return existsSync(from) ? readFileSync(from, 'utf8').trim().replace(folder, '') : 'the installed one';
    };
    const real = `echo "$0" > ${folder}/from; exec ${findBrowser()} "$@"`;
    const own = '/browser-app/Lumivane.app/Contents/MacOS/Chromium';

    const program = install(folder, real, '1');
    expect(await begin(program)).toBe(own);
    const clone = '/browser-app/new/Lumivane.app';
    expect(calls.filter((call) => !call.startsWith('plutil'))).toEqual([
      `cp -c -R /Chromium.app ${clone}`,
      `cp -R /Chromium.app ${clone}`,
      `xattr -c -r ${clone}`,
      `codesign --force --deep --sign - ${clone}`,
    ]);
    const contents = join(folder, 'browser-app', 'Lumivane.app', 'Contents');
    expect(JSON.parse(readFileSync(join(contents, 'Info.plist'), 'utf8'))).toEqual({
      CFBundleIdentifier: 'lumivane.browser',
      CFBundleName: 'Lumivane',
      CFBundleDisplayName: 'Lumivane',
      CFBundleIconFile: 'lumivane.icns',
      CFBundleVersion: '1',
    });
    expect(existsSync(join(contents, 'Resources', 'lumivane.icns'))).toBe(true);
    expect(existsSync(join(contents, 'Resources', 'de.lproj', 'InfoPlist.strings'))).toBe(false);

    expect([await begin(program), calls]).toEqual([own, []]);

    // Killed while the next one was being made.
    rmSync(join(folder, 'browser-app', 'made.json'));
    expect([await begin(program), calls.length > 0]).toEqual([own, true]);

    // A version that refuses to run from anywhere but its place.
    install(folder, `case "$0" in */browser-app/*) exit 1;; esac; ${real}`, '1.1');
    expect(await begin(program)).toBe('the installed one');
    expect(quiet).not.toHaveBeenCalled();

    // One that runs off-screen only.
    install(folder, `case "$0" in */browser-app/Lumi*) exit 1;; esac; ${real}`, '1.1.1');
    expect(await begin(program)).toBe('the installed one');
    expect([await begin(program), calls]).toEqual(['the installed one', []]);
  },
);
