/*
 * Lists a folder's chats from their heads and, when there is a query, keeps those in which at
 * least one word occurs. The heads decide which files are chats; full texts are read only for a
 * search and are remembered for one folder at a time. Matching runs on a lowered copy that keeps
 * every character's place, so passages can be cut from the original text.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { W_MARK_RE } from '@lumivane/ai/widgets';
import type { ChatHead, RemoteChatRow } from '@lumivane/core/channels';
import { versionOf } from '../regular-files/index.ts';

const MAX_QUERY = 512;
const MAX_WORDS = 16;
const MAX_TEXT = 200_000;
const [BEFORE, AFTER] = [45, 80];

type Heads = (files: string[]) => Promise<(ChatHead | 'damaged' | null)[]>;

interface Searched {
  version: string;
  text: string;
  lower: string;
}

let searched: { folder: string; files: Map<string, Searched> } | undefined;

/** All that was said in a chat. A file is read anew only when it has changed. */
async function textOf(folder: string, name: string): Promise<Searched> {
  // Another folder replaces the whole memory, so texts of two libraries never mix.
  if (searched?.folder !== folder) searched = { folder, files: new Map() };
  const { files } = searched;
  const path = join(folder, name);
  // Taken before the file is read: if it is written in between, the new text is stored under the
  // old version and the next search reads it again.
  const version = versionOf(await stat(path, { bigint: true }));
  const known = files.get(name);
  if (known?.version === version) return known;
  const { title = '', messages } = JSON.parse(await readFile(path, 'utf8'));
  const lines = [title, ...messages.map((message: { text?: unknown } | null) => message?.text ?? '')];
  const text = lines
    .join('\n')
    .replace(W_MARK_RE, '')
    .replace(/[\uE000\uE001]/g, '')
    .slice(0, MAX_TEXT);
  // Some capitals become two characters; the passages are cut by their places.
  const lower = [...text]
    .map((char) => (char.toLowerCase().length === char.length ? char.toLowerCase() : char))
    .join('');
  const read = { version, text, lower };
  files.set(name, read);
  return read;
}

function passagesIn({ text, lower }: Searched, words: string[]): string {
  const passages = words.flatMap((word) => {
    const at = lower.indexOf(word);
    // A word of 5 characters found at 100 gives the text from 55 up to 185. Near the start the cut
    // begins at 0, as a negative start would count from the end.
    return at < 0 ? [] : text.slice(Math.max(0, at - BEFORE), at + word.length + AFTER);
  });
  return passages.join(' … ');
}

/**
 * Anything but a string, or only blanks, gives no words, and the list is then unfiltered. The
 * limits bound the work that one query can cause.
 */
const wordsOf = (query: unknown): string[] =>
  typeof query === 'string'
    ? query.slice(0, MAX_QUERY).toLowerCase().split(/\s+/).filter(Boolean).slice(0, MAX_WORDS)
    : [];

/** The library's Zarize chats, or those with one of the query's words and what stands around it. */
export async function remoteChatList(folder: string, query: unknown, heads: Heads): Promise<RemoteChatRow[]> {
  const words = wordsOf(query);
  const entries = await readdir(folder, { withFileTypes: true }).catch((error) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  const names = entries.flatMap((entry) => (entry.isFile() && entry.name.endsWith('.json') ? entry.name : []));
  // Forgets the texts of files that are gone.
  for (const name of searched?.files.keys() ?? []) if (!names.includes(name)) searched?.files.delete(name);
  // The answer must keep the order of `names`, because `names[at]` below finds the file that
  // belongs to a head.
  const found = await heads(names.map((name) => join(folder, name)));
  const rows: RemoteChatRow[] = [];
  for (const [at, head] of found.entries()) {
    if (!head || head === 'damaged' || typeof head.id !== 'string') continue;
    const { opening: _, ...fields } = head;
    // False without a query, and the empty text when no word was found or the file could not be
    // read. Only the empty text drops the row, so one unreadable chat does not fail the search.
    const passages =
      words.length > 0 &&
      (await textOf(folder, names[at]!).then(
        (chat) => passagesIn(chat, words),
        () => '',
      ));
    if (passages !== '') rows.push({ ...(fields as { id: string }), text: passages || '' });
  }
  return rows;
}
