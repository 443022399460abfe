/** Which of the computer's numbered frames are here. It keeps the others, and sends them again after a break. */
export function createReceipts() {
  let last = 0;
  let confirmed = 0;
  /** The frames whose bytes are still on their way; the computer keeps them until then. */
  const arriving = new Set<number>();

  /** The last frame that is here together with all before. */
  const held = () => Math.min(last, ...[...arriving].map((n) => n - 1));

  return {
    held,
    /** False for a frame that has come before. */
    take(n: number): boolean {
      if (n <= last) return false;
      last = n;
      return true;
    },
    /** The latest frame lacks its bytes until the returned function is called. */
    awaitBytes(): () => void {
      const n = last;
      arriving.add(n);
      return () => void arriving.delete(n);
    },
    /** What is to be confirmed now, if anything. */
    toConfirm(): number | undefined {
      const now = held();
      if (now <= confirmed) return undefined;
      confirmed = now;
      return now;
    },
    /** On a new line all is confirmed once more. */
    reconnected(): void {
      confirmed = 0;
    },
    /** The computer has begun to count anew. */
    restart(): void {
      last = 0;
    },
  };
}
