/*
 * Tests the commit queue, the refusal texts and the remark index without an engine. `song` joins a
 * real mirror to a scripted transport and a queue, so each script step answers one send in order
 * and the mirror changes as if others were editing. The assertions then read the transport's log
 * and the job's `done` and `reject` mocks.
 */
import { PROJECT_ROW, REFUSALS, type RowPatch, type Tables } from '@lumivane/core/music';
import { ProjectMirror } from '@lumivane/tessik-client/mirror';
import { expect, test, vi } from 'vitest';
import { CommitQueue, EDIT_CONFLICT, type EditJob, editErrorText, IssueIndex, ScriptedTransport } from './index.ts';
import type { ScriptStep } from './scripted-transport.ts';

const note = (id: string) => ({ id, clipId: 'c', bar: 1, onsetTickInBar: 0, durationTicks: 1, velocity: 90 });

/**
 * The mirror starts at version 4 with notes a, b and c. `move` submits a job on all three, and
 * `over` replaces single parts of that job, such as `build`.
 */
function song(script: ScriptStep[]) {
  const mirror = new ProjectMirror();
  const notes = Object.fromEntries(['a', 'b', 'c'].map((id) => [id, note(id)]));
  const tables = { project: { [PROJECT_ROW]: {} }, notes } as unknown as Tables;
  mirror.load({ version: 4, tables, canUndo: false, canRedo: false });
  const transport = new ScriptedTransport(mirror, script);
  const queue = new CommitQueue(transport);
  const done = vi.fn();
  const reject = vi.fn();
  const move = (over: Partial<EditJob<{ kind: 'move'; ids: readonly string[] }>> = {}) =>
    queue.submit({
      intent: { kind: 'move' as const, ids: ['a', 'b', 'c'] },
      build: ({ ids }) => ({
        commands: [{ cmd: 'moveNotes', noteIds: [...ids], deltaTicks: 1, deltaPitch: 0 }],
        label: 'move',
      }),
      has: (id) => mirror.has('notes', id),
      done,
      reject,
      ...over,
    });
  return { mirror, transport, queue, move, done, reject };
}

const gone = { error: { code: REFUSALS.noteGone } };
const remove = (...ids: string[]): RowPatch[] => ids.map((id) => ({ table: 'notes', id, op: 'delete' }));

test('edits follow one another, each built on what the one before has changed', async () => {
  const { transport, queue, move, done } = song([{ hold: true, created: ['n'] }, {}]);
  const build = vi.fn(() => null);
  const both = [move(), move({ build })];
  // The queue starts a job from a promise callback, so the first send isn't held yet when `move`
  // returns.
  await vi.waitFor(() => expect(transport.held).toBe(1));
  expect(queue.pending).toBe(2);
  // The first job is still waiting in `send`, so the second must not have been built, though both
  // count as pending.
  expect(build).not.toHaveBeenCalled();
  transport.release();
  await Promise.all(both);
  // The second job builds null, which ends it through `done` with empty lists and without a send.
  // That is why the log holds one entry.
  expect(done.mock.calls).toEqual([
    [['n'], []],
    [[], []],
  ]);
  expect(queue.busy).toBe(false);
  expect(transport.log).toHaveLength(1);
});

test('notes that somebody deleted meanwhile are left out; the rest is edited', async () => {
  // The first send deletes b and is refused; the retry is cut down to a and c and succeeds.
  const some = song([{ before: remove('b'), ...gone }, {}]);
  await some.move();
  expect(some.transport.log.at(-1)?.commands).toMatchObject([{ noteIds: ['a', 'c'] }]);
  expect(some.done).toHaveBeenCalledOnce();

  // Narrowing gives null both when no note is gone and when all are, so the first refusal is
  // passed on and nothing is sent again.
  for (const before of [[], remove('a', 'b', 'c')]) {
    const { move, reject, transport } = song([{ before, ...gone }]);
    await move();
    expect(reject).toHaveBeenCalledWith(expect.objectContaining({ code: REFUSALS.noteGone }));
    expect(transport.log).toHaveLength(1);
  }
});

test('an edit with an expected version is sent once more only if it would still be the same', async () => {
  const conflict = { error: { code: REFUSALS.versionConflict } };
  const guarded = (world: ReturnType<typeof song>, velocity: () => number) =>
    world.move({
      // Reads the mirror's version at every build, so a retry expects the version after the
      // foreign edit.
      build: () => ({
        commands: [{ cmd: 'setNoteProps', noteIds: ['a'], velocity: velocity() }],
        label: '',
        expectedVersion: world.mirror.version,
      }),
    });
  // Deleting c lifts the mirror from 4 to 5 but leaves the commands equal, so the edit goes out a
  // second time expecting 5.
  const same = song([{ before: remove('c'), ...conflict }, {}]);
  await guarded(same, () => 80);
  expect(same.transport.log.map(({ expectedVersion }) => expectedVersion)).toEqual([4, 5]);

  // The first build sends 80 and the rebuild yields 81. The commands differ, so the job is
  // rejected before a second send.
  let velocity = 80;
  const changed = song([{ before: remove('c'), ...conflict }]);
  await guarded(changed, () => velocity++);
  expect(changed.reject).toHaveBeenCalledWith({ code: EDIT_CONFLICT, message: '' });

  // The rebuilt commands match, but the second send conflicts too, and the queue swaps the
  // engine's code for its own.
  const twice = song([conflict, conflict]);
  await guarded(twice, () => 80);
  expect(twice.reject).toHaveBeenCalledWith(expect.objectContaining({ code: EDIT_CONFLICT }));
});

test('a refusal reads as a sentence', () => {
  // A known code ignores the message. Otherwise the message is shown, without the remote call
  // prefix if it has one; a bare "Error: " stays.
  const cases = [
    [REFUSALS.noteGone, '', '音符已经不在了'],
    [EDIT_CONFLICT, '', 'AI 刚改了这里'],
    [REFUSALS.frozen, '「鼓」冻结着：先解冻这条轨', '「鼓」冻结着：先解冻这条轨'],
    ['x', "Error invoking remote method 'a:b': Error: nope", 'nope'],
    ['x', 'Error: nope', 'Error: nope'],
  ];
  for (const [code, message, text] of cases) expect(editErrorText({ code, message })).toBe(text);
});

test('remarks are kept by note, once each, and by the track that they came for', () => {
  const index = new IssueIndex();
  const issue = (where: string, code = 'x') => ({ code, severity: 'warn' as const, message: code, where });
  // Nothing was stored for t and nothing is given, so there is no rebuild and `rev` stays 0.
  index.set('lint', 't', []);
  expect(index.rev).toBe(0);
  index.feed([issue('track:t/note:1'), issue('track:u/note:2'), issue('bar:3')]);
  // Note 9 is left out because its place names track u, not t. For note 1 the lint remark x hides
  // the equal one from the commit, which leaves x and y.
  index.set('lint', 't', [issue('track:t/note:1'), issue('track:t/note:1', 'y'), issue('track:u/note:9')]);
  expect(index.of('1')?.map(({ code }) => code)).toEqual(['x', 'y']);
  // Replaces the commit remarks of t only: note 1 remains through lint, and note 2 through track
  // u.
  index.feed([issue('track:t/note:3')]);
  expect([...'1239'].filter((id) => index.of(id))).toEqual(['1', '2', '3']);
  // The first call drops note 2 and the second finds nothing more to drop, leaving notes 1 and 3.
  expect(index.prune((id) => id !== '2')).toBe(true);
  expect(index.prune((id) => id !== '2')).toBe(false);
  expect(index.size).toBe(2);
});
