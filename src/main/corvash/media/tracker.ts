/*
 * Decides which changed files belong to a chat's running or latest command. `note` must see the
 * events first: a start sets the tool, and finished media are remembered by stamp. `changed` then
 * returns an event with those media files whose stamps are new to the chat.
 */
import type { KvEvent } from '@lumivane/core/channels';
import { realOf } from '../../workspace/index.ts';
import { isMediaPath, statsOf } from './whitelist.ts';

const BATCH = 12;
const MEMORY = 500;
/** A watcher also reports old files that a sync service has brought back. */
const SLACK_MS = 2000;

/** Tells one version of a file from another. */
export function fileStamp(path: string): string | null {
  const stats = statsOf(path);
  // With the real path in the stamp, a link and its target count as one file.
  return stats?.isFile() ? `${realOf(path)}|${stats.mtimeMs}|${stats.size}` : null;
}

export const fileMtime = (path: string): number | null => statsOf(path)?.mtimeMs ?? null;

/** Puts the pictures that a command writes without naming them onto its card. */
export function createMediaTracker() {
  const chats = new Map<string, { tool?: { id: string; name: string; at: number }; attached: Set<string> }>();

  function chatOf(sid: string) {
    const chat = chats.get(sid) ?? { attached: new Set<string>() };
    chats.set(sid, chat);
    // Emptied as a whole, so a version shown earlier can be attached again if it is still recent
    // enough.
    if (chat.attached.size > MEMORY) chat.attached.clear();
    return chat;
  }

  return {
    note(sid: string, event: KvEvent, stampOf = fileStamp): void {
      if (event.type === 'tool_start') chatOf(sid).tool = { id: event.id, name: event.name, at: Date.now() };
      if (event.type !== 'tool_end' && event.type !== 'tool_media') return;
      const { attached } = chatOf(sid);
      for (const stamp of (event.media ?? []).map((path) => stampOf(path))) if (stamp) attached.add(stamp);
    },

    changed(sid: string, paths: string[], stampOf = fileStamp, mtimeOf = fileMtime): KvEvent | null {
      const tool = chats.get(sid)?.tool;
      if (tool?.name !== 'bash') return null;
      const { attached } = chatOf(sid);
      const media: string[] = [];
      for (const path of paths.filter(isMediaPath)) {
        // Files beyond the batch get no stamp and are not remembered, so a later call can still
        // attach them.
        const stamp = media.length < BATCH && stampOf(path);
        // For a tool started at 10000, a file time of 8000 passes and 7999 does not. An unreadable
        // time counts as the start.
        if (!stamp || attached.has(stamp) || (mtimeOf(path) ?? tool.at) < tool.at - SLACK_MS) continue;
        attached.add(stamp);
        media.push(path);
      }
      return media.length > 0 ? { type: 'tool_media', id: tool.id, media } : null;
    },

    forget: (sid: string): void => void chats.delete(sid),
  };
}
