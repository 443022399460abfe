import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { getFolder, onApp } from '@lumivane/runtime';
import { saveFile } from '../save/index.ts';

/**
 * Keeps on the disk what runs beside conversations. It ends with the application, and only the next start can tell of it.
 * `name` is that of the file.
 */
export function createWorkRecord<Entry>(name: string) {
  const path = () => join(getFolder('userData'), name);
  const running = new Map<string, Entry[]>();
  let cut: Entry[] | undefined;
  let isQuitting = false;
  onApp('willQuit', () => {
    isQuitting = true;
  });

  function read(): Entry[] {
    try {
      const entries = JSON.parse(readFileSync(path(), 'utf8'));
      return Array.isArray(entries) ? entries : [];
    } catch {
      return [];
    }
  }
  /** Read before this run's first save. */
  function former(): Entry[] {
    cut ??= read();
    return cut;
  }
  function save(): void {
    // What ends from now on ends with the application.
    if (!isQuitting) void saveFile(path(), JSON.stringify([former(), ...running.values()].flat())).catch(() => {});
  }

  return {
    /** Tells what runs now of one kind. */
    set(kind: string, entries: Entry[]): void {
      if (entries.length === 0 && !running.get(kind)?.length) return;
      former();
      running.set(kind, entries);
      save();
    },
    /** What ended with the application's last run, and has not been told yet. */
    cutOff: (isMeant: (entry: Entry) => boolean): Entry[] => former().filter(isMeant),
    told(isMeant: (entry: Entry) => boolean): void {
      const left = former().filter((entry) => !isMeant(entry));
      if (left.length === former().length) return;
      cut = left;
      save();
    },
  };
}
