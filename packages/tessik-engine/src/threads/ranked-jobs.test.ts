import { expect, test } from 'vitest';
import type { JobThread } from './job-thread.ts';
import { RankedJobs } from './ranked-jobs.ts';

test('does one job at a time, the most important of those that wait, leaves out what is outdated, and goes on after one that fails', async () => {
  const done: string[] = [];
  let running = 0;
  const thread = {
    async ask(job: string) {
      expect(++running).toBe(1);
      await new Promise(setImmediate);
      running--;
      done.push(job);
      if (job === 'broken') throw new Error(job);
      return job;
    },
  };
  const jobs = new RankedJobs(thread as unknown as JobThread<string, string>);
  let isWanted = true;
  const asked = [
    jobs.ask('first', 1),
    jobs.ask('old', 2),
    jobs.ask('older', 1),
    jobs.ask('broken', 9),
    jobs.ask('outdated', 3, () => isWanted),
  ];
  isWanted = false;
  const results = await Promise.allSettled(asked);
  expect(done).toEqual(['first', 'broken', 'old', 'older']);
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'fulfilled', 'fulfilled', 'rejected', 'fulfilled']);
  expect(results[4]).toMatchObject({ value: undefined });
});
