import {
  type AutomationTarget,
  buildBarMap,
  PROJECT_ROW,
  type ProjectRow,
  type RowName,
  type RowPatch,
  type Rows,
  type SongTime,
  sameValue,
  TABLES,
  type TableName,
  type Tables,
  type Timeline,
  tempoSegments,
} from '@lumivane/core/music';
import type { OwnedTable } from '../engine/index.ts';

/** One row before and after an edit; absent where it didn't exist. */
export interface RowChange {
  table: TableName;
  id: string;
  before?: object;
  after?: object;
}

export const emptyTables = (): Tables =>
  Object.fromEntries(TABLES.map((table) => [table, Object.create(null)])) as unknown as Tables;

const ownerOfTarget = (target: AutomationTarget): string => ('stripId' in target ? target.stripId : target.trackId);

const OWNERS: { [T in OwnedTable]: (row: Rows[T]) => string } = {
  clips: (row) => row.trackId,
  audioClips: (row) => row.trackId,
  notes: (row) => row.clipId,
  lanes: (row) => ownerOfTarget(row.target),
  controlPoints: (row) => row.laneId,
};

const ownerOf = (table: OwnedTable, row: Rows[OwnedTable]): string =>
  (OWNERS[table] as (row: Rows[OwnedTable]) => string)(row);

const isOwned = (table: TableName): table is OwnedTable => table in OWNERS;

/**
 * The tables of a song. Every change goes through `put` and `remove`, which note what was there before: so a failed edit
 * is taken back, and a successful one knows its patches, without looking at any other row.
 */
export class Store {
  readonly tables: Tables;
  /** By table and owner, each made at its first use: who opens a large song sees it before anything needs them. */
  private readonly owned = new Map<OwnedTable, Map<string, Set<string>>>();
  private timed?: SongTime & { timeline: Timeline };
  /** Whether the rows that the running command touches were there before it. */
  private readonly inCommand = new Map<string, boolean>();
  private touched = new Map<string, RowChange>();

  constructor(tables: Tables) {
    this.tables = tables;
  }

  get project(): ProjectRow {
    return this.tables.project[PROJECT_ROW];
  }

  /** Made anew only when the timeline has changed. */
  get time(): SongTime {
    const { timelineMap, metadata } = this.project;
    if (this.timed?.timeline !== timelineMap) {
      const bars = buildBarMap(timelineMap, metadata.ppq);
      this.timed = { timeline: timelineMap, bars, tempo: tempoSegments(timelineMap, bars), ppq: metadata.ppq };
    }
    return this.timed;
  }

  get<T extends TableName>(table: T, id: string): Rows[T] | undefined {
    return this.tables[table][id] as Rows[T] | undefined;
  }

  rowsOf<T extends OwnedTable>(table: T, owner: string): Rows[T][] {
    const rows: Rows[T][] = [];
    for (const id of this.ownersIn(table).get(owner) ?? []) rows.push(this.tables[table][id] as Rows[T]);
    return rows;
  }

  put<T extends TableName>(table: T, id: string, row: Rows[T]): void {
    this.write(table, id, row);
  }

  remove(table: TableName, id: string): void {
    if (this.get(table, id)) this.write(table, id, undefined);
  }

  /** The rows that one command has made and deleted; called after each. */
  takeOutput(): { created: RowName[]; deleted: RowName[] } {
    const created: RowName[] = [];
    const deleted: RowName[] = [];
    for (const [key, existed] of this.inCommand) {
      const { table, id } = this.touched.get(key) as RowChange;
      const exists = this.get(table, id) !== undefined;
      if (exists !== existed) (exists ? created : deleted).push({ table, id });
    }
    this.inCommand.clear();
    return { created, deleted };
  }

  /** What has changed since the last call, without rows that are as they were. */
  takeChanges(): RowChange[] {
    const changes: RowChange[] = [];
    for (const change of this.touched.values()) {
      const after = this.get(change.table, change.id);
      if (!sameValue(change.before, after)) changes.push({ ...change, ...(after && { after }) });
    }
    this.forget();
    return changes;
  }

  /** Rows touched since the last `takeChanges`. */
  pending(): Iterable<RowChange> {
    return this.touched.values();
  }

  /** Takes everything back since the last `takeChanges`. */
  rollBack(): void {
    for (const { table, id, before } of [...this.touched.values()]) this.write(table, id, before);
    this.forget();
  }

  /** Puts rows where undo or redo wants them. */
  apply(changes: readonly RowChange[], way: 'undo' | 'redo'): void {
    for (const { table, id, before, after } of changes) this.write(table, id, way === 'undo' ? before : after);
    this.forget();
  }

  private forget(): void {
    this.touched = new Map();
    this.inCommand.clear();
  }

  private write(table: TableName, id: string, row: object | undefined): void {
    const before = this.get(table, id);
    const key = `${table}/${id}`;
    if (!this.touched.has(key)) this.touched.set(key, { table, id, ...(before && { before }) });
    if (!this.inCommand.has(key)) this.inCommand.set(key, before !== undefined);
    if (isOwned(table) && this.owned.has(table)) {
      if (before) this.unlink(table, before as Rows[OwnedTable]);
      if (row) this.link(table, row as Rows[OwnedTable]);
    }
    const rows = this.tables[table] as Record<string, object>;
    if (row) rows[id] = row;
    else delete rows[id];
  }

  private ownersIn(table: OwnedTable): Map<string, Set<string>> {
    let owners = this.owned.get(table);
    if (!owners) {
      owners = new Map();
      this.owned.set(table, owners);
      for (const row of Object.values(this.tables[table])) this.link(table, row as Rows[OwnedTable]);
    }
    return owners;
  }

  private link(table: OwnedTable, row: Rows[OwnedTable]): void {
    const owners = this.ownersIn(table);
    const owner = ownerOf(table, row);
    const ids = owners.get(owner);
    if (ids) ids.add(row.id);
    else owners.set(owner, new Set([row.id]));
  }

  private unlink(table: OwnedTable, row: Rows[OwnedTable]): void {
    const owners = this.ownersIn(table);
    const owner = ownerOf(table, row);
    const ids = owners.get(owner);
    ids?.delete(row.id);
    if (ids?.size === 0) owners.delete(owner);
  }
}

/** The patches that bring a copy from one side of the changes to the other; unchanged fields are left out. */
export function patchesOf(changes: readonly RowChange[], way: 'undo' | 'redo'): RowPatch[] {
  return changes.flatMap(({ table, id, before, after }): RowPatch[] => {
    const from = (way === 'undo' ? after : before) as Record<string, unknown> | undefined;
    const to = (way === 'undo' ? before : after) as Record<string, unknown> | undefined;
    if (!to) return [{ table, id, op: 'delete' }];
    if (!from) return [{ table, id, op: 'insert', row: to }];
    const fields = new Set([...Object.keys(from), ...Object.keys(to)]);
    return [...fields]
      .filter((field) => !sameValue(from[field], to[field]))
      .map((field) => ({ table, id, op: 'set', field, value: to[field] ?? null }));
  });
}
