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

/** Messages that were not changed must be the same objects. Null where all are. */
export function changeBetween<M extends Placed>(before: readonly M[], after: readonly M[]): Change<M> | null {
  if (before === after) return null;
  const [former, present] = [exchangesOf(before), exchangesOf(after)];
  const pieces: Piece<M>[] = [];
  for (const [id, messages] of present) {
    const known = former.get(id) ?? [];
    let at = 0;
    while (at < messages.length && messages[at] === known[at]) at++;
    if (at < messages.length || at < known.length)
      pieces.push({ id, at, rest: messages.slice(at), isNew: !former.has(id) });
  }
  const gone = [...former.keys()].filter((id) => !present.has(id));
  return pieces.length > 0 || gone.length > 0 ? { pieces, gone } : null;
}

/** New exchanges come last. One that was taken away meanwhile does not come back with a change of it. */
export function withChange<M extends Placed>(messages: readonly M[], change: Change<M> | null): M[] {
  const all = exchangesOf(messages);
  for (const id of change?.gone ?? []) all.delete(id);
  for (const { id, at, rest, isNew } of change?.pieces ?? []) {
    const known = all.get(id);
    if (known || isNew) all.set(id, [...(known?.slice(0, at) ?? []), ...rest]);
  }
  return [...all.values()].flat();
}
