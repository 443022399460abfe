// The MCP tools that the user has allowed for a whole chat. The shell's own configuration is never written.
import { join } from 'node:path';
import { isRecord, type JsonRecord } from '@lumivane/core/formats';
import { keyOnDevice } from '../../library/index.ts';
import { readForChange, readRecord, writeRecord } from '../../records/index.ts';

const MAX_KEYS = 200;

/** `folder` is the hub's own. */
export const mcpAllowOf = (folder: string) => createMcpAllow(join(folder, 'corvash-mcp-allow.json'));

/** It never fails: what could not be stored is asked again. */
function createMcpAllow(file: string) {
  const keysIn = (chats: JsonRecord, sid: string): unknown[] => (Array.isArray(chats[sid]) ? chats[sid] : []);

  /** `edit` gives nothing where all stays as it is. */
  function change(edit: (chats: JsonRecord) => JsonRecord | undefined): void {
    try {
      const chats = edit(readForChange(file, (stored) => (isRecord(stored) ? stored : undefined)) ?? {});
      if (chats) writeRecord(file, chats);
    } catch {}
  }

  return {
    has: (sid: string, key: string): boolean => keysIn(readRecord(file) ?? {}, keyOnDevice(sid)).includes(key),
    add(chat: string, key: string): void {
      const sid = keyOnDevice(chat);
      change((chats) => {
        const keys = keysIn(chats, sid);
        return keys.includes(key) ? undefined : { ...chats, [sid]: [...keys, key].slice(-MAX_KEYS) };
      });
    },
    forget(sid: string): void {
      change(({ [keyOnDevice(sid)]: keys, ...others }) => (keys === undefined ? undefined : others));
    },
  };
}
