/** A message that waits for its turn. */
export interface Waiting {
  id: string;
  /** The application has sent it, such as a report. */
  auto?: unknown;
  /** The paired device that has written it; absent for this computer. */
  writer?: string | undefined;
  /** No turn will say it any more: it goes back into its writer's message box. */
  unsaid?: true | undefined;
  /** Only where a page shows it: another device has written it. */
  isOthers?: true | undefined;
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
