/*
 * Runs Downloads against a fake hub and a sandbox folder, and compares what lands on disk with
 * what the hub serves. Each test calls setUp for its own hub, folder and job list, and hands it
 * the mishaps that disturb the transfers. Job states change in the background, so the tests poll
 * for a state or a partial size before they act or compare.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { expect, it } from 'vitest';
import { type Mishap, startFakeHub } from '../../../tests/harness/fake-hub.ts';
import { createSandbox } from '../../../tests/harness/sandbox.ts';
import { Downloads } from './downloads.ts';
import { bytesMissing } from './transfer.ts';

const SIZE = 300_000;
const files = [{ path: 'w.gguf', local: 'w.gguf', size: SIZE }];

async function setUp(...mishaps: Mishap[]) {
  const { path, write } = createSandbox();
  const repo = { 'w.gguf': randomBytes(SIZE) };
  const hub = await startFakeHub({ 'a/m': repo });
  hub.mishaps.push(...mishaps);
  const finished: string[] = [];
  const downloads = new Downloads({
    fileUrl: (id, file) => `${hub.url}/${id}/resolve/main/${file}`,
    retryMs: 1,
    onChange() {},
    onDone: (target) => finished.push(target),
  });
  const job = (id: number) => downloads.jobs().find((each) => each.id === id);
  return {
    ...{ path, write, repo, hub, downloads, finished, job },
    // The repo stays a/m whatever the target, so jobs with other targets can fetch the same file.
    add: (target = 'a/m', planned = files) => downloads.add(path('m'), 'a/m', { target, files: planned }),
    reaches: (id: number, state: string) => expect.poll(() => job(id)?.state).toBe(state),
    hasPartOf: (size: number) =>
      expect.poll(() => statSync(path('m/a/m/w.gguf.part'), { throwIfNoEntry: false })?.size).toBe(size),
    expectWhole() {
      expect(readdirSync(path('m/a/m'))).toEqual(['w.gguf']);
      expect(readFileSync(path('m/a/m/w.gguf')).equals(repo['w.gguf'])).toBe(true);
    },
  };
}

// The ranges show where each request resumes: 100000 bytes, then 50000 more, make 150000. A
// refusal adds nothing, so 100000 is asked for again.
it.each<[string, Mishap, (string | undefined)[]]>([
  ['a second cut', { cutAfter: 50_000 }, [undefined, 'bytes=100000-', 'bytes=150000-']],
  ['a refusal', { status: 503 }, [undefined, 'bytes=100000-', 'bytes=100000-']],
  ['an ignored range', { ignores: 'range' }, [undefined, 'bytes=100000-']],
])('ends with the same bytes after a cut and %s', async (_, second, ranges) => {
  const { add, reaches, job, hub, expectWhole } = await setUp({ cutAfter: 100_000 }, second);
  await reaches(add(), 'done');
  expectWhole();
  expect([hub.ranges, job(1)?.bytes]).toEqual([ranges, SIZE]);
});

it.each<Mishap>([{}, { ignores: 'if-range' }])('does not mix two versions of a file (%j)', async (second) => {
  const { add, reaches, hasPartOf, downloads, repo, path, expectWhole } = await setUp({ stallAfter: 100_000 }, second);
  const id = add();
  await hasPartOf(100_000);
  downloads.pause(id);
  await reaches(id, 'paused');
  expect(await bytesMissing(path('m'), 'a/m', files)).toBe(200_000);
  // The new bytes have the old size, so a mixed file would pass a size check; only the comparison
  // of contents finds it.
  repo['w.gguf'] = randomBytes(SIZE);
  downloads.resume(id);
  await reaches(id, 'done');
  expectWhole();
});

it('fails with words: on a file of another size, after eight refusals, and on a name that leads outside', async () => {
  const { add, reaches, job, hub, path } = await setUp();
  // The third name leaves the library folder, the fourth only the model's own folder; both must be
  // refused.
  const plans = [{ size: SIZE + 1 }, { path: 'gone' }, { local: '../../../home/x' }, { local: '../other/x' }];
  const errors = [];
  for (const change of plans) {
    const id = add('a/m', [{ ...files[0]!, ...change }]);
    await reaches(id, 'error');
    errors.push(job(id)?.error);
  }
  expect(errors.join('\n')).toMatch(/在模型库里变了.*\n下载 gone 失败：HTTP 404\n路径不对.*\n路径不对/);
  expect([hub.ranges.length, readdirSync(path('m/a/m')), readdirSync(path('home'))]).toEqual([1, [], []]);
});

it.runIf(existsSync('/dev/full'))('says at once that the disk is full', async () => {
  const { add, reaches, job, hub, path, write } = await setUp();
  write({ 'm/a/m/.keep': '' });
  // Each write to this device fails as on a full disk. One request in the end shows that this
  // error is not retried.
  symlinkSync('/dev/full', path('m/a/m/w.gguf.part'));
  await reaches(add(), 'error');
  expect([job(1)?.error, hub.ranges.length]).toEqual([expect.stringContaining('硬盘满了'), 1]);
});

it('runs one job at a time, and a cancellation outweighs a pause', async () => {
  // The stalled first job holds the queue, so the other two stay queued until it ends.
  const { add, reaches, hasPartOf, downloads, job, finished, path } = await setUp({ stallAfter: 1000 });
  const [running, dropped, last] = [add(), add('a/dropped'), add('a/last')];
  expect(() => add('a/last')).toThrow('已经在下载了');
  await hasPartOf(1000);
  downloads.pause(dropped);
  await downloads.cancel(dropped);
  expect([job(dropped)?.state, job(last)?.state]).toEqual(['cancelled', 'queued']);
  // The job is still running when the cancellation follows, so its wish changes before the aborted
  // transfer reads it.
  downloads.pause(running);
  await downloads.cancel(running);
  await reaches(last, 'done');
  expect([job(running)?.state, finished, readdirSync(path('m/a/m'))]).toEqual(['cancelled', ['a/last'], []]);
});
