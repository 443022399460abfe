export interface ReplayLimits {
  items?: number;
  characters: number;
}

export interface ReplayBuffer<T> {
  /** Keeps what `make` gives for its number. */
  add(make: (n: number) => T): T;
  /** The other side has everything up to this number. */
  ack(n: number): void;
  /** What is kept of all that came after a number. */
  after(n: number): T[];
  /** Whether nothing that came after a number had to be given up. */
  isWholeAfter(n: number): boolean;
  /** Counts everything up to this number as given up. */
  giveUp(n: number): void;
  clear(): void;
}

/**
 * Numbers from 1 on what goes out on a line and keeps the latest of it: when the line breaks, some of it was still on its
 * way, and nobody but the other side knows how much.
 */
export function createReplayBuffer<T>(
  lengthOf: (item: T) => number,
  { items = Number.POSITIVE_INFINITY, characters }: ReplayLimits,
): ReplayBuffer<T> {
  let kept: { n: number; item: T; length: number }[] = [];
  let last = 0;
  let length = 0;
  let givenUp = 0;

  const dropOldest = () => {
    const oldest = kept.shift();
    length -= oldest?.length ?? 0;
    return oldest?.n ?? 0;
  };

  return {
    add(make) {
      const n = ++last;
      const item = make(n);
      const own = lengthOf(item);
      kept.push({ n, item, length: own });
      length += own;
      while (kept.length > items || length > characters) givenUp = Math.max(givenUp, dropOldest());
      return item;
    },
    ack(n) {
      while (kept[0] && kept[0].n <= n) dropOldest();
    },
    after: (n) => kept.filter((one) => one.n > n).map(({ item }) => item),
    isWholeAfter: (n) => n >= givenUp,
    giveUp(n) {
      givenUp = Math.max(givenUp, n);
    },
    clear() {
      kept = [];
      length = 0;
    },
  };
}
