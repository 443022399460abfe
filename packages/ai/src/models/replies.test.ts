import { expect, it, vi } from 'vitest';
import { streamFetch } from './replies.ts';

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
  await expect(read(['\n', '{"error":', '"No such model"}'], 'application/json')).rejects.toThrow('No such model');
  await expect(read(['{"error":"Busy"}'])).rejects.toThrow('Busy');
  expect(await read(['data: {"error":', 'null}'], 'application/json')).toBe('data: {"error":null}');
  expect(await read(['{"error":null}'])).toBe('{"error":null}');
  expect(await read(['\n', ': wait\n\n', 'data: 1'])).toBe('\n: wait\n\ndata: 1');
});

it('keeps no copy of a stream, which would hold the connection open', async () => {
  const cancel = vi.fn();
  const pull = (controller: ReadableStreamDefaultController) => controller.enqueue(new TextEncoder().encode('data: 1'));
  const response = new Response(new ReadableStream({ pull, cancel }), { headers: { 'content-type': 'text/html' } });
  const reader = (await streamFetch(async () => response).fetch('http://provider.test')).body?.getReader();
  await reader?.read();
  await reader?.cancel();
  expect(cancel).toHaveBeenCalledOnce();
});
