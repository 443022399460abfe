import { WS_BEAT_MS, WS_REVOKED } from '@lumivane/core/bots';
import { type Base64, type ClientFrame, type Credential, writeFrame } from './protocol.ts';

const OPEN_MS = 15_000;
const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 30_000;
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

export interface LineOptions {
  /** The first message, signed for a host that has proved itself; rejects when it has not. */
  authFrame(): Promise<Credential>;
  /** Where the host answers now; null when nowhere, a record when it has removed this device. */
  url(): Promise<string | null | { revoked: true }>;
  socket(address: string): WsLike;
  base64: Base64;
  log(tag: string, ...values: unknown[]): void;
}

export interface LineEvents {
  heard(data: string | ArrayBuffer | ArrayBufferView): void;
  /** The line broke, or could not be had. It is tried again later. */
  lost(error: string): void;
  /** The host has removed this device: nothing is tried any more. */
  revoked(): void;
}

export const textOf = (error: unknown): string => String(error).slice(0, 300);

/** One socket to the host after another. It finds the host again by itself. */
export function createLine(options: LineOptions, events: LineEvents) {
  const { base64, log } = options;
  let socket: WsLike | undefined;
  let ended = false;
  /** The host has let this connection in. */
  let ready = false;
  let seeking = false;
  let retries = 0;
  let refusals = 0;
  /** When the host was last heard. */
  let heard = 0;
  /** When the line broke, and why. */
  let lost = Date.now();
  let fault = 'unreachable';
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  /** Ends a connection on which nothing has come for too long. */
  let silenceTimer: ReturnType<typeof setTimeout> | undefined;

  const send = (frame: ClientFrame) => socket?.send(writeFrame(frame, base64));

  function expectWithin(ms: number, error: string): void {
    clearTimeout(silenceTimer);
    silenceTimer = setTimeout(() => drop(error), ms);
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
    fault = error;
    clearTimeout(retryTimer);
    retryTimer = setTimeout(connect, Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** retries++));
    events.lost(error);
  }

  function end(): void {
    ended = true;
    clearTimeout(retryTimer);
    letGoOfSocket();
  }

  function revoke(): void {
    end();
    events.revoked();
  }

  async function connect(): Promise<void> {
    if (ended || socket || seeking) return;
    clearTimeout(retryTimer);
    seeking = true;
    const address = await options.url().catch((error) => {
      log('bot-client url', textOf(error));
      return null;
    });
    seeking = false;
    if (ended || socket) return;
    if (address === null) return drop('unreachable');
    if (typeof address !== 'string') return revoke();
    try {
      socket = options.socket(address);
    } catch (error) {
      return drop(textOf(error));
    }
    follow(socket);
  }

  function follow(made: WsLike): void {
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
      if (typeof data === 'string' || data instanceof ArrayBuffer || ArrayBuffer.isView(data)) events.heard(data);
      heard = Date.now();
    };
    made.onclose = ({ code }) => {
      // The host refuses in the same way while somebody behind the same address is guessing. `url` learns the truth.
      if (code === WS_REVOKED && ++refusals === MOST_REFUSALS) revoke();
      else drop(ready ? 'closed' : fault);
    };
    made.onerror = () => {};
  }

  return {
    send,
    /** For an answer that means nothing on a later connection. */
    replier(): (frame: ClientFrame) => void {
      const asked = socket;
      return (frame) => {
        if (socket === asked) send(frame);
      };
    },
    isReady: () => ready,
    heardAt: () => heard,
    lostAt: () => lost,
    /** The host has let this device in. */
    accept(): void {
      ready = true;
      retries = 0;
      refusals = 0;
      fault = 'unreachable';
      expectWithin(SILENCE_MS, 'timeout');
    },
    /** Tries at once instead of later. */
    wake(): void {
      retries = 0;
      void connect();
    },
    end,
  };
}

export type Line = ReturnType<typeof createLine>;
