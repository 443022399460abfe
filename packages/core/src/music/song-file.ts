import { PROJECT_ROW, type Rows, TABLES, type TableName, type Tables } from './rows.ts';

export const SONG_FORMAT = 'tessik-project';
export const SONG_VERSION = 1;

export type Values = Record<string, unknown>;

export const isValues = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** What a file holds beside the tables that this version knows, so that it is written back. */
export interface Foreign {
  fields: Values;
  tables: Values;
}

export interface SongFile {
  tables: Tables;
  foreign: Foreign;
}

/** Whether two values of a row hold the same, lists in their order. */
export function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b || Array.isArray(a) !== Array.isArray(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && sameValue(a[key as never], b[key as never]))
  );
}

const lines = new WeakMap<object, string>();

/** Rows are replaced, never changed, so each is put into words once. */
function lineOf(id: string, row: object): string {
  const known = lines.get(row);
  if (known) return known;
  const line = `${JSON.stringify(id)}: ${JSON.stringify(row)}`;
  lines.set(row, line);
  return line;
}

/** One row per line, in the order of their ids: so versions of a song can be compared. */
export function writeSong({ tables, foreign }: SongFile): string {
  const parts = TABLES.map((table) => {
    const rows = tables[table] as Record<string, Rows[TableName]>;
    const written = Object.keys(rows)
      .sort()
      .map((id) => lineOf(id, rows[id]!));
    return `"${table}": {${written.length > 0 ? `\n${written.join(',\n')}\n` : ''}}`;
  });
  const field = ([name, value]: [string, unknown]) => `${JSON.stringify(name)}: ${JSON.stringify(value)}`;
  parts.push(...Object.entries(foreign.tables).map(field));
  const head = [`"format": "${SONG_FORMAT}"`, `"version": ${SONG_VERSION}`, `"tables": {\n${parts.join(',\n')}\n}`];
  return `{\n${[...head, ...Object.entries(foreign.fields).map(field)].join(',\n')}\n}\n`;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** A song as far as it can be merged, its rows unchecked; nothing for any other file. */
export function parseSong(text: string): SongFile | undefined {
  const file = parsed(text);
  if (!isValues(file) || !isValues(file.tables)) return undefined;
  const { format, version, tables: stored, ...fields } = file;
  const tables = Object.fromEntries(TABLES.map((table) => [table, stored[table] ?? {}]));
  const isSong = format === SONG_FORMAT && version === SONG_VERSION && isValues(Object(tables.project)[PROJECT_ROW]);
  if (!isSong || !Object.values(tables).every((rows) => isValues(rows) && Object.values(rows).every(isValues)))
    return undefined;
  const others = Object.entries(stored).filter(([name]) => !(name in tables));
  return { tables: tables as unknown as Tables, foreign: { fields, tables: Object.fromEntries(others) } };
}
