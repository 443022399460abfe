// Codex keeps a thread in a rollout file, in a folder for its day. Later it may compress or archive it. Each rollback
// starts a further file, a segment, whose name ends in `<thread>_<segment>`.
import { basename, join } from 'node:path';
import { namesIn } from '../../regular-files/index.ts';

const THREAD_ID = /^[\w-]{8,64}$/;
const ARCHIVE = 'archived_sessions';
/** Year, month, day. */
const DATE_LEVELS = 3;

export interface Rollout {
  file: string;
  /** Compressed with zstd. */
  zst: boolean;
}

/** The newest come first, and older folders are listed only when they are reached. */
function* rolloutsIn(folder: string, levels: number): Generator<Rollout> {
  for (const name of (namesIn(folder) ?? []).sort().reverse()) {
    const [file, zst] = [join(folder, name), name.endsWith('.zst')];
    if (!name.startsWith('rollout-')) yield* levels > 0 ? rolloutsIn(file, levels - 1) : [];
    else if (zst || levels === 0) yield { file, zst };
  }
}

/** Those whose names end in `ending`, the best first: plain, then compressed, then archived. */
function matching(home: string, ending: string): (Rollout & { segment: string })[] {
  const pattern = new RegExp(`${ending}\\.jsonl(?:\\.zst)?$`);
  function found(folder: string, levels: number) {
    const hits = [];
    for (const rollout of rolloutsIn(join(home, folder), levels)) {
      const match = pattern.exec(basename(rollout.file));
      if (match) hits.push({ ...rollout, segment: match[1] ?? '' });
      // Nothing older can belong to the thread.
      if (match && !match[1] && !rollout.zst) break;
    }
    return hits;
  }
  const live = found('sessions', DATE_LEVELS).sort((a, b) => Number(a.zst) - Number(b.zst));
  return [...live, ...found(ARCHIVE, 0)];
}

/** The file in which the thread goes on. A segment's id begins with its time, which no change of zone disturbs. */
export function findRolloutAny(home: string, thread: string): Rollout | undefined {
  const rollouts = THREAD_ID.test(thread) ? matching(home, `-${thread}(?:_([\\da-f-]+))?`) : [];
  const latest = rollouts
    .map(({ segment }) => segment)
    .sort()
    .at(-1);
  return rollouts.find(({ segment }) => segment === latest);
}

/** The file that a fork or a segment continues. `id` is the last one in its name. */
export const findBaseRollout = (home: string, id: string): Rollout | undefined =>
  THREAD_ID.test(id) ? matching(home, `[-_]${id}`)[0] : undefined;
