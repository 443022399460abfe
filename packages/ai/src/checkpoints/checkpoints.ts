import type { ChangedFile } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { createQueues } from '@lumivane/core/queue';
import { createCapture } from './capture.ts';
import { type CheckpointPorts, changedFiles, checkIds, createRecords, type FileState, hashOf } from './records.ts';
import { differing, editedByOthers, rewind, undoable, undoRewind } from './rewind.ts';

/**
 * Keeps what files held before each turn of a conversation changed them, so that turns can be compared and undone.
 * Branches of a conversation share the files on the disk, so what one of them restores concerns the others too.
 */
export function createCheckpoints(ports: CheckpointPorts) {
  const records = createRecords(ports);
  const { recordOf, journalOf } = records;
  const changes = createCapture(records);
  const currentTurns = new ChatMap<string>();
  const queued = createQueues();

  async function inOrder<T>(sid: string, turns: string[], job: () => Promise<T>): Promise<T> {
    checkIds(sid, ...turns);
    return queued(sid, job);
  }

  return {
    /** Later captures belong to this turn; without one the former turn goes on. */
    begin(sid: string, turn?: string): void {
      checkIds(sid);
      if (!turn) return;
      checkIds(turn);
      currentTurns.set(sid, turn);
      changes.begin(sid);
    },
    turnOf: (sid: string): string | undefined => currentTurns.get(sid),
    /** Await it before changing the file, and leave the file alone when it fails. */
    async capture(sid: string, path: string): Promise<void> {
      const turn = currentTurns.get(sid);
      if (turn) await inOrder(sid, [turn], () => changes.capture(sid, turn, path));
    },
    /** After the change, also one that failed: a file that is as it was does not count as changed. */
    async settle(sid: string, path: string): Promise<void> {
      const turn = currentTurns.get(sid);
      if (turn) await inOrder(sid, [turn], () => changes.settle(sid, turn, path));
    },
    changed: (sid: string, turn: string): Promise<ChangedFile[]> =>
      inOrder(sid, [turn], async () => changedFiles(Object.entries(await recordOf(sid, turn)))),
    /** Undefined when the turn did not change the file. */
    original: (sid: string, turn: string, path: string): Promise<FileState | undefined> =>
      inOrder(sid, [turn], async () => {
        const record = await recordOf(sid, turn);
        return Object.hasOwn(record, path) ? record[path] : undefined;
      }),
    /** Whether the turn has left the file like this. Of turns under former versions that is not known, and taken for so. */
    hasLeft: (sid: string, turn: string, path: string, state: FileState): Promise<boolean> =>
      inOrder(sid, [turn], async () => {
        const left = (await journalOf(sid)).files[path]?.leftBy?.[turn];
        return left === undefined || left === hashOf(state);
      }),
    /** The turns after this one, on whichever branch. Undefined when it is not known to have changed a file. */
    turnsAfter: (sid: string, turn: string): Promise<string[] | undefined> =>
      inOrder(sid, [turn], async () => {
        const { turns } = await journalOf(sid);
        return turns.includes(turn) ? turns.slice(turns.indexOf(turn) + 1) : undefined;
      }),
    /** The turns besides these whose changes can still be undone, oldest first. */
    otherTurns: (sid: string, turns: string[]): Promise<string[]> =>
      inOrder(sid, turns, async () => {
        const others = (await journalOf(sid)).turns.filter((turn) => !turns.includes(turn));
        const found = await Promise.all(others.map((turn) => recordOf(sid, turn)));
        return others.filter((_, at) => Object.keys(found[at]!).length > 0);
      }),
    /** The files that would lose somebody else's changes too, were these turns undone. */
    edited: (sid: string, turns: string[]): Promise<string[]> =>
      inOrder(sid, turns, () => editedByOthers(records, sid, turns)),
    /**
     * Puts the files that these turns changed back as they were before the first of them. What somebody else has changed
     * since stays, but for the paths in `also`.
     */
    rewind: (sid: string, turns: string[], also: string[] = []): Promise<ChangedFile[]> =>
      inOrder(sid, turns, () => rewind(records, sid, turns, also)),
    /** Brings back what the latest rewind has taken, unless somebody has changed one of its files since. */
    undoRewind: (sid: string): Promise<ChangedFile[]> => inOrder(sid, [], () => undoRewind(records, sid)),
    undoable: (sid: string): Promise<ChangedFile[]> => inOrder(sid, [], () => undoable(records, sid)),
    differing: (sid: string, turns: string[]): Promise<string[]> =>
      inOrder(sid, turns, () => differing(records, sid, turns)),
  };
}
