// Runs the installed application: its browser starts before all else loads.
import { enableCompileCache } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';

const { XDG_CACHE_HOME, LOCALAPPDATA } = process.env;
const caches = {
  darwin: join(homedir(), 'Library', 'Caches'),
  linux: XDG_CACHE_HOME || join(homedir(), '.cache'),
  win32: LOCALAPPDATA || join(homedir(), 'AppData', 'Local'),
};
enableCompileCache(join(caches[process.platform], 'lumivane', 'node'));
const { begin } = await import('./dist/main/app/beginning.js');
// The application says itself what has failed there.
await begin().catch(() => {});
await import('./dist/main/app/index.js');
