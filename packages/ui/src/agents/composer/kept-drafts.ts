// Unsent text outlives its page in the device's storage. Windows replace what is typed as a whole, so what comes back into
// the box lies beside it, piece by piece, until somebody changes or sends the text in which it shows.
import { isRecord, newId, parseJson } from '@lumivane/core/formats';
import { keyOnDevice, nameOnDevice } from '../../frame/app/index.ts';
import { lockOfThisPage, openPages } from '../../kit/platform/index.ts';
import { sessionOf, splitKey, useChatStore } from '../chat/index.ts';

const PREFIX = 'kq:draft:';
const RETURNED = 'kq:returned:';
const placeOf = (key: string): string => PREFIX + nameOnDevice(key);

export interface Kept {
  text: string;
  id?: string;
  /** Where the conversation has no file yet: the lock that the page holds which alone knows it. */
  owner?: string;
}

/** A message that has come back, and that nobody has changed since. */
export interface Returned {
  id: string;
  /** Of the conversation. */
  key: string;
  text: string;
  at: number;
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
    const key = keyOnDevice(name.slice(PREFIX.length));
    return kept && key !== undefined ? [[key, kept] as [string, Kept]] : [];
  });
}

function isUnbegun(key: string): boolean {
  const { loaded, messages, created } = sessionOf(key);
  return loaded && messages.length === 0 && !created;
}

export function keepText(key: string, text: string, id?: string): void {
  try {
    if (!text.trim()) localStorage.removeItem(placeOf(key));
    else
      localStorage.setItem(
        placeOf(key),
        JSON.stringify({ text, id, owner: isUnbegun(key) ? lockOfThisPage() : undefined }),
      );
  } catch {
    // A full storage must not bring back an older text later.
    localStorage.removeItem(placeOf(key));
  }
}

const parseReturned = (stored: string | null): Returned | undefined => {
  const returned = parseJson(stored ?? '');
  const key = isRecord(returned) ? keyOnDevice(String(returned.key)) : undefined;
  return key === undefined ? undefined : { ...(returned as Returned), key };
};

const allReturned = (): Returned[] =>
  Object.keys(localStorage).flatMap(
    (name) => (name.startsWith(RETURNED) && parseReturned(localStorage.getItem(name))) || [],
  );

/** The latest first. */
export const keptReturned = (key: string): Returned[] =>
  allReturned()
    .filter((returned) => returned.key === key)
    .sort((a, b) => b.at - a.at || (a.id < b.id ? 1 : -1));

/** Keeps what comes back for all windows; not where there is no room, or only this page knows the conversation. */
export function keepReturned(key: string, text: string): boolean {
  if (isUnbegun(key)) return false;
  const at = Math.max(Date.now(), (keptReturned(key)[0]?.at ?? 0) + 1);
  const returned: Returned = { id: newId(), key, text, at };
  try {
    localStorage.setItem(RETURNED + returned.id, JSON.stringify({ ...returned, key: nameOnDevice(key) }));
    return true;
  } catch {
    return false;
  }
}

export function dropReturned(all: readonly Returned[]): void {
  for (const { id } of all) localStorage.removeItem(RETURNED + id);
}

/** Forgets a typed text that was sent. Gives what another window has typed in its place, and this one has not heard. */
export function dropSentText(key: string, id?: string): Kept | undefined {
  const kept = parse(localStorage.getItem(placeOf(key)));
  if (kept?.id === id) localStorage.removeItem(placeOf(key));
  return kept?.id === id || kept?.owner ? undefined : kept;
}

export const keptText = (key: string): string | undefined => parse(localStorage.getItem(placeOf(key)))?.text;

type Show = (key: string, kept: Kept, former: string) => void;

/** Tells of the texts of saved conversations that are kept now. `showReturned` hears where something has come back. */
export function showKeptTexts(show: Show, showReturned: (key: string) => void): void {
  for (const [key, kept] of allKept()) if (!kept.owner) show(key, kept, '');
  for (const { key } of allReturned()) showReturned(key);
}

/** Tells of each change that another window makes, with the text that it has changed. */
export function followKeptTexts(show: Show, showReturned: (key: string) => void): void {
  window.addEventListener('storage', ({ key, oldValue, newValue }) => {
    const returned = key?.startsWith(RETURNED) && parseReturned(newValue ?? oldValue);
    if (returned) showReturned(returned.key);
    const kept = parse(newValue);
    const chat = key?.startsWith(PREFIX) ? keyOnDevice(key.slice(PREFIX.length)) : undefined;
    if (chat === undefined || kept?.owner) return;
    show(chat, kept ?? { text: '' }, parse(oldValue)?.text ?? '');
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
  if (orphan) localStorage.removeItem(placeOf(orphan));
  return kept?.text;
}
