/** Handlers of one thing that happens, called in the order in which they came. */
export class Subscribers<A extends unknown[]> {
  #entries = new Set<{ handler: (...args: A) => void }>();

  add = (handler: (...args: A) => void): (() => void) => {
    const entry = { handler };
    this.#entries.add(entry);
    return () => {
      this.#entries.delete(entry);
    };
  };

  /** One that throws is logged under the tag; the others are still called. */
  tell(tag: string, ...args: A): void {
    for (const { handler } of [...this.#entries]) {
      try {
        handler(...args);
      } catch (error) {
        console.error(tag, error);
      }
    }
  }
}
