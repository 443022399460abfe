import { isRecord } from '@lumivane/core/formats';
import {
  type AudioClipRow,
  type AutomationTarget,
  type ClipRow,
  type ControlPointRow,
  type LaneRow,
  type NoteRow,
  PROJECT_ROW,
  type ProjectRow,
  type StripRow,
  sameValue,
  type TableName,
} from '@lumivane/core/music';
import type { RowChange } from './store.ts';

type Fields = Record<string, unknown>;
type RowOf = (table: TableName, id: string) => object | undefined;

const keyOf = ({ table, id }: RowChange) => `${table}/${id}`;
const targetOf = (target: AutomationTarget) => ('stripId' in target ? target.stripId : target.trackId);
const routing = ({ output, sends, inserts }: StripRow) => ({ output, sends, inserts });

/**
 * The parts of the song that a step is about: tracks by their ids, and what has no track by the table's name. Rows that
 * the song no longer has are looked up in the steps themselves.
 */
function areasOf(changes: readonly RowChange[], rowOf: RowOf): Set<string> {
  const areas = new Set<string>();
  const trackOfClip = (id: string) => (rowOf('clips', id) as ClipRow | undefined)?.trackId ?? id;
  const trackOfLane = (id: string) => {
    const lane = rowOf('lanes', id) as LaneRow | undefined;
    return lane ? targetOf(lane.target) : id;
  };
  for (const { table, id, before, after } of changes) {
    for (const row of [before, after]) {
      if (!row || table === 'project') continue;
      if (table === 'tracks' || table === 'strips') areas.add(id);
      else if (table === 'clips' || table === 'audioClips') areas.add((row as ClipRow | AudioClipRow).trackId);
      else if (table === 'notes') areas.add(trackOfClip((row as NoteRow).clipId));
      else if (table === 'lanes') areas.add(targetOf((row as LaneRow).target));
      else if (table === 'controlPoints') areas.add(trackOfLane((row as ControlPointRow).laneId));
      else areas.add(table);
    }
    const isRouted = table === 'strips' && before && after;
    if (isRouted && !sameValue(routing(before as StripRow), routing(after as StripRow))) areas.add('routing');
    if (table === 'project') {
      const [old = {}, now = {}] = [before, after].map((row) => (row as ProjectRow | undefined)?.mixer?.strips);
      for (const strip of Object.keys({ ...old, ...now })) if (!sameValue(old[strip], now[strip])) areas.add(strip);
    }
  }
  return areas;
}

const CONFLICT = Symbol('conflict');
const OWN = `project/${PROJECT_ROW}`;

/** What a later change makes of `from`, when it was made to `between`. */
function transplant(from: unknown, between: unknown, to: unknown): unknown {
  if (sameValue(between, to)) return from;
  if (sameValue(from, between)) return to;
  if (!isRecord(from) || !isRecord(between) || !isRecord(to)) return CONFLICT;
  const moved: Fields = {};
  for (const name of new Set([...Object.keys(from), ...Object.keys(to)])) {
    const value = transplant(from[name], between[name], to[name]);
    if (value === CONFLICT) return CONFLICT;
    if (value !== undefined) moved[name] = value;
  }
  return moved;
}

/** The last bar that rows stand in. Where sound ends depends on the tempo, so it may be anywhere. */
function lastBarOf(changes: readonly RowChange[], side: 'before' | 'after' = 'after'): number {
  const bars = changes.flatMap(({ table, [side]: row }) => {
    if (!row || table === 'project') return [];
    if (table === 'audioClips' || table === 'controlPoints') return [Number.POSITIVE_INFINITY];
    const { endBar = 0, bar = 0, atBar = 0 } = row as { endBar?: number; bar?: number; atBar?: number };
    return [endBar, bar, atBar];
  });
  return Math.max(0, ...bars);
}

/** The song's own row without an earlier step: the tracks that it has added go, and its length, if nothing needs that. */
function transplantProject(from: ProjectRow, between: ProjectRow, to: ProjectRow, lastBar: number): unknown {
  const bars = [from, between, to].map(({ timelineMap }) => timelineMap.totalBars);
  // Nothing lies behind the song's end.
  const isRoom = Math.min(lastBar, bars[2]!) <= bars[0]!;
  const totalBars = bars[1] === bars[2] && isRoom ? bars[0]! : bars[2]!;
  const lasting = (row: ProjectRow, trackOrder: string[]) => ({
    ...row,
    trackOrder,
    timelineMap: { ...row.timelineMap, totalBars },
  });
  const known = new Set(from.trackOrder);
  const hasOnlyAdded = sameValue(
    between.trackOrder.filter((id) => known.has(id)),
    from.trackOrder,
  );
  if (!hasOnlyAdded) return sameValue(between.trackOrder, to.trackOrder) ? transplant(from, between, to) : CONFLICT;
  const added = new Set(between.trackOrder.filter((id) => !known.has(id)));
  const order = to.trackOrder.filter((id) => !added.has(id));
  return transplant(lasting(from, order), lasting(between, order), lasting(to, order));
}

const mentions = (value: unknown, ids: ReadonlySet<string>): boolean => {
  if (typeof value === 'string') return ids.has(value);
  if (typeof value !== 'object' || value === null) return false;
  return Object.entries(value).some(([name, one]) => ids.has(name) || mentions(one, ids));
};

/**
 * Two steps in the other order, with the same song at the end: first the later one, as it would have been without the
 * earlier one. Nothing when they have to do with each other.
 */
export function swapped(
  earlier: readonly RowChange[],
  later: readonly RowChange[],
  present: RowOf,
): { first: RowChange[]; second: RowChange[] } | undefined {
  const gone = new Map([...earlier, ...later].map((change) => [keyOf(change), change.after ?? change.before]));
  const rowOf: RowOf = (table, id) => present(table, id) ?? gone.get(`${table}/${id}`);
  if (!areasOf(earlier, rowOf).isDisjointFrom(areasOf(later, rowOf))) return undefined;

  const second = new Map(earlier.map((change) => [keyOf(change), change]));
  const first = later.filter(({ table }) => table !== 'project');
  // Steps that are about different parts share no other row than the song's own.
  if (first.some((change) => second.has(keyOf(change)))) return undefined;
  const mine = second.get(OWN);
  const theirs = later.find(({ table }) => table === 'project');
  const [long = 0, short = 0] = [theirs?.before, theirs?.after].map(
    (row) => (row as ProjectRow | undefined)?.timelineMap.totalBars,
  );
  // What the earlier one has taken away must still fit when it comes back.
  if (short < long && lastBarOf(earlier, 'before') > short) return undefined;
  if (!mine) first.push(...(theirs ? [theirs] : []));
  else {
    const [from, between] = [mine.before, mine.after] as [ProjectRow, ProjectRow];
    const to = (theirs?.after ?? between) as ProjectRow;
    const moved = transplantProject(from, between, to, lastBarOf(first));
    if (moved === CONFLICT) return undefined;
    if (!sameValue(from, moved))
      first.push({ table: 'project', id: PROJECT_ROW, before: from, after: moved as object });
    second.set(OWN, { table: 'project', id: PROJECT_ROW, before: moved as object, after: to });
  }
  const made = new Set(earlier.flatMap(({ id, before, table }) => (before || table === 'notes' ? [] : [id])));
  if (first.some(({ after }) => mentions(after, made))) return undefined;
  return { first, second: [...second.values()] };
}

const LEADS = new Set<TableName>(['project', 'motifs', 'sections']);

/** Whether a step that was taken back can come again as it is after one from elsewhere. */
export function isApart(undone: readonly RowChange[], foreign: readonly RowChange[], present: RowOf): boolean {
  const both = [undone, foreign];
  // What notes are made from, or where their bars begin.
  if (both.some((changes) => changes.some(({ table }) => LEADS.has(table)))) return false;
  const [own, theirs] = both.map((changes) => {
    const gone = new Map(changes.map((change) => [keyOf(change), change.after ?? change.before]));
    return areasOf(changes, (table, id) => present(table, id) ?? gone.get(`${table}/${id}`));
  }) as [Set<string>, Set<string>];
  const needs = (changes: readonly RowChange[], others: readonly RowChange[]) => {
    const deleted = new Set(others.flatMap(({ id, after }) => (after ? [] : [id])));
    return (
      deleted.size > 0 && changes.some(({ before, after }) => mentions(before, deleted) || mentions(after, deleted))
    );
  };
  return own.isDisjointFrom(theirs) && !needs(undone, foreign) && !needs(foreign, undone);
}
