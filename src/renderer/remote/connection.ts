import type { Ipc } from '@lumivane/core/capabilities';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type DeviceRights, framePieces, type HelloFrame, withBytes } from '@lumivane/core/remote';
import { fetchBytes } from './bytes-apart.ts';
import { HANDSHAKE_TIMEOUT_MS, isRefused, type PageLogin } from './login.ts';
import { createOutgoing } from './outgoing.ts';

const TURN_ACK_TIMEOUT_MS = 20_000;
const ACK_MS = 1000;
const POLL_MS = 4000;
/** How long an idle line may take to answer before it counts as dead. */
const ECHO_MS = 5000;
const CLOSED_BY_COMPUTER = 4001;

/** Start or answer a turn of a hub chat, which the computer confirms within seconds. */
const TURN_CHANNELS = ['remote:startKvrChat', 'remote:replyKvrChat'];
/** Events that may come before the interface has subscribed to them. */
const STICKY = ['chat:windows'];

/** How long a page that the computer has forgotten may take to save what was written in it. */
const SAVING_MS = 30_000;

/** After so long without a word, a line on which something is asked is tried. */
const SILENCE_MS = 8000;

/** Requests that write into the library. */
const WRITING = /^fs:(write|splice|replace)/;

/**
 * Whether a computer that may have carried the call out can be sent it again: it reads, or it writes only over the text
 * that the page knew.
 */
const isRepeatable = (channel: string, args: unknown[]): boolean =>
  /^(vault:current$|fs:(read|list|splice|replace))/.test(channel) ||
  (channel === 'fs:writeText' && args[2] !== undefined) ||
  // Pictures of cards have names of their own.
  (channel === 'fs:writeBinary' && /^[^/]+\/assets\//.test(String(args[0])));

export type Hello = HelloFrame['hello'];
type Listener = Parameters<Ipc['on']>[1];

interface PendingCall {
  channel: string;
  text: string;
  isTurn: boolean;
  isRepeatable: boolean;
  resolve(value: unknown): void;
  reject(error: Error): void;
  timer?: ReturnType<typeof setTimeout>;
}

export interface ConnectionPorts {
  login: PageLogin;
  /** Shows a line about the connection, or none. */
  showBanner(text?: string): void;
  tellApp(type: string): void;
  forgetLogin(): void;
  permChanged(): void;
  reload(): void;
}

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

function base64Of(bytes: Uint8Array): string {
  let text = '';
  for (let start = 0; start < bytes.length; start += 0x8000)
    text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
  return btoa(text);
}

/** Older browsers lack the fast way. */
const bytesOf = (base64: string): Uint8Array =>
  'fromBase64' in Uint8Array
    ? (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(base64)
    : Uint8Array.from(atob(base64), (char) => char.charCodeAt(0));

const mark = `bytes ${Math.random()} ${Math.random()}`;
const encode = (frame: unknown): string =>
  framePieces(frame, mark, undefined)
    .map((piece) => (typeof piece === 'string' ? piece : base64Of(piece)))
    .join('');

/**
 * The page's line to the computer. It carries calls and events over broken connections: what the computer sends is
 * numbered, and calls without an answer go out again, which the computer then handles once.
 */
export function createConnection(ports: ConnectionPorts) {
  const { login, showBanner } = ports;
  const cid = Math.random().toString(36).slice(2) + Date.now().toString(36);
  const pending = new Map<number, PendingCall>();
  const outgoing = createOutgoing();
  const listeners = new Map<string, Set<Listener>>();
  const lastOf = new Map<string, unknown[]>();
  let calls = 0;
  let lastN = 0;
  let ackedN = 0;
  /** The frames whose bytes are still on their way; the computer keeps them until then. */
  const arriving = new Set<number>();
  let sock: WebSocket | undefined;
  let hello: Hello | undefined;
  let gone = false;
  /** Nothing that is written here can reach the computer any more. */
  let isOver = false;
  let heard = 0;
  let heardAt = Date.now();
  let isTrying = false;
  let retrying = false;
  let unsaved = false;
  let saved = Promise.withResolvers<void>();

  /** The last frame that is here together with all before. */
  const heldN = () => Math.min(lastN, ...[...arriving].map((n) => n - 1));
  const isOpen = () => sock?.readyState === WebSocket.OPEN;

  setInterval(() => {
    const held = heldN();
    if (held <= ackedN || !isOpen()) return;
    ackedN = held;
    sock?.send(JSON.stringify({ ack: held }));
  }, ACK_MS);

  function settle(frame: Record<string, unknown>, id: number) {
    const call = pending.get(id);
    if (!call) return;
    pending.delete(id);
    outgoing.forget(id);
    clearTimeout(call.timer);
    if (!('e' in frame)) return call.resolve(frame.v);
    const text = call.isTurn ? String(frame.e) : `Error invoking remote method: ${frame.e}`;
    const code = typeof frame.code === 'string' && { code: frame.code };
    call.reject(Object.assign(new Error(text), { channel: call.channel, ...code }));
  }

  function dispatch(channel: string, args: unknown[]): void {
    if (STICKY.includes(channel)) lastOf.set(channel, args);
    for (const listener of [...(listeners.get(channel) ?? [])]) listener({}, ...args);
  }

  /** Settles a call once the bytes are here that its answer only names. */
  async function settleLater(frame: Record<string, unknown>, id: number, names: string[]): Promise<void> {
    const n = lastN;
    arriving.add(n);
    const wanted = () => pending.has(id);
    try {
      const all = await Promise.all(names.map(async (name) => [name, await fetchBytes(login, name, wanted)] as const));
      const byName = new Map<string, Uint8Array>(all);
      settle(withBytes(frame, (text) => byName.get(text) ?? bytesOf(text)) as typeof frame, id);
    } catch (error) {
      settle({ e: (error as Error).message }, id);
    } finally {
      arriving.delete(n);
    }
  }

  function hear(raw: Record<string, unknown>) {
    heard++;
    heardAt = Date.now();
    const { n, id, apart, part, held } = raw;
    if (typeof part === 'number' && typeof held === 'number') return outgoing.confirm(part, held);
    if (typeof n === 'number') {
      if (n <= lastN) return;
      lastN = n;
    }
    if (typeof id === 'number' && Array.isArray(apart)) return void settleLater(raw, id, apart);
    const frame = withBytes(raw, bytesOf) as typeof raw;
    if (hello && typeof frame.perm === 'string') {
      const { perm, kvrApprove } = frame as unknown as DeviceRights;
      Object.assign(hello, { perm, kvrApprove });
      ports.permChanged();
    }
    if (frame.reload === true) return void startAnew();
    if (typeof id === 'number') return settle(frame, id);
    if (typeof frame.ev === 'string') dispatch(frame.ev, Array.isArray(frame.a) ? frame.a : []);
  }

  /** Whether something that was done here is in no file yet. */
  const holdsWork = () => unsaved || [...pending.values()].some(({ channel }) => WRITING.test(channel));

  /** Starts the page anew once the interface has saved what it holds, as before a window closes. */
  async function startAnew(): Promise<void> {
    const end = Date.now() + SAVING_MS;
    if (unsaved) {
      dispatch('menu:command', ['save-all']);
      await Promise.race([saved.promise, wait(SAVING_MS)]);
    }
    // One write may follow from another.
    for (let calm = 0; calm < 2 && Date.now() < end; calm = holdsWork() ? 0 : calm + 1) await wait(100);
    ports.reload();
  }

  /** Does so on a line to a computer that does not know this page. */
  async function saveOverNewLine(): Promise<void> {
    const unanswered = [...pending].filter(([, call]) => call.isRepeatable);
    pending.clear();
    lastN = 0;
    // A computer that has just started has no library open yet.
    await ipc.invoke('vault:current');
    for (const [id, call] of unanswered) {
      pending.set(id, call);
      outgoing.add({ id, text: call.text });
    }
    await startAnew();
  }

  /** What was written here belongs to a library that the computer has left. The user can still copy it. */
  function stayBehind(socket: WebSocket): void {
    gone = true;
    isOver = true;
    socket.close();
    rejectAll(tx('电脑打开了另一个书库'));
    showBanner(tx('电脑打开了另一个书库。先留一份没保存的内容，再刷新页面'));
  }

  /** False when the computer has forgotten this page, which then starts anew. */
  function greeted(socket: WebSocket, next: Hello): boolean {
    if (hello && !next.resumed) {
      if (!holdsWork()) {
        ports.reload();
        return false;
      }
      if (next.library !== hello.library) {
        stayBehind(socket);
        return false;
      }
      void saveOverNewLine();
    }
    // This page stays in its library until it starts anew.
    hello = { ...next, library: hello?.library ?? next.library };
    ports.permChanged();
    sock = socket;
    heardAt = Date.now();
    ackedN = 0;
    const unanswered = [...pending].map(([id, { text }]) => ({ id, text }));
    outgoing.attach(socket, unanswered, next.resumed);
    showBanner();
    return true;
  }

  async function connect(): Promise<void> {
    const { ticket, s } = await login.getTicket(cid);
    const query = new URLSearchParams({
      ticket,
      cid,
      last: String(heldN()),
      ...(s && { s }),
      bytes: login.get ? 'signed' : 'apart',
    });
    const scheme = location.protocol === 'https:' ? 'wss' : 'ws';
    const socket = new WebSocket(`${scheme}://${location.host}/ws?${query}`);
    const ready = Promise.withResolvers<void>();
    const timer = setTimeout(() => {
      // A greeting that still comes must not take over a newer connection.
      socket.onmessage = null;
      socket.onclose = null;
      socket.close();
      ready.reject(new Error('remote handshake timed out'));
    }, HANDSHAKE_TIMEOUT_MS);
    socket.onmessage = ({ data }) => {
      const frame = parseJson(String(data));
      if (!isRecord(frame)) return;
      if (!isRecord(frame.hello)) return hear(frame);
      clearTimeout(timer);
      if (greeted(socket, frame.hello as unknown as Hello)) ready.resolve();
    };
    socket.onclose = ({ code }) => {
      clearTimeout(timer);
      ready.reject(new Error('closed'));
      if (sock !== socket) return;
      sock = undefined;
      if (code === CLOSED_BY_COMPUTER) void closedByComputer();
      else void reconnect();
    };
    await ready.promise;
  }

  function rejectAll(text: string): void {
    for (const call of pending.values()) {
      clearTimeout(call.timer);
      call.reject(new Error(text));
    }
    pending.clear();
  }

  function removed(): void {
    gone = true;
    isOver = true;
    rejectAll(tx('电脑已断开这台设备'));
    ports.tellApp('remote-revoked');
    showBanner(tx('这台设备已被电脑移除，刷新页面重新配对'));
    ports.forgetLogin();
  }

  async function closedByComputer(): Promise<void> {
    gone = true;
    rejectAll(tx('电脑已断开这台设备'));
    showBanner(tx('电脑关闭了远程连接'));
    for (;;) {
      await wait(POLL_MS);
      const status = await login.authStatus();
      if (status === 0 || status === 503) continue;
      if (status === 401) {
        if (!(await isRefused(login))) continue;
        if (unsaved) return removed();
        ports.forgetLogin();
      }
      if (!holdsWork()) return ports.reload();
      gone = false;
      return reconnect();
    }
  }

  async function reconnect(): Promise<void> {
    if (retrying || gone) return;
    retrying = true;
    showBanner(tx('和电脑的连接断了，正在重连…'));
    for (let tries = 0; !gone; tries++) {
      await wait(Math.min(8000, 500 * 2 ** Math.min(tries, 4)));
      const status = await login.authStatus();
      if (status === 401 && (await isRefused(login))) removed();
      else if (
        status !== 0 &&
        (await connect().then(
          () => true,
          () => false,
        ))
      )
        break;
      if (gone) break;
      showBanner(tries > 3 ? tx('连不上电脑，正在找它的新地址…') : tx('和电脑的连接断了，正在重连…'));
      if (tries === 3) ports.tellApp('remote-unreachable');
    }
    retrying = false;
  }

  function abandon(socket: WebSocket): void {
    socket.onmessage = null;
    socket.onclose = null;
    socket.close();
    sock = undefined;
    void reconnect();
  }

  /** Nobody tells a phone that was locked, or that has left its network, that its line has ended meanwhile. */
  async function tryLine(): Promise<void> {
    const socket = sock;
    if (!socket || document.hidden) return;
    if (!navigator.onLine) return abandon(socket);
    const before = heard;
    socket.send(JSON.stringify({ id: ++calls, ch: 'chat:windowCount', a: [] }));
    await wait(ECHO_MS);
    if (sock === socket && heard === before) abandon(socket);
  }
  // Nor that its computer sleeps, or that a router has dropped the line.
  setInterval(() => {
    if (isTrying || pending.size === 0 || Date.now() - heardAt < SILENCE_MS) return;
    isTrying = true;
    void tryLine().finally(() => {
      isTrying = false;
    });
  }, ACK_MS);
  document.addEventListener('visibilitychange', tryLine);
  for (const change of ['online', 'offline', 'pageshow']) addEventListener(change, tryLine);

  const ipc: Ipc = {
    invoke(ch, ...a) {
      if (gone) return Promise.reject(new Error(tx('已和电脑断开')));
      const id = ++calls;
      const isTurn = TURN_CHANNELS.includes(ch);
      const text = encode({ id, ch, a });
      return new Promise((resolve, reject) => {
        const call: PendingCall = {
          channel: ch,
          text,
          isTurn,
          isRepeatable: isRepeatable(ch, a),
          resolve,
          reject,
        };
        if (isTurn)
          call.timer = setTimeout(() => {
            pending.delete(id);
            reject(new Error(tx('电脑还未确认收到。消息已保留，可以重试。')));
          }, TURN_ACK_TIMEOUT_MS);
        pending.set(id, call);
        if (isOpen()) outgoing.add({ id, text });
      });
    },
    on(channel, listener) {
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(listener));
      const last = lastOf.get(channel);
      if (last) queueMicrotask(() => all.has(listener) && listener({}, ...last));
    },
    off: (channel, listener) => void listeners.get(channel)?.delete(listener),
  };

  return {
    ipc,
    cid,
    hello: () => hello,
    isOver: () => isOver,
    /** Notes whether something in this page is in no file yet. */
    reportUnsaved(holdsWords: boolean): void {
      if (holdsWords && !unsaved) saved = Promise.withResolvers();
      if (!holdsWords) saved.resolve();
      unsaved = holdsWords;
    },
    /** Closes the line as a network would, for tests. */
    drop: () => sock?.close(4000),
    /** Tries until the computer answers. After each attempt in vain `onFailure` runs. */
    async firstConnection(onFailure: () => Promise<void>): Promise<Hello> {
      for (let tries = 0; ; tries++) {
        if (
          await connect().then(
            () => true,
            () => false,
          )
        )
          return hello as Hello;
        await onFailure();
        if (tries === 1) ports.tellApp('remote-unreachable');
        await wait(Math.min(5000, 400 * 2 ** tries));
      }
    },
  };
}

export type Connection = ReturnType<typeof createConnection>;
