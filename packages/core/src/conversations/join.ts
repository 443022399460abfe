import { exchangesOf, type Placed } from './exchanges.ts';
import { holdsAll, isCompletedIn } from './same-talk.ts';

/** What a page wants its chat file to say. */
export interface OwnTalk<M extends Placed> {
  messages: M[];
  /** The questions that stood in the file when the page read or saved it last. */
  known: readonly string[];
  /** Its last answer is still being written, and stays the last one. */
  running: boolean;
}

/**
 * What a chat file is to say when another page has saved it since this one did: each exchange once, with all that either
 * says of it, and none that one of them took away. Gives the page's own messages where they say it all, and null where its
 * answer was completed elsewhere while it slept.
 */
export function joinTalks<M extends Placed>(
  stored: readonly M[],
  { messages, known, running }: OwnTalk<M>,
): M[] | null {
  if (running && isCompletedIn(stored, messages)) return null;
  const [theirs, ours] = [exchangesOf(stored), exchangesOf(messages)];
  const joined = new Map<string, M[]>();
  for (const [id, exchange] of theirs) {
    const own = ours.get(id);
    if (own) joined.set(id, holdsAll(own, exchange) || !holdsAll(exchange, own) ? own : exchange);
    else if (!known.includes(id)) joined.set(id, exchange);
  }
  const last = running ? [...ours.keys()].at(-1)! : undefined;
  for (const [id, exchange] of ours)
    if (!theirs.has(id) && (!known.includes(id) || id === last)) joined.set(id, exchange);
  if (last !== undefined) {
    joined.delete(last);
    joined.set(last, ours.get(last)!);
  }
  const all = [...joined.values()].flat();
  return all.length === messages.length && all.every((message, at) => message === messages[at]) ? messages : all;
}
