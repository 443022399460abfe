// A chat file may have come with a folder from anybody, so a level at which nobody is asked counts only where this
// device remembers it.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermMode } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { getFolder } from '@lumivane/runtime';
import { keyOnDevice } from '../../library/index.ts';
import { deviceMemory } from './device-memory.ts';

interface Memory {
  levels: Record<string, unknown>;
  /** The chats that had worked on this device before it began to remember: their files are believed. */
  earlier: string[];
}

const inData = (...names: string[]) => join(getFolder('userData'), ...names);
const isFree = (level: PermMode) => level === 'auto' || level === 'bypass';
/** As the folders of checkpoints are named. */
export const diskName = (sid: string) => sid.replace(/[^\w.-]+/g, '_');

function orNothing<T>(read: () => T[]): T[] {
  try {
    return read();
  } catch {
    return [];
  }
}

/** By what lies in the data folder, which no copied library brings along: checkpoints, and the log of all turns. */
export function earlierChats(): string[] {
  const logged = orNothing(() => readFileSync(inData('logs', 'agent.log'), 'utf8').split('\n'));
  const sids = logged.flatMap((line) => line.split(' ')[1] ?? []).map(diskName);
  return [...new Set([...orNothing(() => readdirSync(inData('checkpoints'))), ...sids])];
}

const memory = deviceMemory<Memory>({
  file: 'chat-levels.json',
  read: ({ levels, earlier }) => (isRecord(levels) && Array.isArray(earlier) ? { levels, earlier } : null),
  nothing: { levels: {}, earlier: [] },
  first: () => ({ levels: {}, earlier: earlierChats() }),
});

/** Whether a chat's file may give it this level: the careful ones always, the others where they were chosen here. */
export function isOwnLevel(sid: string, level: PermMode): boolean {
  const { levels, earlier } = memory.current();
  const chat = keyOnDevice(sid);
  return !isFree(level) || levels[chat] === level || earlier.includes(diskName(chat));
}

/** Call it with each level that a conversation is given. */
export function rememberLevel(sid: string, level: PermMode): void {
  const known = memory.current();
  const chat = keyOnDevice(sid);
  const earlier = known.earlier.filter((name) => name !== diskName(chat));
  const { [chat]: before, ...others } = known.levels;
  const now = isFree(level) ? level : undefined;
  if (before === now && earlier.length === known.earlier.length) return;
  memory.save({ levels: now ? { ...others, [chat]: now } : others, earlier });
}
