/*
 * Keeps listeners by what they asked for, be it everything, a table, a row or a range on a track,
 * and passes each change on to those it concerns. Subscribing hands back a function that ends the
 * subscription. A change is first matched against the maps, which gives a set of listeners, and
 * only then are these called.
 */
import { tx } from '@lumivane/core/i18n';
import { type MirrorChange, rowKey } from './change.ts';

export type ChangeListener = (change: MirrorChange) => void;

interface TrackListener {
  listener: ChangeListener;
  lo: number;
  hi: number;
}

function addTo<K, V>(map: Map<K, Set<V>>, key: K, value: V): () => void {
  const values = map.get(key) ?? new Set();
  map.set(key, values.add(value));
  return () => {
    values.delete(value);
    // An old set may have been emptied and replaced by a new one under the same key. Calling its
    // undo again must not delete the new one.
    if (values.size === 0 && map.get(key) === values) map.delete(key);
  };
}

/** Who wants to hear of which changes. */
export class Subscribers {
  readonly #any = new Map<'any', Set<ChangeListener>>();
  readonly #tables = new Map<string, Set<ChangeListener>>();
  readonly #rows = new Map<string, Set<ChangeListener>>();
  readonly #tracks = new Map<string, Set<TrackListener>>();

  toAll = (listener: ChangeListener) => addTo(this.#any, 'any', listener);
  toTable = (table: string, listener: ChangeListener) => addTo(this.#tables, table, listener);
  toRow = (table: string, id: string, listener: ChangeListener) => addTo(this.#rows, rowKey(table, id), listener);
  toBars = (track: string, lo: number, hi: number, listener: ChangeListener) =>
    addTo(this.#tracks, track, { listener, lo, hi });

  /** Each once, however many of its wishes the change meets. */
  tell(change: MirrorChange): void {
    for (const listener of this.#concerned(change)) {
      // A listener that throws must not keep the others from hearing the change.
      try {
        listener(change);
      } catch (error) {
        console.error(tx('tessik mirror：订阅回调出错'), error);
      }
    }
  }

  #concerned(change: MirrorChange): Set<ChangeListener> {
    const found = new Set(this.#any.get('any'));
    const add = (listeners: Iterable<ChangeListener> = []) => {
      for (const listener of listeners) found.add(listener);
    };
    if (change.reset) {
      for (const listeners of [...this.#tables.values(), ...this.#rows.values()]) add(listeners);
      for (const listeners of this.#tracks.values()) for (const { listener } of listeners) found.add(listener);
      return found;
    }
    for (const table of change.tables) add(this.#tables.get(table));
    if (this.#rows.size > 0) for (const row of change.rows) add(this.#rows.get(row));
    for (const [track, mark] of change.tracks) {
      for (const { listener, lo, hi } of this.#tracks.get(track) ?? []) {
        // Both ends count: a listener for 2 to 4 hears a mark from 4 to 6, but not one from 5 to
        // 6.
        if (mark.all || (mark.lo <= hi && mark.hi >= lo)) found.add(listener);
      }
    }
    return found;
  }
}
