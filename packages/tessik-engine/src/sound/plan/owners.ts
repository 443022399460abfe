import type { AutomationTarget, RowPatch, Rows, Tables } from '@lumivane/core/music';
import type { OwnedTable, Song } from '../../engine/index.ts';

export type RowsOf = Song['rowsOf'];

const ownerOfTarget = (target: AutomationTarget) => ('stripId' in target ? target.stripId : target.trackId);

const OWNERS: { [T in OwnedTable]: (row: Rows[T]) => string } = {
  clips: ({ trackId }) => trackId,
  audioClips: ({ trackId }) => trackId,
  notes: ({ clipId }) => clipId,
  lanes: ({ target }) => ownerOfTarget(target),
  controlPoints: ({ laneId }) => laneId,
};

/** The lookup for plain tables, which know of no owners. Goes through each table once. */
export function rowsIn(tables: Tables): RowsOf {
  const groups = new Map<OwnedTable, Map<string, unknown[]>>();
  return <T extends OwnedTable>(table: T, owner: string) => {
    let group = groups.get(table);
    if (!group) {
      group = Map.groupBy(Object.values(tables[table]) as Rows[T][], OWNERS[table] as (row: Rows[T]) => string);
      groups.set(table, group);
    }
    return (group.get(owner) ?? []) as Rows[T][];
  };
}

const NONE: string[] = [];

/** Undefined where only a look at everything tells: whom a row belonged to that is gone or has moved. */
function ownersOf(patch: RowPatch, tables: Tables): (string | undefined)[] | undefined {
  const { table, id } = patch;
  if (table === 'sections' || table === 'motifs' || table === 'fxTransitions') return NONE;
  if (table === 'tracks' || table === 'strips') return [id];
  const moved = patch.op === 'set' && ['trackId', 'clipId', 'laneId', 'target'].includes(patch.field);
  if (table === 'project' || patch.op === 'delete' || moved) return undefined;
  const row = tables[table][id];
  if (!row) return undefined;
  if (table === 'notes') return [tables.clips[(row as Rows['notes']).clipId]?.trackId];
  if (table === 'controlPoints') {
    const lane = tables.lanes[(row as Rows['controlPoints']).laneId];
    return [lane && ownerOfTarget(lane.target)];
  }
  return [(OWNERS[table] as (row: unknown) => string)(row)];
}

/** The tracks and strips that a change touches; undefined when it may be any of them. */
export function touchedBy(patches: readonly RowPatch[], tables: Tables): Set<string> | undefined {
  const touched = new Set<string>();
  for (const patch of patches) {
    const owners = ownersOf(patch, tables);
    if (!owners || owners.includes(undefined)) return undefined;
    for (const owner of owners) touched.add(owner!);
  }
  return touched;
}
