interface Drawing {
  page: number;
  draw: (signal: AbortSignal) => Promise<void>;
  signal: AbortSignal;
}

/** Draws pages one after another, always the nearest next: a page that is only passed by is never begun. */
export class DrawQueue {
  readonly #waiting = new Set<Drawing>();
  readonly #distance: (page: number) => number;
  #working = false;
  readonly #begun = Promise.withResolvers<void>();
  /** Resolves when the first pages are drawn. */
  readonly begun = this.#begun.promise;

  constructor(distance: (page: number) => number) {
    this.#distance = distance;
  }

  /** Gives the function that ends the drawing, whether it has begun or not. */
  add(page: number, draw: (signal: AbortSignal) => Promise<void>): () => void {
    const leaving = new AbortController();
    const drawing = { page, draw, signal: leaving.signal };
    this.#waiting.add(drawing);
    void this.#work();
    return () => {
      this.#waiting.delete(drawing);
      leaving.abort();
    };
  }

  async #work(): Promise<void> {
    if (this.#working) return;
    this.#working = true;
    // What is asked for in one go is compared before the first begins.
    await Promise.resolve();
    for (let next = this.#nearest(); next; next = this.#nearest()) {
      this.#waiting.delete(next);
      const { page, draw, signal } = next;
      const drawn = draw(signal).catch((error) => {
        if (!signal.aborted) console.error(`page ${page}`, error);
      });
      // Of a closed document some answers never come.
      await Promise.race([drawn, new Promise((left) => signal.addEventListener('abort', left, { once: true }))]);
    }
    this.#working = false;
    this.#begun.resolve();
  }

  #nearest(): Drawing | undefined {
    let nearest: Drawing | undefined;
    for (const drawing of this.#waiting)
      if (!nearest || this.#distance(drawing.page) < this.#distance(nearest.page)) nearest = drawing;
    return nearest;
  }
}
