// Gives each notification to the mapper that drew its card, which may be that of an earlier turn.
import type { KvEvent } from '@lumivane/core/channels';
import { errName } from '../processes/index.ts';
import type { Notification } from '../streams/index.ts';
import type { Conn } from './connection.ts';
import { createCodexMapper } from './stream/index.ts';

/** The thread that a notification or request names, unless it is the chat's own. */
export const subThreadOf = ({ thread }: Conn, { threadId }: Notification['params']): string | undefined =>
  thread && typeof threadId === 'string' && threadId !== thread.id ? threadId : undefined;

const itemIdOf = ({ params }: Notification): string => params.itemId ?? Object(params.item).id;

/** Of a command that has outlived its turn only the end is shown, on its old card. Of a stopped one, nothing. */
export const isMuted = ({ lingering }: Conn, note: Notification): boolean =>
  lingering.has(itemIdOf(note)) && !(note.method === 'item/completed' && lingering.get(itemIdOf(note)));

/** Codex may change by itself what a turn has set. */
export function hearSettings({ thread }: Conn, { method }: Notification): void {
  if (thread && method === 'thread/settings/updated') thread.settings = undefined;
}

/** For one turn or follow-on. */
export function createFeed(conn: Conn, isStopped: () => boolean) {
  const earlier = conn.lastMapper;
  const mapper = createCodexMapper(
    () => conn.thread?.id,
    (key) => conn.log('codex-field-missing', key),
  );

  function eventsOf(note: Notification): KvEvent[] {
    hearSettings(conn, note);
    if (isMuted(conn, note)) return [];
    const owner = conn.lingering.get(itemIdOf(note));
    if (owner) return owner.feed(note);
    const sub = subThreadOf(conn, note.params);
    if (sub) conn.subTurns.hear(sub, note);
    if (sub) return (mapper.agentOf(sub) ? mapper : (earlier ?? mapper)).feed(note);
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
