// An agent and the user move, pack and edit files at random, some of which no checkpoint takes. Whatever is rewound, none
// of their words may be lost.
import { gunzipSync } from 'node:zlib';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { filesOf, projectWith, sh, succeeded } from '../../../../../tests/hub-checkpoints/project.ts';
import { createCheckpoints } from '../service.ts';
import { refOf } from '../snapshots/refs.ts';

/**
 * The size limit given to the checkpoints. A long `write` can exceed it: for word 50, the numbers
 * 50 to 1250 alone take 5005 bytes.
 */
const LARGE = 5000;
const HELD = ['a.txt', 'src/b.ts', 'notes', 'out.csv', 'x/y/z.txt'];
const UNHELD = ['data/r1.csv', 'data/in/r2.csv', '.env', 'cert.pem', 'n.sqlite', 'x.log'];
/**
 * The dot ends the word, so `word1.` is not found inside `word12.`.
 */
const LINES = /word\d+\./g;

/**
 * The same seed gives the same walk, so a failure can be repeated from the seed in its message.
 */
function dice(seed: number) {
  let state = seed * 7919;
  function next(): number {
    // `>>> 0` keeps the state an unsigned 32-bit number, so the result is at least 0 and below 1
    // and `pick` stays within its list.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  }
  return { next, pick: <T>(all: readonly T[]): T => all[Math.floor(next() * all.length)]! };
}

/** Each word with its file, also those that are packed. */
function wordsOf(files: Record<string, string>): Map<string, string> {
  const unpacked = (path: string, text: string) =>
    path.endsWith('.gz') ? gunzipSync(Buffer.from(text, 'latin1')).toString('latin1') : text;
  return new Map(
    Object.entries(files).flatMap(([path, text]) =>
      (unpacked(path, text).match(LINES) ?? []).map((word) => [word, path] as const),
    ),
  );
}

async function walk(seed: number): Promise<void> {
  const { next, pick } = dice(seed);
  const root = projectWith(`init; put .gitignore 'data/\\n*.log\\n.env'; put a.txt; put src/b.ts; commit`);
  const limits = { maxFileBytes: LARGE };
  const idle = { running: () => false, others: () => [] };
  const checkpoints = createCheckpoints({ shadowDir: folderWith(), budgetMs: 100_000, limits, ...idle });
  const done: string[] = [];
  // `push` returns the new length, so the index finds the script just logged. A last command that
  // fails, such as a move that is impossible, does not end the walk.
  const run = (script: string) => sh(root, `${done[done.push(script) - 1]} || :`);
  let words = 0;
  // The number goes up with each write, so no word is ever written twice and a missing one can be
  // traced to its file.
  const write = (path: string) =>
    run(`put ${path} word${++words}.; seq ${words} ${words + (next() < 0.15 ? 1200 : 40)} >> ${path}`);

  function act(places: readonly string[]): void {
    // `.gitignore` is kept out of the moves and edits, so the same files stay ignored throughout.
    const files = Object.keys(filesOf(root)).filter((path) => path !== '.gitignore');
    const [from, to, what] = [
      pick(files),
      `${pick(['new/', ''])}${Math.floor(next() * 99)}.${pick(['txt', 'log', 'pem'])}`,
      next(),
    ];
    // With no files left, `pick` gives undefined, and writing a new one is the only step that
    // makes sense.
    if (what < 0.3 || !from) write(pick(places));
    else if (what < 0.6) run(`mkdir -p new; mv -n ${from} ${to}`);
    else if (what < 0.7) run(`mkdir -p new; test -e ${to} || { cp ${from} ${to}; rm ${from}; }`);
    else if (what < 0.8) run(`case ${from} in *.gz) ;; *) test -e ${from}.gz || gzip ${from};; esac`);
    else if (what < 0.9) run(`case ${from} in *.gz) ;; *) echo word${++words}. >> ${from};; esac`);
    else run('git add -A; git commit -qm work');
  }

  /** The words that no checkpoint has ever held where they stood. */
  const unheld = new Set<string>();
  function note(snapshot: string): void {
    const tree = refOf('cp', 'chat', snapshot);
    const held = new Set(sh(root, `git ls-tree -rz --name-only ${tree} | tr '\\0' '\\n'`).split('\n'));
    // Judged by path, not by content. A word stays in the set even if a later checkpoint holds it
    // in another place.
    for (const [word, path] of wordsOf(filesOf(root))) if (!held.has(path)) unheld.add(word);
  }

  for (const path of UNHELD) write(path);
  for (let turn = 1; turn <= 5; turn++) {
    if (next() < 0.5) act([...HELD, ...UNHELD]);
    succeeded(await checkpoints.begin('chat', root));
    note(`${turn}`);
    // During a turn new files go only to the `HELD` places, but a move may still take a file from
    // anywhere.
    for (let steps = 0; steps < 3; steps++) act(HELD);
    succeeded(await checkpoints.end('chat', root));
    note(`${turn}-post`);

    const before = filesOf(root);
    // A turn from 1 up to the present one: in turn 3, a roll of 0.5 gives 2.
    const target = `${1 + Math.floor(next() * turn)}`;
    const plan = await checkpoints.plan('chat', root, target);
    if (!plan.ok) continue;
    done.push(`# back to before turn ${target}`);
    const { undo } = succeeded(
      await checkpoints.restore('chat', root, plan.token, undefined, [...plan.foreign, ...plan.unsure]),
    );
    const after = wordsOf(filesOf(root));
    // A file that the checkpoint has as well is brought back as it was then.
    const restored = new Set(plan.files.flatMap(({ path, status }) => (status === 'M' ? path : [])));
    // A word may turn up in any file afterwards, packed or not, and still counts as kept.
    const lost = [...wordsOf(before)].filter(
      ([word, path]) => unheld.has(word) && !after.has(word) && !restored.has(path),
    );
    expect(lost, `seed ${seed}\n${done.join('\n')}`).toEqual([]);
    // Half of the rewinds stay, so later turns also start from rewound files. The others are
    // undone and must give back every file exactly.
    if (next() < 0.5) continue;
    succeeded(await checkpoints.undo('chat', root, undo));
    expect(filesOf(root), `seed ${seed}\n${done.join('\n')}`).toEqual(before);
  }
}

// Each walk has its own project, service and dice, so the seeds can run side by side.
it.concurrent.each([1, 2, 3])('no rewind loses the only copy of a file (seed %s)', { timeout: 400_000 }, walk);
