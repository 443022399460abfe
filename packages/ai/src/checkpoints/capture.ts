/*
 * Keeps, for each turn, what a file held before its first change, and in the journal a hash of
 * what was left afterwards. `capture` must run before the file is written and `settle` after it; a
 * later `capture` that reads something other than `left` knows that somebody else was there. Both
 * load the journal and save it whole, so calls for one conversation must not overlap.
 */
import { ChatMap } from '@lumivane/core/chat-memory';
import { hashOf, MAX_CHECKPOINT_BYTES, type Records } from './records.ts';

/** Notes what files hold before and after each change. */
export function createCapture({ ports, recordOf, extend, replace, journalOf }: Records) {
  const { readFile, saveJournal } = ports;
  /** By conversation, the files that are being changed, once for each change. */
  const changing = new ChatMap<string[]>();

  async function keepBefore(sid: string, turn: string, path: string): Promise<void> {
    const record = await recordOf(sid, turn);
    const isKept = Object.hasOwn(record, path);
    // What a change beside this one has written is not somebody else's.
    if (isKept && changing.get(sid)?.includes(path)) return;
    const state = await readFile(path).catch(() => undefined);
    if (!state || (state.content?.length ?? 0) * 0.75 > MAX_CHECKPOINT_BYTES) return;
    const { turns, files } = await journalOf(sid);
    const trace = files[path];
    const isFound = trace !== undefined && trace.left !== hashOf(state);
    if (isKept) {
      const foundAgain = [...new Set([...(trace?.foundAgain ?? []), turn])];
      if (isFound) await saveJournal(sid, { turns, files: { ...files, [path]: { ...trace, foundAgain } } });
      return;
    }
    if (isFound) files[path] = { ...trace, found: [...trace.found, turn] };
    const isNew = !turns.includes(turn);
    // The journal comes first: `otherTurns` passes over a listed turn with an empty record, but
    // would not come upon a record whose turn is not listed.
    if (isNew || isFound) await saveJournal(sid, { turns: isNew ? [...turns, turn] : turns, files });
    await extend(sid, turn, { ...record, [path]: state });
  }

  return {
    /** A new turn has begun: no change of the former one counts any more. */
    begin: (sid: string): void => void changing.delete(sid),

    async capture(sid: string, turn: string, path: string): Promise<void> {
      await keepBefore(sid, turn, path);
      // Listed only now, or `keepBefore` would take this very change for one beside it and miss
      // what somebody wrote between two edits of the turn.
      changing.set(sid, [...(changing.get(sid) ?? []), path]);
    },

    async settle(sid: string, turn: string, path: string): Promise<void> {
      const open = changing.get(sid) ?? [];
      const at = open.indexOf(path);
      if (at >= 0) changing.set(sid, open.toSpliced(at, 1));
      const { [path]: before, ...others } = await recordOf(sid, turn);
      if (before === undefined) return;
      const state = await readFile(path);
      const { turns, files } = await journalOf(sid);
      const trace = files[path];
      const isAsBefore = state.content === before.content;
      if (isAsBefore) await replace(sid, turn, others);
      // With a trace, `left` still has to move. After t1 a=1, t2 a=2, t2 a=1 the record of t2
      // loses `a`, but `left` must become the hash of 1, or t1's own content would pass for
      // somebody else's.
      if (isAsBefore && !trace) return;
      const left = hashOf(state);
      const { found = [], foundAgain, leftBy } = trace ?? {};
      await saveJournal(sid, {
        turns,
        files: { ...files, [path]: { found, foundAgain, left, leftBy: { ...leftBy, [turn]: left } } },
      });
    },
  };
}
