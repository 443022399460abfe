// The MCP tools that the user has allowed for a whole chat. The shell's own configuration is never written.
import { join } from 'node:path';
import type { JsonRecord } from '@lumivane/core/formats';
import { readRecord, writeRecord } from '../records/index.ts';

const MAX_KEYS = 200;

/** `folder` is the hub's own. */
export const mcpAllowOf = (folder: string) => createMcpAllow(join(folder, 'corvash-mcp-allow.json'));

/** It never fails: what could not be stored is asked again. */
function createMcpAllow(file: string) {
  const read = () => readRecord(file) ?? {};
  const keysIn = (chats: JsonRecord, sid: string): unknown[] => (Array.isArray(chats[sid]) ? chats[sid] : []);

  function write(chats: JsonRecord): void {
    try {
      writeRecord(file, chats);
    } catch {}
  }

  return {
    has: (sid: string, key: string): boolean => keysIn(read(), sid).includes(key),
    add(sid: string, key: string): void {
      const chats = read();
      const keys = keysIn(chats, sid);
      if (!keys.includes(key)) write({ ...chats, [sid]: [...keys, key].slice(-MAX_KEYS) });
    },
    forget(sid: string): void {
      const { [sid]: keys, ...others } = read();
      if (keys !== undefined) write(others);
    },
  };
}
