import { setImmediate as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { loadEnglish, tx } from '@lumivane/core/i18n';
import { onApp, quit, setAppName, showMessage, startRuntime } from '@lumivane/runtime';
import { bringBack, isIdleUnseen, launchedInBackground, startInBackground } from '../background/index.ts';
import { abandonLaunch, begin } from '../beginning/index.ts';
import { isQuiet } from '../launch-data/index.ts';
import { keepAliveSecond } from '../relaunch/index.ts';
import { installedVersion, version } from '../release/index.ts';
import { allDone } from '../save/index.ts';
import { realWindows } from '../window-list/index.ts';
import { closingWindows, createWindow } from '../windows/index.ts';
import { type FeatureName, featureNames } from './feature-names.ts';
import { type Feature, loadFeatures } from './features.ts';
import { launcher } from './launcher.ts';
import { makeWay, secondLaunch } from './launches.ts';

export interface StartUp {
  /** Handlers that must be there before any window or file arrives. */
  early: Feature<FeatureName>[];
  whenReady: Feature<FeatureName>[];
}

export interface FileOpener {
  /** Opens the files that this launch names, and tells whether there were any. */
  atLaunch(): boolean;
  /** The same for a later launch. */
  later(args: string[], folder: string): boolean;
}

let opener: FileOpener = { atLaunch: () => false, later: () => false };

/** Says who opens the files that a launch names. */
export function openFilesWith(files: FileOpener): void {
  opener = files;
}

const built = (path: string) => fileURLToPath(new URL(`../../../dist/${path}`, import.meta.url));

function tellFailures(failures: Map<string, unknown>): void {
  const names: Record<string, () => string> = featureNames;
  const lines = Array.from(
    failures,
    ([name, error]) => `${names[name]?.() ?? name}: ${error instanceof Error ? error.message : error}`,
  );
  showMessage(null, {
    message: tx('有功能没能启动'),
    detail: [tx('其余功能照常可用。重新启动后仍是这样的话，请重新安装 Lumivane。'), ...lines].join('\n'),
    buttons: [tx('关闭')],
  }).catch((error) => console.error(error));
}

let told: Promise<void> | undefined;

/** Only the first fault: ending the browser for it brings others. */
function tellFault(fault: unknown): Promise<void> {
  told ??= import('./tell-fault.ts').then((teller) => teller.tellFault(fault as Error));
  return told;
}

async function giveUp(fault: unknown): Promise<never> {
  // Whoever has read the message may start the application again, while it still stands.
  await abandonLaunch();
  await tellFault(fault);
  process.exit(1);
}

export async function startUp({ early, whenReady }: StartUp): Promise<void> {
  launcher.loaded();
  process.on('uncaughtException', giveUp);
  await begin();

  const started = Promise.withResolvers<void>();
  onApp('launchWaits', ({ data }, during) => {
    if (isQuiet(data)) return;
    during(makeWay({ closingWindows, isReplaced: () => installedVersion() !== version, isIdleUnseen, quit }));
  });
  onApp('secondLaunch', async (launch) => {
    await started.promise;
    if (keepAliveSecond(launch.data)) return;
    await secondLaunch(launch, { openFiles: opener.later, realWindows, bringBack });
  });
  // A slow disk may take longer for the last words than the windows wait for their answer.
  onApp('willQuit', (waitFor) => waitFor(allDone()));
  onApp('windowsGone', () => {
    if (process.platform !== 'darwin') quit();
  });

  const failures = new Map<string, unknown>();
  const report = (name: string, error: unknown) => {
    console.error(`The feature "${name}" could not start.`, error);
    failures.set(name, error);
  };
  let registerRest = () => {};
  const server = process.env.KQ_PAGES;
  await startRuntime({
    pages: server ? { server } : { folder: built('pages') },
    bridge: built('bridge.js'),
    async meanwhile() {
      await Promise.all([launcher.prepare(), loadEnglish().catch((error) => report('English texts', error))]);
      (await loadFeatures(early, report))();
      registerRest = await loadFeatures(whenReady, report);
      const openedFiles = opener.atLaunch();
      if (!openedFiles || launchedInBackground()) createWindow({ hidden: launchedInBackground() });
    },
    tellFault,
  });
  process.off('uncaughtException', giveUp);
  setAppName('Lumivane');
  // The browser makes the first window meanwhile, whose page asks for nothing before this is done.
  await pause();
  registerRest();
  if (launchedInBackground()) startInBackground();
  onApp('activate', bringBack);
  started.resolve();
  setImmediate(() => failures.size > 0 && tellFailures(failures));
}
