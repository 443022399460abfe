// Dudor at work for a bot: one prompt in throw-away folders, and nobody to ask.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { AssistantMessage } from '@lumivane/ai/messages';
import type { AgentEvent } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import type { ChatModel } from '../models/index.ts';
import { piRoute } from './credentials.ts';
import { prepareLaunch } from './launch.ts';
import { startPi } from './process.ts';
import { proxyDrop } from './proxy.ts';
import { proInstalled, proMissing } from './runtime.ts';
import { createTurn, type ProHooks } from './turn.ts';

/**
 * The id names the proxy scope and the folder below `tmp`. Two runs at once with the same id would
 * share that folder, and the first to end removes it.
 */
export interface StormOptions {
  id: string;
  cwd: string;
  /** Where the run makes folders of its own, which go with it. */
  tmp: string;
  env: Record<string, string | undefined>;
  /** The sandbox's rules, with the one local port that Pi needs. */
  profile(port: number): string;
  model: ChatModel;
  task: string;
  timeoutMs: number;
  signal?: AbortSignal;
  /** Hears of every reply, whose tokens somebody pays for. */
  charge(message: AssistantMessage): void;
  log(...values: unknown[]): void;
}

export interface StormResult {
  report: string;
  error?: string;
}

const workerPrompt = () =>
  mt(
    '你是替 Bot 干活的工人，独立把任务做完：不要提问，缺信息就按最合理的假设做并写明假设。只在当前文件夹里工作。做完后最后一条回复写报告：做了什么、改了哪些文件、怎么验证的、哪里没做完或没把握。用任务所用的语言写。',
    'You are a worker doing a job for a Bot. Finish it on your own: do not ask questions; if something is missing, go with the most reasonable assumption and state it. Work only in the current folder. Your last reply is the report: what you did, which files changed, how you verified it, and anything unfinished or uncertain. Write in the language of the task.',
  );

/** Keeps the last reply that says something. */
function reportOf() {
  const result: StormResult = { report: '' };
  let text = '';
  return {
    result,
    hear(event: AgentEvent): void {
      if (event.type === 'delta') text += event.text;
      else if (event.type === 'error') result.error = event.message;
      else if (event.type === 'assistant_end') {
        // A reply of white space or tool calls alone keeps the earlier report: after "开始了", an
        // empty reply still leaves "开始了".
        result.report = text.trim() || result.report;
        text = '';
      }
    },
  };
}

export async function stormRun(options: StormOptions, sandbox = '/usr/bin/sandbox-exec'): Promise<StormResult> {
  if (!proInstalled()) throw new Error(proMissing());
  const { id, cwd, model, log, charge } = options;
  const scope = `storm:${id}`;
  const folder = join(options.tmp, `storm-${id}`);
  const stopping = new AbortController();
  // Either the timeout or the caller can stop the run; `any` fires on whichever comes first.
  const signal = AbortSignal.any([stopping.signal, ...(options.signal ? [options.signal] : [])]);
  const { result, hear } = reportOf();
  const hooks: ProHooks = {
    kernel: 'Dudor',
    send: hear,
    // What may happen was decided when the job was approved, and the sandbox holds it to that.
    gate: async () => {},
    approve: async () => true,
    // A question gets null at once, since waiting for an answer would only use up the timeout.
    ask: async () => null,
    entered() {},
    usage(message) {
      charge(message);
      return undefined;
    },
    log,
  };
  const turn = createTurn(hooks, [], signal);
  // Started before the launch is prepared, so that slow preparation counts against the limit too.
  // Only the timeout writes this message; an abort by the caller sets no error here.
  const timer = setTimeout(() => {
    result.error = tx('Dudor 超时被停止了');
    stopping.abort();
  }, options.timeoutMs);
  let pi: ReturnType<typeof startPi> | undefined;
  try {
    const { command } = await prepareLaunch(
      {
        ...{ sid: scope, cwd, model, auth: await piRoute(model, scope), system: workerPrompt(), tools: [] },
        box: {
          agent: join(folder, 'agent'),
          session: join(folder, 'session'),
          env: options.env,
          enter: (port) => [sandbox, '-p', options.profile(port)],
        },
      },
      log,
    );
    // The signal may have fired while the launch was being prepared. Then no process starts, and
    // the report stays empty.
    if (!signal.aborted) {
      // `pi` is assigned when startPi returns, so the callback may use it only for events that
      // come after that.
      pi = startPi(command, (event) => turn.hear(event, pi!), log);
      await turn.run(pi, { text: options.task, images: [] }, false);
    }
    return result;
  } finally {
    // The returned object is the one that the timer changes. Left running, the timer could still
    // add a timeout error to a finished job while the process is being stopped.
    clearTimeout(timer);
    turn.end();
    // Stopped before its folder is removed, or it could go on writing there. There is no process
    // if preparation failed or the signal came first.
    await pi?.stop();
    proxyDrop(scope);
    // `force` covers a run that ended before the folder was made.
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}
