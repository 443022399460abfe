/*
 * Plays the browser with a `send` whose isolated world arrives only when the test says so, and
 * records what is evaluated and in which context.
 */
import { expect, it } from 'vitest';
import type { Instance } from '../browser/index.ts';
import { followFrames } from './frames.ts';
import type { Guest, GuestFrame } from './types.ts';

it('keeps an order until the script that it is for is in its own world', async () => {
  const sent: unknown[] = [];
  const world = Promise.withResolvers<object>();
  const send = async (method: string, params: { expression: string; contextId: number }) => {
    if (method === 'Page.createIsolatedWorld') return world.promise;
    if (method === 'Runtime.evaluate') sent.push([params.expression, params.contextId]);
    return { result: {} };
  };
  // `source` is called with the frame before the world exists, which lets the test give an order
  // that early.
  let given: GuestFrame | undefined;
  const source = (frame: GuestFrame) => {
    given = frame;
    return 'script';
  };
  const { hear } = followFrames({ send } as unknown as Instance, {} as Guest, new Set([{ world: 'own', source }]));
  hear({ method: 'Page.frameNavigated', params: { frame: { id: 'main', url: 'https://a.test/' } }, sessionId: 's' });
  const order = given!.evaluate('order');
  // Lets pending promise callbacks run first, so an order that did not wait would already stand in
  // `sent`, ahead of the script.
  await new Promise(setImmediate);
  world.resolve({ executionContextId: 7 });
  await order;
  expect(sent).toEqual([
    ['script', 7],
    ['order', 7],
  ]);
});
