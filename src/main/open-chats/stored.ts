import { idsIn, type Placed, type StoredTalk } from '@lumivane/core/conversations';

/** By the id of a message, who waits for it to stand in a file. */
const awaited = new Map<unknown, () => void>();

/** Tells those who wait for a message of a conversation that is in its file now. */
export function noteStored(content: StoredTalk<Placed>): void {
  if (awaited.size === 0) return;
  for (const id of idsIn(content)) awaited.get(id)?.();
}

/** Resolves as soon as a file has the message that `work` puts there, as said or as waiting, and at the latest with that. */
export function onceStored(id: string, work: Promise<void>): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  awaited.set(id, resolve);
  return Promise.race([promise, work.finally(() => awaited.delete(id))]);
}
