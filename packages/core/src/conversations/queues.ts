/** A message that waits for its turn. */
export interface Waiting {
  id: string;
  [field: string]: unknown;
}

export interface QueueChange<Item extends { id: string } = Waiting> {
  /** New or changed ones. */
  put: Item[];
  left: string[];
}

/** Items that were not changed must be the same objects. Null where all are. */
export function queueChange<Item extends { id: string }>(
  before: readonly Item[],
  after: readonly Item[],
): QueueChange<Item> | null {
  const put = after.filter((item) => !before.includes(item));
  const left = before.flatMap(({ id }) => (after.some((item) => item.id === id) ? [] : id));
  return put.length > 0 || left.length > 0 ? { put, left } : null;
}

export function withQueueChange<Item extends { id: string }>(
  queue: readonly Item[],
  { put, left }: QueueChange<Item>,
): Item[] {
  const changed = queue.map((item) => put.find(({ id }) => id === item.id) ?? item);
  const added = put.filter(({ id }) => !queue.some((item) => item.id === id));
  return [...changed, ...added].filter(({ id }) => !left.includes(id));
}

/**
 * The one list of what waits in each conversation. Pages say what they add, change and take off, and show what it tells.
 * What has left it comes back only through the page that took it off: others, or the file, may still have it.
 */
export function createWaitingLists(tell: (key: string, queue: Waiting[]) => void) {
  const queues = new Map<string, { items: Waiting[]; left: Map<string, unknown> }>();
  const lists = {
    /** Null while no page has said anything of the conversation. */
    list: (key: string): Waiting[] | null => queues.get(key)?.items ?? null,
    /** Leaves to the conversation's file what waits. */
    clear(key: string): void {
      const queue = queues.get(key);
      if (queue) queue.items = [];
    },
    /** Gives the ids of those that it takes off and nobody has before, also of what never stood there. */
    change(key: string, change: QueueChange, page?: unknown): string[] {
      const queue = queues.get(key) ?? { items: [], left: new Map() };
      queues.set(key, queue);
      const taken = change.left.filter((id) => !queue.left.has(id));
      for (const id of taken) queue.left.set(id, page);
      for (const { id } of change.put) if (page && queue.left.get(id) === page) queue.left.delete(id);
      queue.items = withQueueChange(queue.items, { ...change, left: [...queue.left.keys()] });
      tell(key, queue.items);
      return taken;
    },
    /** Whether somebody has taken it off: whoever still hands it over comes too late. */
    hasLeft: (key: string, id: string): boolean => queues.get(key)?.left.has(id) === true,
    /** For those of the messages that wait, which now stand in the conversation. */
    leave(key: string, said: readonly string[]): void {
      const left = queues.get(key)?.items.flatMap(({ id }) => (said.includes(id) ? id : [])) ?? [];
      if (left.length > 0) lists.change(key, { put: [], left });
    },
    forget: (key: string): void => void queues.delete(key),
  };
  return lists;
}
