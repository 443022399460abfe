/*
 * Walks a chat through random turns, moves, undos, rollbacks, compactions, deletions and forks,
 * and after the steps compares the words in the chat's messages with those its current engine
 * knows. Each turn brings two new numbered words, so a lost, repeated or misplaced turn can be
 * told by its words. The steps taken are kept as a story that a failed check prints with its seed.
 */
import { appendFileSync, existsSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, it } from 'vitest';
import { transferWorld } from '../../../../tests/harness/transfer-world.ts';

const ENGINES = ['claude', 'codex', 'antigravity', 'claude', 'codex', 'zazeduz'];
const wordsIn = (text: string): string[] => text.match(/word\d+\b/g) ?? [];

/**
 * The same seed gives the same draws, so a failing walk can be repeated. The state stays below
 * 2^32, so `random(6)` gives 0 to 5. One more or one fewer draw anywhere shifts all that follow.
 */
function randomFrom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

interface Troubles {
  compactions?: boolean;
  /** Small blocks and deleted sessions, for which a card may name turns as left behind. */
  losses?: boolean;
}

async function wander(seed: number, { compactions, losses }: Troubles): Promise<void> {
  const random = randomFrom(seed * 7919);
  const { chatOn, shells, fileOf, deps, home } = transferWorld(losses ? { handoffCap: 700 } : {});
  for (const id of ['claude', 'codex']) if (random(3) === 0) shells[id]!.version = '99.0.0';
  const chat = chatOn(ENGINES[random(ENGINES.length)]!);
  const { state } = chat;
  const [steps, named] = [[state.shell], new Set<string>()];
  // `sinceLast` counts the turns said since the last move, undo or compaction. A rollback needs
  // one of them and uses it up.
  let [count, sinceLast] = [0, 0];

  function say(): void {
    chat.say(`word${++count} ${'filler '.repeat(20)}`, `word${++count}`);
    sinceLast++;
  }

  say();
  for (let step = 0; step < 30; step++) {
    // Values 0 to 4 try a move. 10, 11 and any value whose condition fails end in a new turn.
    const [dice, to] = [random(12), ENGINES[random(ENGINES.length)]!];
    const isNative = ['claude', 'codex'].includes(state.shell) && !!state.session;
    let mayLose = false;
    if (dice < 5 && to !== state.shell) {
      const [former, file] = [state.sid, fileOf(state.session)];
      const { card } = await chat.move(to);
      // The chat that a new one has begun from goes on too.
      if (state.sid !== former && existsSync(file) && random(2) === 0)
        appendFileSync(file, `${JSON.stringify({ kind: 'user', text: 'word0' })}\n`);
      mayLose = card.notes.includes('historyMissing') || card.handoff?.complete === false;
      steps.push(`${card.mode} to ${to}`);
      sinceLast = 0;
    } else if (dice === 5 && chat.undoable.length > 0) {
      expect(await chat.undo()).toMatchObject({ ok: true });
      steps.push('undo');
      sinceLast = 0;
    } else if (dice === 6 && isNative && sinceLast > 0 && wordsIn(JSON.stringify(state.messages)).length > 2) {
      // A turn has two words, so more than two in the messages means that another turn stays when
      // the last is taken back.
      await chat.rollBack();
      steps.push('rollback');
      sinceLast--;
    } else if (dice === 7 && isNative && compactions && sinceLast > 0) {
      // The summary repeats every word the engine knows, so the compaction itself loses none.
      chat.compact(wordsIn(chat.knows()).join(' '));
      steps.push('compact');
      sinceLast = 0;
    } else if (dice === 8 && losses) {
      const segs = deps.lineage.get(state.sid)?.segs ?? [];
      const { shell = 'antigravity', session = state.session } = segs[random(segs.length)] ?? {};
      // An empty lineage falls back to the default shell and ends here too. The session in use is
      // never deleted.
      if (shell === 'antigravity' || session === state.session) continue;
      rmSync(fileOf(session), { force: true });
      // With the list empty, no undo is tried until something fills it again.
      chat.undoable.length = 0;
      steps.push(`delete a session of ${shell}`);
    } else if (dice === 9 && isNative) {
      await chat.fork({ kind: 'user', text: 'word0' }, compactions && random(2) === 0);
      steps.push('fork');
    } else {
      say();
      steps.push(`say ${count - 1}`);
    }

    const [told, known] = [wordsIn(JSON.stringify(state.messages)), wordsIn(chat.knows())];
    const story = `seed ${seed}: ${steps.join(', ')}`;
    const unknown = told.filter((word) => !known.includes(word) && !named.has(word));
    // A word that a card has owned up to losing stays excused for the rest of the walk. Any other
    // missing word fails.
    if (losses && mayLose) for (const word of unknown) named.add(word);
    else expect(unknown, story).toEqual([]);
    const takenBack = known.filter((word) => !told.includes(word));
    expect(takenBack, story).toEqual([]);
    // The checks above ask only whether a word is there. This one also compares order and repeats,
    // which a summary or a loss may change.
    if (!compactions && !losses) expect(known, story).toEqual(told);
  }
  rmSync(dirname(home), { recursive: true });
}

it.each<[string, Troubles]>([
  ['knows every turn once and in order', {}],
  ['knows every turn despite compactions', { compactions: true }],
  ['knows every turn that no card has named as left behind', { compactions: true, losses: true }],
])('after random moves, turns, rollbacks, forks and undos the engine %s', { timeout: 120_000 }, async (_, troubles) => {
  for (let seed = 1; seed <= 200; seed++) await wander(seed, troubles);
});
