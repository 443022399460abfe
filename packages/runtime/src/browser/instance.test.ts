/*
 * Starts real processes through `launchWith` and judges them by what they wrote, how their pipes
 * ended and what is left in the profile. In most tests a shell script named by `KQ_CHROMIUM`, or a
 * small system program given as the last argument, takes the browser's place. Temporary folders
 * and stubbed variables last for one test. Only the search for an installed browser starts nothing
 * and looks at files alone.
 */
import { spawn } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { findBrowser } from './find.ts';
import { launchWith } from './instance.ts';

it.skipIf(process.platform === 'win32')(
  'ends the browser behind a wrapper',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'browser-'));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    const wrapper = join(folder, 'wrapper');
    // `String.raw` leaves the backslash to the shell's `printf`, which turns `\000` into the zero
    // byte that ends a message. Descriptor 4 is the one on which `launchWith` listens.
    const up = String.raw`{"method":"up"}\000`;
    // `sleep` inherits descriptor 4. Were only the shell killed, the pipe would stay open for up
    // to 60 seconds and the request below would outlast the limit of 10.
    writeFileSync(wrapper, `#!/bin/sh\nsleep 60 &\nprintf '${up}' >&4\nwait\n`, { mode: 0o755 });
    vi.stubEnv('KQ_CHROMIUM', wrapper);
    const browser = launchWith(join(folder, 'profile'), []);
    await new Promise((resolve) => browser.on(resolve));
    // Watched before the kill, so that the rejection finds somebody to handle it.
    const answer = expect(browser.send('Browser.getVersion')).rejects.toThrow('the browser has ended');
    await browser.kill();
    await answer;
  },
  10_000,
);

/** What a browser's program sees that this shell command writes. */
async function seenBy(command: string): Promise<(variables: Record<string, string | undefined>) => Promise<string>> {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const wrapper = join(folder, 'wrapper');
  // Only the error output reaches `said`, which also loses its empty lines. So the answers compare
  // without a line break at their end.
  writeFileSync(wrapper, `#!/bin/sh\n${command} >&2\n`, { mode: 0o755 });
  vi.stubEnv('KQ_CHROMIUM', wrapper);
  return async (variables) => {
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
    return (await launchWith(join(folder, 'profile'), []).ended).said;
  };
}

it.runIf(process.platform === 'linux')(
  'gives a browser a locale that knows all names where the user has none',
  async () => {
    const charmap = await seenBy('locale charmap');
    // `LC_ALL` is unset because it would outweigh `LANG`. `xx_XX.UTF-8` has the right form but no
    // folder, so the name alone must not convince.
    for (const LANG of [undefined, 'C', 'xx_XX.UTF-8', 'C.UTF-8'])
      expect(await charmap({ LC_ALL: undefined, LANG }), LANG).toBe('UTF-8');
  },
);

it.runIf(process.platform === 'linux')(
  'tells a browser what shows its windows, whatever the session calls itself',
  async () => {
    const type = await seenBy('echo "$XDG_SESSION_TYPE"');
    // The last column is what the browser must see. Without a Wayland display, a session that
    // calls itself `wayland` still gives `x11`.
    for (const [DISPLAY, WAYLAND_DISPLAY, XDG_SESSION_TYPE, seen] of [
      // Begun in a text terminal, a desktop is none by its session.
      [undefined, 'wayland-1', 'tty', 'wayland'],
      [':0', 'wayland-1', undefined, 'wayland'],
      [':0', undefined, 'wayland', 'x11'],
      // The second name is a former session's.
      [':0', 'wayland-0', 'x11', 'x11'],
    ])
      expect(await type({ DISPLAY, WAYLAND_DISPLAY, XDG_SESSION_TYPE })).toBe(seen);
  },
);

it.skipIf(existsSync('/Applications'))('finds a browser also where a user without rights has installed it', () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const place = (name: string) => join(home, 'Applications', `${name}.app`, 'Contents', 'MacOS', name);
  // The first program stays when the second is added, so the second round also shows that Chromium
  // goes before Chrome.
  for (const name of ['Google Chrome', 'Chromium']) {
    mkdirSync(dirname(place(name)), { recursive: true });
    writeFileSync(place(name), '');
    expect(findBrowser('darwin', { HOME: home })).toBe(place(name));
  }
});

it.skipIf(process.platform === 'win32')('gives the browser its settings anew when they are damaged', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'browser-'));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const file = join(profile, 'Default', 'Preferences');
  mkdirSync(dirname(file));
  // Cut off in the middle, this is a `SyntaxError` for `addPreferences`. `translate` is not in
  // `added`, so finding it later proves that the whole set was written.
  writeFileSync(file, '{"translate":');
  await launchWith(profile, [], {}, '/bin/sh').ended;
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ translate: { enabled: false } });
});

it.runIf(process.platform === 'linux')('takes a lock away that another computer has left, and no other', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'browser-'));
  // With the profile as its `argv0`, this process has the folder in its command line, by which
  // `isHeld` knows a holder.
  const running = spawn('sleep', ['60'], { argv0: profile });
  onTestFinished(() => {
    running.kill();
    rmSync(profile, { recursive: true });
  });
  const lock = join(profile, 'SingletonLock');
  const staysWith = async (holder: string) => {
    rmSync(lock, { force: true });
    symlinkSync(holder, lock);
    await launchWith(profile, [], {}, '/bin/true').ended;
    // The link points to no file, so only `lstat` can tell that it is there.
    return lstatSync(lock, { throwIfNoEntry: false }) !== undefined;
  };
  expect(await staysWith('old-laptop-4242')).toBe(false);
  expect(await staysWith(`${hostname()}-4242`)).toBe(true);
  // This one had another name when its browser started.
  expect(await staysWith(`old-laptop-${running.pid}`)).toBe(true);
});
