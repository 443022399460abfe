// A line that can't be read is passed over. But if it stood for an answer or a request, both sides would wait for good.
import { parseLine } from '../streams/index.ts';
import { devLimit, type Resident } from './table.ts';

/** After what began like an answer or a request. */
const BROKEN_MS = 10_000;
/** After any other words, on which a model may simply think for long. */
const STRAY_MS = 300_000;

interface GarbageWatch {
  /** Good reasons for the shell to be silent. */
  waitsForUser(): boolean;
  runsTool(): boolean;
  onLost(): void;
}

const isAwaited = (line: string) => /^\s*\{[^{]{0,200}"(?:id|result|error)"\s*:/.test(line);

/** Calls `onLost` when garbage is followed by no message for a while. Gives what ends the watch. */
export function watchGarbage(resident: Resident, { waitsForUser, runsTool, onLost }: GarbageWatch): () => void {
  let timer: NodeJS.Timeout | undefined;

  function forget(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  function wait(isBroken: boolean): void {
    const isExcused = () => waitsForUser() || (!isBroken && runsTool());
    const wasExcused = isExcused();
    const ms = devLimit(resident.deps, 'KQ_CORVASH_TEST_GARBAGE_MS', isBroken ? BROKEN_MS : STRAY_MS);
    clearTimeout(timer);
    timer = setTimeout(() => (wasExcused || isExcused() ? wait(isBroken) : onLost()), ms).unref();
  }

  resident.hearLines((line) => {
    if (parseLine(line)) forget();
    else if (!timer || isAwaited(line)) wait(isAwaited(line));
  });
  return () => {
    forget();
    resident.hearLines(undefined);
  };
}
