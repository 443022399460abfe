/*
 * Runs the pipe client against a small local server that stands in for the driver, and checks both
 * the bytes sent and how each ending is judged. Each test gives the server its behaviour as a
 * callback, and the server records the commands it receives.
 */
import { createServer, type Socket } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { encodePipeCommand, hasPong, pingPipe, pipeSend } from './pipe.ts';

/** A driver that does this with each command. */
async function driver(answer: (socket: Socket, command: string) => void) {
  const path = createSandbox().path('pipe');
  const commands: string[] = [];
  const server = createServer((socket) => {
    socket.once('data', (bytes) => {
      commands.push(bytes.toString('utf16le'));
      answer(socket, commands.at(-1)!);
    });
    // The client destroys its socket once it has an outcome, and an error event without a listener
    // would end the test run.
    socket.on('error', () => {});
  });
  await new Promise<void>((resolve) => server.listen(path, resolve));
  onTestFinished(() => void server.close());
  return { path, commands };
}

// Each character takes two bytes, low byte first, so P is 5000 and 127 characters make 254 bytes.
// Empty, longer or multi-line commands are refused before anything is sent.
it('writes commands as the driver reads them', () => {
  expect(encodePipeCommand('PING').toString('hex')).toBe('500049004e004700');
  expect(encodePipeCommand('x'.repeat(127))).toHaveLength(254);
  for (const command of ['', 'x'.repeat(128), 'PING\n'])
    expect(() => encodePipeCommand(command)).toThrow('管道命令不对');
});

// Both a PONG and hanging up after the command count as delivered. `closed` tells them apart: it
// stays false when the answer ended the exchange first.
it.each([
  ['an answer', 'PONG\0\0', { ok: true, closed: false, reply: 'PONG' }],
  ['an answer amid its log', 'a\nPONG2026-01-01 b\n', { ok: true, closed: false, reply: 'a\nPONG2026-01-01 b\n' }],
  ['a log line about the question only', 'got PING\n', { ok: true, closed: true, reply: 'got PING\n' }],
  ['hanging up', '', { ok: true, closed: true, reply: '' }],
])('takes %s for a running driver', async (_, text, reply) => {
  const { path, commands } = await driver((socket) => socket.end(text));
  expect(await pipeSend(path, 'PING', { done: hasPong })).toEqual(reply);
  expect(await pingPipe(path)).toBe(true);
  // Each exchange has its own connection, so the two calls leave two commands.
  expect(commands).toEqual(['PING', 'PING']);
});

// A server that accepts and says nothing runs into the timeout, while a path where nobody listens
// fails at once with the system's code.
it('knows a silent driver and a missing one', async () => {
  const { path } = await driver(() => {});
  expect(await pipeSend(path, 'PING', { timeoutMs: 50 })).toMatchObject({ ok: false, code: 'TIMEOUT' });
  expect(await pipeSend(`${path}x`, 'PING')).toMatchObject({ ok: false, closed: false, code: 'ENOENT' });
});
