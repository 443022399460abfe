/*
 * Turns each notification into a list of events, which may be empty, and keeps what later ones
 * need. feed first separates other threads, which go to the sub-agents, from the main thread,
 * whose notifications go to a handler by method. The handlers share the limits, the token usage,
 * the last error and the goal, and the end of a turn is put together from what they gathered.
 * Notifications must therefore be fed in the order in which they arrive.
 */
import type { KvEvent, KvLimit } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { codexLimits, codexRetryProgress, exhaustedOf } from '../../errors/index.ts';
import { type Notification, numberOf, recordOf, textOf } from '../../streams/index.ts';
import { createCards } from './cards.ts';
import { codexError, codexUsage } from './ending.ts';
import { entriesOf, fieldCheck } from './fields.ts';
import { parseGoal } from './goal.ts';
import { createSubAgents } from './sub-agents.ts';
import { createWords } from './words.ts';

/**
 * A status that is not listed, pending included, is shown as pending by onSteps.
 */
const PLAN_STATUS = new Map<unknown, string>([
  ['inProgress', 'in_progress'],
  ['completed', 'completed'],
]);

/** Tells apart the cards that have no item, also those of one millisecond. */
let notices = 0;

/**
 * For things that are told only once: the card opens and ends in the same list, so it is never
 * among those that the end of a turn closes.
 */
function finishedCard(prefix: string, name: string, args: JsonRecord): KvEvent[] {
  const id = `${prefix}-${Date.now()}-${++notices}`;
  return [
    { type: 'tool_start', id, name, args },
    { type: 'tool_end', id, name, isError: false },
  ];
}

export type CodexMapper = ReturnType<typeof createCodexMapper>;

/**
 * Serves one run of a turn, which spans several of Codex's turns while a goal is active. Without `mainThread` every
 * notification counts as the main thread's. `onWarn` hears of fields that the protocol no longer has.
 */
export function createCodexMapper(mainThread?: () => string | undefined, onWarn?: (key: string) => void) {
  const check = fieldCheck(onWarn);
  const cards = createCards(check);
  const words = createWords();
  // Keyed by window, so an update that brings one window replaces that one and leaves the others
  // known.
  const limits = new Map<string, KvLimit>();
  // Reads the limits when it is called, so an error is explained with the windows reported up to
  // then.
  const describe = (error: unknown) => codexError(error, exhaustedOf([...limits.values()]));
  const subAgents = createSubAgents(cards, (error) => describe(error).message);
  let turnId = '';
  let ended = false;
  let lastError = '';
  let tokenUsage: JsonRecord = {};
  let goalActive = false;

  // An item without an id is dropped, since no later event could be matched to it. The types named
  // here have their own handling, and everything else is tried as a tool card.
  function onItem(item: JsonRecord, isComplete: boolean): KvEvent[] {
    const id = textOf(item.id);
    check(id, 'item.id');
    if (!id) return [];
    if (item.type === 'agentMessage') return words.message(id, item, isComplete);
    if (item.type === 'reasoning') return words.reasoning(id, item, isComplete);
    if (item.type === 'plan') return words.plan(id, item, isComplete);
    if (item.type === 'subAgentActivity') return subAgents.activity(id, item, isComplete);
    return isComplete ? cards.end(id, item) : cards.start(id, item);
  }

  // Opens the way for the next end and forgets the last error, so that the same failure in a new
  // turn is told again. Usage, limits and goal carry over.
  function startTurn(turn: JsonRecord): KvEvent[] {
    check(textOf(turn.id), 'turn.id');
    turnId = textOf(turn.id) || turnId;
    ended = false;
    lastError = '';
    return [];
  }

  function endTurn({ status, error }: JsonRecord): KvEvent[] {
    // A repeated end gives nothing until startTurn resets the flag, so done goes out once per
    // turn.
    if (ended) return [];
    ended = true;
    check(textOf(status), 'turn.status');
    if (status === 'interrupted')
      return [...cards.closeAll(tx('已中止')), { type: 'assistant_end', stopReason: 'aborted' }, { type: 'done' }];
    // Open cards close before the error and the closing events, so that no tool_end follows done.
    const events = cards.closeAll(tx('没有完成'));
    const failure = status === 'failed' && describe(error);
    // If the error notification already gave this message, the failed end does not repeat it;
    // another message is still told.
    if (failure && failure.message !== lastError) events.push({ type: 'error', ...failure });
    const [used, window] = [numberOf(recordOf(tokenUsage.last).totalTokens), numberOf(tokenUsage.modelContextWindow)];
    if (used > 0) events.push({ type: 'harness_ctx', used, ...(window > 0 && { window }) });
    const usage = codexUsage(tokenUsage);
    return [...events, { type: 'assistant_end', stopReason: 'stop', ...(usage && { usage }) }, { type: 'done' }];
  }

  function onError({ error, willRetry }: JsonRecord): KvEvent[] {
    // An error that will be retried is only progress. It leaves lastError alone, so if the turn
    // does fail with it, the end still tells it.
    if (willRetry === true)
      return [{ type: 'reconnecting', ...codexRetryProgress({ message: textOf(recordOf(error).message) }) }];
    const failure = describe(error);
    lastError = failure.message;
    return [{ type: 'error', ...failure }];
  }

  function onUsage(params: JsonRecord): KvEvent[] {
    tokenUsage = recordOf(params.tokenUsage);
    check(typeof recordOf(tokenUsage.last).totalTokens === 'number', 'tokenUsage.last');
    return [];
  }

  function onLimits({ rateLimits }: JsonRecord): KvEvent[] {
    const windows = codexLimits(rateLimits);
    for (const limit of windows) limits.set(limit.window, limit);
    return windows.length > 0 ? [{ type: 'rate_limits', limits: windows }] : [];
  }

  function onGoal(params: JsonRecord, isCleared: boolean): KvEvent[] {
    const goal = isCleared ? null : parseGoal(params.goal);
    // A goal that cannot be read changes nothing, and goalActive keeps its value. Only a clear
    // sends a goal of null.
    if (!goal && !isCleared) return [];
    goalActive = goal?.status === 'active';
    return [{ type: 'goal', goal }];
  }

  function onThread({ model, parentThreadId }: JsonRecord): KvEvent[] {
    // feed lets thread/started through from every thread, so the parent id is what keeps a
    // sub-agent's model from being shown as the main one.
    return textOf(model) && !parentThreadId ? [{ type: 'harness_model', model: textOf(model) }] : [];
  }

  function onSteps({ plan }: JsonRecord): KvEvent[] {
    const todos = entriesOf(plan).map(({ step, status }) => ({
      content: textOf(step),
      status: PLAN_STATUS.get(status) ?? 'pending',
    }));
    return finishedCard(`plan-${turnId}`, 'todo_write', { todos });
  }

  const onCompacted = () => finishedCard('compact', 'compact_context', {});

  const handlers = new Map<string, (params: JsonRecord) => KvEvent[]>([
    ['item/started', ({ item }) => onItem(recordOf(item), false)],
    ['item/completed', ({ item }) => onItem(recordOf(item), true)],
    ['item/agentMessage/delta', words.messageDelta],
    ['item/plan/delta', words.planDelta],
    ['item/reasoning/summaryTextDelta', words.summaryDelta],
    ['item/commandExecution/outputDelta', cards.output],
    ['item/fileChange/patchUpdated', cards.updateChanges],
    ['turn/started', ({ turn }) => startTurn(recordOf(turn))],
    ['turn/completed', ({ turn }) => endTurn(recordOf(turn))],
    ['turn/plan/updated', onSteps],
    ['error', onError],
    ['account/rateLimits/updated', onLimits],
    ['thread/started', ({ thread }) => onThread(recordOf(thread))],
    ['thread/tokenUsage/updated', onUsage],
    ['thread/goal/updated', (params) => onGoal(params, false)],
    ['thread/goal/cleared', (params) => onGoal(params, true)],
    ['thread/compacted', onCompacted],
    ['thread/contextCompacted', onCompacted],
  ]);

  return {
    /** Never throws, whatever the shape of the notification. */
    feed({ method, params }: Notification): KvEvent[] {
      // As long as the main thread's id is not known, nothing can be told apart and everything
      // goes to the handlers below.
      const [main, { threadId }] = [mainThread?.(), params];
      if (main && typeof threadId === 'string' && threadId !== main && method !== 'thread/started')
        return subAgents.feed(threadId, method, params);
      // A method without a handler gives an empty list, so new kinds of notification pass without
      // harm.
      return handlers.get(method)?.(params) ?? [];
    },
    /** Of a file change of the main thread, for its approval. */
    changes: cards.changes,
    /** The item ids of the commands that have not ended. */
    openCommands: cards.openCommands,
    agentOf: subAgents.nameOf,
    // A getter, because a plain property would keep the empty string from the moment of creation;
    // goalActive is one for the same reason.
    get turnId() {
      return turnId;
    },
    /** The notification of the turn's start may come before the answer that names it, and then stands. */
    setTurn(id: string): void {
      turnId ||= id;
    },
    get goalActive() {
      return goalActive;
    },
  };
}
