/*
 * Settles the runs that an earlier process left open, and adds to the chats what they lack of
 * their runs. recover takes the heads of the open runs, leaves out those at work in this process,
 * and works through each chat's runs in turn, the chats side by side. For each run the chat is
 * repaired first, since interrupted goes on from the lines found there; then the status decides
 * whether the run is interrupted, shared or concluded. fillGaps uses the same repair for the ids
 * in the engine's gaps, and puts back those where it fails.
 */
import {
  BOT_MAX,
  type BotChatCard,
  type BotEvent,
  type BotRun,
  GROUP_OWNER,
  type RunId,
  type RunPause,
} from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { keyOfCall, messageHead } from '../../guard/index.ts';
import { toolCallsOf } from '../../messages/index.ts';
import { argumentLines } from '../cards/index.ts';
import { headOf, isFinalRun, openCards } from '../lines/index.ts';
import type { RunFile, RunHead } from '../ports/index.ts';
import { deedsOf } from '../rules/index.ts';
import { withPause } from './answers.ts';
import { emptyGrants, withDoubts } from './context.ts';
import type { Engine } from './engine.ts';
import type { Ledger } from './history.ts';
import type { BotRuns } from './types.ts';

type Settled = Awaited<ReturnType<BotRuns['recover']>>[number];

/** The call that may or may not have taken effect. Without a readable ledger that is any call without a result. */
function doubtful(
  { checkpoint }: RunFile,
  ledger: Ledger,
): { callId: string; tool: string; key: string; target?: string } | undefined {
  // A readable ledger is taken at its word: without an open entry nothing is in doubt, even if the
  // conversation has a call without a result.
  if (ledger.isReadable) return ledger.open[0];
  const messages = checkpoint?.messages ?? [];
  const results = new Set(messages.flatMap((message) => (message.role === 'toolResult' ? [message.toolCallId] : [])));
  // With calls a and b and a result for a alone, this finds b; with no results at all it also
  // finds b, the last.
  const call = messages.flatMap(toolCallsOf).findLast(({ id }) => !results.has(id));
  return call && { callId: call.id, tool: call.name, key: keyOfCall(call.name, call.arguments) };
}

/**
 * Settles what the last process left. A run's file is the truth; its chat's lines, cards and conversation are copies, which
 * may lag behind by what came after the last write.
 */
export function createRecovery(engine: Engine): { recover: BotRuns['recover']; fillGaps(): Promise<boolean> } {
  const { options, records, live, dones, gaps, inTurn, say, note } = engine;
  const { clock, newId, host } = options.ports;
  const { store } = options;

  /** Tells how calls went that the process saw end, but did not come to say. */
  async function endCalls({ run }: RunFile, lines: readonly BotEvent[], ledger: Ledger): Promise<void> {
    // Later lines replace earlier ones of the same id, so a call shown as run and then as ok
    // counts as ok and isn't told again.
    const shown = new Map(lines.flatMap((line) => (line.t === 'tool' ? [[line.id, line]] : [])));
    for (const { id, name, status } of shown.values()) {
      const fate = status === 'run' && ledger.fate(id);
      if (fate === 'ok' || fate === 'failed' || fate === 'drafted')
        await say(run, {
          t: 'tool',
          id,
          name,
          status: fate === 'failed' ? 'err' : 'ok',
          ...(fate === 'drafted' && { draft: true }),
        });
    }
  }

  // Without a checkpoint or anything told there is nothing to go on from, and the run is closed as
  // failed. Otherwise it rests as interrupted, with a card if a call is in doubt.
  async function interrupted(file: RunFile, lines: readonly BotEvent[]): Promise<Settled> {
    const { run, checkpoint, joined, told, answer } = file;
    if (!checkpoint && !told) {
      await say(run, { t: 'line', text: tx('这一轮被打断了') });
      await engine.closeStored(file, 'failed', 'crash');
      return { run: { ...run, status: 'failed' } };
    }
    const ledger = await records.ledger(run);
    await endCalls(file, lines, ledger);
    const doubt = checkpoint && doubtful(file, ledger);
    // The fence moves on by one, so a run that was cut off at fence 2 rests at 3 and can be told
    // from the one the last process worked on.
    const next: BotRun = { ...withPause(run, undefined), status: 'interrupted', fence: run.fence + 1 };
    let card: BotChatCard | undefined;
    if (doubt) {
      const { callId, tool, key } = doubt;
      const args = checkpoint.messages.flatMap(toolCallsOf).findLast((call) => call.id === callId)?.arguments ?? {};
      const { to, subject } = messageHead(args);
      // Of a connected server's tool the target is its name, which the card shows already.
      const place = tool.startsWith('mcp__') ? '' : doubt.target;
      const target = [place, to.join(', '), subject].filter(Boolean).join(' · ');
      const now = clock.now();
      // Without 'always' this rejects when the disk refuses. The run is then not settled here, so
      // it can't rest with a doubt that the grants don't know of.
      await records.changeGrants(run.chatId, (old) =>
        withDoubts(old ?? emptyGrants(run.chatId, now), deedsOf({ key, tool, place: doubt.target }, args), now),
      );
      const id = `c${newId()}`;
      const detail = argumentLines(args).join('\n').slice(0, BOT_MAX.approvalDetail);
      const about = { tool, ...(target && { target }), ...(detail && { detail }) };
      card = { kind: 'uncertain', id, runId: run.id, callId, ...about, status: 'pending' };
      const { botId, chatId, trigger } = run;
      const call = { botId, chatId, runId: run.id, trigger, callId, tool };
      const end = { k: 'call', phase: 'outcome', unsure: true, verdict: 'allow', why: 'crash' };
      await store.audit.append({ at: clock.now(), hostId: host.id, by: 'host', ...call, ...end });
      // The pause carries the whole card, so that repairChat can show it again in a chat that
      // lacks it.
      next.pause = { kind: 'uncertain', cardId: id, callId, since: clock.now(), card } satisfies RunPause;
    }
    // What a joined run was told moves to the end of its conversation, and is then left out of
    // told so that it doesn't count twice.
    const heard = joined && checkpoint && told;
    const messages = [...(checkpoint?.messages ?? []), ...(heard ? told : [])];
    const pendingCallId = doubt?.callId ?? checkpoint?.pendingCallId;
    // An earlier answer is kept only if nothing is in doubt; otherwise the new card has to be
    // answered first.
    const rested: RunFile = {
      run: next,
      ...(checkpoint && { checkpoint: { ...checkpoint, messages, ...(pendingCallId && { pendingCallId }) } }),
      ...(joined && { joined }),
      ...(told && !heard && { told }),
      ...(answer && !doubt && { answer }),
      reason: 'crash',
    };
    await engine.settlePaused(rested);
    await say(run, { t: 'line', text: tx('这一轮被打断了') });
    return { run: next, ...(card && { card }) };
  }

  /** Adds what the chat lacks of a run. Gives the lines that it had. */
  async function repairChat({ run, line, answer, reason }: RunHead): Promise<BotEvent[]> {
    const alone = await store.chats.events(run.botId, run.chatId);
    const lines = alone.length > 0 ? alone : await store.chats.events(GROUP_OWNER, run.chatId);
    const own = lines.filter(({ runId }) => runId === run.id);
    // Compared by kind alone: one line of that kind from this run is enough.
    if (line && !own.some(({ t }) => t === line.t)) await say(run, line);
    // What an ended run asked is open no more.
    const card = isFinalRun(run.status) ? undefined : run.pause?.card;
    if (card && !own.some((other) => other.t === 'card' && other.card.id === card.id))
      await say(run, { t: 'card', card });
    // Closes what the chat still shows as open, apart from the card the run waits for. If the
    // stored answer was for c1, c1 gets its patch; other cards are cancelled.
    for (const { id: cardId } of openCards(own)) {
      if (cardId === card?.id) continue;
      const patch = answer?.cardId === cardId ? answer.patch : { status: 'cancelled' };
      await say(run, { t: 'card_update', cardId, patch });
    }
    if (run.status === 'running' || run.status === 'queued') return own;
    // The last status line counts: after paused and running, a run stored as paused is told as
    // paused once more.
    const shown = own.findLast((other) => other.t === 'run');
    if (shown?.t !== 'run' || shown.status !== run.status)
      await say(run, { t: 'run', status: run.status, ...(reason && { reason }) });
    return own;
  }

  async function recoverRun(head: RunHead): Promise<Settled | undefined> {
    const { run, joined } = head;
    const isAtRest = run.status === 'paused' || run.status === 'interrupted';
    const lines = await repairChat(head);
    // A run at rest that nobody joined needs no more than the repair, so its file isn't read.
    const file = isAtRest && !joined ? null : await store.runs.get(run.id);
    if (!file) return undefined;
    if (run.status === 'running' || run.status === 'queued') return interrupted(file, lines);
    if (isAtRest) {
      await engine.share(file);
      return undefined;
    }
    await engine.conclude(await engine.bequeath(file));
    return { run };
  }

  /** Adds to the chats what the disk refused, where nobody works on the run. Answers whether nothing is missing any more. */
  async function fillGaps(): Promise<boolean> {
    async function fill(id: RunId): Promise<void> {
      const isAtWork = () => live.has(id) || dones.has(id);
      const file = isAtWork() ? null : await records.get(id);
      // Asked again because the run may have been taken up while its file was read. Its id then
      // stays in gaps.
      if (isAtWork()) return;
      // Taken out before the repair, so that an id put back meanwhile isn't lost.
      gaps.delete(id);
      if (!file) return;
      await repairChat(headOf(file)).catch((error) => {
        gaps.add(id);
        note('bot-fill-gaps', file.run, error);
      });
    }
    // Goes over a copy: a Set visits an id again that is deleted and added during the loop, which
    // would not end while the disk refuses.
    for (const id of [...gaps]) await inTurn(id, () => fill(id));
    return gaps.size === 0;
  }

  async function recover(): ReturnType<BotRuns['recover']> {
    const settled = new Map<RunHead, Settled>();
    // Whoever had a chat knows most of it; the others only add to that.
    const heads = (await store.runs.open()).toSorted((a, b) => Number(!a.joined) - Number(!b.joined));
    const left = heads.filter(({ run }) => !live.has(run.id) && !dones.has(run.id));
    async function recoverChat(own: RunHead[] = []): Promise<void> {
      for (const head of own)
        try {
          const one = await recoverRun(head);
          if (one) settled.set(head, one);
        } catch (error) {
          note('bot-recover', head.run, error);
        }
    }
    // Chats know nothing of each other.
    await Promise.all(Object.values(Object.groupBy(left, ({ run }) => run.chatId)).map(recoverChat));
    // In the order of left, whichever chat was ready first. Runs that gave nothing are dropped.
    return left.flatMap((head) => settled.get(head) ?? []);
  }

  return { recover, fillGaps };
}
