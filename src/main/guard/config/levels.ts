// A chat file may have come with a folder from anybody, so a level at which nobody is asked counts only where this
// device remembers it.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermMode } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { getFolder } from '@lumivane/runtime';
import { saveFileNow, setAside } from '../../save/index.ts';

interface Memory {
  levels: Record<string, unknown>;
  /** The chats that had worked on this device before it began to remember: their files are believed. */
  earlier: string[];
}

const inData = (...names: string[]) => join(getFolder('userData'), ...names);
const file = () => inData('chat-levels.json');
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

function save(memory: Memory): void {
  try {
    saveFileNow(file(), JSON.stringify(memory));
  } catch (error) {
    // The worst that follows is a question too many after the next start.
    console.warn('[guard]', (error as Error).message);
  }
}

function read(): Memory {
  let text: string;
  try {
    text = readFileSync(file(), 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return { levels: {}, earlier: [] };
    const memory = { levels: {}, earlier: earlierChats() };
    save(memory);
    return memory;
  }
  try {
    const { levels, earlier } = JSON.parse(text);
    if (isRecord(levels) && Array.isArray(earlier)) return { levels, earlier };
  } catch {}
  setAside(file());
  return { levels: {}, earlier: [] };
}

let memory: Memory | undefined;

/** Whether a chat's file may give it this level: the careful ones always, the others where they were chosen here. */
export function isOwnLevel(sid: string, level: PermMode): boolean {
  memory ??= read();
  return !isFree(level) || memory.levels[sid] === level || memory.earlier.includes(diskName(sid));
}

/** Call it with each level that a conversation is given. */
export function rememberLevel(sid: string, level: PermMode): void {
  memory ??= read();
  const earlier = memory.earlier.filter((name) => name !== diskName(sid));
  const { [sid]: before, ...others } = memory.levels;
  const now = isFree(level) ? level : undefined;
  if (before === now && earlier.length === memory.earlier.length) return;
  memory = { levels: now ? { ...others, [sid]: now } : others, earlier };
  save(memory);
}
