// What the composer offers for a name that is being typed after an at sign.
import { foldName } from '@lumivane/core/library';
import { useMemo } from 'react';
import { isPhoneShell, useAppStore } from '../../frame/app/index.ts';
import { useSession } from '../chat/index.ts';
import type { SlashItem } from '../chat-places/index.ts';
import { useAnswer } from '../thread/index.ts';
import { type Draft, draftOf, setDraftText, useDraft } from './drafts.ts';

const MOST_FILES = 30;

/** One inside a word, as in a mail address, does not count. Quotes let a name hold blanks. */
const MENTION = /(?<![\w.+-])@(?:"([^"\n]*)|([^\s@"]*))$/;

/** What stands between an at sign and the caret. */
export function mentionOf({ text, caret }: Pick<Draft, 'text' | 'caret'>): string | undefined {
  const found = MENTION.exec(text.slice(0, caret));
  return found?.[1] ?? found?.[2];
}

/** Puts `name` in place of what `mentionOf` has found. */
export function completeMention(key: string, name: string): void {
  const { text, caret = text.length } = draftOf(key);
  const before = `${text.slice(0, caret).replace(MENTION, '')}@${name} `;
  setDraftText(key, before + text.slice(caret).replace(/^ /, ''), before.length);
}

/** Agents know a path by the blank before it, and one with blanks by its quotes. */
export function completeFile(key: string, path: string): void {
  const { text, caret } = draftOf(key);
  const at = MENTION.exec(text.slice(0, caret))?.index ?? 0;
  if (/\S/.test(text.charAt(at - 1))) setDraftText(key, `${text.slice(0, at)} ${text.slice(at)}`, caret && caret + 1);
  completeMention(key, /[\s@]/.test(path) ? `"${path}"` : path);
}

/** Higher is better, 0 is no match. Both are folded as names are. */
function matchScore(path: string, query: string): number {
  const name = path.slice(path.lastIndexOf('/') + 1);
  const inName = name.indexOf(query);
  if (inName >= 0) return 3000 + (inName === 0 ? 500 : 0) + (name === query ? 500 : 0) - 5 * inName - name.length;
  const inPath = path.indexOf(query);
  if (inPath >= 0) return 2000 - inPath - path.length;
  let score = 1000;
  let previous = -1;
  for (const character of query.split('')) {
    const at = path.indexOf(character, previous + 1);
    if (at < 0) return 0;
    if (previous >= 0) score -= Math.min(20, at - previous - 1);
    if (at === 0 || '/._- '.includes(path[at - 1]!)) score += 10;
    previous = at;
  }
  return Math.max(1, score - path.length);
}

/** Prepares paths for many searches, which give the best first. */
export function fileSearch(paths: readonly string[]): (query: string) => string[] {
  // One long text is folded faster than 100,000 short ones.
  const folded = foldName(paths.join('\0')).split('\0');
  return (query) => {
    const wanted = foldName(query);
    const best: { path: string; score: number }[] = [];
    for (const [index, path] of paths.entries()) {
      const score = matchScore(folded[index]!, wanted);
      if (score <= (best[MOST_FILES - 1]?.score ?? 0)) continue;
      best.splice(best.findLastIndex((other) => other.score >= score) + 1, 0, { path, score });
      best.length = Math.min(best.length, MOST_FILES);
    }
    return best.map(({ path }) => path);
  };
}

/** The files of the chat's folder that fit what is being typed. Phones may not ask for them. */
export function useFileItems(sessionKey: string): SlashItem[] {
  const query = useDraft(sessionKey, mentionOf);
  const root = useSession(sessionKey, ({ project }) => project) ?? '';
  const listFiles = useAppStore(({ platform }) => platform?.agent?.corvash?.files);
  const isAsking = query !== undefined && listFiles && !isPhoneShell();
  const search = useAnswer(isAsking ? root : '', async () => fileSearch(await listFiles!(root)))?.value;
  return useMemo(
    () => (search && query !== undefined ? search(query).map((name) => ({ name, desc: '', kind: 'file' })) : []),
    [search, query],
  );
}
