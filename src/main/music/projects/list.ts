/*
 * Keeps the list of opened projects in one JSON file. Reading forgives an unreadable file and
 * gives an empty list, while a change reads through readForChange and writes the whole list back
 * at once.
 */
import { readFileSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { readForChange } from '../../records/index.ts';
import { saveFileNow } from '../../save/index.ts';

export interface Entry {
  path: string;
  title: string;
  /** In milliseconds since the epoch. */
  opened: number;
}

export const PROJECT_EXT = '.tessik.json';

export const isProjectName = (path: string): boolean => path.toLowerCase().endsWith(PROJECT_EXT);
/**
 * Cut by length, so Found.TESSIK.json gives Found as well.
 */
export const titleOf = (path: string): string => basename(path).slice(0, -PROJECT_EXT.length);

/**
 * Returns an array so that flatMap drops entries without a path. A missing title comes from the
 * file name, and a time that is no number becomes 0.
 */
function entryOf(value: unknown): Entry[] {
  const { path, title, opened } = (value ?? {}) as Record<string, unknown>;
  if (typeof path !== 'string' || path === '') return [];
  return [{ path: resolve(path), title: String(title ?? titleOf(path)), opened: Number(opened) || 0 }];
}

const entriesIn = (stored: unknown): Entry[] => (stored as { projects: unknown[] }).projects.flatMap(entryOf);

/** The projects that were opened here, the latest first. */
export function storedList(file: () => string) {
  function entries(): Entry[] {
    try {
      return entriesIn(JSON.parse(readFileSync(file(), 'utf8')));
    } catch {
      return [];
    }
  }

  function change(path: string, first: Entry[]): void {
    // The old entry of the path is left out before the new one goes in front, so a path written
    // here is listed once.
    const others = (readForChange(file(), entriesIn) ?? []).filter((entry) => entry.path !== path);
    const projects = [...first, ...others];
    saveFileNow(file(), `${JSON.stringify({ projects }, null, 2)}\n`);
  }

  return {
    entries,
    find: (path: string) => entries().find((entry) => entry.path === path),
    putFirst: (entry: Entry) => change(entry.path, [entry]),
    remove: (path: string) => change(path, []),
  };
}
