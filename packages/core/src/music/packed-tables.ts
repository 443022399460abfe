import { TABLES, type TableName, type Tables } from './rows.ts';

type Row = Record<string, unknown>;

/**
 * One field of many rows. Texts that come again and again stand once in `words`, and by their number in `values`; without
 * values it is the rows' own ids.
 */
interface Column {
  field: string;
  values?: unknown[];
  words?: string[];
}

/** Rows that follow each other and have the same fields in the same order. */
interface Run {
  ids: string[];
  columns: Column[];
}

/**
 * A song's tables on their way between two processes. A large song takes longer to cross than to be read there, and most
 * of its bytes are the names of fields.
 */
export type PackedTables = Record<TableName, Run[]>;

/** Tables whose rows are found by id, in their order. */
export type RowMaps = Record<TableName, Map<string, Row>>;

const forEachTable = <T>(make: (table: TableName) => T) =>
  Object.fromEntries(TABLES.map((table) => [table, make(table)])) as Record<TableName, T>;

function columnOf(field: string, values: unknown[], ids: string[]): Column {
  if (field === 'id' && values.every((value, at) => value === ids[at])) return { field };
  const words = new Map<string, number>();
  const numbers: number[] = [];
  for (const value of values) {
    if (typeof value !== 'string' || words.size * 2 > values.length) return { field, values };
    let number = words.get(value);
    if (number === undefined) {
      number = words.size;
      words.set(value, number);
    }
    numbers.push(number);
  }
  return { field, values: numbers, words: [...words.keys()] };
}

function hasFields(row: Row, fields: string[]): boolean {
  let count = 0;
  for (const field in row) if (field !== fields[count++]) return false;
  return count === fields.length;
}

function runsOf(rows: Record<string, Row>): Run[] {
  const runs: { ids: string[]; fields: string[]; values: unknown[][] }[] = [];
  let run = runs[0];
  for (const id in rows) {
    const row = rows[id]!;
    if (!run || !hasFields(row, run.fields)) {
      const fields = Object.keys(row);
      run = { ids: [], fields, values: fields.map(() => []) };
      runs.push(run);
    }
    const { ids, fields, values } = run;
    ids.push(id);
    for (let at = 0; at < fields.length; at++) values[at]!.push(row[fields[at]!]);
  }
  return runs.map(({ ids, fields, values }) => ({
    ids,
    columns: fields.map((field, at) => columnOf(field, values[at]!, ids)),
  }));
}

export const packTables = (tables: Tables): PackedTables =>
  forEachTable((table) => runsOf(tables[table] as unknown as Record<string, Row>));

export function unpackTables(packed: PackedTables): RowMaps {
  return forEachTable((table) => {
    const rows = new Map<string, Row>();
    for (const { ids, columns: given } of packed[table] ?? []) {
      // It would become the rows' prototype.
      const columns = given.filter(({ field }) => field !== '__proto__');
      const valueAt = ({ values = ids, words }: Column, at: number) =>
        words ? words[values[at] as number] : values[at];
      // Copies of one row are made faster than rows of which each gets its fields one by one.
      const first = Object.fromEntries(columns.map((column) => [column.field, valueAt(column, 0)]));
      const made = ids.map(() => ({ ...first }));
      for (const column of columns)
        for (let at = 1; at < ids.length; at++) made[at]![column.field] = valueAt(column, at);
      for (let at = 0; at < ids.length; at++) rows.set(ids[at]!, made[at]!);
    }
    return rows;
  });
}
