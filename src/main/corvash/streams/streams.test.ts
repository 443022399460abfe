/*
 * Runs the line splitter and the RPC client on strings in memory, with no child process. The
 * splitter gets chunks and a limit of 16, and the lines it hands out are compared. For the client,
 * a helper gathers what is sent and feeds messages in as JSON, so each test plays the child's side
 * itself.
 */
import { expect, it, vi } from 'vitest';
import { createLineSplitter, createRpc, isRpcTimeout, RpcError } from './index.ts';

// A line end split over two chunks still counts as one, blank lines vanish, and U+2028 or a lone
// carriage return stays inside its line. 17 characters without a newline pass the limit, so the
// rest of that line is lost too; 17 that arrive with their newline get through.
it.each([
  [
    ['a\nb', 'c\r', '\n \n\nd\u2028e\rf'],
    ['a', 'bc', 'd\u2028e\rf'],
  ],
  [['x'.repeat(17), 'y', 'y\nkept\n', 'z'.repeat(17), 'z'], ['kept']],
  [[`${'x'.repeat(17)}\n`], ['x'.repeat(17)]],
])('splits %j', (chunks, expected) => {
  const lines: string[] = [];
  const splitter = createLineSplitter((line) => lines.push(line), 16);
  for (const chunk of chunks) splitter.push(chunk);
  splitter.end();
  expect(lines).toEqual(expected);
});

function connect(options?: { jsonrpc: boolean }) {
  const sent: string[] = [];
  const rpc = createRpc((line) => sent.push(line), options);
  return { rpc, sent, hear: (message: unknown) => rpc.feed(JSON.stringify(message)) };
}

it('settles each request by its own answer, its time or the child’s end', async () => {
  const { rpc, sent, hear } = connect();
  // Ids count up from 1 in the order of sending: a, b and c get 1 to 3, and the request that times
  // out gets 4.
  const asked = Promise.allSettled([rpc.request('a', {}), rpc.request('b'), rpc.request('c')]);
  const late = await rpc.request('session/new', {}, { timeout: 1 }).catch((error) => error);
  for (const message of [
    [1],
    { id: '1', result: 'other' },
    { id: 2, result: 1, error: { code: 7 } },
    { id: 1, result: 'one' },
  ])
    hear(message);
  // Only c still waits here. The request for d then fails without being sent, so four lines
  // remain.
  rpc.close(new Error('exited'));
  expect(await asked).toMatchObject([{ value: 'one' }, { reason: { code: 7 } }, { reason: { message: 'exited' } }]);
  await expect(rpc.request('d')).rejects.toThrow('exited');
  expect([isRpcTimeout(late), rpc.pendingCount(), sent.length, sent[1]]).toEqual([
    true,
    0,
    4,
    '{"id":2,"method":"b"}\n',
  ]);
});

it('answers every request of the child, and no notification', async () => {
  const { rpc, sent, hear } = connect({ jsonrpc: true });
  hear({ id: 0, method: 'early' });
  rpc.onServerRequest(async (method) => {
    if (method !== 'fine') throw method === 'coded' ? new RpcError(5, 'no') : 'boom';
  });
  for (const method of ['fine', 'coded', 'other']) hear({ id: method, method });
  // A null id marks a notification: five messages come in and four answers go out.
  hear({ id: null, method: 'note' });
  await vi.waitUntil(() => sent.length === 4);
  expect(sent.map((line) => JSON.parse(line))).toMatchObject([
    { jsonrpc: '2.0', id: 0, error: { code: -32601 } },
    { id: 'fine', result: {} },
    { id: 'coded', error: { code: 5, message: 'no' } },
    { id: 'other', error: { code: -32603, message: 'boom' } },
  ]);
});
