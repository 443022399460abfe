import { fileURLToPath } from 'node:url';
import { langTag } from '@lumivane/core/i18n';
import {
  exitNow,
  isPackaged,
  onApp,
  quit,
  setAppName,
  setSwitches,
  startRuntime,
  takeInstanceLock,
} from '@lumivane/runtime';
import { bringBack, launchedInBackground, startInBackground } from '../background/index.ts';
import { settleDataFolder } from '../data-folder/index.ts';
import { allDone } from '../save/index.ts';
import { realWindows } from '../window-list/index.ts';
import { createWindow } from '../windows/index.ts';
import { secondLaunch } from './launches.ts';

/** A place in the start-up order; without `register` it waits for its feature. */
export interface Feature {
  name: string;
  register?: () => void;
}

export interface StartUp {
  /** Handlers that must be there before any window or file arrives. */
  early: Feature[];
  whenReady: Feature[];
  /** Opens the files that this launch names, and tells whether there were any. */
  quickOpenReady(): boolean;
  /** The same for a later launch. */
  openQuickFromArgv(args: string[], folder: string): boolean;
}

const built = (path: string) => fileURLToPath(new URL(`../../../dist/${path}`, import.meta.url));

function readSwitches(): void {
  const { KQ_DEBUG_PORT, KQ_TEST_HOST_RULES } = process.env;
  if (KQ_DEBUG_PORT) setSwitches({ debugPort: Number(KQ_DEBUG_PORT) });
  if (KQ_TEST_HOST_RULES && !isPackaged()) setSwitches({ hostRules: KQ_TEST_HOST_RULES });
}

function openFirstWindow(openedFiles: boolean): void {
  const hidden = launchedInBackground();
  if (!openedFiles || hidden) createWindow({ hidden });
  if (hidden) startInBackground();
}

export async function startUp({ early, whenReady, quickOpenReady, openQuickFromArgv }: StartUp): Promise<void> {
  settleDataFolder();
  readSwitches();
  for (const { register } of early) register?.();

  if (!(await takeInstanceLock())) return exitNow(0);
  onApp('secondLaunch', (launch) => secondLaunch(launch, { openFiles: openQuickFromArgv, realWindows, bringBack }));
  // A slow disk may take longer for the last words than the windows wait for their answer.
  onApp('willQuit', (waitFor) => waitFor(allDone()));
  onApp('windowsGone', () => {
    if (process.platform !== 'darwin') quit();
  });

  const server = process.env.KQ_PAGES;
  await startRuntime({
    pages: server ? { server } : { folder: built('pages') },
    bridge: built('bridge.js'),
    language: langTag(),
  });
  setAppName('Lumivane');
  for (const { register } of whenReady) register?.();
  openFirstWindow(quickOpenReady());
  onApp('activate', bringBack);
}
