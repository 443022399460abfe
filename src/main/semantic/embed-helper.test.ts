/*
 * Runs the helper class against a small script in place of the model, following one instance
 * through upgrade, crash, exit and stop. The steps build on each other, so their order matters.
 */
import { expect, it, onTestFinished } from 'vitest';
import { createSandbox } from '../../../tests/harness/index.ts';
import { EmbedHelper } from './embed-helper.ts';

/**
 * Each vector is just the input's length, which makes results easy to foretell. Before each reply
 * come a line that isn't JSON and a bare `null`, both of which the reader must skip.
 */
const script = `require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, op, mmproj, inputs = [] } = JSON.parse(line);
  if (op === 'quit' || inputs[0] === 'die') process.exit(3);
  const vectors = Buffer.from(Float32Array.from(inputs, (input) => input.length).buffer).toString('base64');
  const errors = inputs.map((input) => (input === 'bad' ? 'no picture' : null));
  console.log('noise\\nnull');
  if (inputs[0] === 'crash') console.log(JSON.stringify({ id, ok: false, error: 'crashed' }));
  else if (inputs[0] !== 'hang') console.log(JSON.stringify({ id, ok: true, media: !!mmproj, count: inputs.length, vectors, errors }));
});`;

it('adds the projector to a running helper, and starts anew after it died', async () => {
  const sandbox = createSandbox();
  sandbox.write({ 'helper.cjs': script });
  const helper = new EmbedHelper({ program: sandbox.path('helper.cjs'), text: 't', media: 'm', ctx: 1 });
  onTestFinished(() => helper.stop());
  expect(await Promise.all([helper.ensure('text'), helper.ensure('full')])).toMatchObject([
    { media: false },
    { media: true },
  ]);
  expect((await helper.images(['a', 'bad', 'cc'], 1)).vectors).toEqual([Float32Array.of(1), null, Float32Array.of(2)]);
  const isAnew = async () => !(await helper.ensure('text')).media;
  // The helper still has the projector, which also serves a request for text.
  expect(await isAnew()).toBe(false);
  // When no picture at all could be read, the helper is given up, so the next start is without the
  // projector.
  await helper.images(['bad', 'bad'], 1);
  expect(await isAnew()).toBe(true);
  await helper.ensure('full');
  await expect(helper.texts(['crash'])).rejects.toThrow('crashed');
  expect(await isAnew()).toBe(true);
  await expect(helper.texts(['die'])).rejects.toThrow('模型进程退出了（3）');

  // The later request is answered while this one waits, so replies must be matched by id.
  const hanging = helper.texts(['hang']);
  expect(await helper.texts(['four'])).toEqual([Float32Array.of(4)]);
  helper.stop();
  await expect(hanging).rejects.toThrow('模型进程已关闭');
});
