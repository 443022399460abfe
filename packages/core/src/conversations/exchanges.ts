// A conversation is a row of exchanges, each a question with all that follows it up to the next. Its question's id names
// it, wherever it stands: so what two pages have changed at once can be joined, and no message counts for another.

/** What of a message tells its place. */
export interface Placed {
  role?: unknown;
  cp?: unknown;
}

/** `rest` stands in the exchange of that question from its message `at` on. */
export interface Piece<M> {
  id: string;
  at: number;
  rest: M[];
  isNew: boolean;
  /** A new exchange that is not the last one stands before this one. */
  before?: string | undefined;
}

export interface Change<M> {
  pieces: Piece<M>[];
  /** The questions whose exchanges were taken away. */
  gone: string[];
  /** This exchange stays the last one, since its answer is still being written. */
  last?: string | undefined;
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

/** Messages that were not changed must be the same objects. Null where all are. */
export function changeBetween<M extends Placed>(before: readonly M[], after: readonly M[]): Change<M> | null {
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
    let at = 0;
    while (at < messages.length && messages[at] === known[at]) at++;
    if (at < messages.length || at < known.length) pieces.push({ id, at, rest: messages.slice(at), ...placeOf(id) });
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

/** New exchanges come last, unless they say before which. One that was taken away meanwhile does not come back with a change of it. */
export function withChange<M extends Placed>(messages: readonly M[], change: Change<M> | null): M[] {
  let all = exchangesOf(messages);
  for (const id of change?.gone ?? []) all.delete(id);
  for (const { id, at, rest, isNew, before } of change?.pieces ?? []) {
    const known = all.get(id);
    if (!known && !isNew) continue;
    all.set(id, [...(known?.slice(0, at) ?? []), ...rest]);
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
  const last = all.get(change?.last ?? '');
  if (change?.last && last) {
    all.delete(change.last);
    all.set(change.last, last);
  }
  return [...all.values()].flat();
}
