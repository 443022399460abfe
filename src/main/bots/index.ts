/*
 * Connects the bots to the rest of the app: message channels, tray, background duties, library
 * changes and quitting. The host is loaded by a dynamic import when something first needs it, and
 * botHost shares that one start among all callers. The running object is handed to startHost and
 * read here for the summary, the jobs and the hooks. A failed start resolves to null and sets a
 * timer for another attempt.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { BotHost } from '@lumivane/ai/bots/host';
import { isRealBot } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, keepAwake, onApp, showMessage } from '@lumivane/runtime';
import { dutiesChanged, provideDuties, trayRowsChanged } from '../background/index.ts';
import { handle } from '../channels/index.ts';
import { currentVaultRoot, onLibraryChange, onLibraryChosen, requireFolder } from '../library/index.ts';
import { askBeforeQuit } from '../quitting/index.ts';
import { isUnseen, realWindows } from '../window-list/index.ts';
import { acknowledgeFrame, answerCall, passInput } from './clients.ts';
import { registerBotLinks } from './links/index.ts';
import { showNotice } from './notice.ts';
import { openBot } from './open-bot.ts';
import { quietSummary, type Running } from './summary.ts';

/** So long after the start the bots may take the processor. */
const START_PAUSE = 3000;
const RETRY = 60_000;
const LONGEST_QUIT = 8000;

/**
 * Its quiet values let the tray and the duties ask before any host exists. Keep this one object
 * and change its fields, since startHost holds the same reference.
 */
const running: Running = { summary: quietSummary, jobs: () => 0 };
/**
 * Set from the first request on, also while the host is still loading; only startFailed clears it.
 */
let starting: Promise<BotHost | null> | undefined;

function summaryChanged(): void {
  const { running: runs, dueSoon, dedicated } = running.summary;
  keepAwake(runs > 0 || dueSoon || dedicated);
  trayRowsChanged();
  dutiesChanged();
}

/**
 * Never reset, so repeated failures show a single notice until the app restarts.
 */
let hasFailed = false;

/** Whoever needs the bots next tries again, and else they do so themselves. */
function startFailed(error: unknown): null {
  console.error('[bot] start failed', error);
  // Has to be cleared, or botHost would hand out the failed start for good and startIfNeeded would
  // do nothing.
  starting = undefined;
  startLater();
  const reason = error instanceof Error ? error.message : String(error);
  const notice = { title: tx('这台电脑上的 Bot 没能启动'), body: tx('过一分钟会自动再试：{reason}', { reason }) };
  if (!hasFailed) showNotice({ kind: 'problem', ...notice });
  hasFailed = true;
  return null;
}

/** The one host of this computer's bots, loaded with the first who needs it. Null when it could not start. */
function botHost(): Promise<BotHost | null> {
  starting ??= import('./start.ts').then(({ startHost }) => startHost(running, summaryChanged)).catch(startFailed);
  return starting;
}

/** Throws while the library's disk is away. */
function libraryHasBots(): boolean {
  const root = currentVaultRoot();
  if (root === null) return false;
  try {
    return readdirSync(join(root, '.bots')).some(isRealBot);
  } catch (error) {
    // ENOENT can mean a library without bots or a library folder that is gone. requireFolder tells
    // them apart by throwing for the latter, which makes startIfNeeded try again later.
    if ((error as { code?: string }).code !== 'ENOENT') throw error;
    requireFolder(root);
    return false;
  }
}

let retry: NodeJS.Timeout | undefined;
function startLater(): void {
  // Keeps at most one retry waiting, however many failures come together.
  clearTimeout(retry);
  retry = setTimeout(startIfNeeded, RETRY).unref();
}

function startIfNeeded(): void {
  try {
    if (!starting && libraryHasBots()) void botHost();
  } catch {
    startLater();
  }
}

/** Cards that wait for the owner don't count: they can be answered after a restart as well. */
function hasDuties(): boolean {
  const { running: runs, expiring, routines, dedicated } = running.summary;
  return runs > 0 || expiring > 0 || routines > 0 || dedicated || running.jobs() > 0;
}

async function mayQuit(): Promise<boolean> {
  const n = running.host?.summary().running ?? 0;
  // With this variable set, the app quits without asking even while bots work.
  if (n === 0 || process.env.KQ_USER_DATA) return true;
  const window: AppWindow | null = realWindows()[0] ?? null;
  const answer = await showMessage(window, {
    message: tx('有 {n} 个 Bot 在干活，仍要退出吗？', { n }),
    buttons: [tx('退出 Lumivane'), tx('取消')],
    preferred: 1,
    cancel: 1,
  });
  // Button 0 quits. Cancel is both the preferred button and the answer to a dismissed dialog, so
  // only a deliberate choice ends running work.
  return answer === 0;
}

/**
 * Stops waiting after the time is up but doesn't cancel the work. If the work fails first, the
 * failure passes through.
 */
const within = (ms: number, work: Promise<unknown>) =>
  Promise.race([work, new Promise((done) => setTimeout(done, ms).unref())]);

export function registerBots(): void {
  registerBotLinks(botHost, openBot);
  handle('bot:rpc', (sender, call) => answerCall(botHost, sender, call));
  handle('bot:vibe-owner', async ({ window }, ...request) => {
    // Refuses callers without a window, phones and unseen windows before the module is even
    // loaded.
    if (!window || window.role === 'phone' || isUnseen(window)) throw new Error('Local desktop session required');
    return (await import('./delegations/index.ts')).delegationOwner(botHost, ...request);
  });
  handle('bot:frame-ack', (sender, { b, n }) => acknowledgeFrame(sender, b, n));
  handle('bot:input', (sender, { b, e }) => passInput(running.host, sender, b, e));
  provideDuties({
    botDuties: hasDuties,
    botsAtWork: () => running.summary.running + running.jobs(),
    botTray() {
      const { host, summary } = running;
      if (!host) return null;
      return {
        running: summary.running,
        pending: summary.pending,
        stopped: summary.status !== 'ok',
        stopAll: () => void host.stopAll(),
        resumeAll: () => void host.resumeAll(),
      };
    },
  });
  askBeforeQuit(mayQuit);
  // A run ends its step and is saved, so that it can go on after the next start.
  onApp('willQuit', (waitFor) => {
    if (!starting) return;
    // Delegations end before the host quits, and the library closes after it, even when quitting
    // fails. If the host takes longer than LONGEST_QUIT, the app stops waiting.
    running.endDelegations?.();
    waitFor(
      within(
        LONGEST_QUIT,
        starting.then((host) => host?.quit()).finally(() => running.closeLibrary?.()),
      ),
    );
  });
  // With a host started or starting, the new library is opened in it once it is ready. A start
  // that failed gives null, and its retry looks at the library chosen by then.
  onLibraryChosen(() => (starting ? void botHost().then((host) => host && running.openLibrary?.()) : startIfNeeded()));
  // Sync may bring the first bot of a library.
  onLibraryChange(({ paths }) => paths.some((path) => path.startsWith('.bots/')) && startIfNeeded());
  setTimeout(startIfNeeded, START_PAUSE).unref();
}
