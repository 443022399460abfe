// Unsent text outlives its page in the device's storage.
import { lockOfThisPage, openPages } from '../../kit/platform/index.ts';
import { sessionOf, splitKey, useChatStore } from '../chat/index.ts';

const PREFIX = 'kq:draft:';

interface Kept {
  text: string;
  id?: string;
  /** Where the conversation has no file yet: the lock that the page holds which alone knows it. */
  owner?: string;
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

export function keepText(key: string, text: string, id?: string): void {
  try {
    if (!text.trim()) localStorage.removeItem(PREFIX + key);
    else
      localStorage.setItem(
        PREFIX + key,
        JSON.stringify({ text, id, owner: isUnbegun(key) ? lockOfThisPage() : undefined }),
      );
  } catch {
    // A full storage must not bring back an older text later.
    localStorage.removeItem(PREFIX + key);
  }
}

/** What stands in the windows of this device for a conversation, which one of them may not have heard yet. */
export const keptText = (key: string): string | undefined => parse(localStorage.getItem(PREFIX + key))?.text;

/**
 * Tells of the texts of saved conversations: those that are kept now, and each change that another window makes, with the
 * text that it has changed.
 */
export function followKeptTexts(show: (key: string, kept: Kept, former: string) => void): void {
  for (const [key, kept] of allKept()) if (!kept.owner) show(key, kept, '');
  window.addEventListener('storage', ({ key, oldValue, newValue }) => {
    const kept = parse(newValue);
    if (!key?.startsWith(PREFIX) || kept?.owner) return;
    show(key.slice(PREFIX.length), kept ?? { text: '' }, parse(oldValue)?.text ?? '');
  });
}

/** For a new conversation: takes a text that was typed into a new one of its collection, which is gone by now. */
export async function takeOrphanedText(key: string): Promise<string | undefined> {
  const own = lockOfThisPage();
  const open = await openPages();
  if (!isUnbegun(key) || sessionOf(key).side) return undefined;
  const orphans = allKept().filter(
    ([other, { owner }]) =>
      owner &&
      splitKey(other).collection === splitKey(key).collection &&
      // Under its own name this page has kept only what was typed while the locks were asked for.
      (other === key ? owner !== own : !(other in useChatStore.getState().sessions)) &&
      (owner === own || !open.has(owner)),
  );
  const [orphan, kept] = orphans.find(([other]) => other === key) ?? orphans[0] ?? [];
  if (orphan) localStorage.removeItem(PREFIX + orphan);
  return kept?.text;
}
