/*
 * Works out the events that close a turn the application did not live to finish. What was recorded
 * after the last `done` is replayed into one map: an event that opens something stores its own
 * closing event there, and a matching close takes it out again. Whatever is left is returned,
 * followed by an aborted `assistant_end` and a `done`.
 */
import type { KvEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

/** These also come between turns. */
const OUTSIDE_TURNS = new Set<KvEvent['type']>([
  ...(['bg_tasks', 'tool_media', 'goal', 'sub', 'rate_limits', 'ext_notify', 'harness_session'] as const),
  ...(['harness_ctx', 'ask_done', 'approval_void'] as const),
]);

const isOfTurn = (event: KvEvent) => (event.type === 'privacy_hit' ? !!event.gate : !OUTSIDE_TURNS.has(event.type));

/** The events that close a turn during which the application ended; none when the last turn has its `done`. */
export function endingOf(recorded: KvEvent[]): KvEvent[] {
  // Without any `done` the index is -1, so the slice starts at 0 and takes the whole record.
  const turn = recorded.slice(recorded.findLastIndex(({ type }) => type === 'done') + 1);
  // Events that also come between turns may follow a finished turn; alone they must not produce a
  // second `done`.
  if (!turn.some(isOfTurn)) return [];
  // A map keeps insertion order, so the closing events come out in the order in which things were
  // opened.
  const open = new Map<string, KvEvent>();
  for (const event of turn) {
    if (event.type === 'tool_start')
      open.set(event.id, { type: 'tool_end', id: event.id, name: event.name, isError: true, detail: tx('已中止') });
    else if (event.type === 'ask_user' && !event.async)
      open.set(event.id, { type: 'ask_done', id: event.id, state: 'cancelled' });
    else if (event.type === 'plan' && event.ask)
      open.set(event.id, { type: 'plan_state', id: event.id, state: 'rejected' });
    else if (event.type === 'privacy_hit' && event.gate)
      open.set(event.gate, { type: 'privacy_done', gate: event.gate, choice: 'cancel', msg: event.msg });
    else if (event.type === 'tool_end' || event.type === 'ask_done' || event.type === 'plan_state')
      open.delete(event.id);
    else if (event.type === 'privacy_done') open.delete(event.gate);
  }
  return [...open.values(), { type: 'assistant_end', stopReason: 'aborted' }, { type: 'done' }];
}
