export type Step = -1 | 1;
type Test = (entry: string) => boolean;

/** The places visited in one mode, with the one that shows now. */
export class NavHistory {
  readonly cap: number;
  /** The oldest first. */
  entries: string[] = [];
  /** Position of the current place; -1 while there is none. */
  index = -1;

  constructor(cap: number) {
    this.cap = cap;
  }

  get current(): string | undefined {
    return this.entries[this.index];
  }

  /**
   * Records the place that shows now, and tells whether that changed anything. A current place that no longer exists
   * is replaced, and the places around it stay.
   */
  visit(entry: string, exists?: Test): boolean {
    const { current } = this;
    if (entry === current) return false;
    if (exists && current !== undefined && !exists(current)) {
      if (this.entries[this.index - 1] === entry) this.removeCurrent(-1);
      else if (this.entries[this.index + 1] === entry) this.removeCurrent(1);
      else this.entries[this.index] = entry;
      return true;
    }
    this.entries.splice(this.index + 1, Number.POSITIVE_INFINITY, entry);
    this.entries.splice(0, this.entries.length - this.cap);
    this.index = this.entries.length - 1;
    return true;
  }

  /** Corrects the current place to where a move really led. */
  landedAt(entry: string): void {
    if (this.entries[this.index + 1] === entry) this.removeCurrent(1);
    else if (this.entries[this.index - 1] === entry) this.removeCurrent(-1);
    else this.entries[this.index] = entry;
  }

  /** Drops the current place; the one before or after it becomes the current one. */
  private removeCurrent(neighbour: Step): void {
    this.entries.splice(this.index, 1);
    if (neighbour === -1) this.index -= 1;
  }

  /** Position of the next place in that direction that is another one and passes the test; -1 when there is none. */
  target(step: Step, ok: Test): number {
    for (let at = this.index + step; at >= 0 && at < this.entries.length; at += step) {
      const entry = this.entries[at] as string;
      if (entry !== this.current && ok(entry)) return at;
    }
    return -1;
  }

  can(step: Step, ok: Test): boolean {
    return this.target(step, ok) >= 0;
  }

  /** Gives the place moved to, or null when there is none. */
  move(step: Step, ok: Test): string | null {
    const at = this.target(step, ok);
    if (at < 0) return null;
    this.index = at;
    return this.entries[at] as string;
  }
}
