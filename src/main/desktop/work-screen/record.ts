import { readFileSync } from 'node:fs';
import { type AdWindow, appKey } from '@lumivane/ai/desktop';
import { saveFileNow } from '../../save/index.ts';
import type { Moved } from '../ports.ts';

const unless = <Value>(one: Value | undefined, other: Value | undefined) =>
  one === undefined || other === undefined || one === other;

/** Ids are used again, by other programs too. */
export const isSameWindow = ({ id, app, pid, instance }: Moved, window: AdWindow): boolean =>
  id === window.id &&
  appKey(app) === appKey(window.app_name) &&
  unless(instance, window.process_instance || undefined) &&
  unless(pid, window.pid || undefined);

function isMoved(entry: unknown): entry is Moved {
  const { id, from } = Object(entry) as Partial<Moved>;
  const { x, y, width, height } = Object(from) as Partial<Moved['from']>;
  return typeof id === 'string' && [x, y, width, height].every(Number.isFinite);
}

function load(file: string): Moved[] {
  try {
    const { moved } = JSON.parse(readFileSync(file, 'utf8')) as { moved?: unknown };
    return Array.isArray(moved) ? moved.filter(isMoved) : [];
  } catch {
    return [];
  }
}

/** Remembers over a crash where the moved windows belong. What it holds in memory counts, should the disk be full. */
export function createRecord(file: string, log: (...values: unknown[]) => void) {
  let moved = load(file);
  return {
    all: (): Moved[] => moved,
    /** Answers whether it would outlive a crash. */
    set(next: Moved[]): boolean {
      moved = next;
      try {
        saveFileNow(file, JSON.stringify({ moved }, null, 1));
        return true;
      } catch (error) {
        log('moved.json', String(error));
        return false;
      }
    },
  };
}

export type MovedRecord = ReturnType<typeof createRecord>;
