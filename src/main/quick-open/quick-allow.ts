/*
 * Ties each opened path to a random id, kept until `remove`. Paths are resolved before they are
 * stored or compared, so adding a file twice gives the same id.
 */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';

/** The files that the user opened. Pages know them by their ids only. */
export class QuickAllow {
  readonly #paths = new Map<string, string>();

  add(path: string): string {
    const known = this.idOf(path);
    if (known !== null) return known;
    const id = randomUUID();
    this.#paths.set(id, resolve(path));
    return id;
  }

  /**
   * Takes unknown input: what is no string, or no current id, gives null.
   */
  path(id: unknown): string | null {
    return (typeof id === 'string' && this.#paths.get(id)) || null;
  }

  idOf(path: string): string | null {
    const wanted = resolve(path);
    return [...this.#paths].find(([, each]) => each === wanted)?.[0] ?? null;
  }

  remove(id: string): void {
    this.#paths.delete(id);
  }

  get size(): number {
    return this.#paths.size;
  }
}
