import { spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { commandFor, profileFor, reachableFor } from './boxed.ts';
import { sessionType } from './display.ts';
import { findBrowser } from './find.ts';
import { browserFlags, type LaunchOptions } from './flags.ts';
import { withoutMenuEntries } from './menu-entries.ts';
import { dropForeignLock } from './profile-lock.ts';
import { connect, type Protocol } from './protocol.ts';

export interface Exit {
  code: number | null;
  signal: string | null;
  /** The last lines that the browser wrote. */
  said: string;
}

export interface Instance extends Protocol {
  readonly ended: Promise<Exit>;
  /** Ends the browser after it has written cookies and local storage. */
  close(): Promise<void>;
  /** Ends it at once. */
  kill(): Promise<unknown>;
}

/** In place of `--remote-debugging-pipe`, where pictures are to come as bytes. */
export const AS_BYTES = '--remote-debugging-pipe=cbor';

const patience = 5000;

/** Former versions and other browsers have made profiles without these. */
const added = {
  // It would ask for its makers' address whenever a page's can't be found.
  alternate_error_pages: { enabled: false },
  // Edge's own menu would lie over each selected text.
  edge_quick_search: { show_mini_menu: false },
};

/** Offers that make sense in a browser, but not in an application where keys and names are typed. */
const preferences = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  browser: { enable_spellchecking: false },
  translate: { enabled: false },
  ...added,
};

function prepareProfile(profile: string): void {
  const file = join(profile, 'Default', 'Preferences');
  // It may hold sign-ins.
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  if (existsSync(file)) addPreferences(file);
  else {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify(preferences));
  }
}

function addPreferences(file: string): void {
  try {
    const known = JSON.parse(readFileSync(file, 'utf8'));
    const { alternate_error_pages: pages, edge_quick_search: menu } = known;
    if (pages?.enabled === false && menu?.show_mini_menu === false) return;
    for (const [name, values] of Object.entries(added)) known[name] = { ...known[name], ...values };
    writeFileSync(file, JSON.stringify(known));
  } catch (error) {
    // Begun anew by the browser, a damaged one would lack them all.
    if (error instanceof SyntaxError) writeFileSync(file, JSON.stringify(preferences));
  }
}

const running = new Set<Protocol>();

/** The processes of every browser that this one has started. A wrapper may stand between the two. */
export async function browserProcesses(): Promise<number[]> {
  const answers = await Promise.all(
    [...running].map((browser) => browser.send('SystemInfo.getProcessInfo').catch(() => ({ processInfo: [] }))),
  );
  return answers.flatMap(({ processInfo }) => processInfo.map(({ id }: { id: number }) => id));
}

let program: string | undefined;

/** Starts all further browsers from this program file, in place of the installed one. */
export function startFrom(file: string | undefined): void {
  program = file;
}

/** The program that shows the windows, and does all else that takes a browser. */
export const browserProgram = (): string => program ?? findBrowser();

/** Where the browser has the profile with this place in the data folder: some can't reach that. */
export const browserProfile = (folder: string): string => profileFor(browserProgram(), folder);

/** A path for what the browser is to read or write: this one, if it can reach that. */
export const reachable = (path: string): string => reachableFor(browserProgram(), path);

/** Whether the locale is one of UTF-8 with a folder of its own. Others lie in an archive, which only the system can read. */
function isInstalledLocale({ LC_ALL, LC_CTYPE, LANG, LOCPATH }: NodeJS.ProcessEnv): boolean {
  const [, name, variant = ''] = /^(\w+)\.utf-?8(@\w+)?$/i.exec(LC_ALL || LC_CTYPE || LANG || '') ?? [];
  return !LOCPATH && name !== undefined && existsSync(`/usr/lib/locale/${name}.utf8${variant}/LC_CTYPE`);
}

/**
 * Where the locale is missing or not installed, Chromium drops every file whose name goes beyond ASCII, in silence. Only
 * the system can tell which locale really holds.
 */
function readableNames(): Record<string, string> {
  if (process.platform !== 'linux' || isInstalledLocale(process.env)) return {};
  const { stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8', timeout: 1000 });
  return /utf-?8/i.test(stdout ?? '') ? {} : { LC_ALL: 'C.UTF-8' };
}

/** Starts a browser. It ends by itself when this process does, since its pipe closes then. */
export const launch = (options: LaunchOptions, from?: string): Instance =>
  launchWith(options.profile, browserFlags(options), options.main ? withoutMenuEntries(options.profile) : {}, from);

export function launchWith(
  profile: string,
  flags: string[],
  env?: Record<string, string>,
  from = browserProgram(),
): Instance {
  prepareProfile(profile);
  dropForeignLock(profile);
  const child = spawn(...commandFor(from, flags), {
    env: { ...process.env, ...readableNames(), ...sessionType(), ...env },
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Ctrl+C in a terminal is for this process, which then ends the browser in good order.
    detached: process.platform !== 'win32',
  });
  const [, , errors, output, input] = child.stdio as [null, null, Readable, Writable, Readable];
  let said = '';
  errors.on('data', (data) => {
    // Whole lines, of which people may see some.
    said = (said + data).replace(/^.*\n(?=.{2000})/s, '');
  });
  const protocol = connect(input, output, flags.includes(AS_BYTES));
  running.add(protocol);
  const ended = new Promise<Exit>((resolve) => {
    child.on('error', (error) => resolve({ code: null, signal: null, said: error.message }));
    // What it says about missing parts of the desktop is of no use to anybody.
    const telling = () =>
      said
        .split('\n')
        .filter((line) => line && !/dbus/i.test(line))
        .join('\n');
    child.on('exit', (code, signal) => {
      // What hands the messages on, where something does, goes with it.
      output.destroy();
      resolve({ code, signal, said: telling() });
    });
  });
  void ended.then(() => running.delete(protocol));
  const kill = () => {
    try {
      // The program may be a wrapper, which would leave the browser behind with its profile.
      if (process.platform === 'win32') child.kill('SIGKILL');
      else process.kill(-child.pid!, 'SIGKILL');
    } catch {}
  };
  return {
    ...protocol,
    ended,
    async close() {
      protocol.send('Browser.close').catch(() => {});
      const timer = setTimeout(kill, patience);
      await ended;
      clearTimeout(timer);
    },
    kill() {
      kill();
      return ended;
    },
  };
}
