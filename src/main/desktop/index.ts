// Computer use: agents and bots read and operate other programs.
import { appendFileSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { normalizeDesktopSettings } from '@lumivane/ai/desktop';
import type { DesktopActivity } from '@lumivane/core/channels';
import { browserProcesses, getFolder } from '@lumivane/runtime';
import { broadcast, handle } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { saveFileNow } from '../save/index.ts';
import type { Core } from './core/index.ts';
import { desktopPaths, desktopPlatform } from './paths.ts';

export type { Core } from './core/index.ts';
export { snapGoneText, snapOwnerText } from './texts.ts';

const LONGEST_LOG = 1_000_000;
const KEPT_LOG = 500_000;
const LONGEST_LINE = 600;
const CHANGES_MS = 150;

const settings = () => normalizeDesktopSettings(loadConfig().desktop);

/** Adds a line to the log of computer use, which holds no content of other programs. */
export function dlog(...values: unknown[]): void {
  try {
    const folder = join(getFolder('userData'), 'logs');
    const file = join(folder, 'desktop.log');
    mkdirSync(folder, { recursive: true });
    if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > LONGEST_LOG)
      saveFileNow(file, readFileSync(file, 'utf8').slice(-KEPT_LOG));
    const text = values.map((value) => (typeof value === 'string' ? value : JSON.stringify(value))).join(' ');
    appendFileSync(file, `${new Date().toISOString()} ${text.slice(0, LONGEST_LINE)}\n`);
  } catch {
    // Nothing depends on it.
  }
}

/** Whether conversations get the tools. It loads and runs nothing. */
export function desktopReady(): boolean {
  const platform = desktopPlatform();
  if (platform !== 'darwin' && platform !== 'win32') return false;
  return desktopPaths().bin !== null && settings().enabled;
}

let loading: Promise<Core> | undefined;
let loaded: Core | undefined;

async function load(): Promise<Core> {
  const { createDesktopCore } = await import('./core/index.ts');
  const core = createDesktopCore({
    paths: desktopPaths,
    settings,
    saveSettings: (desktop) => saveConfig({ ...loadConfig(), desktop }),
    platform: desktopPlatform(),
    ownProcesses: browserProcesses,
    log: dlog,
  });
  let timer: NodeJS.Timeout | undefined;
  core.onChanged(() => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      core.quickStatus().then(
        (status) => broadcast('desktop:changed', status),
        () => {},
      );
    }, CHANGES_MS);
  });
  core.onActivity((activity: DesktopActivity) => broadcast('desktop:activity', activity));
  loaded = core;
  return core;
}

/** The one core of this process, loaded when it is first wanted. */
export const desktopCore = (): Promise<Core> => (loading ??= load());

export const screenLikely = (): boolean => loaded?.screenLikely() ?? false;

/** The conversations that have something open there. */
export const desktopConversations = (): string[] => loaded?.keys() ?? [];

/** Ends what a conversation has open in the outside tool. */
export const endDesktop = (sid: string): void => void loaded?.end(sid).catch((error) => dlog('end', String(error)));

export function registerDesktop(): void {
  const withCore =
    <Args extends unknown[], Result>(job: (core: Core, ...args: Args) => Promise<Result>) =>
    async (_: unknown, ...args: Args) =>
      job(await desktopCore(), ...args);
  handle(
    'desktop:status',
    withCore((core) => core.status()),
  );
  handle(
    'desktop:quick-status',
    withCore((core) => core.quickStatus()),
  );
  handle(
    'desktop:health',
    withCore((core) => core.health()),
  );
  handle(
    'desktop:permission',
    withCore((core, kind) => core.permission(kind)),
  );
  handle(
    'desktop:set',
    withCore(async (core, change) => {
      if (change && typeof change === 'object') await core.setSettings(change);
      return core.status();
    }),
  );
}
