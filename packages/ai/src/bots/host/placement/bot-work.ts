import type { BotId, HandoffItem } from '@lumivane/core/bots';
import { giveBack } from '../chats/handoffs.ts';
import { botOfItem, leaveInbox } from '../chats/inbox.ts';
import type { VaultState } from '../engine.ts';
import { dropRun } from '../followed-runs.ts';
import { closeScreen } from '../screens/screens.ts';
export const runsOf = (library: VaultState, botId: BotId) =>
  [...library.runs].filter(([, run]) => run.botId === botId).map(([id, run]) => ({ id, ...run }));

/** How long the work on a bot's files may wait for its runs to end: one of them may be waiting for that work. */
const ENDING = 5000;

export async function dropRuns(library: VaultState, runs: { id: string }[]): Promise<void> {
  if (runs.length === 0) return;
  const { clock } = library.host.ports;
  let cancel = () => {};
  const late = new Promise<void>((resolve) => {
    cancel = clock.after(ENDING, resolve);
  });
  await Promise.race([Promise.all(runs.map(({ id }) => dropRun(library, id))), late]);
  cancel();
}

/** Forgets what only a bot of this computer has. */
export function letGo(library: VaultState, botId: BotId): void {
  for (const { id } of runsOf(library, botId)) {
    library.timers.get(id)?.();
    library.timers.delete(id);
    library.waits.delete(id);
  }
  library.host.options.unbind?.(botId);
  closeScreen(library.host, botId);
}

/**
 * Forgets what a bot was at here, now that another computer has it: what was packed goes on there, and must never go on
 * here as well. Its chats stay as they were packed.
 */
export async function forgetWork(library: VaultState, id: BotId): Promise<void> {
  const { vs, drafts, inbox, chats } = library;
  for (const { run } of await vs.runs.open({ botId: id })) {
    if (chats.get(run.chatId)?.chat.kind === 'group') await library.rt.cancel(run.id);
    else await vs.runs.remove(run.id);
  }
  const own = [...drafts].filter(([, { botId }]) => botId === id);
  for (const [cardId] of own) drafts.delete(cardId);
  if (own.length > 0) await vs.drafts.put([...drafts.values()]);
  const waiting = inbox.filter((item) => botOfItem(item) === id);
  for (const item of waiting) if (item.kind === 'request') await giveBack(library, item as HandoffItem, 'cancelled');
  await leaveInbox(library, new Set(waiting.map((item) => item.id)));
}
