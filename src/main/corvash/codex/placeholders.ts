import { existsSync } from 'node:fs';
import { readdir, readFile, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * Codex's sandbox on Linux holds these places with empty folders wherever commands may write, so that none can make them.
 * When it is ended hard, they stay behind.
 */
const NAMES = ['.git', '.agents', '.codex', '.aws'];
/** A sandbox that was ended takes a moment to be gone. */
const PAUSE_MS = 200;
const TRIES = 10;

/** The arguments of all programs that run. A sandbox has the places there that it holds. */
async function givenArguments(): Promise<Set<string>> {
  const processes = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const lines = await Promise.all(processes.map((id) => readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')));
  return new Set(lines.flatMap((line) => line.split('\0')));
}

/** Gives what removes those that are not there yet, as long as they are empty and no other command's sandbox holds them. */
export function placeholdersIn(root: string, { TMPDIR }: NodeJS.ProcessEnv): () => Promise<void> {
  if (process.platform !== 'linux') return async () => {};
  const folders = new Set([root, '/tmp', TMPDIR || '/tmp']);
  const places = [...folders]
    .flatMap((folder) => NAMES.map((name) => join(folder, name)))
    .filter((place) => !existsSync(place));
  return async () => {
    for (let tries = 0; places.some(existsSync) && tries < TRIES; tries++) {
      if (tries > 0) await sleep(PAUSE_MS, undefined, { ref: false });
      const given = await givenArguments();
      await Promise.all(places.map((place) => given.has(place) || rmdir(place).catch(() => {})));
    }
  };
}
