import { lstatSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import {
  type AppMsg,
  type CallResult,
  type ClientMsg,
  EXT_PROTO,
  type ExtTool,
  extPrivateSocketDir,
  extSocketPath,
  frame,
  type InputMode,
  lineReader,
  privateDirTrusted,
} from '../agent-socket/index.ts';
import { forgetToken, readToken, storeToken } from './files.ts';
import { appToLaunch, launchApp } from './launch.ts';
import { messageOf, notify } from './output.ts';
import { CliError, t } from './texts.ts';

const LIST_LIMIT = 30_000;
// Both a minute more than the application allows itself.
const HELLO_LIMIT = 4 * 60_000;
const CALL_LIMIT = 11 * 60_000;
const LAUNCH_TRIES = 120;
const LAUNCH_PAUSE = 500;

type Waiter = (reply: AppMsg) => void;

const denial = (error: string): AppMsg => ({ t: 'denied', error });
const refusal = (reply: AppMsg) => new CliError(('error' in reply && reply.error) || 'unexpected reply');
const cancelled = () => t('已取消', 'Cancelled');

/** Null when nobody listens. A socket that a stranger could have placed is never reached. */
async function reach(path: string): Promise<Socket | null> {
  const folder = extPrivateSocketDir(path);
  if (folder && !privateDirTrusted(folder)) {
    if (!lstatSync(folder, { throwIfNoEntry: false })) return null;
    throw new CliError(
      t(
        `套接字所在目录不安全（不是你自己的私有目录）：${folder}`,
        `The socket folder is not safe (it is not your own private folder): ${folder}`,
      ),
    );
  }
  return new Promise((resolve) => {
    const socket = connect({ path }, () => resolve(socket)).on('error', () => resolve(null));
  });
}

/** One connection to the running application. Once it has failed it stays so. */
export class Link {
  /** The process is an MCP server, which speaks to no person. */
  static mcpMode = false;

  onProgress?: (text: string) => void;
  /** The application's words, once the user has revoked this client. */
  revoked?: string;

  readonly #socket: Socket;
  readonly #calls = new Map<number, (result: CallResult) => void>();
  readonly #lists: Waiter[] = [];
  readonly #hellos: Waiter[] = [];
  #lastId = 0;
  #pairing?: Promise<void>;
  #isPaired = false;
  #name?: string;
  #dead?: string;

  /** With `launch` the application is started if it does not run, where that is possible. */
  static async open(launch = true): Promise<Link> {
    const path = extSocketPath();
    const running = await reach(path);
    if (running) return new Link(running);
    const app = launch && appToLaunch();
    if (!app || !(await launchApp(app)))
      throw new CliError(
        t('Lumivane 没有在运行：先打开 app 再试', 'Lumivane is not running: open the app and try again'),
      );
    if (!Link.mcpMode) notify(t('正在启动 Lumivane…', 'Starting Lumivane…'));
    for (let tries = 0; tries < LAUNCH_TRIES; tries++) {
      await new Promise((resolve) => setTimeout(resolve, LAUNCH_PAUSE));
      const started = await reach(path);
      if (started) return new Link(started);
    }
    throw new CliError(
      t('打开了 Lumivane，但它 60 秒内没有准备好', 'Opened Lumivane, but it was not ready within 60 seconds'),
    );
  }

  /** Does one job on a paired connection of its own. The signal drops it, which ends the work in the application. */
  static async use<T>(client: string, signal: AbortSignal | undefined, job: (link: Link) => Promise<T>): Promise<T> {
    const link = await Link.open();
    const drop = () => {
      link.#fail(cancelled());
      link.destroy();
    };
    if (signal?.aborted) drop();
    signal?.addEventListener('abort', drop);
    try {
      await link.hello(client);
      return await job(link);
    } finally {
      signal?.removeEventListener('abort', drop);
      link.close();
    }
  }

  private constructor(socket: Socket) {
    this.#socket = socket;
    const read = lineReader<AppMsg>((message) => this.#receive(message));
    socket.on('data', (chunk) => {
      try {
        read(chunk);
      } catch {
        socket.destroy();
      }
    });
    socket.on('close', () =>
      this.#fail(
        t('和 Lumivane 的连接断了（app 退出了？）', 'The connection to Lumivane was closed (did the app quit?)'),
      ),
    );
  }

  get closed(): boolean {
    return this.#dead !== undefined;
  }

  /** Whether a call can go out at once. */
  get isReady(): boolean {
    return this.#isPaired && !this.closed;
  }

  async tools(): Promise<ExtTool[]> {
    const reply = await this.#request({ t: 'list' }, this.#lists, LIST_LIMIT);
    if (reply.t !== 'tools') throw refusal(reply);
    return reply.tools;
  }

  /** Presents the stored token, or asks the user for a pairing. Callers share one attempt, unless it fails. */
  hello(name: string): Promise<void> {
    this.#pairing ??= this.#pair(name).catch((error) => {
      this.#pairing = undefined;
      throw error;
    });
    return this.#pairing;
  }

  /** Never throws. A call that is given up is also stopped in the application. */
  call(tool: string, args: Record<string, unknown>, signal?: AbortSignal): Promise<CallResult> {
    return new Promise((resolve) => {
      if (this.closed || signal?.aborted) return resolve({ ok: false, error: this.#dead ?? cancelled() });
      const giveUp = this.start(tool, args, (result) => {
        signal?.removeEventListener('abort', giveUp);
        resolve(result);
      });
      signal?.addEventListener('abort', giveUp);
    });
  }

  /** The same on an open connection, without a promise. Gives the function by which the call is given up. */
  start(tool: string, args: Record<string, unknown>, ended: (result: CallResult) => void): () => void {
    const id = ++this.#lastId;
    const end = (result: CallResult) => {
      clearTimeout(timer);
      if (this.#calls.delete(id)) ended(result);
    };
    const giveUp = (error: string) => {
      if (this.#calls.has(id)) this.#send({ t: 'cancel', id });
      end({ ok: false, error });
    };
    const timer = setTimeout(() => {
      giveUp(t('等 Lumivane 执行超时了', 'Timed out waiting for Lumivane to run it'));
    }, CALL_LIMIT);
    this.#calls.set(id, end);
    this.#send({ t: 'call', id, tool, args });
    return () => giveUp(cancelled());
  }

  /** Hands a text to the agent turn that runs on this connection. */
  input(text: string, mode: InputMode): void {
    if (this.closed) throw new CliError('CLI disconnected');
    this.#send({ t: 'cli_input', text, mode });
  }

  /** Ends after what is still to be written. */
  close(): void {
    this.#socket.destroySoon();
  }

  destroy(): void {
    this.#socket.destroy();
  }

  async #pair(name: string): Promise<void> {
    this.#name = name;
    const greet = (token?: string) => {
      if (!token && !Link.mcpMode) notify(t('请在 Lumivane 里允许这次连接…', 'Allow this connection in Lumivane…'));
      return this.#request({ t: 'hello', v: EXT_PROTO, name, token }, this.#hellos, HELLO_LIMIT);
    };
    let reply = await greet(readToken(name));
    if (reply.t === 'badtoken') {
      forgetToken(name);
      reply = await greet();
    }
    if (reply.t !== 'welcome') throw refusal(reply);
    this.#isPaired = true;
    if (!reply.token) return;
    try {
      storeToken(name, reply.token);
    } catch (error) {
      // This connection is allowed all the same.
      const reason = messageOf(error);
      if (!Link.mcpMode)
        notify(
          t(
            `授权没能存下来，下次还要再允许一次：${reason}`,
            `The permission could not be stored and will be asked for again: ${reason}`,
          ),
        );
    }
  }

  /** A waiter that has timed out stays in its queue, so that a late reply is not taken for a later request's. */
  #request(message: ClientMsg, queue: Waiter[], limit: number): Promise<AppMsg> {
    return new Promise((resolve) => {
      if (this.#dead !== undefined) return resolve(denial(this.#dead));
      const timer = setTimeout(
        resolve,
        limit,
        denial(t('等 Lumivane 回复超时了', 'Timed out waiting for Lumivane to reply')),
      );
      queue.push((reply) => {
        clearTimeout(timer);
        resolve(reply);
      });
      this.#send(message);
    });
  }

  #send(message: ClientMsg): void {
    if (this.#socket.writable) this.#socket.write(frame(message));
  }

  #receive(message: AppMsg): void {
    if (message.t === 'cli_event') this.onProgress?.(message.text);
    else if (message.t === 'result') this.#calls.get(message.id)?.(message);
    else if (message.t === 'revoked') {
      this.revoked = message.error;
      if (this.#name !== undefined) forgetToken(this.#name);
      this.#fail(message.error);
    } else (message.t === 'tools' ? this.#lists : this.#hellos).shift()?.(message);
  }

  #fail(reason: string): void {
    if (this.closed) return;
    this.#dead = reason;
    for (const end of this.#calls.values()) end({ ok: false, error: reason });
    for (const waiter of [...this.#lists.splice(0), ...this.#hellos.splice(0)]) waiter(denial(reason));
  }
}
