import { getLang, tx } from '@lumivane/core/i18n';
import type { HostFrame, PartFrame } from '@lumivane/core/remote';
import type { AppWindow, WindowEvents } from '@lumivane/runtime';
import type { WebSocket } from 'ws';
import type { BytesApart, PageAbout } from '../door/index.ts';
import { type BotWords, botWords, graceStep, mergeableDelta } from '../guards/index.ts';
import { createFrameSender, createOutbox, type FrameSender, piecesOf } from './outbox.ts';
import { ownWords } from './own-words.ts';
import { createParts } from './parts.ts';

/** How long the words of one answer are gathered before they travel. */
const MERGE_MS = 40;
const GRACE = 120_000;
const KEEP_MAX = 24 * 3_600_000;
const MOST_CALLS = 10_000;
/** In characters. */
const LONGEST_CALL = 512 * 1024 * 1024;

/** Tells a page that the computer has ended its connection for good. */
const CLOSED_BY_COMPUTER = 4001;

export interface VirtualWindow {
  readonly window: AppWindow;
  readonly device: string;
  /** What the page calls itself. */
  readonly cid: string;
  /** `channel`: what the frame answers or tells. */
  post(frame: HostFrame, channel?: string): void;
  ack(n: number): void;
  /** Whether a call of this id came before; notes it if not. */
  seen(call: number): boolean;
  /** Takes a piece of a long call. */
  join(frame: PartFrame): ReturnType<ReturnType<typeof createParts>>;
  isConnected(): boolean;
  /** What an answer has only named. */
  bytesApart(name: string): BytesApart | undefined;
  /** Connects the page, which holds every frame up to `last`. */
  attach(socket: WebSocket, last: number): void;
  detach(socket: WebSocket): void;
  close(): void;
}

export interface VirtualPorts {
  apart: PageAbout['apart'];
  lang: PageAbout['lang'];
  /** Whether something still needs the window while its phone is away. */
  isKept(window: AppWindow): boolean;
  /** It came or went, or its phone did. */
  changed(): void;
  closed(): void;
}

const nowhere = { x: 0, y: 0, width: 0, height: 0 };

/**
 * What the rest of the main process takes for one more window: the page of a paired device. It outlives a broken
 * connection, and the page then gets what it missed.
 */
export function createVirtualWindow(id: number, device: string, cid: string, ports: VirtualPorts): VirtualWindow {
  const outbox = createOutbox(ports.apart !== false);
  const end = new AbortController();
  const calls = new Set<number>();
  const join = createParts(LONGEST_CALL);
  const listeners = new Map<keyof WindowEvents, Set<() => void>>();
  let socket: WebSocket | undefined;
  let send: FrameSender | undefined;
  let destroyed = false;
  let grace: NodeJS.Timeout | undefined;
  let words: { chat: unknown; text: string; timer: NodeJS.Timeout } | undefined;
  let passing: { event: BotWords; timer: NodeJS.Timeout } | undefined;

  const isConnected = () => socket !== undefined && socket.readyState === socket.OPEN;

  function post(frame: HostFrame, channel?: string): void {
    if (destroyed) return;
    const isForeign = ports.lang !== undefined && ports.lang !== getLang();
    const said = channel && isForeign ? ownWords(channel, 'ev' in frame ? frame.a : frame) : undefined;
    const pieces = outbox.add(said ? { ...frame, said } : frame);
    if (send) send(pieces);
    else outbox.trim();
  }

  function flush(): void {
    if (!words) return;
    const { chat, text, timer } = words;
    clearTimeout(timer);
    words = undefined;
    post({ ev: 'agent:event', a: [chat, { type: 'delta', text }] });
  }

  /** They have no number and are not kept: a page that is away gets the whole line once it is written. */
  function flushPassing(): void {
    if (!passing) return;
    const { event, timer } = passing;
    clearTimeout(timer);
    passing = undefined;
    send?.(piecesOf({ ev: 'bot:event', a: [event] } satisfies HostFrame));
  }

  function sendPassing(event: BotWords): void {
    flush();
    if (!isConnected()) return;
    if (passing && event.chatId === passing.event.chatId && !event.drop) {
      passing.event.text += event.text;
      return;
    }
    flushPassing();
    passing = { event: { ...event }, timer: setTimeout(flushPassing, MERGE_MS) };
  }

  function sendEvent(channel: string, args: unknown[]) {
    if (destroyed) return;
    const own = botWords(channel, args);
    if (own) return sendPassing(own);
    flushPassing();
    if (!mergeableDelta(channel, args)) {
      flush();
      return post({ ev: channel, a: args }, channel);
    }
    const [chat, { text }] = args as [string, { text: string }];
    if (words && words.chat !== chat) flush();
    if (words) words.text += text;
    else words = { chat, text, timer: setTimeout(flush, MERGE_MS) };
  }

  function close(): void {
    if (destroyed) return;
    destroyed = true;
    clearTimeout(grace);
    clearTimeout(words?.timer);
    clearTimeout(passing?.timer);
    socket?.close(CLOSED_BY_COMPUTER, 'closed');
    outbox.clear();
    end.abort();
    ports.closed();
    for (const listener of listeners.get('closed') ?? []) listener();
    ports.changed();
  }

  function waitOrClose(since: number): void {
    grace = setTimeout(() => {
      if (graceStep(since, Date.now(), ports.isKept(window), KEEP_MAX) === 'close') close();
      else waitOrClose(since);
    }, GRACE);
    grace.unref();
  }

  const nothing = async () => {};
  const no = () => false;
  const window: AppWindow = {
    id,
    role: 'phone',
    isDestroyed: () => destroyed,
    isVisible: no,
    isFocused: no,
    isMinimised: no,
    isMaximised: no,
    isFullScreen: no,
    bounds: () => nowhere,
    setBounds: nothing,
    setTitle() {},
    show: nothing,
    hide: nothing,
    focus: nothing,
    minimise: nothing,
    restore: nothing,
    setMaximised: nothing,
    setFullScreen: nothing,
    zoom: nothing,
    edit: nothing,
    async reload() {
      post({ reload: true });
    },
    close,
    destroy: close,
    send: (channel, ...args) => sendEvent(channel, args),
    // Ports don't cross the network; whoever offers one learns that nobody took it.
    sendWithPort: () => ({ postMessage() {}, close() {}, closed: Promise.resolve() }),
    sendPortTo: async () => 'gone',
    capture: () => Promise.reject(new Error(tx('手机远程连接时不能截取电脑窗口'))),
    on(event, listener) {
      const all = listeners.get(event) ?? new Set();
      listeners.set(event, all);
      all.add(listener as () => void);
      return () => void all.delete(listener as () => void);
    },
  };

  return {
    window,
    device,
    cid,
    post,
    ack: outbox.ack,
    join,
    bytesApart(name) {
      const bytes = outbox.bytesApart(name);
      return bytes && { bytes, until: end.signal, ...(ports.apart === 'signed' && { onlyFor: device }) };
    },
    isConnected,
    close,
    seen(call) {
      if (calls.has(call)) return true;
      calls.add(call);
      for (const oldest of calls) {
        if (calls.size <= MOST_CALLS) break;
        calls.delete(oldest);
      }
      return false;
    },
    attach(next, last) {
      clearTimeout(grace);
      if (socket !== next) socket?.terminate();
      socket = next;
      send = createFrameSender(next);
      const missed = outbox.after(last);
      if (!missed) return send(piecesOf({ reload: true }));
      outbox.ack(last);
      for (const pieces of missed) send(pieces);
      flush();
    },
    detach(gone) {
      if (socket !== gone || destroyed) return;
      socket = undefined;
      send = undefined;
      outbox.trim();
      waitOrClose(Date.now());
      ports.changed();
    },
  };
}
