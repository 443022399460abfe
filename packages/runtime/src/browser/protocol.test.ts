import { PassThrough } from 'node:stream';
import { setImmediate } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { browserFlags } from './flags.ts';
import { connect } from './protocol.ts';

function browser() {
  const [input, output] = [new PassThrough(), new PassThrough()];
  return { protocol: connect(input, output), input, said: () => output.read()?.toString() ?? '' };
}

it('puts answers and events together however they are cut', async () => {
  const { protocol, input, said } = browser();
  const events: unknown[] = [];
  protocol.on((event) => events.push(event.params));
  const answers = [protocol.send('A'), protocol.send('B', { x: 1 }, 's')];
  expect(said()).toBe('{"id":1,"method":"A","params":{}}\0{"id":2,"method":"B","params":{"x":1},"sessionId":"s"}\0');
  const bytes = Buffer.from('{"id":2,"result":{"t":"字"}}\0{"method":"E","params":{"n":1}}\0{"id":1,"result":{}}\0');
  for (const byte of bytes) input.write(Buffer.of(byte));
  expect(await Promise.all(answers)).toEqual([{}, { t: '字' }]);
  expect(events).toEqual([{ n: 1 }]);
});

it('gives a page’s picture as bytes, however long', async () => {
  const { protocol, input } = browser();
  const seen: unknown[] = [];
  protocol.on(({ params: { data, at }, sessionId }) => seen.push([data.toString(), at, sessionId]));
  const pictures = [0, 1, 2, 100_000].map((length) => 'picture'.repeat(length));
  for (const [at, picture] of pictures.entries()) {
    const data = Buffer.from(picture).toString('base64');
    const params = at % 2 === 0 ? { data, at } : { at, data };
    input.write(`${JSON.stringify({ method: 'Page.screencastFrame', params, sessionId: '字' })}\0`);
  }
  await setImmediate();
  expect(seen).toEqual(pictures.map((picture, at) => [picture, at, '字']));
});

it('rejects what fails, and everything once the browser is gone', async () => {
  const { protocol, input } = browser();
  const [refused, lost] = [protocol.send('A'), protocol.send('B')];
  input.write('{"id":1,"error":{"message":"no"}}\0');
  await expect(refused).rejects.toThrow('A: no');
  input.destroy();
  await expect(lost).rejects.toThrow('the browser has ended');
  await expect(protocol.send('C')).rejects.toThrow('the browser has ended');
});

it('gives up the browser’s sandbox only for root', () => {
  const options = { profile: '/p', port: 1, offScreen: false, main: true };
  expect(browserFlags(options, false)).not.toContain('--no-sandbox');
  expect(browserFlags(options, true)).toContain('--no-sandbox');
});
