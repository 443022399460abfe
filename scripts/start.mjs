// Runs the application in this process, and builds what is out of date while its browser starts.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { program, programArguments } from './application.mjs';
import { writeLists } from './lists.mjs';
import { currentMain, isContractCurrent, lastMain, mayBeUpdated, prepareStart } from './outputs.mjs';
import { root } from './steps.mjs';

/** Milliseconds after which nobody waits for the start any more. */
const LATER = 15_000;

const NOT_ALLOWED = ['EACCES', 'EPERM', 'EROFS'];

const pages = join(root, 'dist', 'pages');

const load = (file) => import(pathToFileURL(file).href);

/** Launches the browser by the main process as it was built last: whether that is up to date shows while both start. */
async function beginWith(bundle) {
  try {
    const beginning = await load(join(bundle, 'beginning.js'));
    // The application says itself what has failed there.
    await beginning.begin().catch(() => {});
    return beginning;
  } catch (error) {
    console.error(error);
  }
}

/** Runs the main process; false when its modules can't be loaded. */
async function run(main, launcherModule) {
  let loaded = false;
  try {
    const { launcher } = await load(launcherModule);
    launcher.prepare = async () => {
      await prepareStart().catch((error) => {
        // Nobody would see there why a build has failed, and nobody can build in another user's folder. What was built
        // before serves on.
        const servesOn =
          process.argv.includes('--background') || (NOT_ALLOWED.includes(error.code) && existsSync(pages));
        if (!servesOn) throw error;
        console.error(error);
      });
    };
    launcher.loaded = () => {
      loaded = true;
    };
    await load(main);
  } catch (error) {
    if (loaded) throw error;
    console.error(error);
  }
  return loaded;
}

/** In a process of its own, which disturbs nobody. */
function buildBeside(...options) {
  spawn(process.execPath, [join(root, 'scripts', 'build.mjs'), ...options], { stdio: 'ignore', windowsHide: true })
    .on('error', () => {})
    .unref();
}

/** Who starts it from the desktop sees no terminal. */
async function tellDamage() {
  const text =
    'Lumivane 没能启动：它的文件不完整，请重新安装。\n\nLumivane could not start: its files are incomplete. Please install it again.';
  const dialogs = await load(join(root, 'packages/runtime/src/dialogs/without-window.ts')).catch(() => undefined);
  await dialogs?.showWithoutWindow({ text, close: 'OK' });
}

// The desktop's launcher comes here without npm, which has done this and the lists otherwise.
const withoutNpm = !process.env.NODE_COMPILE_CACHE;
if (withoutNpm) enableCompileCache(join(root, 'node_modules', '.cache', 'node'));
// A restart runs from source: nobody would see why a build has failed.
process.argv = [process.execPath, program, ...programArguments()];

function findCurrent() {
  if (withoutNpm) writeLists();
  return currentMain();
}

const last = lastMain();
// An outdated one launches a browser that has to be ended again.
const bundle = !last || !mayBeUpdated() || findCurrent() === last ? last : undefined;
const beginning = bundle && (await beginWith(bundle));
// Only now: the first line holds up the browser's launch.
console.log('Starting Lumivane…');
const isCurrent = findCurrent() === bundle && beginning !== undefined;
if (!isCurrent || !(await run(join(bundle, 'index.js'), join(bundle, 'launcher.js')))) {
  await beginning?.abandonLaunch();
  const source = (file) => join(root, 'src', 'main', file);
  if (!(await run(source('index.ts'), source('startup/launcher.ts')))) {
    await tellDamage();
    process.exit(1);
  }
  setTimeout(buildBeside, LATER, 'main process', ...(isCurrent ? ['--force'] : [])).unref();
}
if (!isContractCurrent()) buildBeside('contract');
