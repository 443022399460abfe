/*
 * Runs shell commands for bots, awaited through `exec` or in the background through `jobs`. Both
 * first pass `prepareRun`, which settles the folder, the environment and the sandbox. Background
 * commands share `botJobs`, whose running ones are noted in a record, so that `tellCutJobs` can
 * report after a restart what was cut off. Notices are dropped until `onBotJobs` has set the
 * listeners.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { Computer, ExecRequest, ExecResult } from '@lumivane/ai/bots/ports';
import { createBgJobs } from '@lumivane/ai/jobs';
import { jobKey, jobKeyOf } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { onApp } from '@lumivane/runtime';
import { type Confinement, sandboxSupported, startCommand, timeLimited, wsRun } from '../../commands/index.ts';
import { createWorkRecord } from '../../unfinished-work/index.ts';
import { realOf } from '../../workspace/index.ts';
import { botEnvironment } from './environment.ts';
import { outside, registrationOf, rootsOf, sharedFolder, temporaryFolder, within } from './folders.ts';
import { botSandboxProfile } from './profile.ts';

/**
 * `exec` and `jobs.start` split off `folder` and pass the rest on as the confinement.
 */
export interface PreparedRun extends Confinement {
  folder: string;
}

type RunOptions = Pick<ExecRequest, 'botId' | 'confine' | 'network' | 'env'>;

/** Where and with what a bot's process runs. What was asked for inside a sandbox never runs without one. */
export function prepareRun(cwd: string | undefined, { botId, confine, network, env }: RunOptions): PreparedRun {
  const isConfined = confine === 'workspace';
  if (isConfined && !sandboxSupported())
    throw new Error(
      mt(
        '这台电脑上没有命令沙箱，命令只能在沙箱外运行',
        'There is no command sandbox on this computer; commands can only run outside the sandbox',
      ),
    );
  const { own, shared } = rootsOf(botId);
  const named = cwd ?? own;
  // A relative folder is refused, since it would depend on the application's current folder.
  if (!isAbsolute(named)) throw outside(named);
  // The check and the run both use what `realOf` returns; only the errors name the folder as it
  // was asked for.
  const folder = realOf(named);
  if (!within(folder, own) && !within(folder, shared)) throw outside(named);
  const tmp = temporaryFolder(botId);
  // Comes before the check for existence, so that a first run finds the bot's own folder. A folder
  // further down that the request names must exist already.
  for (const needed of [own, sharedFolder(), tmp, join(own, '.cache')]) mkdirSync(needed, { recursive: true });
  if (!existsSync(folder)) throw new Error(mt(`文件夹不存在：${named}`, `Folder does not exist: ${named}`));
  const read = registrationOf(botId).read;
  return {
    folder,
    env: botEnvironment(botId, own, env, !isConfined),
    ...(isConfined && { profile: botSandboxProfile({ own, shared, tmp, read, net: network }) }),
  };
}

/**
 * Only a guess from the output. A command that merely prints such words gets the note too, but its
 * exit code stays untouched.
 */
const LOOKS_BLOCKED =
  /operation not permitted|read-only file system|not permitted to|could not resolve host|network is unreachable|failed to connect|immediate connect fail|no application knows how to open|\b(?:EPERM|ENOTFOUND)\b/i;

/**
 * Tells the model what it may try next. The hint about `network: true` is left out when the
 * command already had the network.
 */
function sandboxNote(network: boolean): string {
  const zh = network ? '，本机的端口连不上' : '，也不能联网';
  const en = network ? ', and ports on this computer cannot be reached' : ', and the network cannot be used';
  return mt(
    `\n\n（命令在 Bot 的沙箱里跑：只能读写 Bot 的工作文件夹和共享文件夹，主目录里别的文件读不到${zh}。上面的报错可能是被沙箱拦住了；${network ? '' : '要联网就带 network: true；'}确实需要在沙箱外运行就带 disable_sandbox: true，会先问主人。）`,
    `\n\n(Commands run in the Bot's sandbox: they can only read and write the Bot's working folder and the shared folder, other files in the home folder cannot be read${en}. The error above may come from the sandbox; ${network ? '' : 'to use the network, add network: true; '}if it really must run outside the sandbox, add disable_sandbox: true, which asks the owner first.)`,
  );
}

/**
 * Accepts both languages, whatever the current one is.
 */
const HEADER = /^(?:退出码|Exit code) (\S+?)(（超时被终止）| \(killed on timeout\))?\n/;

/** Takes the runner's text for models apart again. */
export function parseRun(text: string): ExecResult {
  // `Exit code 3` above `hi` gives code 3 and the output `hi`. With the timeout remark after the
  // number, the code is null and `killed` is true. Text without such a header is kept whole, with
  // a null code.
  const [header = '', status = '', timedOut] = HEADER.exec(text) ?? [];
  const out = text.slice(header.length);
  return {
    code: /^-?\d+$/.test(status) && !timedOut ? Number(status) : null,
    out: out === mt('（无输出）', '(no output)') ? '' : out,
    ...(timedOut && { killed: true }),
  };
}

export const exec: Computer['exec'] = async (request, signal) => {
  const { command, timeoutMs, confine, network } = request;
  const { folder, ...confinement } = prepareRun(request.cwd, request);
  const result = parseRun((await wsRun(command, { root: folder, timeoutMs, signal, confinement })).text);
  const isBlocked = confine === 'workspace' && LOOKS_BLOCKED.test(result.out);
  return isBlocked ? { ...result, out: result.out + sandboxNote(network) } : result;
};

interface JobOptions {
  confinement: Confinement;
  /** What it prints may come from outside. */
  net: boolean;
  runId?: string;
}

type JobNotice = (key: string, title: string, text: string, net: boolean) => void;
let notify: JobNotice = () => {};
let changed = () => {};

/** Sets who hears of finished commands, and of how many run. */
export function onBotJobs(listeners: { notify: JobNotice; changed(): void }): void {
  ({ notify, changed } = listeners);
}

interface CutJob {
  key: string;
  id: string;
  command: string;
}

const record = createWorkRecord<CutJob>('bot-commands.json');
/**
 * Commands are grouped by `sid`, so that a later run can still read their output, while the notice
 * goes to the very run that started one.
 */
const keyOf = (sid: string, { runId }: JobOptions) => (runId ? jobKey(sid, runId) : sid);

/** Tells of the commands that ended with the application's last run. `tell` answers whether anybody could be told. */
export function tellCutJobs(tell: (key: string, title: string, text: string) => boolean): void {
  for (const job of record.cutOff(() => true)) {
    const { key, id, command } = job;
    const title = mt(`后台命令 ${id} 结束了`, `Background command ${id} ended`);
    const reason = mt(
      `Lumivane 重新启动过，后台命令 ${id} 那时结束了，可能没有做完`,
      `Lumivane was restarted. Background command ${id} ended with it, perhaps unfinished`,
    );
    // A command is marked as told only if `tell` reached somebody.
    if (tell(key, title, `${reason}\n$ ${command}`)) record.told((other) => other === job);
  }
}

export const botJobs = createBgJobs<JobOptions>({
  spawn:
    (line, folder, { confinement }) =>
    (onOutput, onExit) => ({
      kill: startCommand({
        line,
        folder,
        confinement,
        onOutput,
        onEnd(code, error) {
          // Goes into the output before the exit is reported, so that the reason is there when the
          // command counts as ended. An error is passed on as exit code -1.
          if (error) onOutput(`\n[${error.message}]\n`);
          onExit(error ? -1 : code);
        },
      }),
    }),
  timeLimited,
  notify: (sid, title, text, options) => notify(keyOf(sid, options), title, text, options.net),
  changed() {
    // Hands over the full list of running commands at each change, since there may be no chance to
    // do so when the application ends.
    record.set(
      'commands',
      botJobs.atWork().map(({ sid, id, command, extra }) => ({ key: keyOf(sid, extra), id, command })),
    );
    changed();
  },
});

onApp('willQuit', botJobs.killAll);

export const jobs: Computer['jobs'] = {
  async start(key, request) {
    const { sid, runId } = jobKeyOf(key);
    const { folder, ...confinement } = prepareRun(request.cwd, request);
    // Outside the sandbox nothing keeps a command off the network, so it counts as `net` even with
    // `network: false`.
    const net = request.confine !== 'workspace' || request.network;
    return botJobs.start(sid, request.command, folder, { confinement, net, ...(runId && { runId }) });
  },
  // Reading, killing and watching leave the run out of the key: any run with the same `sid` may do
  // so.
  output: async (key, id, filter) => botJobs.output(jobKeyOf(key).sid, id, filter),
  kill: async (key, id) => botJobs.kill(jobKeyOf(key).sid, id),
  watch: async (key, id, pattern, seconds) => botJobs.watch(jobKeyOf(key).sid, id, pattern, seconds),
};
