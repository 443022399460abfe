import { expect, test } from 'vitest';
import { RankedJobs } from './ranked-jobs.ts';

/** A thread that says what it does, and does one job at a time. */
function start(restMs?: number) {
  const done: string[] = [];
  let running: ((error: Error) => void) | undefined;
  const thread = {
    async ask(job: string) {
      // Fails if a second job is handed over before the first has ended.
      expect(running).toBeUndefined();
      // Settles only through `stop`, which so ends the race early and keeps the job out of `done`.
      const { promise, reject } = Promise.withResolvers<never>();
      running = reject;
      const made = new Promise<void>((resolve) => setTimeout(resolve, job === 'long' ? 60_000 : 1));
      await Promise.race([made, promise]).finally(() => {
        running = undefined;
      });
      done.push(job);
      if (job === 'broken') throw new Error(job);
      return job;
    },
    stop: async () => running?.(new Error('stopped')),
  };
  return { jobs: new RankedJobs<string, string>(thread, restMs), done };
}

test('does one job at a time, the most important of those that wait, leaves out what is outdated, and goes on after one that fails', async () => {
  const { jobs, done } = start();
  let isWanted = true;
  let playhead = 0;
  const asked = [
    jobs.ask('first', 1),
    jobs.ask('old', 2),
    jobs.ask('older', 1),
    jobs.ask('broken', 9),
    jobs.ask('outdated', 3, () => isWanted),
    jobs.ask('under the playhead', () => playhead),
  ];
  isWanted = false;
  // The rank was 0 when asked; being read later, it is 10 and beats the 9 of `broken`.
  playhead = 10;
  const results = await Promise.allSettled(asked);
  expect(done).toEqual(['first', 'under the playhead', 'broken', 'old', 'older']);
  expect(results.map(({ status }) => status === 'fulfilled')).toEqual([true, true, true, false, true, true]);
  expect(results[4]).toMatchObject({ value: undefined });
});

test('of what changes quickly only the last is done, and nothing goes on for a song that was closed', async () => {
  // All three edits fall within the 50 ms of rest, after which only E is still wanted.
  const { jobs, done } = start(50);
  let latest = '';
  const edits = ['C', 'D', 'E'].map((note) => {
    latest = note;
    return jobs.ask(note, 1, () => latest === note);
  });
  expect(await Promise.all(edits)).toEqual([undefined, undefined, 'E']);
  expect(done).toEqual(['E']);

  let isOpen = true;
  // Ranks 0 and -1, so `long` runs while `next` waits.
  const [long, next] = ['long', 'next'].map((job, index) => jobs.ask(job, -index, () => isOpen));
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Nothing is outdated yet, so this call must leave the running job alone.
  await jobs.dropOutdated();
  isOpen = false;
  await jobs.dropOutdated();
  await expect(long).rejects.toThrow('stopped');
  expect(await next).toBeUndefined();
});
