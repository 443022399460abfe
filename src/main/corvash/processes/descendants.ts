// A shell's commands lead groups of their own. Once the shell is gone, only a record made before can find them.
import { setTimeout as sleep } from 'node:timers/promises';
import { run } from '../../launcher/index.ts';
import { reapAfterCrash } from '../../reaper/index.ts';

interface PsRow {
  pid: number;
  parent: number;
  group: number;
  /** Tells a process from a later one with the same id. */
  started: string;
}

const PS_ARGS = ['-axo', 'pid=,ppid=,pgid=,stat=,lstart='];
const PS_TIMEOUT = 2000;
const MARKED_TIMEOUT = 5000;
const PS_TRIES = 3;
const REAP_GRACE = 1500;
const REAP_POLL = 100;

/** Without those that have ended and only wait to be collected. */
export const parsePs = (text: string): PsRow[] =>
  [...text.matchAll(/^ *(\d+) +(\d+) +(\d+) +[^\sZ]\S* +(.*\S) *$/gm)].map(([, pid, parent, group, started = '']) => ({
    pid: Number(pid),
    parent: Number(parent),
    group: Number(group),
    started,
  }));

/** Not on Windows, where a stop ends the whole tree anyway. */
async function ps(args: string[], timeout: number): Promise<{ ok: boolean; output: string }> {
  if (process.platform === 'win32') return { ok: false, output: '' };
  const result = await run('ps', args, { env: process.env, timeout }).catch(() => null);
  return { ok: result?.code === 0, output: result?.out.toString() ?? '' };
}

/** Empty when all tries fail. A busy machine may need more than one. */
async function processTable(tries = PS_TRIES): Promise<PsRow[]> {
  if (tries === 0) return [];
  const { ok, output } = await ps(PS_ARGS, PS_TIMEOUT);
  return ok ? parsePs(output) : processTable(tries - 1);
}

/** Those whose environment holds `variable`, written with its value, and that were started at `since` or later. */
async function markedProcesses(variable: string, since: number): Promise<number[]> {
  const { output } = await ps(['axeww', '-o', 'pid=,etime=,command='], MARKED_TIMEOUT);
  const marked = output.split('\n').filter((row) => row.includes(` ${variable}`));
  return marked.flatMap((row) => {
    const [pid, age = ''] = row.trim().split(/ +/, 2);
    const seconds = age.split(':').reduce((sum, part) => sum * 60 + Number(part), 0);
    return seconds * 1000 <= Date.now() - since ? Number(pid) : [];
  });
}

export function descendantsOf(rows: PsRow[], ancestors: number[]): PsRow[] {
  const children = Map.groupBy(rows, ({ parent }) => parent);
  const found = new Set(ancestors);
  for (const parent of found) for (const { pid } of children.get(parent) ?? []) found.add(pid);
  return rows.filter(({ pid }) => found.has(pid));
}

/** `root` gives the child's id while it runs. What is on record is also ended should the application crash. */
export function trackDescendants(root: () => number | undefined) {
  const recorded = new Map<number, { started: string; release(): void }>();
  let spared = new Map<number, string>();
  let queue = Promise.resolve();

  function drop(pid: number): void {
    recorded.get(pid)?.release();
    recorded.delete(pid);
  }

  async function update(strays: number[] = []): Promise<void> {
    const top = root();
    if (top === undefined && recorded.size + strays.length === 0) return;
    const rows = await processTable();
    if (rows.length === 0) return;
    const starts = new Map(rows.map(({ pid, started }) => [pid, started]));
    for (const [pid, { started }] of recorded) if (starts.get(pid) !== started) drop(pid);
    for (const { pid, group, started } of descendantsOf(rows, [...(top ? [top] : []), ...strays, ...recorded.keys()]))
      if (pid !== top && !recorded.has(pid) && spared.get(pid) !== started)
        recorded.set(pid, { started, release: reapAfterCrash(group === pid ? pid : undefined) });
  }

  function inOrder(step: () => void | Promise<void>): Promise<void> {
    queue = queue.then(step).catch(() => {});
    return queue;
  }

  function signalAll(signal: NodeJS.Signals): void {
    for (const pid of recorded.keys()) {
      try {
        process.kill(pid, signal);
      } catch {
        drop(pid);
      }
    }
  }

  const forget = () => [...recorded.keys()].forEach(drop);

  async function reap(): Promise<void> {
    await update();
    signalAll('SIGTERM');
    for (const limit = Date.now() + REAP_GRACE; recorded.size > 0 && Date.now() < limit; await update())
      await sleep(REAP_POLL);
    signalAll('SIGKILL');
    forget();
  }

  return {
    snapshot: () => inOrder(() => update()),
    /** What runs now never comes on record; what it starts later does. */
    spare: () =>
      inOrder(async () => {
        spared = new Map((await processTable()).map(({ pid, started }) => [pid, started]));
      }),
    /** Records those that have lost their parent, by a variable that they inherited. */
    adopt: (variable: string, since: number) => inOrder(async () => update(await markedProcesses(variable, since))),
    /** Leaves what is on record to run on. */
    forget: () => inOrder(forget),
    /** Ends what is on record, and what that has started since. */
    reap: () => inOrder(reap),
  };
}
