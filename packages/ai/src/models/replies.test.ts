/*
 * Checks how streamed replies are read, at two levels. The first tests give streamFetch a
 * hand-made Response and look at what comes out of its body. The others send chunks of a chat
 * completion through readReply and the library's own parser, and look at the blocks of the
 * finished message. Nothing goes over the network, as each fetch answers from memory.
 */
import { openAICompletionsApi } from '@earendil-works/pi-ai/api/openai-completions.lazy';
import { expect, it, vi } from 'vitest';
import { readReply, streamFetch } from './replies.ts';
import type { ChatModel } from './vendors.ts';

it('fails with the words of a gateway that refuses with status 200, and reads any true stream', async () => {
  const read = async (pieces: string[], type = 'text/event-stream') => {
    const body = new ReadableStream({
      start(controller) {
        for (const piece of pieces) controller.enqueue(new TextEncoder().encode(piece));
        controller.close();
      },
    });
    const response = async () => new Response(body, { headers: { 'content-type': type } });
    return (await streamFetch(response).fetch('http://provider.test')).text();
  };
  await expect(read(['<title>Blocked</title>'], 'text/html')).rejects.toThrow('Blocked');
  // The refusal is spread over three chunks and begins with a blank, so it can be judged only when
  // the stream ends.
  await expect(read(['\n', '{"error":', '"No such model"}'], 'application/json')).rejects.toThrow('No such model');
  // The beginning decides, not the content type: this refusal claims to be an event stream, and
  // the next line is an event stream that claims to be JSON.
  await expect(read(['{"error":"Busy"}'])).rejects.toThrow('Busy');
  expect(await read(['data: {"error":', 'null}'], 'application/json')).toBe('data: {"error":null}');
  expect(await read(['{"error":null}'])).toBe('{"error":null}');
  // The colon is the first letter that no refusal begins with; it frees the blank held before it,
  // in the old order.
  expect(await read(['\n', ': wait\n\n', 'data: 1'])).toBe('\n: wait\n\ndata: 1');
});

it('keeps no copy of a stream, which would hold the connection open', async () => {
  const cancel = vi.fn();
  // The source offers chunks without end, so cancel is called only if the reader's cancel gets
  // through to it. A cloned body would keep it back.
  const pull = (controller: ReadableStreamDefaultController) => controller.enqueue(new TextEncoder().encode('data: 1'));
  const response = new Response(new ReadableStream({ pull, cancel }), { headers: { 'content-type': 'text/html' } });
  const reader = (await streamFetch(async () => response).fetch('http://provider.test')).body?.getReader();
  await reader?.read();
  await reader?.cancel();
  await vi.waitFor(() => expect(cancel).toHaveBeenCalledOnce());
});

/** What is read of a chat completion that comes in these pieces. */
async function readPieces(...deltas: object[]) {
  const chunk = (delta: object, finish_reason: string | null = null) =>
    `data: ${JSON.stringify({ choices: [{ delta, finish_reason }] })}\n\n`;
  // Ends with a finish reason, so readReply has no unexplained end to judge.
  const sent = [...deltas.map((delta) => chunk(delta)), chunk({}, 'stop')];
  const fetch = async () => new Response(sent.join(''));
  const model = { id: 'm', api: 'openai-completions', provider: 'p', baseUrl: 'http://p.test', input: [], cost: {} };
  const chat = { ...model, contextWindow: 9e5, maxTokens: 9 } as unknown as ChatModel;
  const events = readReply(chat, { fetch, apiKey: 'k' }, (options) =>
    openAICompletionsApi().streamSimple(chat, { messages: [] } as never, options),
  );
  for await (const event of events) if (event.type === 'done') return event.message.content;
  return undefined;
}

it.each([
  [
    'numbers them alike',
    [
      [0, 'a', 'x', '{}'],
      [0, 'b', 'y', '{'],
      [0, '', '', '}'],
    ],
  ],
  [
    'gives each piece an id',
    [
      [0, 'a', 'x', '{'],
      [0, 'b', '', '}'],
      [1, 'c', 'y', '{}'],
    ],
  ],
  [
    'sends arguments unwritten',
    [
      [0, 'a', 'x', {}],
      [1, 'b', 'y', {}],
    ],
  ],
])('keeps several calls apart of a server that %s', async (_, pieces) => {
  const deltas = pieces.map(([index, id, name, args]) => ({
    tool_calls: [{ index, id, function: { name, arguments: args } }],
  }));
  // Each row must come to the same two calls with empty arguments. In the first, index 0 is used
  // throughout, and the lone `}` belongs to `y`, the call begun last.
  const call = { type: 'toolCall', id: expect.any(String), arguments: {} };
  expect(await readPieces(...deltas)).toEqual([
    { ...call, name: 'x' },
    { ...call, name: 'y' },
  ]);
});

it.each([
  [['<think>', '\nhm', '</think>', '\n\nYes'], 'hm', 'Yes'],
  [['\n<th', 'ink>a </', 'b></thi', 'nk> Yes <think>'], 'a </b>', 'Yes <think>'],
  [['<think>never ending</thi'], 'never ending</thi', undefined],
  [['<', 'b>Yes'], undefined, '<b>Yes'],
  [['<'], undefined, '<'],
])('parts the thoughts from the words of %j', async (pieces, thought, words) => {
  // In the second row both tags are cut across chunks, and the later `<think>`, after the answer
  // has begun, stays in the words.
  const content = (await readPieces(...pieces.map((content) => ({ content })))) ?? [];
  const said = (type: string) =>
    content.map((block) => ({ thinking: '', text: '', ...block })).find((block) => block.type === type);
  expect([said('thinking')?.thinking.trim(), said('text')?.text.trim()]).toEqual([thought, words]);
  // Such a server takes no thoughts back.
  expect(content.some((block) => 'thinkingSignature' in block)).toBe(false);
});
