// Builds that disturb neither each other nor an application that is running from the last one.
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** Milliseconds for which replaced files stay at least: not every application that may ask for them holds their folder. */
const GRACE = 30 * 60_000;

/** Another process may have the number of one that ran before. */
const BOOT = Date.now() - uptime() * 1000;

function isAbandoned(lock) {
  try {
    const holder = Number(readFileSync(lock, 'utf8'));
    const { mtimeMs } = statSync(lock);
    if (!holder) return Date.now() - mtimeMs > 5000;
    if (mtimeMs < (holder === process.pid ? performance.timeOrigin : BOOT)) return true;
    process.kill(holder, 0);
    return false;
  } catch (error) {
    return error.code === 'ESRCH';
  }
}

/** Runs the job while no other process runs one with the same lock file. */
export async function withLock(lock, job) {
  for (;;) {
    try {
      writeFileSync(lock, String(process.pid), { flag: 'wx' });
      break;
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
      if (isAbandoned(lock)) rmSync(lock, { force: true });
      else await sleep(100);
    }
  }
  try {
    return await job();
  } finally {
    rmSync(lock, { force: true });
  }
}

const filesBelow = (folder) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));

const leadsToOthers = (file) => /\.(html|json)$/.test(file);

/**
 * Lets `make` fill a folder aside, then moves its files into the target: each whole, and last those that name others. Gives
 * the places of them all.
 */
export async function buildStaged(target, make) {
  const staging = join(target, '.staging');
  rmSync(staging, { recursive: true, force: true });
  await make(staging);
  const made = filesBelow(staging).sort((a, b) => leadsToOthers(a) - leadsToOthers(b));
  const places = made.map((file) => join(target, relative(staging, file)));
  for (const [at, place] of places.entries()) {
    mkdirSync(dirname(place), { recursive: true });
    renameSync(made[at], place);
  }
  rmSync(staging, { recursive: true });
  return places;
}

const HOLDER = '.holder-';
const REPLACED = '.replaced.json';

/** Keeps the folder while this process lives, which may load from it at any time. */
export function holdFolder(folder) {
  const mark = join(folder, `${HOLDER}${process.pid}`);
  writeFileSync(mark, String(process.pid));
  process.on('exit', () => rmSync(mark, { force: true }));
}

/** When the first of the running processes began that hold the folder; `Infinity` when there are none. */
function heldSince(folder) {
  const marks = readdirSync(folder).filter((file) => file.startsWith(HOLDER));
  const times = marks.map((name) => {
    const mark = join(folder, name);
    if (isAbandoned(mark)) rmSync(mark, { force: true });
    return statSync(mark, { throwIfNoEntry: false })?.mtimeMs ?? Number.POSITIVE_INFINITY;
  });
  return Math.min(...times);
}

/** Removes the folders in here that no running process holds, except the newest. */
export function pruneUnheld(parent, newest) {
  for (const name of readdirSync(parent)) {
    const folder = join(parent, name);
    if (heldSince(folder) === Number.POSITIVE_INFINITY && folder !== newest)
      rmSync(folder, { recursive: true, force: true });
  }
}

/** The files that newer builds have not made, with the time when they were replaced. */
export function replacedIn(folder) {
  try {
    return JSON.parse(readFileSync(join(folder, REPLACED), 'utf8'));
  } catch {
    return {};
  }
}

/**
 * Removes what the newest build has not made, once nobody asks for it any more: an open window may do so as long as its
 * application runs, if that began before the file was replaced.
 */
export function pruneReplaced(folder, newest) {
  const now = Date.now();
  const before = replacedIn(folder);
  const needed = Math.min(now - GRACE, heldSince(folder));
  const replaced = {};
  for (const file of filesBelow(folder)) {
    const name = relative(folder, file);
    if (newest.includes(file) || name.startsWith('.')) continue;
    const time = before[name] ?? now;
    if (time < needed) rmSync(file);
    else replaced[name] = time;
  }
  writeFileSync(join(folder, REPLACED), JSON.stringify(replaced));
}
