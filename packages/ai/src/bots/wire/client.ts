import {
  type BotFrame,
  type BotId,
  type HostEvent,
  type InputEvent,
  parseScreenFrame,
  type RpcErrorCode,
  WS_BEAT_MS,
  WS_REVOKED,
} from '@lumivane/core/bots';
import type { LinkState } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { botSealing } from '@lumivane/core/remote';
import {
  ANSWERS_LAST_MS,
  type Base64,
  type ClientFrame,
  type Credential,
  type DeviceOffer,
  isRepeatable,
  randomId,
  readFrame,
  type Session,
  type WireRequest,
  writeFrame,
} from './protocol.ts';

const OPEN_MS = 15_000;
const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 30_000;
/** So long a request waits for a line to come back. */
const PATIENCE_MS = 30_000;
const MOST_REFUSALS = 3;
const SILENCE_MS = 3 * WS_BEAT_MS;
const SOCKET_OPEN = 1;

/** As much of a WebSocket as is needed here. */
export interface WsLike {
  readyState: number;
  binaryType: string;
  send(data: string): void;
  close(): void;
  onopen: (() => void) | null;
  onmessage: ((event: { data: unknown }) => void) | null;
  onclose: ((event: { code: number }) => void) | null;
  onerror: ((event: unknown) => void) | null;
}

export interface BotClientOptions {
  /** The first message, signed for a host that has proved itself; rejects when it has not. */
  authFrame(): Promise<Credential>;
  /** The pairing key; without it nothing can be typed for a bot. */
  key?: string;
  /** Where the host answers now; null when nowhere, a record when it has removed this device. */
  url(): Promise<string | null | { revoked: true }>;
  socket(address: string): WsLike;
  base64: Base64;
  log(tag: string, ...values: unknown[]): void;
  /** What lets the host operate this device. */
  device?: { offer: DeviceOffer; handle(command: string, args: unknown): unknown };
}

interface Waiting {
  frame: WireRequest;
  /** The client's own, which it makes anew after each break. */
  own: boolean;
  sent: boolean;
  at: number;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

type Params = Record<string, unknown>;
const failure = (code: RpcErrorCode, message = '') => new Error(`${code}: ${message}`);
const textOf = (error: unknown) => String(error).slice(0, 300);

/** The line to the bots of another computer. It finds the computer again by itself, and asks nothing twice. */
export function createBotClient(options: BotClientOptions) {
  const { base64, log, key } = options;
  const events = new Set<(event: HostEvent) => void>();
  const states = new Set<(state: LinkState) => void>();
  const frames = new Set<(frame: BotFrame) => void>();
  const waiting = new Map<string, Waiting>();
  const watches = new Map<string, Params>();
  const sealing = key ? botSealing(key) : undefined;
  const requestPrefix = randomId();
  let state: LinkState = { online: false, connecting: true, revoked: false, error: null, reset: 0 };
  let socket: WsLike | undefined;
  let session: Session | undefined;
  let hello: unknown;
  let subscription: Params | undefined;
  let hostBoot: unknown;
  let seq = 0;
  let closed = false;
  /** The host has let this connection in. */
  let ready = false;
  let seeking = false;
  let retries = 0;
  let refusals = 0;
  let requests = 0;
  let typed = 0;
  /** When the host was last heard. */
  let heard = 0;
  /** When the line broke. */
  let lost = Date.now();
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  /** Ends a connection on which nothing has come for too long. */
  let silenceTimer: ReturnType<typeof setTimeout> | undefined;
  let patienceTimer: ReturnType<typeof setTimeout> | undefined;

  function tell<Value>(listeners: Set<(value: Value) => void>, value: Value, tag: string): void {
    for (const listener of [...listeners])
      try {
        listener(value);
      } catch (error) {
        log(tag, textOf(error));
      }
  }

  function change(patch: Partial<LinkState>): void {
    state = { ...state, ...patch };
    tell(states, state, 'bot-client state');
  }

  const send = (frame: ClientFrame) => socket?.send(writeFrame(frame, base64));

  function expectWithin(ms: number, error: string): void {
    clearTimeout(silenceTimer);
    silenceTimer = setTimeout(() => drop(error), ms);
  }

  function fail(request: Waiting, error: Error): void {
    waiting.delete(request.frame.id);
    request.reject(error);
  }

  const mayHaveHappened = ({ sent, frame }: Waiting) => sent && !isRepeatable(frame.m);

  /** Gives up what has waited for too long without a line. */
  function losePatience(): void {
    clearTimeout(patienceTimer);
    if (ready || waiting.size === 0) return;
    const limit = Date.now() - PATIENCE_MS;
    for (const request of [...waiting.values()])
      if (Math.max(request.at, lost) <= limit)
        fail(request, mayHaveHappened(request) ? failure('unsure') : failure('offline', state.error ?? 'unreachable'));
    patienceTimer = setTimeout(losePatience, 1000);
  }

  function letGoOfSocket(): void {
    const old = socket;
    socket = undefined;
    if (ready) lost = Date.now();
    ready = false;
    clearTimeout(silenceTimer);
    if (!old) return;
    old.onopen = null;
    old.onmessage = null;
    old.onclose = null;
    // A socket that is closed before it was open still reports that as an error.
    old.onerror = () => {};
    old.close();
  }

  function drop(error: string): void {
    letGoOfSocket();
    for (const request of [...waiting.values()]) if (request.own) fail(request, failure('offline'));
    change({ online: false, connecting: true, error });
    retryLater();
    losePatience();
  }

  function retryLater(): void {
    clearTimeout(retryTimer);
    retryTimer = setTimeout(connect, Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** retries++));
  }

  function revoke(): void {
    letGoOfSocket();
    clearTimeout(retryTimer);
    change({ online: false, connecting: false, revoked: true });
    for (const request of [...waiting.values()]) fail(request, failure('revoked'));
  }

  async function connect(): Promise<void> {
    if (closed || state.revoked || socket || seeking) return;
    clearTimeout(retryTimer);
    seeking = true;
    const address = await options.url().catch((error) => {
      log('bot-client url', textOf(error));
      return null;
    });
    seeking = false;
    if (closed || state.revoked || socket) return;
    if (address === null) return drop('unreachable');
    if (typeof address !== 'string') return revoke();
    let made: WsLike;
    try {
      made = options.socket(address);
    } catch (error) {
      return drop(textOf(error));
    }
    socket = made;
    made.binaryType = 'arraybuffer';
    expectWithin(OPEN_MS, 'timeout');
    made.onopen = async () => {
      try {
        const frame = JSON.stringify(await options.authFrame());
        if (socket !== made || made.readyState !== SOCKET_OPEN) return;
        made.send(frame);
        expectWithin(OPEN_MS, 'auth timeout');
      } catch (error) {
        log('bot-client auth', textOf(error));
        if (socket === made) drop('unreachable');
      }
    };
    made.onmessage = ({ data }) => {
      if (ready) expectWithin(SILENCE_MS, 'timeout');
      if (typeof data === 'string') hear(data);
      else if (data instanceof ArrayBuffer || ArrayBuffer.isView(data)) show(data);
      heard = Date.now();
    };
    made.onclose = ({ code }) => {
      // The host refuses in the same way while somebody behind the same address is guessing. `url` learns the truth.
      if (code === WS_REVOKED && ++refusals === MOST_REFUSALS) revoke();
      else drop(state.online ? 'closed' : (state.error ?? 'unreachable'));
    };
    made.onerror = () => {};
  }

  function show(data: ArrayBuffer | ArrayBufferView) {
    const frame = parseScreenFrame(data);
    if (!frame) {
      const view = ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : data;
      return hear(new TextDecoder().decode(new Uint8Array(view)));
    }
    tell(frames, frame, 'bot-client frame');
    send({ fa: { b: frame.botId, n: frame.n } });
  }

  function hear(text: string) {
    const frame = readFrame(text, base64);
    if (!isRecord(frame)) return;
    if (isRecord(frame.authed)) return begin(frame.authed as unknown as Session);
    if (isRecord(frame.dq)) return void operate(frame.dq);
    if (isRecord(frame.ev)) {
      const event = frame.ev as unknown as HostEvent;
      if (event.seq > seq) seq = event.seq;
      return tell(events, event, 'bot-client event');
    }
    const request = waiting.get(String(frame.id));
    if (!request || !isRecord(frame.r)) return;
    waiting.delete(request.frame.id);
    const { ok, result, error } = frame.r;
    if (ok === true) return request.resolve(result);
    const { code, message } = isRecord(error) ? error : {};
    request.reject(new Error(`${code ?? 'internal'}: ${message ?? ''}`));
  }

  async function operate({ id, c, a }: Params): Promise<void> {
    const asked = socket;
    const { device } = options;
    let answer: Extract<ClientFrame, { dr: unknown }>['dr'];
    try {
      if (!device) throw new Error('not offered');
      answer = { id: String(id), ok: true, r: await device.handle(String(c), a) };
    } catch (error) {
      answer = { id: String(id), ok: false, e: error instanceof Error ? error.message : String(error) };
    }
    if (socket === asked) send({ dr: answer });
  }

  function deliver(request: Waiting): void {
    request.sent = true;
    send(request.frame);
  }

  function ask(method: string, params: unknown, own = false): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const id = `${requestPrefix}-${++requests}`;
    const frame = { id, m: method, ...(params !== undefined && { p: params }) };
    const request: Waiting = { frame, own, sent: false, at: Date.now(), resolve, reject };
    waiting.set(id, request);
    if (ready) deliver(request);
    else losePatience();
    return promise;
  }

  /** The host has let this device in. */
  function begin(next: Session): void {
    // After a longer break the host may have dropped its answers, as if it had been started anew.
    const remembers = session?.boot === next.boot && Date.now() - heard < ANSWERS_LAST_MS / 2;
    const isReturn = session !== undefined;
    session = next;
    ready = true;
    typed = 0;
    retries = 0;
    refusals = 0;
    for (const request of [...waiting.values()])
      if (!remembers && mayHaveHappened(request)) fail(request, failure('unsure'));
    const open = [...waiting.values()];
    expectWithin(SILENCE_MS, 'timeout');
    if (options.device) send({ dv: options.device.offer });
    if (isReturn) restore(open);
    for (const request of open) deliver(request);
    change({ online: true, connecting: false, error: null });
  }

  /** Tells the host again what this client wants to hear of. */
  function restore(open: readonly Waiting[]): void {
    const asks = (method: string, botId?: unknown) =>
      open.some(({ frame: { m, p } }) => m === method && (botId === undefined || (isRecord(p) && p.botId === botId)));
    let isTold = false;
    const reset = () => {
      if (!isTold) change({ reset: state.reset + 1 });
      isTold = true;
    };
    if (hello !== undefined)
      ask('host.hello', hello, true).then(
        (answer) => noteBoot(answer) && reset(),
        () => {},
      );
    if (subscription && !asks('host.subscribe')) {
      const since = Math.max(Number(subscription.since) || 0, seq);
      ask('host.subscribe', { ...subscription, since }, true).then(
        (answer) => isRecord(answer) && answer.reset === true && reset(),
        () => {},
      );
    }
    for (const [botId, params] of watches)
      if (!asks('screen.watch', botId))
        ask('screen.watch', params, true).catch(() => log('bot-client', 'rewatch failed', botId));
  }

  /** Whether the host is another process than before, whose events are numbered anew. */
  function noteBoot(answer: unknown): boolean {
    const boot = isRecord(answer) ? answer.boot : undefined;
    const isNew = hostBoot !== undefined && boot !== hostBoot;
    hostBoot = boot;
    if (isNew) seq = 0;
    return isNew;
  }

  function keep(method: string, params: unknown): void {
    const record = isRecord(params) ? params : {};
    if (method === 'host.hello') hello = record;
    if (method === 'host.subscribe') subscription = record;
    if (method === 'screen.watch') watches.set(String(record.botId), record);
    if (method === 'screen.unwatch') watches.delete(String(record.botId));
  }

  function usable(): void {
    if (closed) throw failure('offline', 'closed');
    if (state.revoked) throw failure('revoked');
  }

  function listen<Value>(listeners: Set<(value: Value) => void>, listener: (value: Value) => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  void connect();
  return {
    /** Rejects with the error's code, a colon, a blank and its message; with `unsure` when it may have been done. */
    async rpc(method: string, params?: unknown): Promise<unknown> {
      usable();
      if (method === 'cards.secret' && isRecord(params) && 'value' in params) throw failure('invalid');
      keep(method, params);
      const answer = await ask(method, params);
      if (method === 'host.hello') noteBoot(answer);
      if (method === 'host.subscribe' && isRecord(answer) && answer.reset === true) change({ reset: state.reset + 1 });
      return answer;
    },
    /** Fills in what a bot asks for, readable only by its host. */
    async secret(botId: BotId, cardId: string, value: string, submit?: boolean): Promise<unknown> {
      usable();
      if (!sealing || typeof value !== 'string' || !value) throw failure('invalid');
      const sealed = sealing.sealSecret(botId, cardId, value);
      return ask('cards.secret', { cardId, sealed, ...(submit === true && { submit }) });
    },
    /** Never repeated: a repeat would be a second click. */
    input(botId: BotId, input: readonly InputEvent[]) {
      if (!ready || !session || !Array.isArray(input) || input.length === 0) return;
      if (input.every(({ t }) => t === 'mouse')) return void send({ in: { b: botId, e: input } });
      if (!sealing) return log('bot-client input', 'no key, keyboard input dropped');
      send({ in: { b: botId, x: sealing.sealInput(session.session, typed++, botId, input) } });
    },
    on: (listener: (event: HostEvent) => void) => listen(events, listener),
    onState: (listener: (state: LinkState) => void) => listen(states, listener),
    onFrame: (listener: (frame: BotFrame) => void) => listen(frames, listener),
    state: (): LinkState => state,
    /** Tries at once instead of later. */
    wake(): void {
      retries = 0;
      void connect();
    },
    close(): void {
      if (closed) return;
      closed = true;
      clearTimeout(retryTimer);
      clearTimeout(patienceTimer);
      letGoOfSocket();
      for (const request of [...waiting.values()])
        fail(request, mayHaveHappened(request) ? failure('unsure') : failure('offline', 'closed'));
    },
  };
}

export type BotClient = ReturnType<typeof createBotClient>;
