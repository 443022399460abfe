/** Functions that hear of something; each `add` gives the function that ends it. */
export class Listeners<Args extends unknown[] = []> {
  readonly #all = new Set<(...args: Args) => void>();

  get size(): number {
    return this.#all.size;
  }

  add = (listener: (...args: Args) => void): (() => void) => {
    this.#all.add(listener);
    return () => this.#all.delete(listener);
  };

  tell(...args: Args): void {
    for (const listener of [...this.#all]) listener(...args);
  }
}
