import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

const DAY_MS = 24 * 3_600_000;
/** Sound that no song has needed for so long is made anew when one does. */
const UNUSED_MS = 30 * DAY_MS;
/** What an export or a decoding leaves that was killed. */
const LEFTOVER = /^render-|\.part$/;

/** Makes room in the folder for what can be made again. The time of a description tells when its sound was last used. */
export async function tidy(cacheFolder: string, now = Date.now()): Promise<void> {
  const ageOf = async (path: string) => now - ((await stat(path).catch(() => undefined))?.mtimeMs ?? now);
  const sound = join(cacheFolder, 'sound');
  for (const folder of [cacheFolder, sound])
    for (const name of await readdir(folder).catch(() => [])) {
      const path = join(folder, name);
      if (LEFTOVER.test(name) && (await ageOf(path)) > DAY_MS) await rm(path, { recursive: true, force: true });
    }
  const names = await readdir(sound).catch(() => []);
  for (const name of names) {
    if (!name.endsWith('.json') || (await ageOf(join(sound, name))) <= UNUSED_MS) continue;
    const key = name.slice(0, -'.json'.length);
    for (const own of names) if (own.startsWith(key)) await rm(join(sound, own), { force: true });
  }
}
