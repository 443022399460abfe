// Computer use: agents and bots read and operate other programs.
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type DesktopPreview, normalizeDesktopSettings } from '@lumivane/ai/desktop';
import type { DesktopPermission, DesktopRequests, DesktopStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  type AppWindow,
  allWindows,
  browserProcesses,
  getFolder,
  onApp,
  onDisplaysChanged,
  type Sender,
} from '@lumivane/runtime';
import { broadcast, handle, sendTo } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { saveFileNow } from '../save/index.ts';
import type { Core } from './core/index.ts';
import type { LivePicture } from './live/index.ts';
import { desktopPaths, desktopPlatform } from './paths.ts';

export type { Core } from './core/index.ts';
export { snapGoneText, snapOwnerText } from './texts.ts';

const LONGEST_LOG = 1_000_000;
const KEPT_LOG = 500_000;
const LONGEST_LINE = 600;
const CHANGES_MS = 150;
/** Displays change several times in a row. */
const DISPLAYS_MS = 800;
const LONGEST_QUIT = 3000;
/** Tidying up does not slow down the start. */
const START_PAUSE = 4000;
const PERMISSIONS: DesktopPermission[] = ['request', 'settings', 'accessibility', 'screen', 'reveal', 'screen-live'];

const isPhone = ({ role }: AppWindow) => role === 'phone';

const settings = () => normalizeDesktopSettings(loadConfig().desktop);

/** Adds a line to the log of computer use, which holds no content of other programs. */
export function dlog(...values: unknown[]): void {
  try {
    const folder = join(getFolder('userData'), 'logs');
    const file = join(folder, 'desktop.log');
    mkdirSync(folder, { recursive: true });
    if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > LONGEST_LOG)
      saveFileNow(file, readFileSync(file, 'utf8').slice(-KEPT_LOG));
    const texts = values.map((value) => (typeof value === 'string' ? value : JSON.stringify(value)));
    const text = texts.join(' ').replace(/\s+/g, ' ');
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

interface Desktop {
  core: Core;
  live: LivePicture;
}

let loading: Promise<Desktop> | undefined;
let loaded: Desktop | undefined;

async function load(): Promise<Desktop> {
  const [{ createDesktopCore }, { createLivePicture }] = await Promise.all([
    import('./core/index.ts'),
    import('./live/index.ts'),
  ]);
  const core = createDesktopCore({
    paths: desktopPaths,
    settings,
    saveSettings: (desktop) => saveConfig({ ...loadConfig(), desktop }),
    platform: desktopPlatform(),
    ownProcesses: browserProcesses,
    log: dlog,
  });
  const live = createLivePicture(core);
  async function tellStatus(): Promise<void> {
    const status = await core.quickStatus();
    broadcast('desktop:changed', status);
    await live.follow(status);
  }
  let timer: NodeJS.Timeout | undefined;
  core.onChanged(() => {
    clearTimeout(timer);
    timer = setTimeout(() => void tellStatus().catch(() => {}), CHANGES_MS);
  });
  core.onActivity((activity) => {
    for (const window of allWindows()) if (!isPhone(window)) sendTo(window, 'desktop:activity', activity);
  });
  let settling: NodeJS.Timeout | undefined;
  // The tool's host knows only the displays that were there when it started.
  onDisplaysChanged(() => {
    clearTimeout(settling);
    settling = setTimeout((since: number) => void core.displaysChanged(since), DISPLAYS_MS, Date.now());
  });
  onApp('willQuit', live.stop);
  loaded = { core, live };
  return loaded;
}

const desktop = () => (loading ??= load());

/** The one core of this process, loaded when it is first wanted. */
export const desktopCore = async (): Promise<Core> => (await desktop()).core;

/** Whether a work screen can be expected, as far as is known without asking anybody. */
export const screenLikely = (): boolean =>
  loaded?.core.screenLikely() ?? (desktopPlatform() === 'darwin' && desktopPaths().helper !== null);

/** Whether bots that work alone take their windows there. */
export const botWorkScreen = (): boolean => settings().botWorkScreen && screenLikely();

/** Leaves nothing of a bot's run: its windows come home, and the next one may ask for the mouse again. */
export async function tidyDesktop(sid: string): Promise<void> {
  clearLeaseStop(sid);
  await loaded?.core.bringHome(sid);
}

/** What the work screen shows to the conversations whose keys begin so. */
export const previewDesktop = async (owner: string, maxWidth: number): Promise<DesktopPreview> =>
  loaded?.core.preview(owner, maxWidth) ?? { open: false, mine: false };

/** The conversations that have something open there. */
export const desktopConversations = (): string[] => loaded?.core.keys() ?? [];

/** With a new turn it may ask for the mouse again, after its user has taken it back. */
export const clearLeaseStop = (sid: string): void => loaded?.core.lease.clearLeaseStop(sid);

/** Takes the mouse back from a conversation, and ends what it is doing with it. */
export const returnLease = (sid: string): void => loaded?.core.lease.returnLease(sid);

/** Ends what a conversation has open in the outside tool. */
export const endDesktop = (sid: string): void =>
  void loaded?.core.end(sid).catch((error) => dlog('end', String(error)));

/** What holds as long as nobody has used it: only then is nothing open. */
const unusedStatus = (): DesktopStatus => ({
  platform: ({ darwin: 'mac', win32: 'windows' } as const)[desktopPlatform()] ?? 'other',
  available: desktopPaths().bin !== null,
  screen: { supported: false, open: false, windows: [] },
  settings: settings(),
});

/** Refuses a phone what would open dialogs at the computer or change its screens. */
function refusePhone({ window }: Sender, channel: keyof DesktopRequests): void {
  if (window && isPhone(window)) throw new Error(tx('电脑上不能远程调用 {ch}', { ch: channel }));
}

/** Whether an earlier run was ended before it had tidied up. */
function hasLeftovers(): boolean {
  const { dir } = desktopPaths();
  if (existsSync(join(dir, 'dragging'))) return true;
  try {
    if (readdirSync(join(dir, 'shots')).length > 0) return true;
  } catch {
    // There never was one.
  }
  try {
    return JSON.parse(readFileSync(join(dir, 'moved.json'), 'utf8')).moved.length > 0;
  } catch {
    return false;
  }
}

export function registerDesktop(): void {
  handle('desktop:status', async () => (await desktopCore()).status());
  // Every window asks for it when it opens.
  handle('desktop:quick-status', () => loaded?.core.quickStatus() ?? unusedStatus());
  handle('desktop:health', async () => (await desktopCore()).health());
  handle('desktop:set', async (_, change) => {
    const core = await desktopCore();
    if (change && typeof change === 'object') await core.setSettings(change);
    return core.status();
  });
  handle('desktop:permission', async (sender, kind) => {
    refusePhone(sender, 'desktop:permission');
    return (await desktopCore()).permission(PERMISSIONS.includes(kind) ? kind : 'settings');
  });
  handle('desktop:live', async (sender, wish) => {
    refusePhone(sender, 'desktop:live');
    if (sender.window && (loading || wish?.on)) (await desktop()).live.watch(sender.window, wish);
  });
  handle('desktop:live-source', (sender) => {
    refusePhone(sender, 'desktop:live-source');
    // The browser records a screen only if the user picks it in a dialog.
    return null;
  });
  handle('desktop:screen', async (sender, action) => {
    refusePhone(sender, 'desktop:screen');
    return (await desktopCore()).screenUi(action === 'close' ? 'close' : 'open');
  });
  handle('desktop:install-driver', async (sender) => {
    refusePhone(sender, 'desktop:install-driver');
    return (await desktopCore()).installDriver();
  });
  handle('desktop:move-back', async (sender, window) => {
    refusePhone(sender, 'desktop:move-back');
    return (await desktopCore()).moveBackUi(typeof window === 'string' && window ? window : null);
  });
  // Windows on the work screen go home, and the screen with them.
  onApp('willQuit', (waitFor) => {
    const core = loaded?.core;
    if (core?.busy()) waitFor(Promise.race([core.quit(), sleep(LONGEST_QUIT)]));
  });
  setTimeout(() => {
    if (hasLeftovers()) desktopCore().then((core) => core.startup(), console.error);
  }, START_PAUSE).unref();
}
