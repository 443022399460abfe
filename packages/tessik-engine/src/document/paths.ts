import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { Command, Tables } from '@lumivane/core/music';
import { emptyTables } from './store.ts';

const isPathField = (name: string) => /(^p|P)ath$/.test(name);

/** A path as a project in `folder` writes it: relative within the folder, with `/`, else absolute. */
export function pathFor(folder: string, path: string): string {
  const inside = relative(folder, path);
  if (inside === '' || inside.startsWith('..') || isAbsolute(inside)) return path;
  return sep === '/' ? inside : inside.split(sep).join('/');
}

function mapped(value: unknown, change: (path: string) => string): unknown {
  if (Array.isArray(value)) return value.map((one) => mapped(one, change));
  if (typeof value !== 'object' || value === null) return value;
  // What lies in a pack of the library has its place there.
  if ('packId' in value) return value;
  const fields = Object.entries(value).map(([name, one]) => [
    name,
    typeof one === 'string' && isPathField(name) ? change(one) : mapped(one, change),
  ]);
  return Object.fromEntries(fields);
}

const NAMES_FILES = new Set<Command['cmd']>([
  'addAudioClip',
  'addInsert',
  'addTrack',
  'mixer',
  'setMetadata',
  'updateAudioClip',
  'updateInsert',
  'updateTrack',
]);

/** A command whose files within the project are named from its folder, so that the song can be moved with them. */
export const withOwnPaths = (command: Command, folder: string): Command =>
  NAMES_FILES.has(command.cmd)
    ? (mapped(command, (path) => (isAbsolute(path) ? pathFor(folder, path) : path)) as Command)
    : command;

/** The tables for a project in another folder: what they name stays where it is. */
export function withPathsFrom(tables: Tables, from: string, to: string): Tables {
  const change = (path: string) => pathFor(to, resolve(from, join(path)));
  const next = emptyTables();
  for (const [table, rows] of Object.entries(tables)) Object.assign(next[table as keyof Tables], mapped(rows, change));
  return next;
}
