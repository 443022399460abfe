import type { VaultFS } from '@lumivane/core/library';
import { type ChatSession, chatFolder, isChatId, VIBE } from '../../chat/index.ts';

/** What lists show of one chat file. */
export interface ChatEntry {
  id: string;
  title: string;
  /** ISO 8601. */
  updated: string;
  /** The beginning of the first question, for the search. */
  opening?: string;
  project?: string;
  pinned?: boolean;
  archived?: boolean;
  side?: boolean;
  /** Session key of a side chat's main chat. */
  parent?: string;
  engine?: string;
  /** The file is no conversation, or could not be read. It is listed so that nothing vanishes unnoticed. */
  damaged?: boolean;
}

/** Entries by chat id, each with the time of the file that it was made from. */
export type ChatIndex = Record<string, { mtime?: number; entry: ChatEntry }>;

export const CHATS = chatFolder(VIBE);
const BATCH = 32;
const READERS = 4;
const OPENING = 120;

const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);
const flag = (value: unknown) => value === true || undefined;

/** Takes a session or what a file holds, whose fields may be of any type. */
export function entryOf(id: string, chat: Partial<ChatSession>): ChatEntry {
  return {
    id,
    title: textOf(chat.title) ?? '',
    updated: textOf(chat.updated) ?? '',
    opening: textOf(chat.messages?.[0]?.text)?.slice(0, OPENING),
    project: textOf(chat.project),
    pinned: flag(chat.pinned),
    archived: flag(chat.archived),
    side: flag(chat.side),
    parent: textOf(chat.parent),
    engine: textOf(chat.engine),
  };
}

function parseEntry(id: string, text: string | null, mtime = 0): ChatEntry {
  const modified = new Date(mtime).toISOString();
  try {
    const chat = JSON.parse(text ?? '');
    if (Array.isArray(chat.messages)) return { ...entryOf(id, chat), updated: textOf(chat.updated) ?? modified };
  } catch {
    // Listed as damaged.
  }
  return { id, title: `${id}.json`, updated: modified, damaged: true };
}

/**
 * Brings an index up to date with the folder. Chat files hold whole transcripts, so only those are read whose time
 * differs from the known one. `justSaved` has the entries of files that this window has written since: they are not
 * read either. Gives `known` itself when nothing has changed.
 */
export async function readChatIndex(
  fs: VaultFS,
  known: ChatIndex,
  justSaved: ReadonlyMap<string, ChatEntry> = new Map(),
): Promise<ChatIndex> {
  const index: ChatIndex = Object.create(null);
  const stale: { id: string; mtime?: number }[] = [];
  for (const { name, dir, mtime } of await fs.list(CHATS, { times: true })) {
    const id = name.slice(0, -'.json'.length);
    if (dir || !name.endsWith('.json') || !isChatId(id)) continue;
    const saved = justSaved.get(id);
    if (saved) index[id] = { mtime, entry: saved };
    else if (mtime !== undefined && known[id]?.mtime === mtime) index[id] = known[id];
    else stale.push({ id, mtime });
  }
  if (stale.length === 0 && justSaved.size === 0 && Object.keys(index).length === Object.keys(known).length) {
    return known;
  }

  const readBatches = async () => {
    while (stale.length > 0) {
      const batch = stale.splice(0, BATCH);
      const paths = batch.map(({ id }) => `${CHATS}/${id}.json`);
      const texts = await (fs.readTexts?.(paths) ?? Promise.all(paths.map((path) => fs.readText(path))));
      for (const [at, { id, mtime }] of batch.entries()) {
        const text = texts[at] ?? null;
        // Without a time, a file that could not be read is tried again next time.
        if (text === null) index[id] = { entry: known[id]?.entry ?? parseEntry(id, null, mtime) };
        else index[id] = { mtime, entry: parseEntry(id, text, mtime) };
      }
    }
  };
  await Promise.all(Array.from({ length: READERS }, readBatches));
  return index;
}
