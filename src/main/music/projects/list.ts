import { readFileSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { saveFileNow, setAside } from '../../save/index.ts';

export interface Entry {
  path: string;
  title: string;
  /** In milliseconds since the epoch. */
  opened: number;
}

export const PROJECT_EXT = '.tessik.json';

export const isProjectName = (path: string): boolean => path.toLowerCase().endsWith(PROJECT_EXT);
export const titleOf = (path: string): string => basename(path).slice(0, -PROJECT_EXT.length);

function entryOf(value: unknown): Entry[] {
  const { path, title, opened } = (value ?? {}) as Record<string, unknown>;
  if (typeof path !== 'string' || path === '') return [];
  return [{ path: resolve(path), title: String(title ?? titleOf(path)), opened: Number(opened) || 0 }];
}

function read(file: string): { entries: Entry[]; damaged: boolean } {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    return { entries: [], damaged: (error as NodeJS.ErrnoException).code !== 'ENOENT' };
  }
  try {
    return { entries: JSON.parse(text).projects.flatMap(entryOf), damaged: false };
  } catch {
    return { entries: [], damaged: true };
  }
}

/** The projects that were opened here, the latest first. */
export function storedList(file: () => string) {
  const entries = (): Entry[] => read(file()).entries;

  function change(path: string, first: Entry[]): void {
    const { entries, damaged } = read(file());
    if (damaged) setAside(file());
    const projects = [...first, ...entries.filter((entry) => entry.path !== path)];
    saveFileNow(file(), `${JSON.stringify({ projects }, null, 2)}\n`);
  }

  return {
    entries,
    find: (path: string) => entries().find((entry) => entry.path === path),
    putFirst: (entry: Entry) => change(entry.path, [entry]),
    remove: (path: string) => change(path, []),
  };
}
