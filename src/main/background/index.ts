import { tx } from '@lumivane/core/i18n';
import {
  type AppWindow,
  createTray,
  loginItem,
  onApp,
  setLoginItem as setSystemItem,
  showMessage,
  showNotification,
  type Tray,
} from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { hiddenLaunch } from '../launch-data/index.ts';
import { quitIfAllowed } from '../quitting/index.ts';
import { isInstalled } from '../release/index.ts';
import { openWindows, realWindows } from '../window-list/index.ts';
import { anyDuty, type Duties, noDuties, openWork } from './duties.ts';
import { createBackgroundMode } from './mode.ts';
import { trayImages } from './tray-images.ts';
import { trayMenu, trayState } from './tray-menu.ts';

export type { BotTray } from './duties.ts';

const duties: Duties = { ...noDuties };
let openWindow = (): void => {
  throw new Error('registerBackground 没调');
};

export const loginItemOn = (): boolean => loginItem();

export function setLoginItem(on: boolean): void {
  setSystemItem(on, [hiddenLaunch]);
  mode.refresh();
}

const actions = {
  open: () => void bringBack(),
  setAtLogin: setLoginItem,
  quit: () => void quitByUser(),
};

let tray: Tray | null = null;
let trayWanted = false;
let lastUpdate = Promise.resolve();

async function updateTray(): Promise<void> {
  if (!trayWanted) {
    tray?.destroy();
    tray = null;
    return;
  }
  const images = trayImages(process.platform);
  const click = images.template ? undefined : actions.open;
  // Tried again each time: at login the desktop's panel may come later than the application.
  tray ??= await createTray({ ...images, tooltip: 'Lumivane', menu: [], click });
  tray?.setMenu(trayMenu(await trayState(duties, loginItemOn()), actions));
}

/** Brings the icon and its menu to how things stand, one step at a time, since the desktop takes a moment. */
function refreshTray(): void {
  lastUpdate = lastUpdate.then(updateTray).catch((error) => console.error(error));
}

let wayBackNote: AbortController | undefined;

/** Many desktops have no place for icons, and a window that has vanished looks like an application that has ended. */
function tellWayBack(): void {
  if (tray || !trayWanted) return;
  wayBackNote = new AbortController();
  void showNotification({
    signal: wayBackNote.signal,
    title: tx('Lumivane 还在后台运行'),
    body: tx('再打开一次 Lumivane，窗口就回来。要让它停下，回到窗口后在菜单里点「退出 Lumivane」。'),
    onClick: actions.open,
  });
}

async function askAboutWork(window: AppWindow): Promise<'background' | 'end' | 'cancel'> {
  const answer = await showMessage(window, {
    message: tx('还有事情没做完'),
    detail: openWork(duties).join('\n'),
    buttons: [tx('取消'), tx('停下并退出'), tx('在后台继续')],
    preferred: 2,
    cancel: 0,
  });
  return (['cancel', 'end', 'background'] as const)[answer] ?? 'cancel';
}

/** Asks the user where the end of the application would end what they are in the middle of, or work in the background. */
async function mayEnd(window: AppWindow | null, message: string, consent: string): Promise<boolean> {
  const jobs = duties.bgRunning() + duties.agentsAtWork();
  const work = [...openWork(duties), ...(jobs > 0 ? [tx('{n} 个后台任务在跑', { n: jobs })] : [])];
  if (work.length === 0) return true;
  const buttons = [tx('取消'), consent];
  return (await showMessage(window, { message, detail: work.join('\n'), buttons, preferred: 0, cancel: 0 })) === 1;
}

/** Whether a restart would end nothing that anybody sees or waits for. */
export const isIdleUnseen = (): boolean =>
  !openWindows().some((window) => window.role !== 'phone' && window.isVisible()) &&
  openWork(duties).length + duties.bgRunning() + duties.agentsAtWork() + duties.botsAtWork() === 0;

export const mayRestart = (window: AppWindow | null): Promise<boolean> =>
  mayEnd(window, tx('重新启动会停下没做完的事'), tx('停下并重新启动'));

async function askWhatToClose(window: AppWindow): Promise<'window' | 'all' | 'cancel'> {
  const buttons = [tx('取消'), tx('只关闭这个窗口'), tx('退出 Lumivane')];
  const answer = await showMessage(window, { message: tx('要退出 Lumivane 吗？'), buttons, preferred: 2, cancel: 0 });
  return (['cancel', 'window', 'all'] as const)[answer] ?? 'cancel';
}

let isAsking = false;

/** Ends the application after asking about what is still going on; with a window, also whether that alone was meant. */
export async function quitByUser(window?: AppWindow): Promise<void> {
  if (isAsking) return;
  isAsking = true;
  try {
    const wish = window?.isVisible() ? await askWhatToClose(window) : 'all';
    if (wish === 'window') window?.close();
    if (wish !== 'all') return;
    if (await mayEnd(null, tx('退出会停下没做完的事'), tx('停下并退出'))) await quitIfAllowed();
  } finally {
    isAsking = false;
  }
}

const mode = createBackgroundMode<AppWindow>({
  windows: realWindows,
  openWindow: () => openWindow(),
  mustStay: async () => isInstalled() && (loginItemOn() || anyDuty(duties)),
  hasOpenWork: () => openWork(duties).length > 0,
  askAboutWork,
  showWayBack(isNew) {
    trayWanted = true;
    refreshTray();
    if (isNew) void lastUpdate.then(tellWayBack);
    console.log('Lumivane goes on in the background. Start it again to bring its window back.');
  },
  refreshWayBack: refreshTray,
  hideWayBack() {
    trayWanted = false;
    wayBackNote?.abort();
    refreshTray();
  },
});

/** Keeps a library window's work going when it is closed as the last one. */
export const keepAliveOnClose = mode.keepOnClose;
/** Gives the user a window: the one that was hidden, or a new one. Does nothing while one is visible. */
export const bringBack = mode.bringBack;
export const startInBackground = mode.enter;

let revived = () => false;

/** Lets the bots' watcher say whether it started this process after a crash. */
export function askForRevival(ask: () => boolean): void {
  revived = ask;
}

/** Whether this launch shall show no window. */
export const launchedInBackground = (): boolean => process.argv.includes(hiddenLaunch) || revived();

/** Tells what keeps the application at work; each feature gives the part that it knows. */
export function provideDuties(part: Partial<Duties>): void {
  Object.assign(duties, part);
}

/** To be called when background commands start or end: the last one may have been what the application waited for. */
export const dutiesChanged = (): void => void mode.check();
/** To be called when only the tray's rows have changed. */
export const trayRowsChanged = mode.refresh;

export function registerBackground(open: () => void): void {
  openWindow = open;
  onApp('quitAsked', (window) => void quitByUser(window));
  onApp('beforeQuit', ({ held }) => held || mode.quit());
  handle('schedules:loginItem', (_, on) => {
    if (typeof on === 'boolean') setLoginItem(on);
    return loginItemOn();
  });
}
