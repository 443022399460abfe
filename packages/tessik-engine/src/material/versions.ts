/** Which sound each place of a song has, and which it had before: an undo wants that back at once. */
export class Versions {
  private readonly most: number;
  private readonly current = new Map<string, string>();
  /** Keys that no place has any more, the oldest first. */
  private readonly former = new Set<string>();

  /** `most`: so many former ones stay. */
  constructor(most: number) {
    this.most = most;
  }

  note(place: string, key: string): void {
    const before = this.current.get(place);
    if (before === key) return;
    this.current.set(place, key);
    this.former.delete(key);
    if (before !== undefined && !this.isCurrent(before)) this.former.add(before);
  }

  /** Whether some place still has it. */
  isCurrent(key: string): boolean {
    return this.current.values().some((one) => one === key);
  }

  /** Gives the keys that are too many, and knows them no longer. Those that have to `stay` come with a later call. */
  takeOldest(stay: (key: string) => boolean): string[] {
    const oldest: string[] = [];
    for (const key of this.former) {
      if (this.former.size <= this.most) break;
      if (stay(key)) continue;
      this.former.delete(key);
      oldest.push(key);
    }
    return oldest;
  }
}
