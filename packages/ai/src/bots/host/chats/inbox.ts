import type { BotChat, BotId, InboxItem, OwnerMessage } from '@lumivane/core/bots';
import type { VaultState } from '../engine.ts';

const RETRY = 10_000;

const save = (library: VaultState): Promise<void> => library.inboxQ(() => library.vs.inbox.put([...library.inbox]));

/** For what has already happened: while the disk refuses it, it counts all the same. */
async function keepSaved(library: VaultState): Promise<void> {
  const { clock, log } = library.host.ports;
  const again = () => save(library);
  await save(library)
    // Once more at once: when the library is being closed, there is no later.
    .catch(again)
    .catch((error) => {
      log('bot-inbox', String(error).slice(0, 300));
      // Later somebody else may have the library.
      clock.after(RETRY, () => library.active && void keepSaved(library));
    });
}

const add = (library: VaultState, items: readonly InboxItem[]): InboxItem[] => {
  const added = items.filter(({ id }) => !library.inbox.some((other) => other.id === id));
  library.inbox.push(...added);
  return added;
};

/** Resolves once the items can't be lost any more. What is there already is not added again. */
export async function addToInbox(library: VaultState, items: readonly InboxItem[]): Promise<void> {
  const added = add(library, items);
  if (added.length === 0) return;
  try {
    await save(library);
  } catch (error) {
    library.inbox = library.inbox.filter((item) => !added.includes(item));
    throw error;
  }
}

/** The same for what a run leaves behind, which nobody could give again. */
export async function keepInInbox(library: VaultState, item: InboxItem): Promise<void> {
  if (add(library, [item]).length > 0) await keepSaved(library);
}

export async function leaveInbox(library: VaultState, done: ReadonlySet<string>): Promise<void> {
  if (done.size === 0) return;
  library.inbox = library.inbox.filter(({ id }) => !done.has(id));
  await keepSaved(library);
}

/** The bot that an item waits for. */
export const botOfItem = (item: InboxItem): BotId => ('to' in item ? item.to : item.botId);

/** The owner's messages that wait for a chat's bot. */
export const queuedIn = ({ inbox }: VaultState, chatId: string): OwnerMessage[] =>
  inbox.filter((item) => item.kind === 'message').filter((item) => item.chatId === chatId);

/** A chat as clients get it. */
export function shownChat(library: VaultState, chat: BotChat): BotChat {
  const queued = queuedIn(library, chat.id).map(({ id, text, images, files }) => ({ id, text, images, files }));
  return { ...chat, ...(queued.length > 0 && { queued }) };
}
