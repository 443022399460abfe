import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, it, onTestFinished, vi } from 'vitest';
import { compileCSharp } from '../../../tests/harness/csharp.ts';
import { faultsIn } from '../../../tests/harness/powershell.ts';
import { createJobs, JOBS_CS, JOBS_PS } from './jobs.ts';

/** Stands in for Windows' libraries. A job is one process here, and the first of all is nobody's child. */
const WINDOWS = `
int kill(int pid, int signal);
static long members[9], count;
long CreateJobObjectW(void *security, void *name) { return ++count; }
int SetInformationJobObject(long job, int kind, unsigned *limits, int size) { return kind == 9 && limits[4] == 0x2000 && size == 144; }
int QueryInformationJobObject(long job, int kind, int *counts, int size, void *written) { counts[10] = !kill(members[job], 0); return kind == 1; }
int AssignProcessToJobObject(long job, long process) { members[job] = process; return 1; }
int TerminateJobObject(long job, unsigned code) { return !kill(members[job], 9); }
long OpenProcess(unsigned access, int inherit, int id) { return id; }
int CloseHandle(long handle) { return 1; }
int NtQueryInformationProcess(long process, int kind, long *facts, int size, void *written) { facts[5] = process == 1 ? 0 : 7; return 0; }
`;

it('ends what a job holds, and tells when it has ended by itself', async (test) => {
  const libraries = ['kernel32', 'ntdll'];
  const program = { source: JOBS_CS, body: 'LumivaneJobs.Serve();', windows: WINDOWS, libraries };
  const [command, args] = compileCSharp(test, program);
  const holdInJob = createJobs(() => spawn(command, args, { stdio: ['pipe', 'pipe', 'inherit'] }));

  const [long, short] = [spawn('sleep', ['60']), spawn('sh', ['-c', 'read line'])];
  // Process 1 reports parent 0, while the program itself and both children report 7, so `Hold`
  // refuses it and the answer is "free 3".
  const [stopped, ended, other] = [long.pid!, short.pid!, 1].map(holdInJob);
  await Promise.all([stopped, ended, other].map((job) => job!.ready));
  expect([stopped, ended, other].map((job) => job!.isAlive())).toEqual([true, true, false]);
  stopped!.end();
  // `read` ends at the end of its input, so this process exits without an "end" order, and only
  // the polling in `Watch` can notice.
  short.stdin.end();
  expect(await once(long, 'exit')).toEqual([null, 'SIGKILL']);
  await vi.waitUntil(() => !stopped!.isAlive() && !ended!.isAlive(), 10_000);
});

it('goes on where PowerShell can’t hold jobs, and then asks it no more', async () => {
  const told = vi.spyOn(console, 'error').mockReturnValue();
  const forbidden = () => {
    throw new Error('spawn UNKNOWN');
  };
  for (const start of [() => spawn('/nowhere/powershell'), () => spawn('false'), forbidden]) {
    const starts = vi.fn<() => ChildProcess>(start);
    const holdInJob = createJobs(starts);
    // Both are asked for before anything is awaited, so the second comes while a holder that fails
    // later still seems usable.
    for (const job of [holdInJob(1), holdInJob(1)]) {
      await job.ready;
      expect(job.isAlive()).toBe(false);
    }
    await holdInJob(1).ready;
    expect(starts).toHaveBeenCalledOnce();
  }
  // One message for each `createJobs`, however many commands asked it.
  expect(told).toHaveBeenCalledTimes(3);
});

it('keeps only the first command waiting for a PowerShell that does not answer', async () => {
  const { promise: never, resolve: end } = Promise.withResolvers<void>();
  const holder = spawn('sleep', ['60']);
  onTestFinished(() => void holder.kill());
  const holdInJob = createJobs(() => holder, 50);
  await holdInJob(1).ready;
  const later = holdInJob(1).ready.then(() => 'at once');
  // Immediates run after pending promise callbacks, so `later` wins only if it needs no timer.
  // Waiting another 50 ms would let `never` win with undefined.
  setImmediate(end);
  expect(await Promise.race([later, never])).toBe('at once');
});

it('closes what it opens in its script', async () => expect(await faultsIn(JOBS_PS)).toEqual([]));
