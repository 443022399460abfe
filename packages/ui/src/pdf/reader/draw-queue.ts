interface Drawing {
  page: number;
  draw: (signal: AbortSignal) => Promise<void>;
  leaving: AbortController;
}

/** Draws pages one after another, always the nearest next: a page that is only passed by is never begun. */
export class DrawQueue {
  readonly #waiting = new Set<Drawing>();
  readonly #distance: (page: number) => number;
  #working: Promise<void> | null = null;

  constructor(distance: (page: number) => number) {
    this.#distance = distance;
  }

  /** Gives the function that ends the drawing, whether it has begun or not. */
  add(page: number, draw: (signal: AbortSignal) => Promise<void>): () => void {
    const drawing = { page, draw, leaving: new AbortController() };
    this.#waiting.add(drawing);
    this.#working ??= this.#work();
    return () => {
      this.#waiting.delete(drawing);
      drawing.leaving.abort();
    };
  }

  /** Resolves when nothing is left to draw. */
  async idle(): Promise<void> {
    // What was just laid out asks for its drawings in the next frame.
    await new Promise((done) => setTimeout(done, 50));
    await this.#working;
  }

  async #work(): Promise<void> {
    // What is asked for in one go is compared before the first begins.
    await Promise.resolve();
    for (let next = this.#nearest(); next; next = this.#nearest()) {
      this.#waiting.delete(next);
      const { page, draw, leaving } = next;
      await draw(leaving.signal).catch((error) => {
        if (!leaving.signal.aborted) console.error(`page ${page}`, error);
      });
    }
    this.#working = null;
  }

  #nearest(): Drawing | undefined {
    let nearest: Drawing | undefined;
    for (const drawing of this.#waiting)
      if (!nearest || this.#distance(drawing.page) < this.#distance(nearest.page)) nearest = drawing;
    return nearest;
  }
}
