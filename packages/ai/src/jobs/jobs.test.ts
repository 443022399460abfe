/*
 * Runs background jobs against a process played by the test and a fake clock. Text goes in through
 * `print`, an end through `exit`, and the tests look at the replies, the notices and the counts of
 * running jobs that come out.
 */
import { setLang } from '@lumivane/core/i18n';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createBgJobs } from './index.ts';

// The expectations match English wording.
setLang('en');
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Attaching overwrites `print` and `exit` with the job's own callbacks. `kill` is a bare spy, so a
 * stopped job counts as running until the test calls `exit`.
 */
function oneJob() {
  const notices: string[] = [];
  const counts: number[] = [];
  const process = { print(_text: string) {}, exit(_code: number | null) {}, kill: vi.fn() };
  const jobs = createBgJobs<void>({
    spawn: () => (print, exit) => Object.assign(process, { print, exit }),
    notify: (_sid, _title, text) => notices.push(text),
    changed: (running) => counts.push(running),
    timeLimited: (search) => search(),
  });
  jobs.start('s', 'serve', '/p');
  return { jobs, process, notices, counts };
}

it('gives the model each line once, whatever the user looks at', () => {
  const { jobs, process } = oneJob();
  process.print('\u001b[32mone\u001b[0m\r\ntwo\n');
  expect(jobs.tail('s', 'bg1', 1)).toBe('two');
  expect(jobs.output('s', 'bg1')).toMatch(/still running\none\ntwo$/);
  process.print('three\nfour\n');
  // A filtered read also moves the reading place to the end, so `three` is not offered again.
  expect(jobs.output('s', 'bg1', '^f')).toMatch(/running\nfour$/);
  expect(jobs.output('s', 'bg1')).toContain('no new output');
  expect(() => jobs.output('another', 'bg1')).toThrow('No background command bg1');
});

it('keeps the end of an endless output, and says so', () => {
  const { jobs, process } = oneJob();
  // About 5 million characters, enough to make the buffer drop its oldest text.
  for (let line = 0; line < 5000; line++) process.print(`${'x'.repeat(1000)}${line}\n`);
  const text = jobs.output('s', 'bg1');
  expect(text).toMatch(/earlier output omitted[\s\S]*x4999$/);
  expect(text.length).toBeLessThan(21_000);
});

it('wakes the conversation once for a watched line, also one that comes in pieces', () => {
  const { jobs, process, notices } = oneJob();
  process.print('starting\nlisten');
  expect(jobs.watch('s', 'bg1', 'start')).toContain('already there: starting');
  // `listen` is still an open line at position 9, so the next chunk is matched from there, as
  // `listening on 80`.
  jobs.watch('s', 'bg1', '^listening', 5);
  process.print('ing on 80\n');
  process.print('listening again\n');
  // Passes the 5 s limit, to show that the match cleared the timer.
  vi.advanceTimersByTime(6000);
  expect(notices).toEqual([expect.stringContaining('awaited line: listening on 80')]);
});

it('reports a watch in vain and the end, but not a stop that was asked for', () => {
  const ended = oneJob();
  ended.jobs.watch('s', 'bg1', 'ready', 5);
  vi.advanceTimersByTime(5000);
  ended.jobs.watch('s', 'bg1', 'ready', 5);
  // The exit ends the second watch without a notice of its own.
  ended.process.exit(2);
  vi.advanceTimersByTime(5000);
  expect(ended.notices).toEqual([expect.stringContaining('did not print'), expect.stringContaining('exit code 2')]);

  const forgotten = oneJob();
  forgotten.jobs.forget('s');
  expect(forgotten.process.kill).toHaveBeenCalledOnce();
  forgotten.process.exit(null);
  expect([forgotten.notices, forgotten.counts, forgotten.jobs.jobs()]).toEqual([[], [1, 0], []]);
});
