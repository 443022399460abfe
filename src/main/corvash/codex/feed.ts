// Gives each notification to the mapper that drew its card, which may be that of an earlier turn.
import type { KvEvent } from '@lumivane/core/channels';
import { errName } from '../processes/index.ts';
import type { Notification } from '../streams/index.ts';
import type { Conn } from './connection.ts';
import { createCodexMapper } from './stream/index.ts';

/** The thread that a notification or request names, unless it is the chat's own. */
export const subThreadOf = ({ thread }: Conn, { threadId }: Notification['params']): string | undefined =>
  thread && typeof threadId === 'string' && threadId !== thread.id ? threadId : undefined;

/** Whether it is of a command that has outlived its turn. Its end goes onto its old card, and opens no follow-on. */
export function takeLingering({ lingering, deps, sid }: Conn, note: Notification): boolean {
  const id = note.params.itemId ?? Object(note.params.item).id;
  if (!lingering.has(id)) return false;
  if (note.method !== 'item/completed') return true;
  for (const event of lingering.get(id)?.feed(note) ?? []) deps.notify?.(sid, event);
  lingering.delete(id);
  return true;
}

export type Feed = ReturnType<typeof createFeed>;

/** For one turn or follow-on. */
export function createFeed(conn: Conn, isStopped: () => boolean) {
  const earlier = conn.lastMapper;
  const mapper = createCodexMapper(
    () => conn.thread?.id,
    (key) => conn.log('codex-field-missing', key),
  );

  function eventsOf(note: Notification): KvEvent[] {
    if (takeLingering(conn, note)) return [];
    const sub = subThreadOf(conn, note.params);
    if (sub) return (mapper.agentOf(sub) ? mapper : (earlier ?? mapper)).feed(note);
    // The card of a stopped command goes on saying so.
    if (note.method === 'turn/completed')
      for (const id of mapper.openCommands()) conn.lingering.set(id, isStopped() ? undefined : mapper);
    if (note.method === 'item/started' && Object(note.params.item).type === 'commandExecution') conn.watchCommands();
    return mapper.feed(note);
  }

  function map(note: Notification): KvEvent[] {
    try {
      return eventsOf(note);
    } catch (error) {
      conn.log('codex-map-error', errName(error));
      return [];
    }
  }

  return {
    mapper,
    map,
    /** Ends the cards that are open, when Codex will not. */
    closeCards: (): KvEvent[] =>
      map({ method: 'turn/completed', params: { turn: { status: 'interrupted' } } }).filter(
        ({ type }) => type === 'tool_end' || type === 'sub',
      ),
  };
}
