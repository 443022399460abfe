import { createStore, del, entries, get, set, type UseStore } from 'idb-keyval';
import { create } from 'zustand';
import { type ChatMessage, isVibeKey, platform, sessionOf, splitKey, useChatStore } from '../state/index.ts';

// A phone keeps copies of its chats, to show them while the computer is slow to answer or out of reach. They are only
// shown: the conversation itself always comes from the computer.

const DELAY = 1000;
const DELAY_WHILE_RUNNING = 4000;
const MOST_COPIES = 50;
/** A computer that answers sooner needs no copy to stand in for it. */
const PATIENCE = 500;

interface PhoneCopy {
  at: number;
  title?: string | undefined;
  messages: Pick<ChatMessage, 'role' | 'text'>[];
}

/** Copies that stand in for conversations that are still on their way, by session key. */
export const usePhoneCopies = create<Record<string, PhoneCopy | undefined>>(() => ({}));

let opened: UseStore | undefined;
const copies = (): UseStore => (opened ??= createStore('lumivane-phone', 'chats'));

/** At a plain address, whoever answers there in another network could read what this page has stored. */
const keepsCopies = (): boolean => platform().viaRemote !== undefined && isSecureContext;

const scheduled = new Set<string>();

async function write(key: string): Promise<void> {
  const { loaded, messages, title, side } = sessionOf(key);
  if (!loaded || side || messages.length === 0) return;
  const copy: PhoneCopy = { at: Date.now(), title, messages: messages.map(({ role, text }) => ({ role, text })) };
  await set(splitKey(key).chatId, copy, copies());
  const all = await entries<string, PhoneCopy>(copies());
  const old = all.toSorted(([, a], [, b]) => b.at - a.at).slice(MOST_COPIES);
  for (const [id] of old) await del(id, copies());
}

/** Copies a conversation to the phone shortly; later changes ride along. */
export function cacheChatOnPhone(key: string): void {
  if (scheduled.has(key) || !isVibeKey(key) || !sessionOf(key).loaded) return;
  scheduled.add(key);
  setTimeout(
    () => {
      scheduled.delete(key);
      write(key).catch(console.warn);
    },
    sessionOf(key).running ? DELAY_WHILE_RUNNING : DELAY,
  );
}

export function followForPhone(): void {
  if (!keepsCopies()) return;
  useChatStore.subscribe(({ sessions }, before) => {
    for (const [key, session] of Object.entries(sessions))
      if (session.messages !== before.sessions[key]?.messages) cacheChatOnPhone(key);
  });
}

export function dropPhoneCopy(key: string): void {
  usePhoneCopies.setState({ [key]: undefined });
  if (keepsCopies()) del(splitKey(key).chatId, copies()).catch(console.warn);
}

/** Puts the copy of a conversation in its place when the computer takes long. False when it came, or there is none. */
export async function showPhoneCopy(key: string): Promise<boolean> {
  if (!keepsCopies() || !isVibeKey(key) || sessionOf(key).loaded) return false;
  await new Promise((resolve) => setTimeout(resolve, PATIENCE));
  const copy = await get<PhoneCopy>(splitKey(key).chatId, copies()).catch(() => undefined);
  if (!copy || sessionOf(key).loaded) return false;
  usePhoneCopies.setState({ [key]: copy });
  return true;
}
