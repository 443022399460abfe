/*
 * Holds the tables of a song and tells subscribers what changed in them. `load` replaces all rows,
 * `apply` takes the engine's patches one version after another, and previews lie over the rows
 * without altering them. A change is gathered in a `MirrorChange`: `#touch` records each row as it
 * was and as it is now, then `#publish` raises the revisions and tells the subscribers once at the
 * end. Rows are replaced and not altered in place; the cached lists, merged previews and bar map
 * all depend on that.
 */
import {
  type BarMap,
  barAt,
  buildBarMap,
  DEFAULT_PPQ,
  type PatchEvent,
  PROJECT_ROW,
  type ProjectRow,
  type ProjectSnapshot,
  type RowMaps,
  type RowName,
  type RowPatch,
  type Rows,
  TABLES,
  type TableName,
  type Tables,
} from '@lumivane/core/music';
import { type MirrorChange, markTrack, newChange, rowKey } from './change.ts';
import { SortedRows } from './sorted-rows.ts';
import { type ChangeListener, Subscribers } from './subscribers.ts';

type Row = Record<string, unknown>;

interface Overlay {
  table: TableName;
  id: string;
  fields: Row;
  /** The row with the fields over it, and the row it was made from. */
  merged?: { base: Row; row: Row };
}

/**
 * Calls `make` anew for each table, so that no two share one map.
 */
const forEachTable = <T>(make: (table: TableName) => T) =>
  Object.fromEntries(TABLES.map((table) => [table, make(table)])) as Record<TableName, T>;

/**
 * Gives an order that is the same on every machine, unlike one by language: `n20` comes before
 * `n3`.
 */
const inCodeUnits = (one: string, other: string): number => (one < other ? -1 : Number(one > other));

/** Moves an id from one entry of an index to another; either may be missing. */
function move(index: Map<string, Set<string>>, id: string, from: unknown, to: unknown): void {
  // An unchanged entry is left alone, so the id also keeps its place in the order.
  if (from === to) return;
  const left = index.get(from as string);
  left?.delete(id);
  // Drops empty sets, so that the keys are just the entries that hold something; `addNotes` goes
  // over them.
  if (left?.size === 0) index.delete(from as string);
  // A deleted row has no new entry and is only taken out.
  if (typeof to !== 'string') return;
  const joined = index.get(to);
  if (joined) joined.add(id);
  else index.set(to, new Set([id]));
}

/**
 * A copy of an open song's tables, kept in step by the engine's patches. Rows and lists stay the same objects until
 * they change, so views can compare them by identity.
 */
export class ProjectMirror {
  /** The song's version that the rows show; -1 before the first snapshot. */
  version = -1;
  /** Grows with every change. */
  revision = 0;

  readonly #tables = forEachTable(() => new Map<string, Row>());
  readonly #tableRevisions = forEachTable(() => 0);
  readonly #trackRevisions = new Map<string, number>();
  /**
   * How often everything was loaded. It is part of each track's revision.
   */
  #resets = 0;

  /**
   * These indexes follow the rows as the engine holds them, not what a preview lays over them.
   */
  readonly #clipsOfTrack = new Map<string, Set<string>>();
  readonly #notesOfClip = new Map<string, Set<string>>();
  /**
   * The bars of audio clips as the patches gave them; a clip without an entry counts for its whole
   * track.
   */
  readonly #audioBars = new Map<string, [number, number]>();
  readonly #overlays = new Map<string, Overlay>();
  readonly #sorted = new Map<TableName, SortedRows<Row>>();
  /**
   * The bar map with the project row it was built from. Another row object makes it out of date.
   */
  #bars?: { project: Partial<ProjectRow> | undefined; map: BarMap };

  readonly #subscribers = new Subscribers();

  /** The row as it shows, with what a drag lays over it. */
  getRow<T extends TableName>(table: T, id: string): Rows[T] | undefined {
    return this.#shown(table, id) as Rows[T] | undefined;
  }

  /** The row as the engine holds it. */
  getBaseRow<T extends TableName>(table: T, id: string): Rows[T] | undefined {
    return this.#tables[table].get(id) as Rows[T] | undefined;
  }

  getField<T extends TableName, F extends keyof Rows[T]>(table: T, id: string, field: F): Rows[T][F] | undefined {
    return this.getRow(table, id)?.[field];
  }

  has = (table: TableName, id: string): boolean => this.#tables[table].has(id);
  size = (table: TableName): number => this.#tables[table].size;
  ids = (table: TableName): string[] => [...this.#tables[table].keys()];

  /** All rows by id; the same list until the table changes. */
  list<T extends TableName>(table: T): readonly Rows[T][] {
    let sorted = this.#sorted.get(table);
    if (!sorted) {
      // Reads each row through `#shown`, so lists hold the same merged objects as `getRow`.
      sorted = new SortedRows(this.#tables[table].keys(), (id) => this.#shown(table, id));
      this.#sorted.set(table, sorted);
    }
    return sorted.list as unknown as readonly Rows[T][];
  }

  trackOrder(): readonly string[] {
    return this.#project?.trackOrder ?? [];
  }

  clipIdsOfTrack = (track: string): string[] => [...(this.#clipsOfTrack.get(track) ?? [])];
  noteIdsOfClip = (clip: string): string[] => [...(this.#notesOfClip.get(clip) ?? [])];

  /** The track's notes that begin in these bars, the last one included. */
  notesInBars(track: string, first: number, last: number): Rows['notes'][] {
    const found: Rows['notes'][] = [];
    for (const clipId of this.#clipsOfTrack.get(track) ?? []) {
      const clip = this.getRow('clips', clipId);
      // Passes over clips that lie wholly outside. Both of a clip's bars belong to it, so one from
      // 1 to 8 is searched for bars 8 to 9.
      if (!clip || clip.endBar < first || clip.startBar > last) continue;
      for (const noteId of this.#notesOfClip.get(clipId) ?? []) {
        const note = this.getRow('notes', noteId);
        if (note && note.bar >= first && note.bar <= last) found.push(note);
      }
    }
    return found;
  }

  barOfTick(tick: number): number {
    const project = this.#project;
    // Patches replace the project row, so comparing the object is enough. Without a project there
    // is a single bar, and a missing or zero resolution falls back to the default.
    if (!this.#bars || this.#bars.project !== project) {
      const timeline = project?.timelineMap ?? { totalBars: 1, meterChanges: [] };
      this.#bars = { project, map: buildBarMap(timeline, project?.metadata?.ppq || DEFAULT_PPQ) };
    }
    return barAt(this.#bars.map, tick).bar;
  }

  /** Everything, each table's rows by id: equal for two mirrors that show the same song. */
  toTables(): Record<TableName, Record<string, Row>> {
    // Takes the rows without previews, and sorts them because maps keep the order in which rows
    // came in.
    return forEachTable((table) =>
      Object.fromEntries([...this.#tables[table]].sort(([one], [other]) => inCodeUnits(one, other))),
    );
  }

  tableRevision = (table: TableName): number => this.#tableRevisions[table];
  /**
   * A load does not list the tracks it touched, so it counts for all of them: 3 changes and 2
   * loads give 5. The number never falls, even when a track is gone.
   */
  trackRevision = (track: string): number => (this.#trackRevisions.get(track) ?? 0) + this.#resets;

  /** Takes over the rows of the snapshot. */
  load({ version, tables }: Omit<ProjectSnapshot, 'tables'> & { tables: Partial<Tables | RowMaps> }): void {
    for (const table of TABLES) {
      // A table missing from the snapshot ends up empty.
      this.#tables[table] = rowsIn(tables[table]);
      this.#tableRevisions[table]++;
    }
    // The sorted lists took their ids from the old rows and must be built anew. Previews stay and
    // are merged with the new rows when read.
    for (const index of [this.#sorted, this.#clipsOfTrack, this.#notesOfClip, this.#audioBars]) index.clear();
    for (const [id, { trackId }] of this.#tables.clips) move(this.#clipsOfTrack, id, undefined, trackId);
    for (const [id, { clipId }] of this.#tables.notes) move(this.#notesOfClip, id, undefined, clipId);
    this.version = version;
    // The table revisions were raised above, so this goes past `#publish`.
    this.#notify(newChange({ reset: true }));
  }

  /** Takes over the notes of a song that was loaded without them. */
  addNotes(notes: Tables['notes'] | RowMaps['notes']): void {
    this.#tables.notes = rowsIn(notes);
    this.#sorted.delete('notes');
    // Adds to the index without clearing it, which relies on no notes having been there before.
    for (const [id, { clipId }] of this.#tables.notes) move(this.#notesOfClip, id, undefined, clipId);
    const change = newChange();
    change.tables.add('notes');
    // Notes may now be anywhere, so each track that has clips is marked as a whole.
    for (const track of this.#clipsOfTrack.keys()) markTrack(change, track);
    this.#publish(change);
  }

  /** Whether the patch is in, was there already, or a snapshot must be loaded. */
  apply(event: PatchEvent): 'applied' | 'ignored' | 'resync' {
    // The checks go in this order: at version 4, a patch to 4 is old news, one from 4 to 5 fits,
    // and one from 5 to 6 shows that one was lost.
    if (this.version < 0 || event.resync) return 'resync';
    if (event.version <= this.version) return 'ignored';
    if (event.baseVersion !== this.version) return 'resync';
    const change = newChange({ byAgent: event.actor.kind === 'agent' });
    try {
      // The order matters, as a note finds its track through its clip, which may come earlier in
      // the same patch.
      for (const patch of event.patches) this.#applyRow(patch, event.barsOf ?? {}, change);
      this.version = event.version;
      return 'applied';
    } catch {
      // Rows changed before the failure stay changed, but the version does not move; the caller
      // has to load a snapshot.
      return 'resync';
    } finally {
      // Runs before the result reaches the caller and also after a failure, so views hear of the
      // rows that did change. The version is already set by then.
      this.#publish(change);
    }
  }

  /** Lays values over a row until they are cleared; patches change what lies below. */
  setPreview<T extends TableName>(table: T, id: string, fields: Partial<Rows[T]>): void {
    const change = newChange();
    // Touched before and after, so that a note dragged from bar 2 to bar 6 reaches the views of
    // both bars.
    this.#touch(table, id, this.#shown(table, id), change);
    const former = this.#overlays.get(rowKey(table, id))?.fields;
    // Later values are added to earlier ones of the same row. The new overlay has no merged row
    // yet, so the next read makes one.
    this.#overlays.set(rowKey(table, id), { table, id, fields: { ...former, ...fields } });
    this.#touch(table, id, this.#shown(table, id), change);
    this.#publish(change);
  }

  clearPreview(rows: readonly RowName[] = [...this.#overlays.values()]): void {
    const change = newChange();
    for (const { table, id } of [...rows]) {
      if (!this.#overlays.has(rowKey(table, id))) continue;
      this.#touch(table, id, this.#shown(table, id), change);
      this.#overlays.delete(rowKey(table, id));
      this.#touch(table, id, this.#tables[table].get(id), change);
    }
    // Clearing what has no preview tells nobody.
    if (change.rows.size > 0) this.#publish(change);
  }

  hasPreview = (): boolean => this.#overlays.size > 0;

  subscribe = (listener: ChangeListener) => this.#subscribers.toAll(listener);
  subscribeTable = (table: TableName, listener: ChangeListener) => this.#subscribers.toTable(table, listener);
  subscribeRow = (table: TableName, id: string, listener: ChangeListener) =>
    this.#subscribers.toRow(table, id, listener);
  subscribeTrack = (track: string, listener: ChangeListener) =>
    this.#subscribers.toBars(track, Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY, listener);
  /** Hears of the track's changes that reach into these bars. */
  subscribeBars = (track: string, first: number, last: number, listener: ChangeListener) =>
    this.#subscribers.toBars(track, first, last, listener);

  get #project(): Partial<ProjectRow> | undefined {
    return this.#shown('project', PROJECT_ROW) as Partial<ProjectRow> | undefined;
  }

  #shown(table: TableName, id: string): Row | undefined {
    const base = this.#tables[table].get(id);
    // With no preview at all, reading a row skips building its key. A preview of a missing row
    // shows nothing.
    const overlay = this.#overlays.size > 0 && base && this.#overlays.get(rowKey(table, id));
    if (!overlay) return base;
    // Merges again only when the row below was replaced, so that repeated reads give the same
    // object.
    if (overlay.merged?.base !== base) overlay.merged = { base, row: { ...base, ...overlay.fields } };
    return overlay.merged.row;
  }

  #applyRow(patch: RowPatch, barsOf: Record<string, [number, number]>, change: MirrorChange): void {
    const { table, id } = patch;
    // Only the mirror's own tables count; a name such as `constructor` would otherwise find
    // something inherited.
    const rows = Object.hasOwn(this.#tables, table) && this.#tables[table];
    if (!rows) throw new Error(`没有这张表：${table}`);
    const former = rows.get(id);
    // An insert over a held row, or a change to a missing one, means that the mirror has lost
    // step. `apply` turns the error into a resync.
    if (patch.op === 'insert' && former) throw new Error(`${table}/${id} 已经有了`);
    if (patch.op !== 'insert' && !former) throw new Error(`${table}/${id} 不存在`);

    const row = patched(former, patch);
    // Must come before the row and the indexes change, as the old place is worked out from them.
    this.#touch(table, id, former, change);
    if (row) rows.set(id, row);
    else rows.delete(id);
    // Must come before the second touch, which reads an audio clip's new bars from the index.
    this.#keepIndexes(patch, former, row, barsOf[rowKey(table, id)]);
    this.#touch(table, id, row, change);
  }

  #keepIndexes({ table, id }: RowName, former: Row | undefined, row: Row | undefined, bars?: [number, number]): void {
    if (table === 'clips') move(this.#clipsOfTrack, id, former?.trackId, row?.trackId);
    if (table === 'notes') move(this.#notesOfClip, id, former?.clipId, row?.clipId);
    if (table !== 'audioClips') return;
    // The bars are replaced with each patch of the clip; a patch without any leaves it without an
    // entry.
    if (row && bars) this.#audioBars.set(id, bars);
    else this.#audioBars.delete(id);
  }

  /** Notes what a change of this row, as it was or is now, concerns. */
  #touch(table: TableName, id: string, row: Row | undefined, change: MirrorChange): void {
    change.tables.add(table);
    change.rows.add(rowKey(table, id));
    this.#sorted.get(table)?.touch(id);
    // The marks of a track join into one span: a note going from bar 8 to bar 9 marks 8 to 9. A
    // row without a track marks nothing.
    if (row) markTrack(change, ...this.#placeOf(table, id, row));
  }

  /** The track that a row belongs to, and its bars there if it has any. */
  #placeOf(table: TableName, id: string, row: Row): [track: unknown, bars?: readonly [number, number]] {
    switch (table) {
      case 'tracks':
      case 'strips':
        // The row's id is also the track's id, and without bars the whole track counts.
        return [id];
      case 'clips':
        return [row.trackId, [row.startBar as number, row.endBar as number]];
      case 'notes': {
        const clip = this.#tables.clips.get(row.clipId as string);
        // A note begins in one bar, so that is both the first and the last. If its clip is gone
        // there is no track to mark.
        return [clip?.trackId, [row.bar as number, row.bar as number]];
      }
      case 'audioClips':
        return [row.trackId, this.#audioBars.get(id)];
      case 'lanes':
        return [trackOf(row)];
      case 'controlPoints': {
        const track = trackOf(this.#tables.lanes.get(row.laneId as string));
        // A point that has lost its tick cannot be placed, so the whole track counts.
        if (typeof row.tick !== 'number') return [track];
        const bar = this.barOfTick(row.tick);
        return [track, [bar, bar]];
      }
      default:
        return [undefined];
    }
  }

  #publish(change: MirrorChange): void {
    for (const table of change.tables) this.#tableRevisions[table]++;
    this.#notify(change);
  }

  #notify(change: MirrorChange): void {
    // All counters go up before anyone is told, so a listener that compares revisions already sees
    // the new ones.
    this.revision++;
    if (change.reset) this.#resets++;
    for (const track of change.tracks.keys()) {
      this.#trackRevisions.set(track, (this.#trackRevisions.get(track) ?? 0) + 1);
    }
    this.#subscribers.tell(change);
  }
}

const rowsIn = (given: Map<string, Row> | Tables[TableName] = {}): Map<string, Row> =>
  given instanceof Map ? given : new Map(Object.entries<object>(given) as [string, Row][]);

function patched(row: Row | undefined, patch: RowPatch): Row | undefined {
  // The row from the patch itself becomes the held row.
  if (patch.op === 'insert') return patch.row;
  if (patch.op === 'delete') return undefined;
  // A copy, since views and caches tell a changed row by its being another object. Fields that are
  // not set keep their values as they are.
  const next = { ...row };
  if (patch.value === null) delete next[patch.field];
  else next[patch.field] = patch.value;
  return next;
}

function trackOf(lane: Row | undefined): unknown {
  const target = lane?.target as Row | undefined;
  // A lane can name its track directly or by the strip it steers. Without a target there is no
  // track.
  return target?.trackId ?? target?.stripId;
}
