/*
 * Checks how a push goes on after the computer has refused its delta.
 */
import { inkText } from '@lumivane/core/ink';
import { expect, it } from 'vitest';
import { createInkPush } from './live-ink.ts';

it('pushes strokes into a newer version, but no words, which would replace those of others', async () => {
  const bodies: object[] = [];
  const send = async (body: object) => {
    bodies.push(body);
    // This computer refuses each delta and accepts only whole documents.
    return { status: 'data' in body ? 200 : 409, body: { hash: 'h' } };
  };
  const push = createInkPush('phone', send, async () => true);
  const canvas = (text: string, ...ids: string[]) =>
    inkText({ ink: ids.map((id) => ({ id, pts: [] })), texts: [{ id: 't', text }] });
  expect(await push('c.inkcanvas', canvas('One', 'stroke'), canvas('One'))).toBe(true);
  expect(await push('d.inkcanvas', canvas('One, two'), canvas('One'))).toBeUndefined();
  // The stroke's delta is refused and its document follows; the changed words stop after their
  // refused delta.
  expect(bodies.map((body) => 'data' in body)).toEqual([false, true, false]);
});
