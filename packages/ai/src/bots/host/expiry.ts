import { BOT_MS, type RunId } from '@lumivane/core/bots';
import { isWorking, type VaultState } from './engine.ts';
import { followRun } from './followed-runs.ts';
import { cardTitle, noticeOwner } from './notices.ts';
import { summaryChanged } from './status.ts';

/** When to look again at a wait that should have ended. */
const AGAIN = 60_000;

/** Whether the wait of a run was over, so that it works on. */
async function goOnAlone(library: VaultState, runId: RunId, chatId: string, hasWaited = false): Promise<boolean> {
  const going = await library.rt.expire(runId, hasWaited).catch((error) => {
    library.host.ports.log('bot-expiry', runId, String(error).slice(0, 300));
    return undefined;
  });
  if (going) followRun(library, chatId, going);
  return going !== undefined;
}

/** Lets a paused run go on without its owner once the time for that has come. */
export async function armExpiry(library: VaultState, runId: RunId, least = 0): Promise<void> {
  const { clock, log } = library.host.ports;
  const run = (await library.rt.get(runId))?.run;
  if (run?.status !== 'paused' || !run.pause) return;
  const { since, expiresAt } = run.pause;
  const { botId, chatId } = run;
  if (expiresAt === undefined) {
    library.waits.set(runId, { since, reminded: clock.now() - since >= BOT_MS.remind, botId, chatId });
    return;
  }
  if (!isWorking(library)) return;

  async function expire(): Promise<void> {
    library.timers.delete(runId);
    if (!isWorking(library)) return;
    if (!(await goOnAlone(library, runId, chatId, true))) await armExpiry(library, runId, AGAIN);
    summaryChanged(library.host);
  }
  library.timers.get(runId)?.();
  // Never longer than the whole wait, should the clock have been set back since it began.
  const left = Math.min(expiresAt - clock.now(), expiresAt - since);
  const cancel = clock.after(Math.max(least, left), () => {
    expire().catch((error) => log('bot-expiry', runId, String(error).slice(0, 300)));
  });
  library.timers.set(runId, cancel);
  summaryChanged(library.host);
}

/** Ends the waits that are over by the clock: after a sleep, which no timer has counted. */
export async function expireSlept(library: VaultState): Promise<void> {
  for (const [runId, { chatId }] of [...library.runs])
    if (library.timers.has(runId)) await goOnAlone(library, runId, chatId);
}

/** Tells the owner once more of what has waited for a long time. */
export function remindOwner(library: VaultState): void {
  const now = library.host.ports.clock.now();
  for (const [runId, wait] of library.waits) {
    if (wait.reminded || now - wait.since < BOT_MS.remind || !isWorking(library)) continue;
    wait.reminded = true;
    const pending = [...library.cards.values()].find(({ card }) => card.runId === runId);
    const title = library.bots.get(wait.botId)?.bot.name;
    if (!pending || !title) continue;
    const { botId, chatId, card } = pending;
    noticeOwner(library, { kind: 'needs-you', botId, chatId, title, body: cardTitle(card) });
  }
}
