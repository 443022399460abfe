// A stand-in for Codex's app server, for what the real one can't be made to do. The test itself is the far end.
import { once } from 'node:events';
import { chmodSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import type { TestContext } from 'vitest';
import { createLineSplitter, createRpc, type Rpc } from '../../src/main/corvash/streams/index.ts';
import { folderWith } from './folder.ts';
import { codex, type ShellUnderTest, until } from './shell-chat.ts';

type Params = Record<string, unknown>;

/** It starts the thread `main` and the turn `turn`, and answers all else with an empty result, unless told otherwise. */
export async function fakeAppServer(test: TestContext, stderr = '') {
  const heard: { method: string; params: Params }[] = [];
  // One for each run of the program, as a run makes one connection. The functions below speak to
  // the newest, so they throw while none has connected yet.
  const peers: { socket: Socket; rpc: Rpc }[] = [];
  // `threadId` comes first, so that the given params can name another thread.
  const notify = (method: string, params: object) => peers.at(-1)!.rpc.notify(method, { threadId: 'main', ...params });
  const answers: Record<string, (params: Params) => unknown> = {
    'thread/start': () => ({ thread: { id: 'main' }, model: 'usual' }),
    'thread/resume': ({ threadId }) => ({ thread: { id: threadId } }),
    'turn/start'() {
      // Both notices are sent before the handler returns, so the client hears of the turn before
      // its request is answered.
      notify('turn/started', { turn: { id: 'turn' } });
      notify('item/completed', { item: { id: 'question', type: 'userMessage' } });
      return { turn: { id: 'turn' } };
    },
  };

  const server = createServer((socket) => {
    const rpc = createRpc((line) => socket.write(line));
    peers.push({ socket, rpc });
    rpc.onServerRequest((method, params) => {
      // Noted before it is answered, so that a request whose answer throws still counts as heard.
      heard.push({ method, params });
      return answers[method]?.(params);
    });
    socket.setEncoding('utf8').on('data', createLineSplitter(rpc.feed).push);
    socket.on('error', () => {});
  });
  // The system chooses the port, and the program below has it written in, so the server must be
  // listening first.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  test.onTestFinished(() => void server.close());
  // Writes the stderr text once, then joins its own stdin and stdout to the socket. The `end` is
  // the socket's, since `pipe` returns its target: when the test closes the connection, the
  // program exits with 1.
  const program = `#!${process.execPath}
process.stderr.write(${JSON.stringify(stderr)});
const socket = require('node:net').connect(${(server.address() as AddressInfo).port}, '127.0.0.1');
process.stdin.pipe(socket).on('end', () => process.exit(1)).pipe(process.stdout);`;
  const path = join(folderWith({ codex: program }), 'codex');
  chmodSync(path, 0o755);
  const asked = (method: string) => heard.filter((each) => each.method === method).map(({ params }) => params);

  return {
    shell: { ...codex, info: { ...codex.info, path } } satisfies ShellUnderTest,
    ...{ answers, notify, asked },
    starts: () => peers.length,
    /** Waits until the method has been requested so many times. */
    reached: (method: string, count = 1) => until(() => asked(method)[count - 1]),
    request: (method: string, params: object) => peers.at(-1)!.rpc.request(method, { threadId: 'main', ...params }),
    complete: (status = 'completed') => notify('turn/completed', { turn: { status } }),
    // Goes past the RPC layer, so a test can send broken or partial lines.
    print: (text: string) => void peers.at(-1)!.socket.write(text),
    die: () => void peers.at(-1)!.socket.end(),
  };
}
