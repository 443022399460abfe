import type { BgJob } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { mt } from '@lumivane/core/i18n';
import { createOutput, type Output } from './output.ts';

/** No background command runs longer than this. */
export const BG_MAX_MS = 24 * 60 * 60 * 1000;

const MAX_RUNNING = 16;
const MAX_REPLY = 20_000;
const MAX_LINE = 2000;
const LINES_IN_NOTICE = 30;

/** Connects a job with the process that it stands for. */
export type AttachJob = (onOutput: (text: string) => void, onExit: (code: number | null) => void) => { kill(): void };

/** `Extra` is whatever the process side needs to start a command, such as its sandbox. */
export interface BgIo<Extra> {
  spawn(command: string, folder: string, extra: Extra): AttachJob;
  /** Wakes the conversation with a message for its model. */
  notify(sid: string, title: string, text: string, extra: Extra): void;
  changed(running: number): void;
  /** Runs a search, and throws when it takes too long: a model's regular expression may backtrack without end. */
  timeLimited(search: () => string[]): string[];
}

interface Job<Extra> {
  info: BgJob;
  extra: Extra;
  output: Output;
  /** How far the model has read. */
  readTo: number;
  watch?: { pattern: RegExp; timer: ReturnType<typeof setTimeout> };
  /** Whoever asked for the stop needs no notice of it. */
  stopped: boolean;
  limit?: ReturnType<typeof setTimeout>;
  kill(): void;
  notify(title: string, text: string): void;
}

function statusOf({ info: { id, running, exitCode }, stopped }: Job<unknown>): string {
  if (running) return mt(`后台命令 ${id} 还在运行`, `Background command ${id} is still running`);
  if (stopped) return mt(`后台命令 ${id} 已停止`, `Background command ${id} was stopped`);
  const code = exitCode ?? '?';
  return mt(`后台命令 ${id} 结束了，退出码 ${code}`, `Background command ${id} ended with exit code ${code}`);
}

/** Of a long output the end says most. */
function clipped(lines: string[], incomplete = false): string {
  const text = lines.join('\n');
  if (text.length <= MAX_REPLY && !incomplete) return text;
  return `${mt('…（更早的输出已省略）', '…(earlier output omitted)')}\n${text.slice(-MAX_REPLY).toWellFormed()}`;
}

const report = (job: Job<unknown>, headline: string) =>
  [
    headline,
    `$ ${job.info.command}`,
    clipped(job.output.lastLines(LINES_IN_NOTICE)) || mt('（无输出）', '(no output)'),
  ].join('\n');

function endWatch(job: Job<unknown>): void {
  clearTimeout(job.watch?.timer);
  job.watch = undefined;
}

function settleWatch(job: Job<unknown>, found: boolean, detail: string): void {
  endWatch(job);
  const { id } = job.info;
  const title = found
    ? mt(`后台命令 ${id} 等到了`, `Background command ${id} printed the awaited line`)
    : mt(`后台命令 ${id} 没等到`, `Background command ${id} did not print the awaited line`);
  job.notify(title, report(job, title + mt('：', ': ') + detail));
}

function stop(job: Job<unknown>): void {
  if (!job.info.running) return;
  job.stopped = true;
  endWatch(job);
  job.kill();
}

/** Commands that go on beside a conversation. All texts that come back are for its model. */
export function createBgJobs<Extra>(io: BgIo<Extra>) {
  const conversations = new ChatMap<Job<Extra>[]>();
  let running = 0;
  const jobsOf = (sid: string) => conversations.get(sid) ?? [];
  const allJobs = () => conversations.all().flat();

  function find(sid: string, id: string): Job<Extra> {
    const job = jobsOf(sid).find(({ info }) => info.id === id);
    if (job) return job;
    const known = jobsOf(sid).map(({ info }) => info.id);
    const list = known.join(', ') || mt('无', 'none');
    throw new Error(
      mt(`没有后台命令 ${id}（这段对话里有：${list}）`, `No background command ${id} (in this conversation: ${list})`),
    );
  }

  const matching = (lines: string[], pattern: RegExp) =>
    io.timeLimited(() => lines.map((line) => line.slice(0, MAX_LINE)).filter((line) => pattern.test(line)));

  function receive(job: Job<Extra>, text: string): void {
    const from = job.output.add(text);
    if (!job.watch) return;
    try {
      const [line] = matching(job.output.linesFrom(from), job.watch.pattern);
      if (line !== undefined) settleWatch(job, true, line);
    } catch (error) {
      settleWatch(job, false, (error as Error).message);
    }
  }

  function finish(job: Job<Extra>, exitCode: number | null): void {
    if (!job.info.running) return;
    clearTimeout(job.limit);
    job.info = { ...job.info, running: false, endedAt: Date.now(), exitCode };
    endWatch(job);
    const { id } = job.info;
    if (!job.stopped)
      job.notify(mt(`后台命令 ${id} 结束了`, `Background command ${id} ended`), report(job, statusOf(job)));
    io.changed(--running);
  }

  function launch(sid: string, command: string, attach: AttachJob, extra: Extra): Job<Extra> {
    const jobs = jobsOf(sid);
    if (jobs.filter(({ info }) => info.running).length >= MAX_RUNNING) {
      throw new Error(
        mt(
          `已经有 ${MAX_RUNNING} 个后台命令在运行，先用 bash_kill 停掉不再需要的`,
          `${MAX_RUNNING} background commands are running already; stop those you no longer need with bash_kill`,
        ),
      );
    }
    const id = `bg${jobs.length + 1}`;
    const job: Job<Extra> = {
      info: { sid, id, command, running: true, startedAt: Date.now() },
      extra,
      output: createOutput(),
      readTo: 0,
      stopped: false,
      kill: () => handle.kill(),
      notify: (title, text) => io.notify(sid, title, text, extra),
    };
    const handle = attach(
      (text) => receive(job, text),
      (code) => finish(job, code),
    );
    job.limit = setTimeout(job.kill, BG_MAX_MS);
    conversations.set(sid, [...jobs, job]);
    io.changed(++running);
    return job;
  }

  function start(sid: string, command: string, folder: string, extra: Extra): string {
    const { id } = launch(sid, command, io.spawn(command, folder, extra), extra).info;
    return mt(
      `已在后台启动，编号 ${id}。它结束时你会收到一条消息，不用轮询。用 bash_output 看输出，bash_watch 等某一行出现，bash_kill 停止。`,
      `Started in the background as ${id}. You will get a message when it ends, so do not poll. Use bash_output to read its output, bash_watch to wait for a line, bash_kill to stop it.`,
    );
  }

  /** Takes over what a command has left running, after `printed`. */
  function adopt(sid: string, command: string, printed: string, attach: AttachJob, extra: Extra): string {
    const job = launch(sid, command, attach, extra);
    job.output.add(printed && `${printed}\n`);
    job.readTo = job.output.end();
    const { id } = job.info;
    return mt(
      `命令本身结束了，但它启动的程序还在运行，现在是后台命令 ${id}。它结束时你会收到一条消息；用 bash_output 看输出，bash_kill 停止。`,
      `The command itself has ended, but a program that it started is still running, now as background command ${id}. You will get a message when it ends. Use bash_output to read its output, bash_kill to stop it.`,
    );
  }

  function output(sid: string, id: string, filter?: string): string {
    const job = find(sid, id);
    const lines = job.output.linesFrom(job.readTo);
    const text = clipped(filter ? matching(lines, new RegExp(filter)) : lines, !job.output.isKept(job.readTo));
    job.readTo = job.output.end();
    return `${statusOf(job)}\n${text || mt('（没有新的输出）', '(no new output)')}`;
  }

  function watch(sid: string, id: string, source: string, seconds = 600): string {
    const job = find(sid, id);
    const pattern = new RegExp(source);
    const [line] = matching(job.output.linesFrom(job.readTo), pattern);
    if (line !== undefined)
      return `${statusOf(job)}\n${mt('这一行已经出现了：', 'The line is already there: ')}${line}`;
    if (!job.info.running) return report(job, statusOf(job));
    const limit = Math.min(Math.max(1, seconds), BG_MAX_MS / 1000);
    const inVain = mt(
      `${limit} 秒内没有出现 ${pattern}，它还在运行`,
      `no ${pattern} within ${limit} s; it is still running`,
    );
    endWatch(job);
    job.watch = { pattern, timer: setTimeout(() => settleWatch(job, false, inVain), limit * 1000) };
    return mt(
      `正在等 ${id} 输出 ${pattern}，最多 ${limit} 秒。等到、超时或命令结束时你会收到一条消息；现在可以先做别的，或者结束这一轮。`,
      `Watching ${id} for ${pattern}, for up to ${limit} s. You will get a message when it appears, the time is up or the command ends. Go on with other work, or end your turn.`,
    );
  }

  return {
    start,
    adopt,
    /** Those that still run, with what they were started with. */
    atWork: (): (BgJob & { extra: Extra })[] =>
      allJobs().flatMap(({ info, extra }) => (info.running ? { ...info, extra } : [])),
    /** What the model has not read yet, or those lines of it that match a regular expression. */
    output,
    /** Answers at once. Unless the line is among the unread ones, the outcome comes as a notice. */
    watch,
    kill(sid: string, id: string): string {
      const job = find(sid, id);
      if (!job.info.running) return statusOf(job);
      stop(job);
      return mt(`已停止后台命令 ${id}`, `Stopped background command ${id}`);
    },
    /** For the user to look at; the model's place in the output stays. */
    tail: (sid: string, id: string, lines = 200): string => find(sid, id).output.lastLines(lines).join('\n'),
    /** Without a conversation those of all in the open library. */
    jobs: (sid?: string): BgJob[] =>
      (sid === undefined ? conversations.keys().flatMap(jobsOf) : jobsOf(sid)).map(({ info }) => info),
    running: (): number => running,
    /** Stops a conversation's commands and drops their output. */
    forget(sid: string): void {
      jobsOf(sid).forEach(stop);
      conversations.delete(sid);
    },
    killAll: (): void => allJobs().forEach(stop),
  };
}
