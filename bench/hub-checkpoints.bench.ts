import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createCheckpoints } from '../src/main/corvash/checkpoint/service.ts';
import { sh, succeeded } from '../tests/hub-checkpoints/project.ts';
import { median, timed } from './measuring.ts';

const PER_FOLDER = 100;

function fill(root: string, count: number): void {
  for (let n = 0; n < count; n++) {
    const folder = join(root, `folder-${Math.floor(n / PER_FOLDER)}`);
    if (n % PER_FOLDER === 0) mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `file-${n}.txt`), `Line of file ${n}\n`.repeat(20));
  }
}

export default async function* hubCheckpointsBench() {
  const folder = mkdtempSync(join(tmpdir(), 'kq-checkpoints-'));
  const [root, plain] = [join(folder, 'project'), join(folder, 'plain')];
  const checkpoints = createCheckpoints({
    shadowDir: join(folder, 'shadow'),
    running: () => false,
    others: () => [],
    budgetMs: 600_000,
  });
  try {
    fill(root, 50_000);
    // Git reads files again that are as young as the index.
    await sleep(1100);
    sh(root, 'init; git -c core.bigFileThreshold=1 add -A; git -c gc.auto=0 commit -qm first; git status');
    const first = await timed(async () => succeeded(await checkpoints.begin('chat', root)));

    const [captures, statuses]: [number[], number[]] = [[], []];
    for (let round = 0; round < 9; round++) {
      writeFileSync(join(root, 'folder-7', 'file-700.txt'), `Edit ${round}`);
      statuses.push(await timed(() => execFileSync('git', ['status', '--porcelain'], { cwd: root })));
      captures.push(await timed(async () => succeeded(await checkpoints.begin('chat', root))));
    }
    const baseline = median(statuses);
    const name = 'a capture after one edit among 50,000 files, against git status';
    yield { name, value: median(captures), baseline, unit: 'ms', aim: 4 };
    yield { name: 'the first capture there', value: first, baseline, unit: 'ms' };

    const { token } = succeeded(await checkpoints.plan('chat', root, '1'));
    const restore = await timed(async () => succeeded(await checkpoints.restore('chat', root, token)));
    yield { name: 'restoring that file', value: restore, baseline, unit: 'ms' };

    fill(plain, 19_000);
    const value = await timed(async () => succeeded(await checkpoints.begin('chat', plain)));
    const adding = await timed(() => sh(plain, 'init; git -c core.bigFileThreshold=1 add -A'));
    yield {
      name: 'the first capture of 19,000 files without git, against git add',
      value,
      baseline: adding,
      unit: 'ms',
    };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
