import type { AgentEvent, AutoRun, AutoState, Usage } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import {
  type AutoEffect,
  type AutoFeed,
  type AutoModelRequest,
  type AutoRunConfig,
  type AutoStep,
  STAGES,
  type StageStatus,
} from '@lumivane/core/music';
import { autoStageNo, autoSummary } from './stages.ts';

/** A backstop for the costs of one run. The engine has limits of its own for each stage. */
const AUTO_MAX_REQUESTS = 400;
/** So long a run that has ended waits for the engine to close it. */
const CLOSING_MS = 3000;
/** So often the user's rules are read while engine and model are at work. */
const RULES_MS = 1000;

/** A model's answer to one request of the driver. */
export interface AutoModelReply {
  text: string;
  toolCalls: { id: string; name: string; args: Record<string, unknown> }[];
  /** For the engine's own accounts. */
  usage?: Record<string, number>;
  /** The provider's own content, which it wants back with the next request. */
  native?: unknown;
  tokens?: Omit<Usage, 'calls' | 'audioSecs'>;
  audioSecs?: number;
}

/** The engine's driver on one song. It makes the plan and carries out what the model calls. */
export interface AutoEngine {
  /** Null when the engine has no full auto. */
  status(): Promise<Pick<StageStatus, 'started' | 'stage' | 'complete' | 'policy'> | null>;
  open(config: AutoRunConfig): Promise<{ ok: boolean; runId?: string; error?: string }>;
  next(runId: string, signal: AbortSignal): Promise<AutoStep>;
  /** Carries out what the model has called. */
  feed(runId: string, feed: AutoFeed, signal: AbortSignal): Promise<AutoStep>;
  close(runId: string): Promise<unknown>;
}

export type AutoEvent = Extract<AgentEvent, { type: 'delta' | 'tool_start' | 'tool_end' | 'assistant_end' }>;

export interface AutoDeps {
  engine: AutoEngine;
  /** Throws when the model fails. */
  generate(request: AutoModelRequest, signal: AbortSignal): Promise<AutoModelReply>;
  /** Why the user's rules don't let a run go on, now or with these calls. Asked before and while calls are carried out. */
  forbidden(calls: AutoModelReply['toolCalls']): string | undefined;
  lang: 'zh' | 'en';
  /** The song's folder, from which its files are named. */
  folder?: string;
  /** What every run is opened with besides. */
  config?: Pick<AutoRunConfig, 'prefs' | 'lean'>;
  progress(run: AutoRun): void;
  event(event: AutoEvent): void;
  log?(line: string): void;
  now?(): number;
  maxRequests?: number;
  rulesMs?: number;
  /** So long a run that goes on waits for the user's consent to pass stages that stall. */
  grantWaitMs?: number;
  grantPollMs?: number;
}

export interface AutoOutcome {
  run: AutoRun;
  /** Where the song stands now, in one sentence. */
  text: string;
  /** How many stalled stages the engine has passed, as the user allowed. */
  forced: number;
  complete: boolean;
}

export const newAutoRun = (id: number, startedAt: number): AutoRun => ({
  ...{ id, state: 'running', stageNo: 0, stages: STAGES.length, startedAt },
  ...{ elapsedMs: 0, requests: 0, inTok: 0, outTok: 0, audioSecs: 0 },
});

const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));
const errorText = (error: unknown) => (error instanceof Error ? error.message : String(error));
/** A stop doesn't wait for what the engine is about. */
function untilStopped<T>(job: Promise<T>, signal: AbortSignal): Promise<T> {
  const { promise, reject } = Promise.withResolvers<never>();
  const stop = () => reject(signal.reason);
  if (signal.aborted) stop();
  signal.addEventListener('abort', stop, { once: true });
  return Promise.race([job, promise]).finally(() => signal.removeEventListener('abort', stop));
}

class Run {
  readonly run: AutoRun;
  forced = 0;
  /** The finished song, as it was exported last. */
  private files: readonly string[] = [];
  private calls = 0;
  private readonly deps: AutoDeps;
  private readonly signal: AbortSignal;

  constructor(deps: AutoDeps, signal: AbortSignal, id: number) {
    this.deps = deps;
    this.signal = signal;
    this.run = newAutoRun(id, this.now());
  }

  private now = () => (this.deps.now ?? Date.now)();

  report(): void {
    this.deps.progress({ ...this.run, elapsedMs: this.now() - this.run.startedAt });
  }

  end(state: AutoState, reason?: string): void {
    this.run.state = state;
    if (reason) this.run.reason = reason;
    this.run.elapsedMs = this.now() - this.run.startedAt;
  }

  reach(stage: unknown): void {
    if (typeof stage !== 'string' || !stage) return;
    this.run.stage = stage;
    this.run.stageNo = autoStageNo(stage);
  }

  outcome(complete = false): AutoOutcome {
    const { run, forced } = this;
    return { run, text: autoSummary(run, forced, complete, this.files), forced, complete };
  }

  private nameOf(path: unknown): string[] {
    const { folder = '' } = this.deps;
    if (typeof path !== 'string') return [];
    return [folder && path.startsWith(folder) ? path.slice(folder.length + 1).replaceAll('\\', '/') : path];
  }

  private apply(effect: AutoEffect): void {
    const { event } = this.deps;
    if (effect.type === 'call') {
      const { tool: name, args = {}, reply } = effect;
      const id = `auto-${this.run.id}-${++this.calls}`;
      const isError = isRecord(reply) && reply.ok === false;
      event({ type: 'tool_start', id, name, args });
      event({ type: 'tool_end', id, name, isError });
      if (name === 'tessik_export_master' && isRecord(reply) && Array.isArray(reply.files))
        this.files = reply.files.flatMap((file) => (isRecord(file) ? this.nameOf(file.path) : []));
    } else if (effect.type === 'event') {
      if (effect.kind === 'stage_begin') this.reach(effect.fields.stage);
    } else if (effect.name === 'forced') this.forced++;
  }

  private show({ text, toolCalls, tokens, audioSecs = 0 }: AutoModelReply): void {
    const { run, deps } = this;
    if (tokens) {
      run.inTok += tokens.input + tokens.cacheRead + tokens.cacheWrite;
      run.outTok += tokens.output;
    }
    run.audioSecs += audioSecs;
    if (text.trim()) deps.event({ type: 'delta', text: `${text.trim()}\n\n` });
    const usage = tokens && { ...tokens, calls: 1, ...(audioSecs > 0 && { audioSecs }) };
    deps.event({
      type: 'assistant_end',
      stopReason: toolCalls.length > 0 ? 'toolUse' : 'stop',
      ...(usage && { usage }),
    });
  }

  /** Answers the driver until it has no more to ask. */
  async drive(runId: string): Promise<void> {
    const { run, deps, signal } = this;
    const { engine, maxRequests = AUTO_MAX_REQUESTS } = deps;
    for (let step = await untilStopped(engine.next(runId, signal), signal); ; ) {
      signal.throwIfAborted();
      for (const effect of step.effects ?? []) this.apply(effect);
      if (!step.ok) return this.end(step.error?.includes('policy_required') ? 'blocked' : 'error', step.error);
      if (step.do !== 'model' || !step.request) return this.end('done', step.stopReason);
      const { request } = step;
      this.reach(request.stage);
      if (request.round) run.round = request.round;
      if (run.requests >= maxRequests)
        return this.end(
          'halted',
          mt(`模型请求到了上限（${run.requests} 次）`, `Model request limit reached (${run.requests})`),
        );
      this.report();
      run.requests++;
      const reply = await untilStopped(deps.generate(request, signal), signal);
      signal.throwIfAborted();
      this.show(reply);
      const refused = deps.forbidden(reply.toolCalls);
      if (refused) return this.end('blocked', refused);
      this.report();
      const { text, toolCalls, usage, native } = reply;
      const message = { role: 'model' as const, text, tool_calls: toolCalls, ...(native !== undefined && { native }) };
      step = await untilStopped(
        engine.feed(runId, { reply: { text, toolCalls, ...(usage && { usage }) }, message }, signal),
        signal,
      );
    }
  }

  /** The window gives it once it sees the stage. The engine itself decides what is possible without it. */
  async awaitConsent(given: boolean): Promise<void> {
    const { engine, grantWaitMs = 30_000, grantPollMs = 250 } = this.deps;
    const until = this.now() + grantWaitMs;
    for (let consents = given; !consents && this.now() < until; ) {
      this.signal.throwIfAborted();
      await sleep(grantPollMs);
      consents = (await engine.status())?.policy?.unattendedStall === true;
    }
  }
}

/**
 * Leads a song through its stages: the engine says what is next, the model answers it. A song whose stages have begun
 * goes on where it stands, and then the sentence isn't used. Never rejects.
 */
export async function runAuto(
  deps: AutoDeps,
  sentence: string,
  signal: AbortSignal,
  { id = 1, resumeOnly = false }: { id?: number; resumeOnly?: boolean } = {},
): Promise<AutoOutcome> {
  const { engine, lang, log } = deps;
  const ruling = new AbortController();
  const watch = setInterval(() => {
    const reason = deps.forbidden([]);
    if (reason) ruling.abort(reason);
  }, deps.rulesMs ?? RULES_MS);
  const own = new Run(deps, AbortSignal.any([signal, ruling.signal]), id);
  const { run } = own;
  let opening: ReturnType<AutoEngine['open']> | undefined;

  function refuse(reason: string, state: AutoState = 'blocked'): AutoOutcome {
    own.end(state, reason);
    own.report();
    return own.outcome();
  }

  own.report();
  try {
    const status = await untilStopped(engine.status(), signal);
    if (!status)
      return refuse(
        mt('这台电脑上的音乐引擎还不支持全自动', "This computer's music engine does not support full auto yet"),
      );
    const started = status.started === true;
    if (resumeOnly && !started)
      return refuse(
        mt(
          '这份工程还没有开始编排，没有可以接着的地方',
          'This project has not started its stages yet, so there is nothing to continue',
        ),
      );
    if (started) own.reach(status.stage);
    const forbidden = deps.forbidden([]);
    if (forbidden) return refuse(forbidden);
    if (started) {
      run.resumed = true;
      own.report();
      await own.awaitConsent(status.policy?.unattendedStall === true);
    }
    const both = { lang, uiLang: lang, mode: 'unattended' as const, historyCompress: true, stageSummary: true };
    const config = { ...both, ...deps.config };
    signal.throwIfAborted();
    opening = engine.open(started ? { ...config, resume: true } : { ...config, utterance: sentence, storeBrief: true });
    const { ok, runId, error } = await untilStopped(opening, signal);
    if (!ok || !runId) {
      const waits = /policy_required|fixture_only/.test(error ?? '');
      return refuse(error || mt('驱动器没开成', 'The driver did not open'), waits ? 'blocked' : 'error');
    }
    await own.drive(runId);
  } catch (error) {
    if (signal.aborted) own.end(signal.reason === 'take' ? 'taken' : 'stopped');
    else if (ruling.signal.aborted) own.end('blocked', ruling.signal.reason);
    else {
      log?.(`auto: failed: ${errorText(error)}`);
      own.end('error', errorText(error));
    }
  } finally {
    clearInterval(watch);
    // A stop must not cut this short, nor leave open what was still being opened.
    const closing = opening?.then(({ runId }) => runId && engine.close(runId));
    const closed = closing?.catch((error) => log?.(`auto: close failed: ${errorText(error)}`));
    await Promise.race([closed, sleep(CLOSING_MS)]);
  }
  const status = await Promise.race([engine.status().catch(() => null), sleep(CLOSING_MS).then(() => null)]);
  const complete = status?.complete === true;
  if (complete) Object.assign(run, { stageNo: run.stages, complete });
  else if (!run.stage) own.reach(status?.stage);
  own.report();
  return own.outcome(complete);
}
