/*
 * Checks what becomes of calls whose answer is still due when the computer starts anew or the page
 * goes away. The first test sends waiting calls again over a new line; the second passes typed
 * words from one page to the next through createTypedCalls.
 */
import { expect, it } from 'vitest';
import { createCalls } from './calls.ts';
import { createTypedCalls } from './typed-calls.ts';

it('asks a computer that has begun anew what harms nobody twice, so that no save waits for ever', () => {
  const calls = createCalls(() => true);
  const sent: string[] = [];
  const line = { readyState: WebSocket.OPEN, send: (text: string) => void sent.push(JSON.parse(text).ch) };
  // No line is attached yet, so all four calls are left waiting.
  for (const channel of ['agent:prompt', 'chat:change', 'chat:save', 'fs:remove']) void calls.ask(channel, []);
  const sendAgain = calls.setAside();
  calls.attach(line as unknown as WebSocket, false);
  sendAgain();
  // Saving a chat twice ends the same; a second prompt or removal might not.
  expect(sent).toEqual(['chat:change', 'chat:save']);
});

it('keeps what was typed about a bot for the next page, until it is answered or typed anew', () => {
  const pageOf = (cid: string) => {
    const typed = createTypedCalls(cid, () => 'library');
    return { ...createCalls(() => false, typed), ...typed };
  };
  const first = pageOf('a');
  const ask = (method: string, params: object) => void first.ask('bot:rpc', [{ method, params }]);
  ask('chat.send', { text: 'Not this' });
  ask('groups.update', { chatId: 'c', members: ['Nor this'] });
  ask('host.settings.set', { settings: { notify: { result: true } } });
  ask('bots.update', { id: 'b', patch: { name: 'Ad' } });
  // The same field of the same bot, so 'Ada' replaces 'Ad'.
  ask('bots.update', { id: 'b', patch: { name: 'Ada' } });
  ask('bots.update', { id: 'b', patch: { label: 'Answered' } });
  // Settles the sixth call, the one with 'Answered', whose words are then no longer kept.
  first.settle({ v: { ok: true } }, 6);
  // 'Tea' was there before, so only 'Cake' counts as typed.
  ask('memory.put', { botId: 'b', entries: [{ text: 'Tea' }, { text: 'Cake' }], before: [{ text: 'Tea' }] });
  expect(first.takeLeft(new Set())).toEqual([]);
  // As long as page 'a' is named in the set, its words are not taken over.
  expect(pageOf('b').takeLeft(new Set(['kq:page:a']))).toEqual([]);
  expect(
    pageOf('b')
      .takeLeft(new Set())
      .map(({ words }) => words),
  ).toEqual(['Ada', 'Cake']);
  // Page 'b' has taken the words, so they are not offered twice.
  expect(pageOf('c').takeLeft(new Set())).toEqual([]);
});
