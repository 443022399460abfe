import { type BotId, type RunId, type RunStatus, sessionKey } from '@lumivane/core/bots';
import { noModel } from '@lumivane/core/failures';
import { isActiveRun, isFinalRun } from '../lines/index.ts';
import type { RunEnd } from '../runs/index.ts';
import { endBotPhone } from '../tools/index.ts';
import { emitLine } from './chats/chat-log.ts';
import { queueMentions } from './chats/groups.ts';
import { handoffReply } from './chats/handoffs.ts';
import { titleChat } from './chats/titles.ts';
import type { VaultState } from './engine.ts';
import { armExpiry } from './expiry.ts';
import { routineRunEnded } from './routines/routine-runs.ts';
import { leaveScreen } from './screens/screens.ts';
import { workChanged } from './status.ts';

/** Keeps the host's view of a run with each of its status lines. */
export function noteRun(
  library: VaultState,
  botId: BotId,
  runId: RunId,
  { chatId, status }: { chatId: string; status: RunStatus },
): void {
  if (isFinalRun(status)) library.runs.delete(runId);
  else library.runs.set(runId, { botId, chatId, status });
  if (!isActiveRun(status)) {
    leaveScreen(library, runId, status === 'paused');
    library.host.ports.computer({ kind: 'local' }).returnMouse?.(sessionKey(botId, chatId));
  }
  if (status !== 'paused') forgetWait(library, runId);
  else
    armExpiry(library, runId).catch((error) =>
      library.host.ports.log('bot-expiry', runId, String(error).slice(0, 300)),
    );
  workChanged(library, botId);
}

function forgetWait({ timers, waits }: VaultState, runId: RunId): void {
  timers.get(runId)?.();
  timers.delete(runId);
  waits.delete(runId);
}

/** What follows from a run's end. A failure of one step doesn't stop the next. After a crash it may come again. */
export async function runEnded(library: VaultState, end: RunEnd): Promise<void> {
  const { log } = library.host.ports;
  const live = library.chats.get(end.chatId);
  if (!live || !isFinalRun(end.status)) return;
  const attempt = (tag: string, step: Promise<unknown>) =>
    step.catch((error) => log(tag, end.runId, String(error).slice(0, 300)));
  if (end.reason === 'no-model') {
    const { message } = noModel();
    await emitLine(library, end.botId, end.chatId, { t: 'error', message, runId: end.runId });
  }
  if (live.chat.routineId) await attempt('bot-routine-end', routineRunEnded(library, live, end));
  await attempt('bot-handoff-reply', handoffReply(library, end));
  if (live.chat.kind === 'group') await attempt('bot-group', queueMentions(library, live, end));
  // A title takes a model's time, which the next run need not wait for.
  if (end.status === 'done') void attempt('bot-title', titleChat(library, live, end.runId));
  // The next run may begin meanwhile: what it moves is moved after that.
  const { tidyDesktop } = library.host.ports.computer({ kind: 'local' });
  endBotPhone(sessionKey(end.botId, end.chatId));
  if (tidyDesktop) void attempt('bot-desktop', tidyDesktop(sessionKey(end.botId, end.chatId)));
  library.wake(end.chatId);
}
