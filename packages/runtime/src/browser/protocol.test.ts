/*
 * Checks the protocol's client without a browser: two `PassThrough` streams take the place of its
 * pipes. What a test writes to `input` is what the browser says, and what it reads from `output`
 * is what the browser would get. Both encodings are tried with messages cut at awkward places,
 * then failures and the end of the connection.
 */
import { PassThrough } from 'node:stream';
import { expect, it } from 'vitest';
import { decode, encode } from './cbor.ts';
import { browserFlags } from './flags.ts';
import { connect } from './protocol.ts';

function browser() {
  const [input, output] = [new PassThrough(), new PassThrough()];
  /** Everything since the last call: one `read` may give only a part. */
  const said = () => {
    let text = '';
    for (let piece = output.read(); piece; piece = output.read()) text += piece;
    return text;
  };
  return { protocol: connect(input, output), input, said };
}

it('puts answers and events together however they are cut', async () => {
  const { protocol, input, said } = browser();
  const events: unknown[] = [];
  protocol.on((event) => events.push(event.params));
  const answers = [protocol.send('A'), protocol.send('B', { x: 1 }, 's')];
  expect(said()).toBe('{"id":1,"method":"A","params":{}}\0{"id":2,"method":"B","params":{"x":1},"sessionId":"s"}\0');
  // The answers come in reverse order with an event between them. Written byte by byte, even the
  // three bytes of `字` arrive apart, so decoding each piece by itself would spoil it.
  const bytes = Buffer.from('{"id":2,"result":{"t":"字"}}\0{"method":"E","params":{"n":1}}\0{"id":1,"result":{}}\0');
  for (const byte of bytes) input.write(Buffer.of(byte));
  expect(await Promise.all(answers)).toEqual([{}, { t: '字' }]);
  expect(events).toEqual([{ n: 1 }]);
});

it('speaks in bytes too, where pictures come as they are', async () => {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const protocol = connect(input, output, true);
  const events: unknown[] = [];
  protocol.on(({ params }) => events.push(params));
  const params = {
    small: 1,
    great: 2 ** 40,
    below: -300,
    part: 0.5,
    on: true,
    none: null,
    list: ['字', {}],
    long: 'x'.repeat(300),
  };
  // A field that is `undefined` must not be sent, just as JSON leaves it out.
  const answer = protocol.send('A', { ...params, missing: undefined }, 's');
  expect(decode(output.read())).toEqual({ id: 1, method: 'A', params, sessionId: 's' });

  // Over 65,535 bytes, so its length no longer fits into two bytes.
  const picture = Buffer.alloc(70_000, 7);
  const bytes = Buffer.concat(
    [
      { method: 'E', params: { picture, ...params } },
      { id: 1, result: params },
    ].map(encode),
  );
  // The cuts fall into the first bytes, into the picture and three bytes before the end. The piece
  // from 60,000 on holds the end of one message and the start of the next.
  const cuts = [0, 1, 6, 9, 60_000, bytes.length - 3, bytes.length];
  for (const [at, cut] of cuts.entries()) input.write(bytes.subarray(cuts[at - 1] ?? 0, cut));
  expect(await answer).toEqual(params);
  expect(events).toEqual([{ picture, ...params }]);
  // As browsers write what is not ASCII.
  expect(decode(Buffer.from('d8185a000000059f42575bff', 'hex'))).toEqual(['字']);
});

it('rejects what fails, and everything once the browser is gone', async () => {
  const { protocol, input } = browser();
  const [refused, lost] = [protocol.send('A'), protocol.send('B')];
  input.write('{"id":1,"error":{"message":"no"}}\0');
  await expect(refused).rejects.toThrow('A: no');
  input.destroy();
  await expect(lost).rejects.toThrow('the browser has ended');
  // Sent after the end, this one must be refused at once, since no answer can come any more.
  await expect(protocol.send('C')).rejects.toThrow('the browser has ended');
});

it('gives up the browser’s sandbox only for root', () => {
  const options = { profile: '/p', port: 1, offScreen: false, main: true };
  expect(browserFlags(options, false)).not.toContain('--no-sandbox');
  expect(browserFlags(options, true)).toContain('--no-sandbox');
});
