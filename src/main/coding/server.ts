/*
 * Starts, watches and stops the one editor server of the application. `startServer` launches it
 * unless it runs, then polls its port until it answers and returns the token. `current` holds the
 * running server and `launching` a start under way, so that simultaneous calls share both. Whether
 * the server exits by itself or is stopped, `forget` clears the state, the proxy and the files.
 */
import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import { tx } from '@lumivane/core/i18n';
import { onApp, serveEditor } from '@lumivane/runtime';
import spawn from 'cross-spawn';
import { broadcast } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { releaseGroup, startGroup } from '../reaper/index.ts';
import { saveFileNow } from '../save/index.ts';
import { cliCommand, desktopCommit } from './installed.ts';
import { editorProxy } from './proxy.ts';
import { endTree, pidFile, serverFolder, tokenFile } from './server-process.ts';

const POLL_MS = 500;
/** The first start downloads the server. */
const PATIENCE_MS = 5 * 60_000;
const LOG_LINES = 200;

interface Server {
  child: ChildProcess;
  port: number;
  token: string;
  exited: Promise<unknown>;
  ready?: Promise<void>;
}

let current: Server | undefined;
let launching: Promise<Server> | undefined;
export const log: string[] = [];

export const isRunning = (): boolean => current !== undefined;

function note(text: string): void {
  const line = stripVTControlCharacters(text).trim();
  if (!line) return;
  // `push` returns the new length, so the 201st line drops the oldest.
  if (log.push(line) > LOG_LINES) log.shift();
  broadcast('coding:log', line);
}

/**
 * A taken port makes `once` reject; 0 lets the system choose a free one. The probe must be closed
 * before the port is returned, or the server could not bind it.
 */
async function tryPort(wanted: number): Promise<number> {
  const probe = createServer().listen(wanted, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address() as AddressInfo;
  await once(probe.close(), 'close');
  return port;
}

async function stablePort(): Promise<number> {
  const saved = Number(loadConfig().codingPort) || 0;
  const port = await tryPort(saved).catch(() => tryPort(0));
  if (port !== saved) saveConfig({ ...loadConfig(), codingPort: port });
  return port;
}

const answers = ({ port, token }: Server) =>
  new Promise<boolean>((resolve) => {
    // Even a refusal such as 403 shows that the server is up; only 5xx counts as not yet ready.
    const request = get({ host: '127.0.0.1', port, path: `/?tkn=${token}`, timeout: 10_000, agent: false }, (answer) =>
      resolve((answer.resume().statusCode ?? 500) < 500),
    );
    // The time-out is merely an event: destroying the request raises the error that resolves to
    // false.
    request.on('timeout', () => request.destroy()).on('error', () => resolve(false));
  });

async function waitUntilReady(server: Server): Promise<void> {
  for (const deadline = Date.now() + PATIENCE_MS; Date.now() < deadline; await sleep(POLL_MS)) {
    // `forget` has run, after an exit or a stop, so waiting out the deadline would be pointless.
    if (current !== server) throw new Error(tx('VS Code 服务没能启动，详情见日志'));
    if (await answers(server)) return;
  }
  throw new Error(tx('等待 VS Code 服务超时'));
}

/**
 * Entirely synchronous, because it also runs while the process exits.
 */
function forget(): void {
  if (current?.child.pid) endTree(current.child.pid);
  current = undefined;
  serveEditor();
  try {
    for (const file of [pidFile(), tokenFile()]) rmSync(file, { force: true });
  } catch {}
}

async function launch(cli: string): Promise<Server> {
  const port = await stablePort();
  const token = randomBytes(24).toString('hex');
  // On the command line every user of this computer could read it.
  rmSync(tokenFile(), { force: true });
  // The mode counts only for a newly created file, which is why the old one is removed first.
  writeFileSync(tokenFile(), token, { mode: 0o600 });
  const commit = desktopCommit(cli);
  const { program, args, env } = cliCommand(cli);
  // On Windows `args` may already hold the script's path, which has to stay in front.
  args.push('serve-web', '--host', '127.0.0.1', '--port', `${port}`, '--connection-token-file', tokenFile());
  args.push('--accept-server-license-terms', '--server-data-dir', serverFolder());
  if (commit) args.push('--commit-id', commit);
  // Makes the child lead a process group, which `endTree` signals as a whole.
  const detached = process.platform !== 'win32';
  const child = startGroup(() =>
    spawn(program, args, { env, detached, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true }),
  );
  for (const input of [child.stdout, child.stderr]) {
    if (input) createInterface({ input }).on('line', (line) => note(line.replaceAll(token, '…')));
  }
  // `once` rejects when the program could not be started, so the error's message serves as the
  // reason. The code is null after a signal.
  const exited = once(child, 'exit')
    .then(([code]) => code ?? tx('信号'))
    .catch((error: Error) => error.message)
    .then((reason) => {
      note(tx('VS Code 服务已退出（{v0}）', { v0: reason }));
      // After a stop a newer server may already be `current`, and the old one's exit must not
      // clear it.
      if (current?.child === child) forget();
      releaseGroup(child);
      if (!current) broadcast('coding:exit');
    });
  // Nothing is awaited since the spawn, so the exit handler above cannot run before this is set.
  current = { child, port, token, exited };
  serveEditor(editorProxy(port));
  if (child.pid) saveFileNow(pidFile(), `${child.pid}`);
  return current;
}

/** Gives the token of the one server, once that answers. */
export async function startServer(cli: string): Promise<string> {
  if (!current) {
    launching ??= launch(cli).finally(() => {
      launching = undefined;
    });
  }
  const server = (current ?? (await launching)) as Server;
  server.ready ??= waitUntilReady(server);
  await server.ready;
  return server.token;
}

/** The server is told at once; the result waits a little for its port to come free. */
export async function stopCoding(): Promise<void> {
  if (!current) return;
  // Taken first, since `forget` clears `current`.
  const { exited } = current;
  forget();
  await Promise.race([exited, sleep(3000, null, { ref: false })]);
}

onApp('willQuit', () => void stopCoding());
// Only synchronous work still happens here; `stopCoding` calls `forget` before its first `await`,
// which is enough.
process.on('exit', () => void stopCoding());
