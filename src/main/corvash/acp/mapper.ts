// Turns an agent's updates into the hub's events. One serves all runs of a process: a sub-agent may outlive its turn.
import type { KvEvent, KvSubEvent, Usage } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanOutput, tailOf } from '../output/index.ts';
import { numberOf, recordOf, recordsOf, textOf } from '../streams/index.ts';
import type { AcpUpdate } from './client.ts';
import { type AcpToolCall, acpEdits, acpResultText, acpToolInfo } from './tool-calls.ts';

/**
 * Typed as unknown so that `includes` accepts whatever status an agent sends.
 */
const PLAN_STATUS: unknown[] = ['pending', 'in_progress', 'completed'];

interface MapperOptions {
  /** False when the agent runs on the user's own key; only then does a cost count. */
  subscription: boolean;
  refusalText: string;
}

/**
 * Wraps an event so that it lands on the card of the sub-agent whose call has the id `parent`.
 */
const sub = (parent: string, ev: KvSubEvent): KvEvent => ({ type: 'sub', parent, ev });

/** For the events of a call's start and its end. */
function editedBy(call: AcpToolCall): { files?: string[] } {
  const files = acpEdits(call);
  return files.length > 0 ? { files } : {};
}

/**
 * Later fields win, except null, undefined and empty arrays, which would erase what is known. `{
 * kind: 'read' }` with `{ kind: null, title: 'New' }` gives both the kind 'read' and the new
 * title. An empty string does replace.
 */
const overlaid = (known: AcpToolCall | undefined, news: AcpToolCall): AcpToolCall => ({
  ...known,
  ...Object.fromEntries(
    Object.entries(news).filter(([, value]) => (Array.isArray(value) ? value.length > 0 : (value ?? null) !== null)),
  ),
});

/**
 * Undefined when there is neither a count nor a cost, so the run shows no usage instead of zeros.
 * Cached tokens are taken out of the input, as 100 with 40 cached gives 60, and the result is held
 * at 0 if an agent counts them separately.
 */
function acpUsage(counted: unknown, subscription: boolean, cost: number): Usage | undefined {
  if (!counted && !cost) return undefined;
  const count = (name: string) => numberOf(recordOf(counted)[name]);
  const [cacheRead, cacheWrite] = [count('cachedReadTokens'), count('cachedWriteTokens')];
  const [input, output] = [Math.max(0, count('inputTokens') - cacheRead - cacheWrite), count('outputTokens')];
  return { input, output, cacheRead, cacheWrite, cost: subscription ? 0 : cost, calls: 1, subscription };
}

export type AcpMapper = ReturnType<typeof createAcpMapper>;

/**
 * The maps are shared by all runs of the process, and `begin` resets just `thinking` and `cost`. A
 * run goes `begin`, `feed` for each update, `finish`; a sub-agent handed over by `finish` can
 * still be ended by a later `feed` or by `abandon`.
 */
export function createAcpMapper({ subscription, refusalText }: MapperOptions) {
  /** Every call's fields, merged from its updates. */
  const seen = new Map<string, AcpToolCall>();
  /** What requests for permission have said of their calls: afterwards an agent may tell only how they ended. */
  const requested = new Map<string, AcpToolCall>();
  /** The names of the cards that have started and not ended. */
  const openCards = new Map<string, string>();
  // Ids of refused calls. They stay here, so an end that comes late is still shown as refused.
  const denied = new Set<string>();
  /** Those that still run. `bg` once their turn has ended. */
  const subs = new Map<string, { text: string; bg: boolean }>();
  let thinking = false;
  let cost = 0;
  // Goes on counting across runs, which keeps the ids of plan cards distinct within a process.
  let planCount = 0;

  const pending = () => [...subs].flatMap(([id, { text, bg }]) => (bg ? [{ id, text }] : []));
  const bgTasks = (): KvEvent => ({ type: 'bg_tasks', tasks: pending() });

  // A call that `acpToolInfo` gives nothing for opens no card, and so its end gives no event
  // either. A task also enters `subs`, which is what later makes `endCall` and `leaveCard` treat
  // it as a sub-agent.
  function startTool(id: string, call: AcpToolCall): KvEvent[] {
    const info = acpToolInfo(call);
    if (!info) return [];
    openCards.set(id, info.name);
    const start: KvEvent = { type: 'tool_start', id, ...info, ...editedBy(call) };
    if (info.name !== 'task') return [start];
    subs.set(id, { text: textOf(info.args.description), bg: false });
    const kind = textOf(info.args.subagent_type);
    return [start, sub(id, { type: 'state', running: true, ...(kind && { kind }) })];
  }

  // Taking the name out of `openCards` makes a second end give nothing. Any `detail` marks the
  // card as an error, whatever `failed` says.
  function endTool(id: string, failed: boolean, detail?: string): KvEvent[] {
    const name = openCards.get(id);
    if (!name) return [];
    openCards.delete(id);
    const edited = editedBy(seen.get(id) ?? {});
    return [{ type: 'tool_end', id, name, isError: failed || Boolean(detail), ...edited, ...(detail && { detail }) }];
  }

  function endSub(id: string, error?: string): KvEvent[] {
    // Removed first, so that a `bgTasks()` built after this call no longer lists it.
    subs.delete(id);
    const stopped = sub(id, { type: 'state', running: false });
    return error ? [sub(id, { type: 'error', message: error }), stopped] : [stopped];
  }

  function endCall(id: string, update: AcpToolCall): KvEvent[] {
    const failed = update.status === 'failed';
    const refusal = denied.has(id) ? tx('已拒绝') : undefined;
    // Read before `endSub` deletes the entry, because `bg` decides below how the call is closed.
    const running = subs.get(id);
    if (!running) return endTool(id, failed, refusal);
    // `content` comes from the closing update alone, even when that has none, while other fields
    // may stem from earlier updates. Secrets are masked before `tailOf` cuts, since a cut through
    // a key could leave a part that is no longer recognised.
    const text = cleanOutput(acpResultText({ ...seen.get(id), ...update, content: update.content }));
    // The text goes out before the state that stops the sub-agent. In the background its card was
    // already closed by `finish`, so the list is renewed instead. A failure is explained by the
    // refusal, else by the first 300 characters of the text, else by a fixed phrase.
    return [
      ...(text ? [sub(id, { type: 'delta', text: tailOf(text, 4000) })] : []),
      ...endSub(id, failed ? refusal || text.slice(0, 300) || tx('没有完成') : undefined),
      ...(running.bg ? [bgTasks()] : endTool(id, failed, refusal)),
    ];
  }

  function feedCall(update: AcpToolCall): KvEvent[] {
    const id = textOf(update.toolCallId);
    if (!id) return [];
    const known = seen.get(id);
    // What a request for permission told is the base for the first update only; from then on
    // `seen` holds it. It must be stored before the lines below, because `endTool` takes the
    // edited files from there.
    const call = overlaid(known ?? requested.get(id), update);
    seen.set(id, call);
    const isOver = update.status === 'completed' || update.status === 'failed';
    // The first update of an id starts its card, whichever of the two kinds it is. If that update
    // is already 'completed', start and end come out together.
    return [...(known ? [] : startTool(id, call)), ...(isOver ? endCall(id, update) : [])];
  }

  function planCard({ entries }: AcpUpdate): KvEvent[] {
    // Each plan is a new card that starts and ends at once. It stays out of `openCards`, so
    // `finish` has nothing to close.
    const card = { id: `plan-${++planCount}`, name: 'todo_write' };
    const todos = recordsOf(entries).map(({ content, status }) => ({
      content: textOf(content),
      status: PLAN_STATUS.includes(status) ? status : 'pending',
    }));
    return [
      { type: 'tool_start', ...card, args: { todos } },
      { type: 'tool_end', ...card, isError: false },
    ];
  }

  function feed(update: AcpUpdate): KvEvent[] {
    // Any other update ends a run of thoughts, even one that gives no event itself.
    const wasThinking = thinking;
    thinking = update.sessionUpdate === 'agent_thought_chunk';
    switch (update.sessionUpdate) {
      case 'agent_message_chunk': {
        const { type, text } = recordOf(update.content);
        return type === 'text' && textOf(text) ? [{ type: 'delta', text: textOf(text) }] : [];
      }
      case 'agent_thought_chunk':
        return wasThinking ? [] : [{ type: 'thinking' }];
      case 'tool_call':
      case 'tool_call_update':
        return feedCall(update);
      case 'plan':
        return planCard(update);
      case 'usage_update': {
        const { amount } = recordOf(update.cost);
        // The latest figure replaces the one before: 0.2 and then 0.5 count as 0.5, not 0.7.
        if (typeof amount === 'number') cost = amount;
        return [];
      }
      default:
        return [];
    }
  }

  // The sub-agent's end comes first. After `abandon` has emptied `subs`, only the card is left to
  // end here.
  function abortCard(id: string): KvEvent[] {
    return [...(subs.has(id) ? endSub(id, tx('已中止')) : []), ...endTool(id, true, tx('已中止'))];
  }

  /** A sub-agent goes on in the background; any other card has not completed. */
  function leaveCard(id: string): KvEvent[] {
    const running = subs.get(id);
    if (!running) return endTool(id, true, tx('没有完成'));
    // From here on `pending` lists it, and its later end no longer touches the card that the next
    // line closes.
    running.bg = true;
    return [...endTool(id, false), sub(id, { type: 'state', running: true, bg: true })];
  }

  return {
    feed,
    pending,
    // Background sub-agents are not counted, as their cards are closed. A follow-on run therefore
    // doesn't wait for them before it ends.
    open: (): number => openCards.size,

    begin(): void {
      thinking = false;
      cost = 0;
    },

    /** A request for permission may carry only the call's id. */
    merged(call: AcpToolCall): AcpToolCall {
      const id = textOf(call.toolCallId);
      // Kept in `requested` and not in `seen`: an id in `seen` counts as started, so the first
      // real update would open no card.
      const whole = overlaid(seen.get(id), call);
      requested.set(id, whole);
      return whole;
    },
    // Has to come before the call's end is fed, since `endCall` looks the id up at that moment.
    deny: (id: string): void => void denied.add(id),

    /** The closing events of a run. */
    finish(stopReason?: unknown, counted?: unknown): KvEvent[] {
      const isCancelled = stopReason === 'cancelled';
      const before = pending().length;
      // The keys are copied first, because both functions delete from `openCards` while this runs.
      const events = [...openCards.keys()].flatMap(isCancelled ? abortCard : leaveCard);
      // The list is sent only when this run has added to it. With one already pending and two
      // handed over, 3 > 1 sends all three; with none handed over, nothing is sent.
      if (pending().length > before) events.push(bgTasks());
      if (stopReason === 'refusal') events.push({ type: 'error', message: refusalText });
      const usage = isCancelled ? undefined : acpUsage(counted, subscription, cost);
      const shown = isCancelled ? 'aborted' : stopReason === 'max_tokens' ? 'length' : 'stop';
      return [...events, { type: 'assistant_end', stopReason: shown, ...(usage && { usage }) }, { type: 'done' }];
    },

    /** The process ends: so do its sub-agents, for this reason, and every card that is still open. */
    abandon(reason: string): KvEvent[] {
      // Must be read before the next line empties `subs`. The list sent afterwards is then empty,
      // which clears the tasks shown so far.
      const hadBackground = pending().length > 0;
      const ended = [...subs.keys()].flatMap((id) => endSub(id, reason));
      return [...ended, ...(hadBackground ? [bgTasks()] : []), ...[...openCards.keys()].flatMap(abortCard)];
    },
  };
}
