/** Runs work one after another for each key, in the order it was asked for; a failure only reaches its own caller. */
export class Turns {
  private readonly last = new Map<string, Promise<void>>();

  take<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const before = this.last.get(key);
    const result = before ? before.then(work) : work();
    const ended: Promise<void> = result.then(
      () => this.end(key, ended),
      () => this.end(key, ended),
    );
    this.last.set(key, ended);
    return result;
  }

  private end(key: string, ended: Promise<void>): void {
    if (this.last.get(key) === ended) this.last.delete(key);
  }
}
