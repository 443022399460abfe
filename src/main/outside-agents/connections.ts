/*
 * Serves outside clients that connect over a local socket. Each accepted socket gets a connection
 * record, and its lines become messages that `receive` passes to a handler by type. Listing the
 * tools is open to anyone, but a call needs a `hello` that was accepted, by a stored token or by a
 * pairing card. The stored client list is consulted again during later calls, so a revocation also
 * reaches connections that are already open. Closing or revoking a connection ends its open card
 * and running calls through abort signals.
 */
import type { Socket } from 'node:net';
import type { CliTurnRequest } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import {
  type AppMsg,
  CLI_SESSION_CLIENT,
  CLI_SESSION_TOOL,
  type ClientMsg,
  EXT_PROTO,
  type ExtContent,
  frame,
  isRecord,
  lineReader,
  sha,
} from '../../agent-socket/index.ts';
import { type CallPorts, createCalls, revokedText } from './calls.ts';
import { cliRequest, cliTurn, isTaskText } from './cli-turn.ts';
import { PairGate, pair } from './pairing.ts';
import { type Client, cleanName, projectsOf } from './store.ts';
import { extClientLabel, toolList } from './tools.ts';

type Message<Type> = Extract<ClientMsg, { t: Type }>;
type Args = Record<string, unknown>;

interface Conn {
  socket: Socket;
  /** Null until a `hello` is accepted. */
  client: Client | null;
  /** Fires when the connection closes or is kicked. */
  gone: AbortController;
  /**
   * Keyed by the number that the client chose. An entry stays until its call has settled, so that
   * `cancel`, a kick or the closing of the socket can abort it.
   */
  calls: Map<number, AbortController>;
  /** Its pairing card is open. */
  pairing?: boolean;
  /** The one agent turn that it may run; `input` once a page has it. */
  turn?: { input?: (message: unknown) => void };
}

export interface BridgePorts extends CallPorts {
  /** A client has gone offline. */
  changed(): void;
}

/** Bytes. A client that keeps asking and never reads is dropped, before its replies fill the memory. */
const MAX_UNREAD = 64 * 2 ** 20;
/**
 * An unpaired client may leave 1,048,576 bytes unread, a paired one 67,108,864.
 */
const MAX_UNREAD_UNPAIRED = 2 ** 20;

/**
 * Calls can finish after their connection has ended; their late replies are dropped here instead
 * of causing a write error.
 */
function reply({ socket }: Conn, message: AppMsg): void {
  if (socket.writable) socket.write(frame(message));
}

/** Ends its cards, its calls and its turn. */
function stopWork({ gone, calls }: Conn): void {
  // `gone` ends an open pairing card, the other controllers each end one call. A kicked connection
  // comes through here again when its socket closes, and the second abort has no effect.
  gone.abort();
  for (const call of calls.values()) call.abort();
}

function kick(conn: Conn): void {
  // Without a client the connection counts as offline at once, and its `close` handler reports no
  // further change.
  conn.client = null;
  stopWork(conn);
  reply(conn, { t: 'revoked', error: revokedText() });
  // Unlike `destroy`, this lets the queued bytes go out first, so the client still learns that it
  // was revoked.
  conn.socket.destroySoon();
}

function interject(conn: Conn, { text, mode }: Message<'cli_input'>): void {
  if (!isTaskText(text) || (mode !== 'steer' && mode !== 'followUp')) return;
  // `input` exists only from the moment the page takes the turn until the turn ends. Before and
  // after that the client is told to send its text again.
  if (conn.turn?.input) conn.turn.input({ text, mode });
  else
    reply(conn, { t: 'cli_event', text: mt('会话尚未就绪，请稍后再发。', 'Session not ready; resend when running.') });
}

/** The application's side of the local socket. Nothing in a message is trusted to have its declared type. */
export function createBridge(ports: BridgePorts) {
  const { store, ask, execWindow } = ports;
  const { runClientTool, runExtTool } = createCalls(ports);
  // An unset variable gives NaN and "0" gives 0; both become undefined here, so the gate uses its
  // own default of 6 cards.
  const gate = new PairGate({ cards: Number(process.env.KQ_EXT_PAIR_PER_MIN) || undefined });
  const conns = new Set<Conn>();

  function welcome(conn: Conn, client: Client, token?: string): void {
    conn.client = client;
    reply(conn, { t: 'welcome', token, label: extClientLabel(cleanName(client.name)) });
  }

  async function hello(conn: Conn, { v, name, token }: Message<'hello'>): Promise<void> {
    if (v !== EXT_PROTO) {
      const error = mt(
        '命令行和 app 的版本对不上：更新 Lumivane 后在设置里重新安装命令行',
        'The command line and the app versions do not match: update Lumivane and reinstall the command line in Settings',
      );
      return reply(conn, { t: 'denied', error });
    }
    // A token that is sent but unknown never opens a pairing card. The client gets `badtoken` and
    // has to say `hello` without a token to ask the user again.
    if (typeof token === 'string' && token) {
      // The store holds hashes only, so the token is hashed before the search.
      const hash = sha(token);
      const known = store.read().clients.find((client) => client.hash === hash);
      if (known) {
        store.changeClient(known.id, () => ({ lastSeen: Date.now() }));
        return welcome(conn, known);
      }
      const error = mt(
        '这个客户端的授权已失效，需要重新授权',
        'This client is no longer authorized and needs to be allowed again',
      );
      return reply(conn, { t: 'badtoken', error });
    }
    // A repeated `hello` while the card is open is ignored. Passed on, it would be refused as busy
    // because of this connection's own card.
    if (conn.pairing) return;
    conn.pairing = true;
    const paired = await pair(cleanName(name), conn.gone.signal, { gate, ask, store });
    conn.pairing = false;
    if (paired.client) welcome(conn, paired.client, paired.token);
    else if (paired.refusal) reply(conn, paired.refusal);
  }

  // Needed after each long wait, since the user may have revoked the client meanwhile. It returns
  // the record as stored now, not the one the connection was welcomed with, so its projects are
  // current too.
  function stillAllowed({ id }: Client): Client {
    const client = store.find(id);
    if (!client) throw new Error(revokedText());
    return client;
  }

  async function requireConsent(conn: Conn, client: Client, request: CliTurnRequest, signal: AbortSignal) {
    const { project, interactive } = request;
    if (projectsOf(stillAllowed(client)).includes(project)) return;
    if (!interactive) throw new Error('Open lumivane interactively in this project to authorize CLI tasks first');
    const title = tx('允许命令行在此项目运行 AI 任务');
    const terms = tx(
      '任务最高以「自动」权限运行，不会用完全权限。授权对这个项目的后续任务有效，可在设置 › 外部 agent 里按项目撤销。',
    );
    reply(conn, { t: 'cli_event', text: mt('请在 Lumivane 里允许这个项目…\n', 'Allow this project in Lumivane…\n') });
    const outcome = await ask({ kind: 'confirm', client: client.name, title, detail: `${project}\n${terms}` }, signal);
    if (outcome !== 'allow') throw new Error('Project authorization declined or expired');
    // `changeClient` does nothing for an id that is gone, so without this check a client revoked
    // while the card was open would get past this point.
    stillAllowed(client);
    // Merged inside the change from the stored record, so projects allowed in the meantime are
    // kept. Adding "/a" to ["/a", "/b"] leaves the list as it was.
    store.changeClient(client.id, (stored) => ({ cliProjects: [...new Set([...projectsOf(stored), project])] }));
  }

  async function runTurn(conn: Conn, client: Client, args: Args, signal: AbortSignal): Promise<ExtContent[]> {
    const turn: Conn['turn'] = {};
    // Set before the first wait, so that a second session call on this connection is refused even
    // while this one is still asking for consent.
    conn.turn = turn;
    try {
      const request = await cliRequest(args);
      await requireConsent(conn, client, request, signal);
      (await import('../guard/index.ts')).rememberFolder(request.project);
      // Getting a window may take a while, hence the second look at the store before the task
      // starts.
      const window = await execWindow();
      stillAllowed(client);
      const text = await cliTurn(window, request, signal, {
        onInput(post) {
          turn.input = post;
        },
        progress: (text) => reply(conn, { t: 'cli_event', text }),
      });
      return [{ type: 'text', text }];
    } finally {
      conn.turn = undefined;
    }
  }

  async function call(conn: Conn, message: Message<'call'>): Promise<void> {
    // The fields come from outside and may have any type. An `id` that is no number becomes NaN,
    // which a Map still treats as one and the same key.
    const [id, tool, args] = [Number(message.id), String(message.tool), isRecord(message.args) ? message.args : {}];
    const fail = (error: string, session?: string) => reply(conn, { t: 'result', id, ok: false, error, session });
    const { client, calls } = conn;
    if (!client)
      return fail(
        mt('还没有授权：先连接并在 Lumivane 里允许', 'Not authorized yet: connect and allow it in Lumivane first'),
      );
    // A new pairing under the same name replaces the old record. A connection welcomed with the
    // old one then holds an id that is no longer stored, and is kicked at its next call.
    if (!store.find(client.id)) return kick(conn);
    const isTurn = tool === CLI_SESSION_TOOL;
    if (isTurn && (client.name !== CLI_SESSION_CLIENT || conn.turn || calls.has(id)))
      return fail('CLI session authorization required');
    // The first call under this id could no longer be stopped, not even by a revocation.
    if (calls.has(id)) return fail('Call ID already in use');

    const stop = new AbortController();
    // No wait lies between the check of the id and this line, so two calls with the same id can't
    // both get through.
    calls.set(id, stop);
    try {
      const content = await (isTurn
        ? runTurn(conn, client, args, stop.signal)
        : runClientTool(client, tool, args, stop, (text) => reply(conn, { t: 'cli_event', text })));
      reply(conn, { t: 'result', id, ok: true, content });
    } catch (error) {
      const { message, session } = error as Error & { session?: string };
      fail(message, session);
    } finally {
      calls.delete(id);
    }
  }

  async function receive(conn: Conn, message: ClientMsg): Promise<void> {
    // One chunk can hold several lines. Those that follow a kick or a drop still arrive here and
    // must not start work.
    if (conn.gone.signal.aborted || conn.socket.destroyed) return;
    // `writableLength` counts the bytes queued but not yet sent. With 3 MiB queued, the next
    // message gets an unpaired client dropped, while a paired one goes on.
    if (conn.socket.writableLength > (conn.client ? MAX_UNREAD : MAX_UNREAD_UNPAIRED))
      return void conn.socket.destroy();
    if (message.t === 'list') reply(conn, { t: 'tools', tools: toolList() });
    else if (message.t === 'hello') await hello(conn, message);
    else if (message.t === 'call') await call(conn, message);
    else if (message.t === 'cancel') conn.calls.get(Number(message.id))?.abort();
    else if (message.t === 'cli_input') interject(conn, message);
  }

  const connsOf = (clientId: string) => [...conns].filter(({ client }) => client?.id === clientId);

  return {
    runExtTool,

    accept(socket: Socket): void {
      const conn: Conn = { socket, client: null, gone: new AbortController(), calls: new Map() };
      const drop = () => void socket.destroy();
      // Messages are not awaited one after another, which is why a `cancel` or `cli_input` can
      // reach a call that is still running. A handler that rejects closes the connection.
      const read = lineReader<ClientMsg>((message) => void receive(conn, message).catch(drop));
      conns.add(conn);
      // An `error` event without a listener would be thrown as an uncaught exception. The clean-up
      // needs nothing here, because `close` follows.
      socket.on('error', () => {});
      socket.on('data', (chunk) => {
        try {
          read(chunk);
        } catch {
          drop();
        }
      });
      socket.on('close', () => {
        // Removed before `changed` is called, so a status built in answer already shows the client
        // offline.
        conns.delete(conn);
        stopWork(conn);
        if (conn.client) ports.changed();
      });
    },

    isOnline: (clientId: string): boolean => connsOf(clientId).length > 0,

    revoke(clientId: string): void {
      store.change((stored) => {
        stored.clients = stored.clients.filter(({ id }) => id !== clientId);
      });
      // The store comes first: by the time the connections are kicked, the token no longer opens a
      // new one.
      connsOf(clientId).forEach(kick);
    },

    closeAll(): void {
      for (const { socket } of conns) socket.destroy();
    },
  };
}
