/*
 * Keeps a library's inbox in memory and on disk in step, writing it through inboxQ.
 */
import type { InboxItem } from '@lumivane/core/bots';
import type { VaultState } from './engine.ts';

/**
 * The list is copied when the queue gets to the job, so a write also carries changes made while it
 * waited.
 */
const save = (library: VaultState): Promise<void> => library.inboxQ(() => library.vs.inbox.put([...library.inbox]));

/** Resolves once the items can't be lost any more. What is there already is not added again. */
export async function addToInbox(library: VaultState, items: readonly InboxItem[]): Promise<void> {
  const added = items.filter(({ id }) => !library.inbox.some((other) => other.id === id));
  if (added.length === 0) return;
  library.inbox.push(...added);
  try {
    await save(library);
  } catch (error) {
    // Taken out again by identity, so that a later call can add the same ids.
    library.inbox = library.inbox.filter((item) => !added.includes(item));
    throw error;
  }
}

export async function leaveInbox(library: VaultState, done: ReadonlySet<string>): Promise<void> {
  if (done.size === 0) return;
  // The items are gone from memory even if the write fails; the caller gets the error.
  library.inbox = library.inbox.filter(({ id }) => !done.has(id));
  await save(library);
}
