/** How much of the library is there, each stage with all before it. */
const STAGES = ['nothing', 'outline', 'maps', 'whole'] as const;
type Stage = (typeof STAGES)[number];

/** What has been read of the library. */
export class ReadParts {
  /** The reading of the rest goes on when it resolves. */
  pause: Promise<void> | undefined;
  private stage: Stage = 'nothing';
  /** Those that are there while others may still be read. */
  private readonly sets = new Set<string>();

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
  }

  hasSet(set: string): boolean {
    return this.has('whole') || this.sets.has(set);
  }
}
