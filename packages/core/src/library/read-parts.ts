/** How much of the library is there, each stage with all before it. */
const STAGES = ['nothing', 'outline', 'maps', 'whole'] as const;
type Stage = (typeof STAGES)[number];

/** So many characters the first reading keeps of the texts of cards that nobody has asked for. */
const FIRST_TEXTS = 16_000_000;
/** So many may closed sets hold later, when people have opened them: they are likely to come back. */
export const MOST_TEXTS = 2 * FIRST_TEXTS;

/** What has been read of the library. */
export class ReadParts {
  /** How much of that is left. */
  room = FIRST_TEXTS;
  /** The reading of the rest goes on when it resolves. */
  pause: Promise<void> | undefined;
  private stage: Stage = 'nothing';
  /** Those that are there while others may still be read. */
  private readonly sets = new Set<string>();
  /** Those whose cards were let go again. */
  private readonly away = new Set<string>();
  private readonly used = new Map<string, number>();
  private readings = 0;

  /** Keeps the reading of the whole library back until this resolves, while the page draws what was read first. */
  pauseUntil(until: Promise<void>): void {
    const pause = until.then(() => {
      if (this.pause === pause) this.pause = undefined;
    });
    this.pause = pause;
  }

  reach(stage: Stage): void {
    if (!this.has(stage)) this.stage = stage;
  }

  has(stage: Stage): boolean {
    return STAGES.indexOf(this.stage) >= STAGES.indexOf(stage);
  }

  noteSet(set: string): void {
    this.sets.add(set);
    this.away.delete(set);
  }

  noteUse(set: string): void {
    this.used.set(set, Date.now());
  }

  /** When somebody last asked for the set. */
  usedAt(set: string): number {
    return this.used.get(set) ?? 0;
  }

  noteAway(set: string): void {
    this.sets.delete(set);
    this.away.add(set);
  }

  /** The set is gone, and nobody must wait for it. */
  forgetSet(set: string): void {
    this.sets.delete(set);
    this.away.delete(set);
    this.used.delete(set);
  }

  hasSet(set: string): boolean {
    return !this.away.has(set) && (this.has('whole') || this.sets.has(set));
  }

  get setsAway(): ReadonlySet<string> {
    return this.away;
  }

  /** Whether the texts of all cards are there. */
  get hasTexts(): boolean {
    return this.has('whole') && this.away.size === 0;
  }

  /** While a set is being read or made, nothing is let go. */
  async during<Result>(reading: Promise<Result>): Promise<Result> {
    this.readings++;
    try {
      return await reading;
    } finally {
      this.readings--;
    }
  }

  get areGrowing(): boolean {
    return this.readings > 0;
  }
}
