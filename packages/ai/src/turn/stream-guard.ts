import type { StreamFn } from '@earendil-works/pi-agent-core';
import {
  type AssistantMessageEvent,
  type AssistantMessageEventStream,
  createAssistantMessageEventStream,
  isRetryableAssistantError,
} from '@earendil-works/pi-ai';
import { tx } from '@lumivane/core/i18n';
import { isOverflow } from '../compaction/index.ts';
import { LOCAL_PROVIDER } from '../local-host/index.ts';
import { type AssistantMessage, withMarks } from '../messages/index.ts';
import { explainError, isLasting, waitNamedIn } from '../model-errors/index.ts';
import { noUsage } from './history.ts';
import { joinSignals, retryAfterMs, sleep, watchFetch } from './watchdog.ts';

export interface GuardLimits {
  /** How long a stream may be silent before its first data, */
  firstMs: number;
  /** between data, */
  quietMs: number;
  /** and while the model thinks or composes a tool call, which some providers do without a sound. */
  deepMs: number;
  /** The wait before the first re-send; it doubles with each further one. */
  backoffMs: number;
  /** What all re-sends of one run may take together, waits included. */
  budgetMs: number;
  /** How often one request is sent again. */
  resends: number;
}

/** What differs from the usual limits. A function is asked anew after each failure. */
export type GuardSetting = Partial<GuardLimits> | (() => Partial<GuardLimits>);

const LIMITS: GuardLimits = {
  firstMs: 120_000,
  quietMs: 90_000,
  deepMs: 300_000,
  backoffMs: 500,
  budgetMs: 300_000,
  resends: 6,
};
/** A local model may first have to be loaded, and reads a long prompt slowly. */
const LOCAL_LIMITS: GuardLimits = { ...LIMITS, firstMs: 900_000, quietMs: 600_000, deepMs: 600_000 };
/** For what went wrong in a way that nobody knows, after the provider had accepted the request. */
const MAX_UNKNOWN = 2;
/** The model wrote a call that nobody can read. It is paid for, and often comes out the same. */
const MODEL_SLIP = /malformed_function_call|failed to call a function/i;

interface GuardPorts {
  /** Whether an interjection waits. It is then taken up instead of a new request. */
  pending?(): boolean;
  /** A failed request waits to be sent again. */
  resending?(attempt: number, max: number): void;
  /** Gets a failed reply that another will replace: what the provider has counted of it is paid all the same. */
  replaced?(reply: AssistantMessage): void;
  log(...parts: unknown[]): void;
  idle?: GuardSetting;
}

export interface StreamGuard {
  streamFn: StreamFn;
  /** Starts a new budget for re-sends. */
  newRun(): void;
  /** Says that an interjection was queued. A wait for a re-send ends; with `cut`, so does the request in flight. */
  interjected(cut?: boolean): void;
}

/** The first piece of a reply that replaces a broken one has `restarted` set: the pieces before it are void. */
export type GuardedEvent = AssistantMessageEvent & { restarted?: boolean };

type Request = Parameters<StreamFn>;

interface Outcome {
  reply: AssistantMessage;
  stalled?: boolean;
  /** Not even the beginning of an answer has come. */
  silent?: boolean;
  accepted?: boolean;
  retryAfterMs?: number;
}

const emptyReply = ([model]: Request): AssistantMessage => ({
  role: 'assistant',
  content: [],
  api: model.api,
  provider: model.provider,
  model: model.id,
  usage: noUsage(),
  stopReason: 'pending',
  timestamp: Date.now(),
});

/** Answers a request with these words, without asking a model. */
export function ownReply(request: Request, text: string): AssistantMessageEventStream {
  const out = createAssistantMessageEventStream();
  const message: AssistantMessage = { ...emptyReply(request), content: [{ type: 'text', text }], stopReason: 'stop' };
  out.push({ type: 'start', partial: message });
  out.push({ type: 'text_delta', contentIndex: 0, delta: text, partial: message });
  out.push({ type: 'done', reason: 'stop', message });
  return out;
}

/** Only words are kept of an unfinished reply: half a tool call must never run, and half a thought has no signature. */
const cutShort = (partial: AssistantMessage, stopReason: 'stop' | 'error' | 'aborted', errorMessage?: string) => ({
  ...partial,
  content: partial.content.flatMap((block) => (block.type === 'text' ? { type: block.type, text: block.text } : [])),
  stopReason,
  errorMessage,
});

/** Sends a request once. It ends when the signal is aborted or a limit passes, whatever the provider's stream does. */
async function attempt(
  stream: StreamFn,
  request: Request,
  limits: GuardLimits,
  stop: AbortSignal,
  forward: (event: AssistantMessageEvent) => void,
): Promise<Outcome> {
  const [model, context, options] = request;
  const outcome = Promise.withResolvers<Outcome>();
  const connection = new AbortController();
  let partial = emptyReply(request);
  let isDeep = options?.reasoning !== undefined;
  let isOver = false;
  let askedWait: number | undefined;
  let accepted = false;
  let silent = true;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function finish(result: Outcome): void {
    isOver = true;
    clearTimeout(timer);
    stop.removeEventListener('abort', onStop);
    outcome.resolve(result);
  }
  function giveUp(result: Outcome): void {
    finish(result);
    connection.abort();
  }
  const onStop = () => giveUp({ reply: cutShort(partial, 'aborted') });
  function expectWithin(ms: number): void {
    clearTimeout(timer);
    if (isOver) return;
    timer = setTimeout(() => {
      const message = tx('模型超过 {n} 秒没有响应', { n: Math.ceil(ms / 1000) });
      giveUp({ reply: cutShort(partial, 'error', message), stalled: true, silent });
    }, ms);
  }
  function alive(): void {
    silent = false;
    expectWithin(isDeep ? limits.deepMs : limits.quietMs);
  }

  async function read(): Promise<void> {
    const fetch = watchFetch(options?.fetch, alive, (response) => {
      askedWait = retryAfterMs(response);
      accepted = response.ok;
    });
    const events = await stream(model, context, { ...options, fetch, signal: connection.signal, maxRetries: 0 });
    for await (const event of events) {
      if (isOver) return;
      if (event.type === 'done') return finish({ reply: event.message });
      if (event.type === 'error') {
        const { error } = event;
        return finish({ reply: error, accepted, retryAfterMs: askedWait ?? waitNamedIn(error.errorMessage) });
      }
      partial = event.partial;
      if (event.type !== 'start') {
        isDeep = event.type !== 'text_delta';
        alive();
      }
      forward(event);
    }
    throw new Error('The stream ended without a reply');
  }

  stop.addEventListener('abort', onStop);
  expectWithin(isDeep ? Math.max(limits.firstMs, limits.deepMs) : limits.firstMs);
  read().catch((error) => giveUp({ reply: cutShort(partial, 'error', String(error?.message ?? error)) }));
  return outcome.promise;
}

function isTransient({ reply, stalled, accepted, retryAfterMs }: Outcome, resends: number): boolean {
  if (stalled) return true;
  if (reply.stopReason !== 'error' || isOverflow(reply)) return false;
  if (MODEL_SLIP.test(reply.errorMessage ?? '')) return resends < MAX_UNKNOWN;
  if (isLasting(reply.errorMessage)) return false;
  const kind = explainError(reply.errorMessage, '')?.kind;
  if (kind === 'rate' && retryAfterMs !== undefined) return true;
  if (accepted && !kind && resends < MAX_UNKNOWN) return true;
  return kind === 'cut' || kind === 'server' || isRetryableAssistantError(reply);
}

/** Wraps one agent's stream function: a request that fails for the moment, breaks or stalls is sent again. */
export function createStreamGuard(stream: StreamFn, ports: GuardPorts): StreamGuard {
  const wished = () => (typeof ports.idle === 'function' ? ports.idle() : ports.idle);
  let spentMs = 0;
  let waiting: AbortController | undefined;
  let inFlight: AbortController | undefined;

  async function answer(request: Request, out: AssistantMessageEventStream): Promise<AssistantMessage> {
    const limits = { ...(request[0].provider === LOCAL_PROVIDER ? LOCAL_LIMITS : LIMITS), ...wished() };
    const signal = request[2]?.signal;
    const retry = { n: 0, waitMs: 0 };
    const marked = (reply: AssistantMessage) => (retry.n > 0 ? withMarks(reply, { retry }) : reply);
    /** What the reader has been given. It stays until a later attempt has something to put in its place. */
    let shown = emptyReply(request);
    let shownBy = 0;
    let { firstMs } = limits;
    out.push({ type: 'start', partial: shown });

    function forward(event: AssistantMessageEvent): void {
      if (event.type === 'start' || !('partial' in event)) return;
      out.push(shownBy === retry.n ? event : ({ ...event, restarted: true } as GuardedEvent));
      shown = event.partial;
      shownBy = retry.n;
    }

    for (let resends = 0; ; resends++) {
      if (signal?.aborted) return marked(cutShort(shown, 'aborted'));
      if (ports.pending?.()) return withMarks(marked(cutShort(shown, 'stop')), { interrupted: true });

      retry.n = resends;
      const startedAt = Date.now();
      const cut = new AbortController();
      inFlight = cut;
      const outcome = await attempt(
        stream,
        request,
        { ...limits, firstMs },
        joinSignals([signal, cut.signal]),
        forward,
      );
      if (resends > 0) spentMs += Date.now() - startedAt;
      if (cut.signal.aborted) continue;
      // Some proxies hold a reply back until it is whole, and each further request would be paid for nothing.
      if (outcome.silent) firstMs = Math.max(limits.firstMs, Math.min(limits.firstMs * 2, limits.budgetMs - spentMs));

      // By another clock than the provider's, the moment that it names may have passed.
      const waitMs = Math.max(outcome.retryAfterMs ?? 0, limits.backoffMs * 2 ** resends);
      // Whoever waits for the answer may have gone meanwhile.
      const { budgetMs, resends: most } = { ...limits, ...wished() };
      const mayResend = resends < most && spentMs + waitMs < budgetMs;
      if (!isTransient(outcome, resends) || !mayResend) {
        const showsEarlier = outcome.reply.stopReason === 'error' && shownBy < retry.n;
        return marked(showsEarlier ? { ...outcome.reply, content: cutShort(shown, 'error').content } : outcome.reply);
      }

      ports.log('resend', `n=${resends + 1}`, `wait=${waitMs}ms`, outcome.reply.errorMessage?.slice(0, 200));
      // The pieces that came before the failure reach the reader first.
      await sleep(0);
      if (signal?.aborted || ports.pending?.()) continue;
      ports.replaced?.(outcome.reply);
      shown = { ...shown, usage: noUsage() };
      ports.resending?.(resends + 1, most);
      const waitingSince = Date.now();
      waiting = new AbortController();
      await sleep(waitMs, joinSignals([signal, waiting.signal]));
      retry.waitMs += Date.now() - waitingSince;
      spentMs += Date.now() - waitingSince;
    }
  }

  return {
    streamFn(...request) {
      const out = createAssistantMessageEventStream();
      void answer(request, out)
        .catch((error) => cutShort(emptyReply(request), 'error', String(error?.message ?? error)))
        .then((message) => {
          const reason = message.stopReason;
          if (reason === 'error' || reason === 'aborted') out.push({ type: 'error', reason, error: message });
          else out.push({ type: 'done', reason: reason === 'pending' ? 'stop' : reason, message });
        });
      return out;
    },
    newRun() {
      spentMs = 0;
    },
    interjected(cut = false) {
      waiting?.abort();
      if (cut) inFlight?.abort();
    },
  };
}
