/*
 * Checks how whole states from earlier pages become changes, and how states go back to them. One
 * set of pages serves the entire test over mocked conversations that stay at version 7 with the
 * single message q1. The order of steps matters: publishing registers page 1 and requesting
 * registers page 2, which the later notice relies on.
 */
import type { Wire } from '@lumivane/core/channels';
import type { TakenChange } from '@lumivane/core/conversations';
import { expect, it, vi } from 'vitest';
import { createEarlierPages } from './earlier-pages.ts';
import { StoredMessage } from './files.ts';

const question = (text: string) => ({ role: 'user', text, cp: text });
const stored = (text: string) => new StoredMessage(Buffer.from(JSON.stringify(question(text))));
const wire = (fields: Partial<Wire>): Wire =>
  ({ ...{ sender: 'a', ver: 1, base: 0, mode: 'full', from: 0, msgs: [] }, ...fields }) as Wire;

it('takes states of earlier pages for changes, and gives them states in return', async () => {
  const look = async () => ({ number: 7, shown: { running: false }, fields: { title: 'T' }, messages: [stored('q1')] });
  const change = vi.fn(async (..._said: unknown[]) => ({ number: 8, before: 7, isOther: false }) as TakenChange);
  const send = vi.fn((..._state: unknown[]) => true);
  const save = vi.fn(async () => true);
  const pages = createEarlierPages({ look, change, save }, send);
  const touched = ['messages', 'title', 'running'];
  const delta = {
    mode: 'delta',
    from: 1,
    msgs: [question('q2')],
    title: 'New',
    running: true,
    perm: 'bypass',
    touched,
  };
  // `perm` is both untouched and among `keeps`, so its value must not reach the change.
  await pages.publish({ page: 1 }, 'key', wire({ ...delta, keeps: ['perm'] } as Partial<Wire>));
  // From 1 on, the delta replaces what is known: q1 stays and q2 is new. `running` lands in
  // `shown`, apart from the fields for the file.
  expect(change.mock.lastCall?.[2]).toMatchObject({
    ...{ number: 7, fields: { title: 'New' }, shown: { running: true } },
    messages: { pieces: [{ id: 'q2', at: 0, rest: [question('q2')], isNew: true }], gone: [] },
  });
  expect(JSON.stringify(change.mock.lastCall)).not.toContain('bypass');

  const state = { ver: 7, mode: 'full', from: 0, msgs: [question('q1')], title: 'T', running: false };
  await pages.request({ page: 2 }, 'key');
  expect(send).toHaveBeenLastCalledWith({ page: 2 }, 'key', expect.objectContaining(state));
  pages.tell('key', { page: 2 });
  // Page 2 is the sayer, so after the pause only page 1 is told.
  await vi.waitFor(() => expect(send.mock.lastCall?.[0]).toEqual({ page: 1 }));
  expect(await pages.since({ page: 1 }, 'key', 7)).toEqual({ rev: 7, same: true });
  expect(await pages.since({ page: 1 }, 'key', 3)).toMatchObject({ rev: 7, snapshot: state });

  const messages = Buffer.from(JSON.stringify([question('q3')]));
  // With `kept` set, the answer is null and the page has to send all messages.
  expect(await pages.save({ page: 1 }, 'key', { kept: { count: 1 }, messages: Buffer.from('[]') })).toBeNull();
  // The list lacks q1, but `known` doesn't name it, so it isn't taken for deleted.
  expect(await pages.save({ page: 1 }, 'key', { messages, base: { known: [], running: false } })).toBe('7');
  expect(change.mock.lastCall?.[2]).toMatchObject({ messages: { pieces: [{ id: 'q3' }], gone: [] } });
  expect(save).toHaveBeenCalledWith({ page: 1 }, 'key', 7);
});
