// Builds that disturb neither each other nor an application that is running from the last one.
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** Milliseconds for which files of former builds stay, since an open window may still ask for them. */
const GRACE = 30 * 60_000;

function isAbandoned(lock) {
  try {
    const holder = Number(readFileSync(lock, 'utf8'));
    if (!holder) return Date.now() - statSync(lock).mtimeMs > 5000;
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

/** Lets `make` fill a folder aside, then moves its files into the target: each whole, and last those that name others. */
export async function buildStaged(target, make) {
  const staging = join(target, '.staging');
  rmSync(staging, { recursive: true, force: true });
  await make(staging);
  const made = filesBelow(staging).sort((a, b) => leadsToOthers(a) - leadsToOthers(b));
  for (const file of made) {
    const place = join(target, relative(staging, file));
    mkdirSync(dirname(place), { recursive: true });
    renameSync(file, place);
  }
  rmSync(staging, { recursive: true });
}

/** Removes what no recent build has written. */
export function pruneOld(folder) {
  for (const file of filesBelow(folder)) if (Date.now() - statSync(file).mtimeMs > GRACE) rmSync(file);
}

const HOLDER = '.holder-';

/** Keeps the folder while this process lives, which may load from it at any time. */
export function holdFolder(folder) {
  const mark = join(folder, `${HOLDER}${process.pid}`);
  writeFileSync(mark, String(process.pid));
  process.on('exit', () => rmSync(mark, { force: true }));
}

/** Removes the folders in here that no running process holds, except the newest. */
export function pruneUnheld(parent, newest) {
  for (const name of readdirSync(parent)) {
    const folder = join(parent, name);
    const holders = readdirSync(folder).filter((file) => file.startsWith(HOLDER));
    const abandoned = holders.filter((file) => isAbandoned(join(folder, file)));
    if (folder !== newest && abandoned.length === holders.length) rmSync(folder, { recursive: true, force: true });
    else for (const file of abandoned) rmSync(join(folder, file), { force: true });
  }
}
