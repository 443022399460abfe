const MOST = 1000;
const KEPT = 500;

interface Change {
  seq: number;
  path: string;
  /** The client that sent it, or `mac` for what was written on this computer. */
  from: string;
}

/** Which handwriting has changed, by numbers that begin anew with each run. */
export function createChangeLog() {
  let log: Change[] = [];
  let seq = 0;
  const waiting = new Set<() => void>();
  return {
    seq: () => seq,
    record(paths: string[], from: string): void {
      if (paths.length === 0) return;
      for (const path of paths) log.push({ seq: ++seq, path, from });
      if (log.length > MOST) log = log.slice(-KEPT);
      for (const wake of [...waiting]) wake();
    },
    /** What others have changed after a number, each file once. */
    since: (number: number, cid: string): string[] => [
      ...new Set(log.flatMap((change) => (change.seq > number && change.from !== cid ? [change.path] : []))),
    ],
    onRecord(wake: () => void): () => void {
      waiting.add(wake);
      return () => void waiting.delete(wake);
    },
  };
}
