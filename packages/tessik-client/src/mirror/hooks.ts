/*
 * Builds hooks on a view layer that is handed in, so nothing here imports one. Each hook pairs a
 * subscription, which says when to look again, with a snapshot, which says what to compare; a view
 * draws again only when its snapshot is another value. This relies on the mirror giving back the
 * same rows and lists until they change.
 */
import type { Rows, TableName } from '@lumivane/core/music';
import type { ProjectMirror } from './mirror.ts';

/**
 * Starts listening and gives back the function that ends it.
 */
type Subscribe = (changed: () => void) => () => void;

/** What the view layer offers for reading from outside of it. */
export interface ViewLayer {
  /**
   * `snapshot` must give the same value until something changes. A new object at each call would
   * count as a change each time.
   */
  useSyncExternalStore<T>(subscribe: Subscribe, snapshot: () => T): T;
  useCallback(callback: Subscribe, dependencies: readonly unknown[]): Subscribe;
}

interface WithState<State> {
  readonly state: State;
  onState(listener: () => void): () => void;
}

interface WithStatus<Status> {
  readonly status: Status;
  onStatus(listener: () => void): () => void;
}

/** Binds views to rows, tables, tracks and connections: each draws again only when its own part has changed. */
export function createMirrorHooks({ useSyncExternalStore, useCallback }: ViewLayer) {
  return {
    useRow<T extends TableName>(mirror: ProjectMirror, table: T, id: string): Rows[T] | undefined {
      // Keeps `subscribe` the same function between draws; a new one would make the view leave and
      // join again at each draw.
      const subscribe = useCallback((changed) => mirror.subscribeRow(table, id, changed), [mirror, table, id]);
      return useSyncExternalStore(subscribe, () => mirror.getRow(table, id));
    },
    useField<T extends TableName, F extends keyof Rows[T]>(
      mirror: ProjectMirror,
      table: T,
      id: string,
      field: F,
    ): Rows[T][F] | undefined {
      const subscribe = useCallback((changed) => mirror.subscribeRow(table, id, changed), [mirror, table, id]);
      // The listener hears of the whole row, but only this field is compared: a note's new
      // velocity does not redraw a view of its bar.
      return useSyncExternalStore(subscribe, () => mirror.getField(table, id, field));
    },
    useTable<T extends TableName>(mirror: ProjectMirror, table: T): readonly Rows[T][] {
      const subscribe = useCallback((changed) => mirror.subscribeTable(table, changed), [mirror, table]);
      return useSyncExternalStore(subscribe, () => mirror.list(table));
    },
    /** What is read from a table; draws again only when that is another value. */
    useFrom<T extends TableName, Value extends string | number | boolean>(
      mirror: ProjectMirror,
      table: T,
      read: (rows: readonly Rows[T][]) => Value,
    ): Value {
      const subscribe = useCallback((changed) => mirror.subscribeTable(table, changed), [mirror, table]);
      // `read` runs on the whole list at each check, so it should be quick and depend on the rows
      // alone.
      return useSyncExternalStore(subscribe, () => read(mirror.list(table)));
    },
    useTrackRevision(mirror: ProjectMirror, track: string): number {
      const subscribe = useCallback((changed) => mirror.subscribeTrack(track, changed), [mirror, track]);
      return useSyncExternalStore(subscribe, () => mirror.trackRevision(track));
    },
    /** Counts all of the track's changes, but draws again only for those that reach into the bars. */
    useBarsRevision(mirror: ProjectMirror, track: string, first: number, last: number): number {
      const subscribe = useCallback(
        (changed) => mirror.subscribeBars(track, first, last, changed),
        [mirror, track, first, last],
      );
      return useSyncExternalStore(subscribe, () => mirror.trackRevision(track));
    },
    useConnectionState<State>(client: WithState<State>): State {
      const subscribe = useCallback((changed) => client.onState(changed), [client]);
      // `state` must stay the same object until `onState` has something to tell.
      return useSyncExternalStore(subscribe, () => client.state);
    },
    useProjectStatus<Status>(project: WithStatus<Status>): Status {
      const subscribe = useCallback((changed) => project.onStatus(changed), [project]);
      return useSyncExternalStore(subscribe, () => project.status);
    },
  };
}
