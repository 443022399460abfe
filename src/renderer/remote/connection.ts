import type { Ipc } from '@lumivane/core/capabilities';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { getLang, hearSources, tx } from '@lumivane/core/i18n';
import { type DeviceRights, type HelloFrame, withBytes } from '@lumivane/core/remote';
import { fetchBytes } from './bytes-apart.ts';
import { createCalls } from './calls.ts';
import { bytesOf } from './frames.ts';
import { watchLine } from './line-watch.ts';
import { HANDSHAKE_TIMEOUT_MS, isRefused, type PageLogin } from './login.ts';
import { createPageEvents } from './page-events.ts';
import { createReceipts } from './receipts.ts';
import { createTypedCalls } from './typed-calls.ts';
import { createUnsaved } from './unsaved.ts';
import { wait, waitUnlessWoken } from './wait.ts';
import { isInMessage, isWriting } from './writing.ts';

const ACK_MS = 1000;
const POLL_MS = 4000;
const CLOSED_BY_COMPUTER = 4001;

export type Hello = HelloFrame['hello'];

export interface ConnectionPorts {
  login: PageLogin;
  /** Shows a line about the connection, or none. */
  showBanner(text?: string): void;
  tellApp(type: string): void;
  forgetLogin(): void;
  permChanged(): void;
  /** `inMessage`: the user was in a message, and goes on there. */
  reload(inMessage: boolean): void;
}

/**
 * The page's line to the computer. It carries calls and events over broken connections: what the computer sends is
 * numbered, and calls without an answer go out again, which the computer then handles once.
 */
export function createConnection(ports: ConnectionPorts) {
  const { login, showBanner } = ports;
  const cid = Math.random().toString(36).slice(2) + Date.now().toString(36);
  let sock: WebSocket | undefined;
  let hello: Hello | undefined;
  let gone = false;
  /** Nothing that is written here can reach the computer any more. */
  let isOver = false;
  let retrying = false;

  const isOpen = () => sock?.readyState === WebSocket.OPEN;
  const typed = createTypedCalls(cid, () => hello?.library);
  const calls = createCalls(isOpen, typed);
  const events = createPageEvents();
  const receipts = createReceipts();
  const unsaved = createUnsaved(calls, () => events.dispatch('menu:command', ['save-all']));
  const noteLife = watchLine(() => sock, abandon, calls);

  setInterval(() => {
    const held = isOpen() ? receipts.toConfirm() : undefined;
    if (held !== undefined) sock?.send(JSON.stringify({ ack: held }));
  }, ACK_MS);

  /** Settles a call once the bytes are here that its answer only names. */
  async function settleLater(frame: Record<string, unknown>, id: number, names: string[]): Promise<void> {
    const arrived = receipts.awaitBytes();
    const wanted = () => calls.isWaiting(id);
    try {
      const all = await Promise.all(names.map(async (name) => [name, await fetchBytes(login, name, wanted)] as const));
      const byName = new Map<string, Uint8Array>(all);
      calls.settle(withBytes(frame, (text) => byName.get(text) ?? bytesOf(text)) as typeof frame, id);
    } catch (error) {
      calls.settle({ e: (error as Error).message }, id);
    } finally {
      arrived();
    }
  }

  function hear(raw: Record<string, unknown>) {
    noteLife();
    const { n, id, apart, part, held } = raw;
    if (typeof part === 'number' && typeof held === 'number') return calls.confirm(part, held);
    if (typeof n === 'number' && !receipts.take(n)) return;
    if (isRecord(raw.said)) hearSources(raw.said as Record<string, string>);
    if (typeof id === 'number' && Array.isArray(apart)) return void settleLater(raw, id, apart);
    const frame = withBytes(raw, bytesOf) as typeof raw;
    if (hello && typeof frame.perm === 'string') {
      const { perm, kvrApprove } = frame as unknown as DeviceRights;
      Object.assign(hello, { perm, kvrApprove });
      ports.permChanged();
    }
    if (frame.reload === true) return void startAnew();
    if (typeof id === 'number') return calls.settle(frame, id);
    if (typeof frame.ev === 'string') events.dispatch(frame.ev, Array.isArray(frame.a) ? frame.a : []);
  }

  /**
   * Starts the page anew, which has missed events: once nobody writes in it, and what was written is in its files. Until
   * then it goes on saving.
   */
  async function startAnew(): Promise<void> {
    const isFree = () => isOpen() && !isWriting();
    for (;;) {
      while (!isFree()) {
        // What the user is to copy would go with the page.
        if (isOver) return;
        await wait(200);
      }
      // Saving takes the focus.
      const inMessage = isInMessage();
      await unsaved.settle();
      if (isFree()) return ports.reload(inMessage);
    }
  }

  /** Does so on a line to a computer that does not know this page. */
  async function saveOverNewLine(): Promise<void> {
    const sendAgain = calls.setAside();
    receipts.restart();
    // A computer that has just started has no library open yet.
    await ipc.invoke('vault:current');
    sendAgain();
    await startAnew();
  }

  /** What was written here belongs to a library that the computer has left. The user can still copy it. */
  function stayBehind(socket: WebSocket): void {
    gone = true;
    isOver = true;
    socket.close();
    calls.rejectAll(tx('电脑打开了另一个书库'));
    showBanner(tx('电脑打开了另一个书库。先留一份没保存的内容，再刷新页面'));
  }

  /** False when the computer has forgotten this page, which then starts anew. */
  function greeted(socket: WebSocket, next: Hello): boolean {
    if (hello && !next.resumed) {
      const isElsewhere = next.library !== hello.library;
      if (!unsaved.holdsWork() && (isElsewhere || !isWriting())) {
        ports.reload(isInMessage());
        return false;
      }
      if (isElsewhere) {
        stayBehind(socket);
        return false;
      }
      void saveOverNewLine();
    }
    // This page stays in its library until it starts anew.
    hello = { ...next, library: hello?.library ?? next.library };
    ports.permChanged();
    sock = socket;
    noteLife();
    receipts.reconnected();
    calls.attach(socket, next.resumed);
    showBanner();
    return true;
  }

  async function connect(): Promise<void> {
    const { ticket, s } = await login.getTicket(cid);
    const query = new URLSearchParams({
      ticket,
      cid,
      last: String(receipts.held()),
      ...(s && { s }),
      bytes: login.get ? 'signed' : 'apart',
      lang: getLang(),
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

  const canConnect = () =>
    connect().then(
      () => true,
      () => false,
    );

  function removed(): void {
    gone = true;
    isOver = true;
    calls.rejectAll(tx('电脑已断开这台设备'));
    ports.tellApp('remote-revoked');
    showBanner(tx('这台设备已被电脑移除，刷新页面重新配对'));
    ports.forgetLogin();
  }

  async function closedByComputer(): Promise<void> {
    gone = true;
    calls.rejectAll(tx('电脑已断开这台设备'));
    showBanner(tx('电脑关闭了远程连接'));
    for (;;) {
      await wait(POLL_MS);
      const status = await login.authStatus();
      if (status === 0 || status === 503) continue;
      if (status === 401) {
        if (!(await isRefused(login))) continue;
        if (unsaved.hasWords()) return removed();
        ports.forgetLogin();
      }
      if (!unsaved.holdsWork() && (status === 401 || !isWriting())) return ports.reload(isInMessage());
      gone = false;
      return reconnect();
    }
  }

  async function reconnect(): Promise<void> {
    if (retrying || gone) return;
    retrying = true;
    showBanner(tx('和电脑的连接断了，正在重连…'));
    for (let tries = 0; !gone; tries++) {
      await waitUnlessWoken(Math.min(8000, 500 * 2 ** Math.min(tries, 4)));
      const status = await login.authStatus();
      if (status === 401 && (await isRefused(login))) removed();
      else if (status !== 0 && (await canConnect())) break;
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

  const ipc: Ipc = {
    invoke: (channel, ...args) => (gone ? Promise.reject(new Error(tx('已和电脑断开'))) : calls.ask(channel, args)),
    on: events.on,
    off: events.off,
  };

  return {
    ipc,
    cid,
    hello: () => hello,
    isOver: () => isOver,
    /** Notes whether something in this page is in no file yet. */
    reportUnsaved: unsaved.report,
    takeTyped: typed.takeLeft,
    /** Closes the line as a network would, for tests. */
    drop: () => sock?.close(4000),
    /** Tries until the computer answers. After each attempt in vain `onFailure` runs. */
    async firstConnection(onFailure: () => Promise<void>): Promise<Hello> {
      for (let tries = 0; ; tries++) {
        if (await canConnect()) return hello as Hello;
        await onFailure();
        if (tries === 1) ports.tellApp('remote-unreachable');
        await waitUnlessWoken(Math.min(5000, 400 * 2 ** tries));
      }
    },
  };
}

export type Connection = ReturnType<typeof createConnection>;
