// Codex keeps a thread in a rollout file, in a folder for its day. Later it may compress or archive it.
import { existsSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { statOf } from '../../regular-files/index.ts';
import { str } from '../history/index.ts';
import { type Row, readJsonl } from './rows.ts';

const THREAD_ID = /^[\w-]{8,64}$/;
/** Year, month, day. */
const DATE_LEVELS = 3;

export interface Rollout {
  file: string;
  /** Compressed with zstd. */
  zst: boolean;
}

export interface CodexTurn {
  id: string;
  /** The beginning of what the user said. */
  text: string;
}

/** The newest come first, and older folders are listed only when they are reached. */
function* rolloutsIn(folder: string, thread: string, levels: number): Generator<Rollout> {
  if (!THREAD_ID.test(thread) || !existsSync(folder)) return;
  for (const name of readdirSync(folder).sort().reverse()) {
    const file = join(folder, name);
    const zst = name.endsWith('.zst');
    if (levels > 0 && statOf(file)?.isDirectory()) yield* rolloutsIn(file, thread, levels - 1);
    else if (name.startsWith('rollout-') && basename(name, '.zst').endsWith(`-${thread}.jsonl`) && (zst || !levels))
      yield { file, zst };
  }
}

/** Not in the archive. A plain file wins over any compressed one. */
function findRollout(home: string, thread: string): Rollout | undefined {
  let compressed: Rollout | undefined;
  for (const rollout of rolloutsIn(join(home, 'sessions'), thread, DATE_LEVELS)) {
    if (!rollout.zst) return rollout;
    compressed ??= rollout;
  }
  return compressed;
}

export const findRolloutAny = (home: string, thread: string): Rollout | undefined =>
  findRollout(home, thread) ?? rolloutsIn(join(home, 'archived_sessions'), thread, 0).find(() => true);

function userText(payload: unknown): string {
  const { type, message, item } = Object(payload);
  if (type === 'user_message') return str(message);
  if (type !== 'item_completed' || item?.type !== 'UserMessage' || !Array.isArray(item.content)) return '';
  return item.content.map((block: unknown) => Object(block).text ?? '').join('');
}

/** A turn in which the user said nothing, as a compaction makes, does not count. */
function codexTurns(rows: Row[]): CodexTurn[] {
  const turns = new Map<string, CodexTurn>();
  let current: CodexTurn | undefined;
  for (const { type, j } of rows) {
    const id = type === 'turn_context' && Object(j?.payload).turn_id;
    if (typeof id === 'string' && !turns.has(id)) {
      current = { id, text: '' };
      turns.set(id, current);
    } else if (type === 'event_msg' && current) current.text ||= userText(j?.payload).slice(0, 200);
  }
  return [...turns.values()].filter(({ text }) => text);
}

/** `zst` when the thread has only a compressed file. */
export async function readCodexTurns(home: string, thread: string): Promise<CodexTurn[] | 'zst' | undefined> {
  const rollout = findRollout(home, thread);
  return rollout && (rollout.zst ? 'zst' : codexTurns(await readJsonl(rollout.file)));
}
