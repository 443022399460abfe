// Unsent text outlives its page in the device's storage.
import { sessionOf, splitKey, useChatStore } from '../chat/index.ts';

const PREFIX = 'kq:draft:';

interface Kept {
  text: string;
  /** Where the conversation has no file yet: the lock that the page holds which alone knows it. */
  owner?: string;
}

let ownLock: string | undefined;

/** The name of the lock that this page holds for as long as it lives, where pages may have any. */
export function lockOfThisPage(): string {
  if (ownLock) return ownLock;
  ownLock = PREFIX + crypto.randomUUID();
  void navigator.locks?.request(ownLock, () => new Promise(() => {}));
  return ownLock;
}

export async function isPageOpen(lock: string): Promise<boolean> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return held.some(({ name }) => name === lock);
}

function parse(stored: string | null): Kept | undefined {
  try {
    const kept = JSON.parse(stored ?? '');
    return typeof kept.text === 'string' ? kept : undefined;
  } catch {
    return undefined;
  }
}

function allKept(): [key: string, kept: Kept][] {
  return Object.keys(localStorage).flatMap((name) => {
    const kept = name.startsWith(PREFIX) && parse(localStorage.getItem(name));
    return kept ? [[name.slice(PREFIX.length), kept] as [string, Kept]] : [];
  });
}

function isUnbegun(key: string): boolean {
  const { loaded, messages, created } = sessionOf(key);
  return loaded && messages.length === 0 && !created;
}

export function keepText(key: string, text: string): void {
  try {
    if (!text.trim()) localStorage.removeItem(PREFIX + key);
    else
      localStorage.setItem(
        PREFIX + key,
        JSON.stringify({ text, owner: isUnbegun(key) ? lockOfThisPage() : undefined }),
      );
  } catch {
    // A full storage must not bring back an older text later.
    localStorage.removeItem(PREFIX + key);
  }
}

/**
 * Tells of the texts of saved conversations: those that are kept now, and each change that another window makes, with the
 * text that it has changed.
 */
export function followKeptTexts(show: (key: string, text: string, former: string) => void): void {
  for (const [key, { text, owner }] of allKept()) if (!owner) show(key, text, '');
  window.addEventListener('storage', ({ key, oldValue, newValue }) => {
    const kept = parse(newValue);
    if (!key?.startsWith(PREFIX) || kept?.owner) return;
    show(key.slice(PREFIX.length), kept?.text ?? '', parse(oldValue)?.text ?? '');
  });
}

/** For a new conversation: takes a text that was typed into a new one of its collection, which is gone by now. */
export async function takeOrphanedText(key: string): Promise<string | undefined> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  if (!isUnbegun(key) || sessionOf(key).side) return undefined;
  const orphans = allKept().filter(
    ([other, { owner }]) =>
      owner &&
      splitKey(other).collection === splitKey(key).collection &&
      // Under its own name this page has kept only what was typed while the locks were asked for.
      (other === key ? owner !== ownLock : !(other in useChatStore.getState().sessions)) &&
      (owner === ownLock || !held.some(({ name }) => name === owner)),
  );
  const [orphan, kept] = orphans.find(([other]) => other === key) ?? orphans[0] ?? [];
  if (orphan) localStorage.removeItem(PREFIX + orphan);
  return kept?.text;
}
