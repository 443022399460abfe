import type { ChatHead } from '@lumivane/core/channels';
import type { VaultFS } from '@lumivane/core/library';
import { chatFolder, isChatId, VIBE } from '../../chat/index.ts';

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
  /** Path of the song that it belongs to. */
  music?: string;
  /** The file is no conversation, or could not be read. It is listed so that nothing vanishes unnoticed. */
  damaged?: boolean;
}

/** Entries by chat id, each with the time of the file that it was made from. */
export type ChatIndex = Record<string, { mtime?: number; entry: ChatEntry }>;

export const CHATS = chatFolder(VIBE);
const OPENING = 120;

const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined);
const flag = (value: unknown) => value === true || undefined;

export function entryOf(id: string, chat: ChatHead): ChatEntry {
  return {
    id,
    title: textOf(chat.title) ?? '',
    updated: textOf(chat.updated) ?? '',
    opening: textOf(chat.opening)?.slice(0, OPENING),
    project: textOf(chat.project),
    pinned: flag(chat.pinned),
    archived: flag(chat.archived),
    side: flag(chat.side),
    parent: textOf(chat.parent),
    engine: textOf(chat.engine),
    music: textOf(chat.music),
  };
}

function fileEntry(id: string, head: ChatHead | 'damaged', mtime = 0): ChatEntry {
  const modified = new Date(mtime).toISOString();
  if (head === 'damaged') return { id, title: `${id}.json`, updated: modified, damaged: true };
  return entryOf(id, { ...head, updated: textOf(head.updated) ?? modified });
}

export interface ChatFiles {
  /** With the files' times. */
  list: VaultFS['list'];
  heads(paths: string[]): Promise<(ChatHead | 'damaged' | null)[]>;
}

/**
 * Brings an index up to date with the folder. Only those files are read whose time
 * differs from the known one. `justSaved` has the entries of files that this window has written since: they are not
 * read either. Gives `known` itself when nothing has changed.
 */
export async function readChatIndex(
  files: ChatFiles,
  known: ChatIndex,
  justSaved: ReadonlyMap<string, ChatEntry> = new Map(),
): Promise<ChatIndex> {
  const index: ChatIndex = Object.create(null);
  const stale: { id: string; mtime?: number }[] = [];
  for (const { name, dir, mtime } of await files.list(CHATS)) {
    const id = name.slice(0, -'.json'.length);
    if (dir || !name.endsWith('.json') || !isChatId(id)) continue;
    const saved = justSaved.get(id);
    if (saved) index[id] = { mtime, entry: saved };
    else if (mtime !== undefined && known[id]?.mtime === mtime && known[id].entry.id === id) index[id] = known[id];
    else stale.push({ id, mtime });
  }
  if (stale.length === 0 && justSaved.size === 0 && Object.keys(index).length === Object.keys(known).length) {
    return known;
  }

  const heads = stale.length > 0 ? await files.heads(stale.map(({ id }) => `${CHATS}/${id}.json`)) : [];
  for (const [at, { id, mtime }] of stale.entries()) {
    const head = heads[at];
    // Without a time, a file that could not be read is tried again next time.
    if (head) index[id] = { mtime, entry: fileEntry(id, head, mtime) };
    else index[id] = { entry: known[id]?.entry ?? fileEntry(id, 'damaged', mtime) };
  }
  return index;
}
