// One append-only file of numbered events per chat. It fills a page's gaps; no chat is ever rebuilt from it.

import { createHash } from 'node:crypto';
import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { KvEvent } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { keyOnDevice } from '../../library/index.ts';
import { saveFileNow } from '../../save/index.ts';

export const JOURNAL_MAX_BYTES = 8 * 1024 * 1024;
export const JOURNAL_MAX_AGE = 30 * 86_400_000;
const LF = 0x0a;
const HEADER = /^\{"trimmedThrough":(\d+)\}(?:\n|$)/;

export interface JournalOpts {
  maxBytes?: number;
  now?(): number;
}

export type Recorded = KvEvent & { seq: number };

interface FileState {
  size: number;
  last: number;
  /** The highest number that was trimmed away. */
  floor: number;
  /** The last line was cut short. */
  isTorn: boolean;
}

const headerOf = (floor: number) => `{"trimmedThrough":${floor}}\n`;

const eventsOf = (text: string): Recorded[] =>
  text
    .split('\n')
    .map((line) => line && parseJson(line))
    .filter((value): value is Recorded => isRecord(value) && typeof value.seq === 'number');

const highest = (events: Recorded[], least: number) => events.reduce((most, { seq }) => Math.max(most, seq), least);

function nameOf(sid: string): string {
  const plain = sid.replace(/[^\w-]/g, '_').slice(0, 80) || '_';
  return plain === sid ? plain : `${plain}-${createHash('sha1').update(sid).digest('hex').slice(0, 8)}`;
}

export type Journal = ReturnType<typeof createJournal>;

export function createJournal(folder: string, { maxBytes = JOURNAL_MAX_BYTES, now = Date.now }: JournalOpts = {}) {
  const states = new ChatMap<FileState>();
  const file = (sid: string): string => join(folder, `${nameOf(keyOnDevice(sid))}.jsonl`);

  /** Nothing when the file is there but can't be read. */
  function read(sid: string): Buffer | undefined {
    try {
      return readFileSync(file(sid));
    } catch (error) {
      return (error as NodeJS.ErrnoException).code === 'ENOENT' ? Buffer.alloc(0) : undefined;
    }
  }

  function load(sid: string): FileState | undefined {
    const bytes = !states.has(sid) && read(sid);
    if (bytes) {
      const text = bytes.toString();
      const events = eventsOf(text);
      const floor = Number(HEADER.exec(text)?.[1] ?? Math.max(0, (events[0]?.seq ?? 0) - 1));
      const isTorn = bytes.length > 0 && bytes.at(-1) !== LF;
      states.set(sid, { size: bytes.length, last: highest(events, floor), floor, isTorn });
    }
    return states.get(sid);
  }

  /** Drops the older half. */
  function trim(sid: string, state: FileState): void {
    const bytes = readFileSync(file(sid));
    const cut = bytes.indexOf(LF, bytes.length >> 1) + 1 || bytes.length;
    const floor = highest(eventsOf(bytes.toString('utf8', 0, cut)), state.floor);
    const kept = headerOf(floor) + bytes.toString('utf8', cut);
    saveFileNow(file(sid), kept, { mode: 0o600 });
    Object.assign(state, { floor, size: Buffer.byteLength(kept) });
  }

  return {
    file,

    /** Whether it was written. A command's live output never is: `tool_end` brings the whole. */
    append(sid: string, event: KvEvent): boolean {
      const { seq, type } = event;
      if (typeof seq !== 'number' || type === 'tool_out') return false;
      const state = load(sid);
      if (!state) return false;
      // Without the header, a file that begins above 1 would be taken for a trimmed one.
      const prefix = state.size === 0 && seq > 1 ? headerOf(0) : state.isTorn ? '\n' : '';
      try {
        const line = Buffer.from(`${prefix}${JSON.stringify(event)}\n`);
        mkdirSync(folder, { recursive: true, mode: 0o700 });
        appendFileSync(file(sid), line, { mode: 0o600 });
        Object.assign(state, { isTorn: false, size: state.size + line.length, last: Math.max(state.last, seq) });
      } catch {
        states.delete(sid);
        return false;
      }
      try {
        if (state.size > maxBytes) trim(sid, state);
      } catch {
        // The next event tries again.
      }
      return true;
    },

    since: (sid: string, after: number): Recorded[] =>
      eventsOf(read(sid)?.toString() ?? '').filter(({ seq }) => seq > after),
    last: (sid: string): number => load(sid)?.last ?? 0,
    floor: (sid: string): number => load(sid)?.floor ?? 0,

    forget(sid: string): void {
      states.delete(sid);
      rmSync(file(sid), { force: true });
    },

    /** Deletes the files that nothing was written to for so long, and tells how many. */
    prune(maxAgeMs = JOURNAL_MAX_AGE, at = now()): number {
      let count = 0;
      try {
        for (const name of readdirSync(folder)) {
          const path = join(folder, name);
          if (!name.endsWith('.jsonl') || at - statSync(path).mtimeMs <= maxAgeMs) continue;
          rmSync(path);
          for (const sid of states.keys()) if (file(sid) === path) states.delete(sid);
          count++;
        }
      } catch {}
      return count;
    },
  };
}
