// A conversation is a row of exchanges, each a question with all that follows it up to the next. Its question's id names
// it, wherever it stands: so what two pages have changed at once can be joined, and no message counts for another.

import { type Edit, editBetween, withEdit } from './edits.ts';
import { holdsAll } from './same-talk.ts';

/** What of a message tells its place. */
export interface Placed {
  role?: unknown;
  cp?: unknown;
}

/** `rest` stands in the exchange of that question from its message `at` on, and some before that are changed. */
export interface Piece<M> {
  id: string;
  /** Absent where no message comes or goes. */
  at?: number | undefined;
  edits?: Record<number, Edit> | undefined;
  rest: M[];
  isNew: boolean;
  /** A new exchange that is not the last one stands before this one. */
  before?: string | undefined;
}

export interface Change<M> {
  pieces: Piece<M>[];
  /** The questions whose exchanges were taken away. */
  gone: string[];
}

/** In their order. What stands before the first question has the id "". */
export function exchangesOf<M extends Placed>(messages: readonly M[]): Map<string, M[]> {
  let exchange: M[] = [];
  const all = new Map([['', exchange]]);
  for (const message of messages) {
    const { role, cp } = message;
    if (role === 'user' && typeof cp === 'string' && !all.has(cp)) {
      exchange = [];
      all.set(cp, exchange);
    }
    exchange.push(message);
  }
  return all;
}

/** What of a message is read, and how one is made of that. */
export interface Reading<M> {
  read(message: M): unknown;
  keep(message: unknown): M;
}

const plain: Reading<never> = { read: (message) => message, keep: (message) => message as never };

/** Messages that were not changed must be the same objects. Null where all are. */
export function changeBetween<M extends Placed>(
  before: readonly M[],
  after: readonly M[],
  { read }: Pick<Reading<M>, 'read'> = plain,
): Change<M> | null {
  if (before === after) return null;
  const [former, present] = [exchangesOf(before), exchangesOf(after)];
  const pieces: Piece<M>[] = [];
  const placeOf = (id: string) =>
    former.has(id)
      ? { isNew: false }
      : { isNew: true, before: ids.slice(ids.indexOf(id)).find((later) => former.has(later)) };
  const ids = [...present.keys()];
  for (const [id, messages] of present) {
    const known = former.get(id) ?? [];
    const at = Math.min(messages.length, known.length);
    const edits: Record<number, Edit> = {};
    for (const [index, message] of messages.slice(0, at).entries()) {
      if (message === known[index]) continue;
      const edit = editBetween(read(known[index]!), read(message));
      if (edit) edits[index] = edit;
    }
    const hasEdits = Object.keys(edits).length > 0;
    const isOther = messages.length !== known.length || !former.has(id);
    if (hasEdits || isOther)
      pieces.push({
        ...{ id, ...(isOther && { at }), rest: messages.slice(at) },
        ...(hasEdits && { edits }),
        ...placeOf(id),
      });
  }
  const gone = [...former.keys()].filter((id) => !present.has(id));
  return pieces.length > 0 || gone.length > 0 ? { pieces, gone } : null;
}

/** The change without what it does to one exchange. Null where nothing is left of it. */
export function withoutExchange<M>(change: Change<M> | null, exchange: string): Change<M> | null {
  const pieces = change?.pieces.filter(({ id }) => id !== exchange) ?? [];
  const gone = change?.gone.filter((id) => id !== exchange) ?? [];
  return pieces.length > 0 || gone.length > 0 ? { pieces, gone } : null;
}

/** The question of the last exchange. */
export const lastExchange = (messages: readonly Placed[]): string => [...exchangesOf(messages).keys()].at(-1)!;

/** What stands at a place where somebody who did not know of the `present` messages has `said` others. */
function joined<M extends Placed>(present: M[], said: M[]): M[] {
  if (said.length === 0 || holdsAll(said, present)) return said;
  return holdsAll(present, said) ? present : [...present, ...said];
}

/** New exchanges come last, unless they say before which. One that was taken away meanwhile does not come back with a change of it. */
export function withChange<M extends Placed>(
  messages: readonly M[],
  change: Change<M> | null,
  { read, keep }: Reading<M> = plain,
): M[] {
  if (!change) return messages as M[];
  let all = exchangesOf(messages);
  for (const id of change.gone) all.delete(id);
  for (const { id, at, rest, edits, isNew, before } of change.pieces) {
    const known = all.get(id);
    if (!known && !isNew) continue;
    const kept = (known ?? []).slice(0, at).map((message, index) => {
      const edit = edits?.[index];
      return edit ? keep(withEdit(read(message), edit)) : message;
    });
    const present = at === undefined ? [] : (known ?? []).slice(at);
    all.set(id, [...kept, ...joined(present, rest)]);
    if (known || before === undefined || !all.has(before)) continue;
    const entries = [...all];
    const added = entries.pop()!;
    all = new Map(
      entries.toSpliced(
        entries.findIndex(([other]) => other === before),
        0,
        added,
      ),
    );
  }
  return [...all.values()].flat();
}
