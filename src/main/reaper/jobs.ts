import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { powershellPath } from '@lumivane/runtime';

/**
 * Reads "hold JOB PROCESS" and "end JOB", and answers "held JOB" or "free JOB", and "over JOB" when a job's last process
 * has ended. All that a process in a job starts is in it too. Windows ends the jobs with whoever holds them.
 */
export const JOBS_CS = `using System;
using System.Collections.Generic;
using System.IO;
using System.Runtime.InteropServices;
using System.Threading;

public static class LumivaneJobs {
  [DllImport("kernel32.dll", CharSet = CharSet.Unicode)] static extern IntPtr CreateJobObjectW(IntPtr security, string name);
  [DllImport("kernel32.dll")] static extern bool SetInformationJobObject(IntPtr job, int kind, byte[] limits, int size);
  [DllImport("kernel32.dll")] static extern bool QueryInformationJobObject(IntPtr job, int kind, byte[] counts, int size, IntPtr written);
  [DllImport("kernel32.dll")] static extern bool AssignProcessToJobObject(IntPtr job, IntPtr process);
  [DllImport("kernel32.dll")] static extern bool TerminateJobObject(IntPtr job, uint code);
  [DllImport("kernel32.dll")] static extern IntPtr OpenProcess(uint access, bool inherit, int id);
  [DllImport("kernel32.dll")] static extern bool CloseHandle(IntPtr handle);
  [DllImport("ntdll.dll")] static extern int NtQueryInformationProcess(IntPtr process, int kind, IntPtr[] facts, int size, IntPtr written);

  const uint SET_QUOTA_TERMINATE_QUERY = 0x1101;
  const int COUNTS = 1, LIMITS = 9, KILL_ON_JOB_CLOSE = 0x2000;
  static readonly IntPtr SELF = new IntPtr(-1);
  static readonly Dictionary<string, IntPtr> jobs = new Dictionary<string, IntPtr>();

  static IntPtr ParentOf(IntPtr process) {
    IntPtr[] facts = new IntPtr[6];
    return NtQueryInformationProcess(process, 0, facts, 6 * IntPtr.Size, IntPtr.Zero) == 0 ? facts[5] : IntPtr.Zero;
  }

  static bool Hold(string id, int pid) {
    IntPtr process = OpenProcess(SET_QUOTA_TERMINATE_QUERY, false, pid);
    if (process == IntPtr.Zero) return false;
    IntPtr job = CreateJobObjectW(IntPtr.Zero, null);
    byte[] limits = new byte[IntPtr.Size == 8 ? 144 : 112];
    BitConverter.GetBytes(KILL_ON_JOB_CLOSE).CopyTo(limits, 16);
    // The number may be another program's by now.
    bool held = ParentOf(process) == ParentOf(SELF)
      && SetInformationJobObject(job, LIMITS, limits, limits.Length) && AssignProcessToJobObject(job, process);
    CloseHandle(process);
    if (held) jobs[id] = job;
    else CloseHandle(job);
    return held;
  }

  static void Watch() {
    byte[] counts = new byte[48];
    for (;;) {
      lock (jobs) {
        while (jobs.Count == 0) Monitor.Wait(jobs);
        foreach (string id in new List<string>(jobs.Keys)) {
          if (!QueryInformationJobObject(jobs[id], COUNTS, counts, counts.Length, IntPtr.Zero)) continue;
          if (BitConverter.ToInt32(counts, 40) > 0) continue;
          CloseHandle(jobs[id]);
          jobs.Remove(id);
          Console.Out.WriteLine("over " + id);
        }
      }
      Thread.Sleep(50);
    }
  }

  public static void Serve() {
    Thread watch = new Thread(Watch);
    watch.IsBackground = true;
    watch.Start();
    StreamReader orders = new StreamReader(Console.OpenStandardInput());
    for (string line = orders.ReadLine(); line != null; line = orders.ReadLine()) {
      string[] order = line.Split(' ');
      lock (jobs) {
        if (order[0] == "hold") {
          bool held = Hold(order[1], int.Parse(order[2]));
          Console.Out.WriteLine((held ? "held " : "free ") + order[1]);
          Monitor.Pulse(jobs);
        } else if (jobs.ContainsKey(order[1])) TerminateJobObject(jobs[order[1]], 1);
      }
    }
  }
}`;

export const JOBS_PS = `Add-Type -TypeDefinition @'
${JOBS_CS}
'@
[LumivaneJobs]::Serve()`;

/** PowerShell compiles the above for a second or two, and longer on a busy machine. */
const PATIENCE_MS = 15_000;

export interface Job {
  /** Resolves when all that the process starts will end with the job, or when that can't be had. */
  ready: Promise<unknown>;
  isAlive(): boolean;
  end(): void;
}

/** `start` gives the process that holds the jobs: it stays for as long as this one, and its end is theirs. */
export function createJobs(start: () => ChildProcess, patience = PATIENCE_MS) {
  const jobs = new Map<string, { settle(): void; isHeld: boolean }>();
  let holder: ChildProcess | undefined;
  let last = 0;
  /** Somebody has waited for the holder in vain. Until it answers, nobody else does. */
  let isLate = false;
  /** A holder has ended without an answer, as each would where a policy restricts PowerShell. */
  let isUseless = false;

  function forget(id: string): void {
    jobs.get(id)?.settle();
    jobs.delete(id);
  }

  function giveUp(): void {
    if (!isUseless) console.error('PowerShell can’t keep track of what commands leave running.');
    isUseless = true;
  }

  function open(): ChildProcess {
    const child = start();
    let hasAnswered = false;
    const lost = () => {
      if (!hasAnswered) giveUp();
      if (holder === child) holder = undefined;
      for (const id of [...jobs.keys()]) forget(id);
    };
    child.on('error', lost).on('exit', lost).unref();
    child.stdin!.on('error', () => {});
    for (const pipe of [child.stdin, child.stdout] as Socket[]) pipe.unref?.();
    createInterface(child.stdout!).on('line', (line) => {
      hasAnswered = true;
      isLate = false;
      const [news, id = ''] = line.split(' ');
      const job = jobs.get(id);
      if (news !== 'held') return forget(id);
      if (!job) return;
      job.isHeld = true;
      job.settle();
    });
    return child;
  }

  function find(): ChildProcess | undefined {
    try {
      if (!isUseless) holder ??= open();
    } catch {
      giveUp();
    }
    return holder;
  }

  async function inTime(held: Promise<void>, id: string): Promise<void> {
    if (isLate) return;
    await Promise.race([held, sleep(patience, undefined, { ref: false })]);
    if (jobs.get(id)?.isHeld === false) isLate = true;
  }

  return (pid: number): Job => {
    const stdin = find()?.stdin;
    if (!stdin) return { ready: Promise.resolve(), isAlive: () => false, end() {} };
    const id = String(++last);
    const { promise, resolve } = Promise.withResolvers<void>();
    jobs.set(id, { settle: resolve, isHeld: false });
    stdin.write(`hold ${id} ${pid}\n`);
    return {
      ready: inTime(promise, id),
      isAlive: () => jobs.get(id)?.isHeld ?? false,
      end: () => void stdin.write(`end ${id}\n`),
    };
  };
}

const ARGS = ['-NoProfile', '-NonInteractive', '-InputFormat', 'None', '-Command', JOBS_PS];

/** What process groups are elsewhere. */
export const holdInJob = createJobs(() =>
  spawn(powershellPath(), ARGS, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true }),
);
