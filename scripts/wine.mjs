// Runs Windows' programs under Wine, boxed: by itself Wine shows them the whole disk, and the network.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { root, step } from './steps.mjs';

export const wine = '/usr/lib/wine/wine64';
const box = '/usr/bin/bwrap';
const linker = '/usr/bin/x86_64-w64-mingw32-ld';
const assembler = '/usr/bin/x86_64-w64-mingw32-as';

/** The files without which nothing runs. */
export const missingForWine = () => [wine, box, linker].filter((file) => !existsSync(file));

export const cache = join(root, 'node_modules', '.cache', 'windows');
/** Wine's disk C and registry. */
export const prefix = join(cache, 'prefix');
/** Where its programs put temporary files, once its disk is made: Wine 8 and later ones differ. */
export function temporary() {
  const own = join('drive_c', 'users', userInfo().username);
  const local = join(own, 'AppData', 'Local', 'Temp');
  return existsSync(join(prefix, local)) ? local : join(own, 'Temp');
}

export const inWine = (path) => `Z:${path.replaceAll('/', '\\')}`;

/** Runs a command with Wine at hand. Of the disk it can write only what `mounts`, options of the box, allow. */
export const boxed = (mounts, environment, ...command) =>
  step(box, [
    ...['--ro-bind', '/', '/', '--dev', '/dev', '--proc', '/proc', '--tmpfs', '/tmp', '--tmpfs', '/run', ...mounts],
    ...['--unshare-net', '--unshare-pid', '--die-with-parent', '--clearenv'],
    ...Object.entries({
      LC_ALL: 'C.UTF-8',
      HOME: '/tmp',
      PATH: '/usr/bin:/bin',
      WINEPREFIX: prefix,
      WINEDEBUG: '-all',
      ...environment,
    }).flatMap(([name, value]) => ['--setenv', name, value]),
    ...command,
  ]);

/** Makes Wine's disk unless it is there. Gives what went wrong. */
export async function prepareWine() {
  const library = join(prefix, 'drive_c', 'windows', 'system32', 'bcryptprimitives.dll');
  if (existsSync(library)) return;
  mkdirSync(cache, { recursive: true });
  // The registry is written when the server ends.
  const first = `${wine} wineboot -i; ${wine} winecfg /v win10; /usr/lib/wine/wineserver64 -w`;
  const made = await boxed(['--bind', cache, cache], {}, 'sh', '-c', first);
  // Wine 8 lacks this library, of which the bundler needs one function.
  const [exports, object] = [join(cache, 'random.def'), join(cache, 'empty.o')];
  writeFileSync(exports, 'LIBRARY bcryptprimitives.dll\nEXPORTS\nProcessPrng = ADVAPI32.SystemFunction036\n');
  await step(assembler, ['-o', object, '/dev/null']);
  const { code, output } = await step(linker, ['-shared', '-e', '0', '-o', library, object, exports]);
  if (code !== 0) return `${made.output}${output}`;
}
