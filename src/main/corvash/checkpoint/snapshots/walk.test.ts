import { statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { projectWith, sh, succeeded } from '../../../../../tests/hub-checkpoints/project.ts';
import { capture, DEFAULT_LIMITS } from './capture.ts';
import { refOf, safeSid } from './refs.ts';
import { openRepo, type Repo } from './repo.ts';

const SEED = Number(process.env.WALK_SEED ?? 1);
const STEPS = Number(process.env.WALK_STEPS ?? 24);
const FILES = ['a', 'b', 'd/a', 'd/e/b', 'f', 'f/x', 'x.log', 'y.log', '.env', 'sub/s', '.npmrc', 'k"\\ ü', 'B'];

const STEP: ((file: string, other: string, n: number) => string)[] = [
  (file, _, n) => `put '${file}' ${n}`,
  (file, _, n) => `echo ${n} >> '${file}'`,
  (file) => `put '${file}' same`,
  (file) => `rm -rf '${file}'`,
  (file, _, n) => `rm -rf '${file}'; put '${file}' ${n}`,
  (file, other) => `mkdir -p "$(dirname '${other}')"; mv '${file}' '${other}'`,
  (file, other) => `cp '${file}' '${other}'`,
  (file) => `test -x '${file}' && chmod -x '${file}' || chmod +x '${file}'`,
  (file, other) => `ln -sf '${other}' '${file}'`,
  (file) => `touch '${file}'`,
  () => 'rm -f pipe; mkfifo pipe',
  (_, __, n) => `rm -f pipe; put pipe ${n}`,
  (file) => `head -c 9000 /dev/urandom > '${file}'`,
  (file) => `put .gitignore '*.log\\n${file}'`,
  () => "put .gitignore '*.log'",
  () => 'rm -f .gitignore',
  (file) => `git add -f '${file}'`,
  (file) => `git rm -rqf --cached '${file}'`,
  (file) => `git update-index --assume-unchanged '${file}'`,
  () => 'commit',
  () => 'git reset -q --hard',
  () => 'git stash -q; git stash pop -q',
  (file) => `test -d sub/.git && rm -rf sub/.git || git init -q sub; put '${file}'`,
];

/** The same numbers on every run. */
function dice(seed: number) {
  let state = seed;
  return (sides: number): number => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * sides);
  };
}

it('the short way and the long way take the same snapshots', { timeout: 600_000 }, async () => {
  const root = projectWith(
    "init; for name in a b d/a d/e/b .npmrc; do put $name; done; put .gitignore '*.log'; commit",
  );
  const repo = (await openRepo(root, folderWith(), true, 'short'))!;
  // A snapshot that is to be flushed takes the long way.
  const thorough: Repo = { ...repo, ctx: { ...repo.ctx, settings: ['core.fsync=none'] } };
  const limits = { ...DEFAULT_LIMITS, maxFileBytes: 5000 };
  async function snapshot(by: Repo, sid: string, n: number) {
    const { tree, commit } = succeeded(await capture(by, sid, refOf('cp', sid, `${n}`), { limits }));
    const message = sh(root, `git log -1 --format=%b ${commit}`);
    // A new chat's holds a secret as it was when git last got it, or not at all, and nobody reads it there.
    const files = sh(root, `git ls-tree -r ${tree}`).split('\n');
    const { chat: _, ...notes } = JSON.parse(message);
    return { files: files.filter((line) => !/\t\.(env|npmrc)$/.test(line)), notes };
  }

  const roll = dice(SEED);
  const done: string[] = [];
  let unwritten = 0;
  let version = 0;
  for (let n = 1; n <= STEPS; n++) {
    for (let count = roll(4); count > 0; count--) {
      const step = STEP[roll(STEP.length)]!(FILES[roll(FILES.length)]!, FILES[roll(FILES.length)]!, n);
      done.push(`${n}: ${step}`);
      sh(root, `{ ${step}; } 2>/dev/null || :`);
    }
    const long = await snapshot(thorough, 'long', n);
    expect(await snapshot(repo, 'short', n), done.join('\n')).toEqual(long);
    const { mtimeMs } = statSync(join(repo.stateDir, `idx-${safeSid('short')}`));
    if (mtimeMs === version) unwritten++;
    version = mtimeMs;
    if (n % 8 === 0) {
      const fresh = await snapshot(thorough, `long-${n}`, n);
      expect(await snapshot(repo, `short-${n}`, n), done.join('\n')).toEqual(fresh);
    }
  }
  expect(unwritten).toBeGreaterThan(STEPS / 4);
});
