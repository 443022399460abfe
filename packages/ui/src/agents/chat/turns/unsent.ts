import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { platform, sessionOf, splitKey, toast } from '../state/index.ts';
import { returnToComposer } from './queue.ts';

// A phone's message may wait for its line, and the page can be loaded anew before the computer has it.

const PREFIX = 'kq:unsent:';

interface Unsent {
  key: string;
  text: string;
  /** The computer knew nothing of the conversation yet. */
  isNew: boolean;
}

/** Remembers a phone's message under its id until the computer has it; gives the function that says so. */
export function keepUnsent(key: string, id: string, text: string): () => void {
  if (!platform().viaRemote || !text.trim()) return () => {};
  leftBefore();
  const kept: Unsent = { key, text, isNew: !sessionOf(key).created };
  try {
    localStorage.setItem(PREFIX + id, JSON.stringify(kept));
  } catch {
    // Without room for it, it lives as long as the page.
  }
  return () => localStorage.removeItem(PREFIX + id);
}

function allUnsent(): [id: string, unsent: Unsent][] {
  return Object.keys(localStorage).flatMap((name) => {
    const kept = name.startsWith(PREFIX) && parseJson(localStorage.getItem(name) ?? '');
    return isRecord(kept) ? [[name.slice(PREFIX.length), kept as unknown as Unsent]] : [];
  });
}

/** What earlier pages have left. The messages of this one must not come back while they are on their way. */
let left: Set<string> | undefined;
const leftBefore = () => (left ??= new Set(allUnsent().map(([id]) => id)));

/** Gives a conversation back what an earlier page could not send for it, or for a new one that went with that page. */
export function returnUnsent(key: string): void {
  const before = leftBefore();
  if (before.size === 0) return;
  const { messages, queued, created } = sessionOf(key);
  const isNew = !created && messages.length === 0;
  for (const [id, unsent] of allUnsent()) {
    const isHere = unsent.key === key;
    const adopts = isNew && unsent.isNew && splitKey(unsent.key).collection === splitKey(key).collection;
    if (!before.has(id) || !(isHere || adopts)) continue;
    before.delete(id);
    localStorage.removeItem(PREFIX + id);
    const arrived = messages.some(({ cp }) => cp === id) || queued.some((item) => item.id === id);
    if (arrived) continue;
    returnToComposer(key, unsent);
    toast(tx('有一条消息没能送到电脑，已经放回输入框'));
  }
}
