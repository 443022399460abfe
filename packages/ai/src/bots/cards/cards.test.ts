/*
 * Checks the words and tags that an approval card shows for a call. Some actions are written by
 * hand to fix one exact form, while others come from `classifyAction`, so that its judgement and
 * the card are tested together. Whole strings are compared, so an argument that gets lost or shown
 * twice fails the test.
 */
import { expect, it } from 'vitest';
import { classifyAction, type PermAction } from '../../guard/index.ts';
import { callDetail, cardTags, readableDetail } from './index.ts';

it('tells step by step what would happen in a program, and every word of it', () => {
  // The text has 90 characters and its step line only the start of them, so the whole must follow
  // below. The click has no text, and nothing is added to it.
  const text = 'Dear all, '.repeat(9);
  const steps = [
    { action: 'set_value', ref: 'e1', value: text },
    { action: 'click', ref: 'e2' },
  ];
  const lines = ['set_value e1 textfield = "Dear all, Dear…"', 'click e2 button "Send"'];
  const action = { tool: 'desktop_act', effect: 'desktop_commit', target: { app: 'Mail', steps: lines } } as PermAction;
  expect(callDetail(action, { app: 'Mail', snapshot_id: 's1', steps })).toBe(
    `Mail\n1. ${lines[0]}\n${text}\n2. ${lines[1]}`,
  );
});

it('names what would be used on a page, by its number only where it has no name', () => {
  // With a name, the `ref` is left out as a number that only the bot understands. Without one it
  // is all there is to show.
  const typing = (element?: string) => {
    const target = { url: 'https://shop.test/', element };
    return callDetail({ tool: 'browser_type', effect: 'browser_commit', target } as PermAction, {
      ref: 4,
      text: 'Two',
    });
  };
  expect([typing('Amount'), typing()]).toEqual([
    'https://shop.test/\nAmount\ntext: Two',
    'https://shop.test/\nref: 4\ntext: Two',
  ]);
});

it.each([
  ['https://paypal.test/a', ''],
  ['https://PayPal.test/a', ''],
  ['https://\u0440aypal.test/a', '\nxn--aypal-uye.test'],
])('shows which site is meant by %s', (url, site) => {
  // Holds only part of a real context, which is why it is cast when passed on.
  const context = { roots: { own: '/bots/a', windows: false }, caps: {}, okHosts: new Set(), mcpUsed: new Set() };
  const binding = { family: 'address', effect: 'read_external' } as const;
  // Capitals alone add nothing, since the address is compared in lower case. The Cyrillic first
  // letter turns the host into its `xn--` form, which the address doesn't contain, so it gets a
  // line of its own.
  expect(callDetail(classifyAction('web_fetch', { url }, context as never, binding), { url })).toBe(url + site);
});

it('puts new cards and typed text into words, and leaves nothing out', () => {
  const adding = { tool: 'app_add_cards', effect: 'write_app', target: { setName: 'Tea' }, about: 'Below "Herbs"' };
  const cards = [
    { title: 'Mint', quote: 'Cool\nleaf', page: 3, tags: ['a', 'b'], children: [{ title: 'Use', odd: [1] }] },
  ];
  // The set's name is shown, yet `set: s1` follows, because that value stands nowhere else on the
  // card. The second line of the quote keeps the indent of its card.
  expect(readableDetail(adding as PermAction, { set: 's1', parent_node: 'n1', cards })).toBe(
    'Tea\nBelow "Herbs"\nset: s1\nparent_node: n1\n\n- Mint\n  原句：Cool\n  leaf\n  页：3\n  标签：a, b\n  - Use\n    odd: [1]',
  );
  // A text for the list, a card that is no object and children that are no list: each makes the
  // whole call unreadable as cards, so the caller must fall back to `callDetail`.
  for (const odd of ['text', [['Mint']], [{ children: 'Use' }]])
    expect(readableDetail(adding as PermAction, { cards: odd })).toBeUndefined();
  const typing = {
    tool: 'browser_type',
    effect: 'browser_commit',
    target: { url: 'https://shop.test/', element: 'City' },
  };
  expect(readableDetail(typing as PermAction, { ref: 4, text: 'Lyon', submit: true, tab: 't2' })).toBe(
    'https://shop.test/\n元素：City\n\n要填的内容：\nLyon\n填完按回车\ntab: t2',
  );
  // `submit` must be a real boolean. Any other value would be lost in the wording, so no readable
  // form is given.
  expect(readableDetail(typing as PermAction, { ref: 4, text: 'Lyon', submit: 'yes' })).toBeUndefined();
});

it.each([
  ['rm -rf old && mkdir new', ['irreversible']],
  ['scp notes.txt me@home.test:', ['leaves-computer', 'irreversible']],
  ['git push', ['leaves-computer', 'irreversible']],
  ['cp notes.txt //home/shared', ['leaves-computer', 'irreversible']],
  ['cat notes.txt', ['irreversible']],
  ['sh build.sh', ['leaves-computer', 'irreversible']],
])('says of a command outside a sandbox whether anything may leave the computer: %s', (command, tags) => {
  const context = { roots: { own: '/bots/a', windows: false }, caps: {}, okHosts: new Set(), mcpUsed: new Set() };
  // The copy to `//home/shared` counts as leaving because a double slash may name a network share.
  // `sh build.sh` does too, as nothing is known about what the script does.
  const action = classifyAction('bash', { command }, context as never, { family: 'command' });
  expect(cardTags(action, { taint: [], unattended: false })).toEqual(tags);
});
