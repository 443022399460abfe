import { spawn } from 'node:child_process';
import { jobOf, releaseGroup, startTree } from '../reaper/index.ts';

// biome-ignore lint/suspicious/noExplicitAny: Pi's records differ by their type.
export type PiRecord = Record<string, any>;

export interface Command {
  line: string[];
  cwd: string;
  env: Record<string, string | undefined>;
}

const LINE_FEED = 10;
const PATIENCE = 3000;
const EXITED = { type: 'response', success: false, error: 'exit' };

/** They share Pi's process group, and would go on asking the model after it has crashed. */
function endSubagents(group: number | undefined): void {
  try {
    if (group && process.platform !== 'win32') process.kill(-group);
  } catch {
    // There were none.
  }
}

export type PiProc = ReturnType<typeof startPi>;

/** Pi in its RPC mode: JSON lines both ways, of any length. */
export function startPi(
  { line, cwd, env }: Command,
  onEvent: (event: PiRecord) => void,
  log: (...parts: unknown[]) => void,
) {
  const detached = process.platform !== 'win32';
  const child = startTree(() => spawn(line[0]!, line.slice(1), { cwd, env, windowsHide: true, detached }));
  const waiting = new Map<string, (reply: PiRecord) => void>();
  let seq = 0;
  let isRunning = true;
  let said = '';

  function receive(text: string): void {
    if (!text.trim()) return;
    try {
      const record = JSON.parse(text);
      if (record.type !== 'response') onEvent(record);
      else waiting.get(record.id)?.(record);
    } catch (error) {
      log('pi-parse', (error as Error).name);
    }
  }

  let begun: Buffer[] = [];
  child.stdout.on('data', (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(LINE_FEED); end >= 0; end = data.indexOf(LINE_FEED, start)) {
      receive(String(Buffer.concat([...begun, data.subarray(start, end)])));
      begun = [];
      start = end + 1;
    }
    if (start < data.length) begun.push(data.subarray(start));
  });
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    said = (said + text).slice(-2000);
    log('pi-stderr', text.slice(0, 300));
  });
  child.stdin.on('error', () => {});

  /** Gives its last words. A command of its own may keep the pipes open. */
  const exited = new Promise<string>((resolve) => {
    child.on('error', ({ message }) => resolve(message));
    child.on('close', () => resolve(said.trim()));
    child.on('exit', (code, signal) => {
      log('pi-exit', code, signal);
      setTimeout(() => resolve(said.trim()), 200).unref();
    });
  }).finally(() => {
    isRunning = false;
    endSubagents(child.pid);
    jobOf(child)?.end();
    releaseGroup(child);
    for (const answer of waiting.values()) answer(EXITED);
  });

  const write = (record: PiRecord): void => void child.stdin.write(`${JSON.stringify(record)}\n`);

  return {
    exited,
    write,
    isRunning: (): boolean => isRunning,

    /** Never rejects: a Pi that is gone answers with the error `exit`. */
    rpc(request: PiRecord): Promise<PiRecord> {
      if (!isRunning) return Promise.resolve(EXITED);
      const id = `r${++seq}`;
      write({ ...request, id });
      return new Promise<PiRecord>((resolve) => waiting.set(id, resolve)).finally(() => waiting.delete(id));
    },

    /** Asked to end, Pi ends its running command and still writes to its session; killed, it does neither. */
    async stop(): Promise<void> {
      if (process.platform === 'win32') child.stdin.end();
      else child.kill();
      const timer = setTimeout(() => child.kill('SIGKILL'), PATIENCE);
      await exited;
      clearTimeout(timer);
    },
  };
}
