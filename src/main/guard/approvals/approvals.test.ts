/*
 * Runs the approval cards against fake windows and ports that merely record what they are told. A
 * test asks for a card, which is shown at once, then answers or aborts it by number and checks
 * what the asker, the windows and the trust listener got. Numbers count from 1 in each
 * `createCards`, so the literal ids depend on the order of the asks. Asks whose answer doesn't
 * matter are left pending with `void`.
 */
import type { Approval } from '@lumivane/core/channels';
import { expect, test } from 'vitest';
import { duringCall } from './calls.ts';
import { createCards } from './cards.ts';

const card = { tool: 'bash', title: 'T', detail: 'D' };

function setUp() {
  const shown: Approval[] = [];
  const settled: string[] = [];
  const trust: string[] = [];
  const cards = createCards({
    show: (_window, _sid, _id, one) => shown.push(one),
    libraryWindows: () => [],
    phones: () => [],
    onGone: () => () => {},
    settled: (id, decision) => settled.push(`${id} ${decision}`),
    // Joined to one string, so an empty list of trusted conversations shows up as `''`.
    trustChanged: (sids) => trust.push(sids.join()),
  });
  const window = (id: number, role = 'library', gone = false) => ({
    id,
    role,
    isDestroyed: () => gone,
    send() {},
    on: () => () => {},
  });
  return { cards, shown, settled, trust, window, first: window(1) };
}

test('"allow all" trusts that conversation alone, never for a hard card, and until it is forgotten', async () => {
  const { cards, shown, trust, first } = setUp();
  const asked = cards.askApproval(first, 'a', card);
  cards.answer(1, 'allowAll');
  // `asked` has to be awaited first: trust is recorded only when the answer has come back to the
  // asking function.
  expect([await asked, await cards.askApproval(first, 'a', card), await cards.askGate(first, 'a', card)]).toEqual([
    true,
    true,
    'allow',
  ]);
  expect(shown).toHaveLength(1);

  void cards.askGate(first, 'a', { ...card, hard: true });
  expect(shown[1]).toMatchObject({ always: true, allLabel: null });
  // `askDecision` hands back `allowAll` without recording trust, so the next gate in `b` shows a
  // card again.
  const own = cards.askDecision(first, 'b', card);
  cards.answer(3, 'allowAll');
  await own;
  void cards.askGate(first, 'b', card);
  cards.forgetTrust('a');
  // The second call finds nothing to delete and so reports no change.
  cards.forgetTrust('a');
  expect(trust).toEqual(['a', '']);
  void cards.askGate(first, 'a', card);
  // Five cards: the first approval, the hard gate, the decision and the gate in `b`, and the gate
  // in `a` after its trust was forgotten.
  expect(shown).toHaveLength(5);
});

test('a card names its call, and the refusal brings the reason', async () => {
  const { cards, shown, first } = setUp();
  const asked = duringCall('c1', () => cards.askGate(first, 'a', card));
  // Outside `duringCall`, the card has to bring its call id itself.
  const step = cards.askStep(first, 'a', { ...card, call: 'c2' });
  cards.answer(1, 'deny', 'Use git');
  cards.answer(2, 'deny', 'Not there');
  expect([await asked, await step, shown.map(({ call, takesReason }) => [call, takesReason])]).toEqual([
    { reason: 'Use git' },
    { reason: 'Not there' },
    [
      ['c1', true],
      ['c2', true],
    ],
  ]);
});

test('what is no decision is refused, and the card waits on', async () => {
  const { cards, settled, first } = setUp();
  const asked = cards.askApproval(first, 'a', card);
  // The array would pass a loose comparison with `'allow'`; only the exact strings count.
  for (const answer of [undefined, 'yes', true, ['allow']])
    expect(() => cards.answer(1, answer)).toThrow('不认识的回答');
  expect(cards.approvalInfo(1)).toEqual({ sid: 'a', ...card });
  // The second window hears which answer counted.
  expect([cards.answer(1, 'deny'), cards.answer(1, 'allow')]).toEqual(['deny', 'deny']);
  // Both answers close the card in the windows, the late one with the decision that already stood.
  expect([await asked, cards.approvalInfo(1), ...settled]).toEqual([false, null, '1 deny', '1 deny']);
});

test('a withdrawn card is denied, and closes with the decision of another window', async () => {
  const { cards, shown, settled, first } = setUp();
  // A signal that has already fired uses up no number, so the next card is still 1.
  expect(await cards.askGate(first, 'a', card, AbortSignal.abort())).toBe('deny');
  expect(shown).toEqual([]);
  const stops = [new AbortController(), new AbortController(), new AbortController()];
  const asked = stops.map(({ signal }) => cards.askDecision(first, 'a', card, signal));
  cards.answer(1, 'allow');
  // Card 1 is answered and no longer listens to its signal, so this changes nothing.
  stops[0].abort();
  // A decision as the abort reason is what the windows hear, while the asker still gets `deny`.
  stops[1].abort('allowAll');
  stops[2].abort();
  expect(await Promise.all(asked)).toEqual(['allow', 'deny', 'deny']);
  expect(settled).toEqual(['1 allow', '2 allowAll', '3 deny']);
});

test('a question tells an empty answer from none', async () => {
  const { cards, first } = setUp();
  const asked = [1, 2, 3].map(() => cards.askQuestion(first, 'a', { title: 'T', detail: '', input: {} }));
  cards.answer(1, 'allow', '');
  cards.answer(2, 'deny', 'typed');
  // A value that is not a string is dropped, which leaves `null` even though the decision was
  // `allow`.
  cards.answer(3, 'allow', { not: 'text' });
  expect(await Promise.all(asked)).toEqual(['', null, null]);
});

test('a window gets back its own cards, a library window also those of closed ones and phones, and a phone all', () => {
  const { cards, window, first } = setUp();
  for (const owner of [first, window(2), window(3, 'library', true), window(4, 'phone')])
    void cards.askGate(owner, 'a', card);
  // Card 3 belongs to a destroyed window and card 4 to a phone, so both also fall to library
  // windows.
  expect(cards.pendingFor(first).map(({ id }) => id)).toEqual([1, 3, 4]);
  // A new object with the same id counts as the same window.
  expect(cards.pendingFor(window(2)).map(({ id }) => id)).toEqual([2, 3, 4]);
  expect(cards.pendingFor(window(5, 'phone')).map(({ id }) => id)).toEqual([1, 2, 3, 4]);
});

test('only the page that runs the turn may take its card into the conversation, and phones hear what they may not allow', () => {
  const shown: [number, boolean?, string?][] = [];
  const { window, first } = setUp();
  const phone = window(2, 'phone');
  const cards = createCards({
    show: ({ id }, _sid, _id, { elsewhere, computerOnly }) => shown.push([id, elsewhere, computerOnly]),
    libraryWindows: () => [first],
    phones: () => [phone],
    // Can look the card up because it is put among the waiting ones before any page is shown it.
    computerOnly: (id) => (cards.approvalInfo(id)?.sid === 'b' ? 'Why' : undefined),
    isDistrusted: (sid) => sid === 'c',
    onGone: () => () => {},
    settled() {},
    trustChanged() {},
  });
  void cards.askApproval(phone, 'a', card);
  void cards.askApproval(first, 'b', card);
  void cards.askApproval(phone, 'c', card);
  // Two calls per card, the owner's first. In `c`, which is distrusted, the library window gets
  // the phone's card without `elsewhere`, unlike in `a`.
  expect(shown).toEqual([
    [2, undefined, undefined],
    [1, true, undefined],
    [1, undefined, undefined],
    [2, true, 'Why'],
    [2, undefined, undefined],
    [1, undefined, undefined],
  ]);
  expect(cards.pendingFor(first).map(({ a }) => a.elsewhere)).toEqual([true, undefined, undefined]);
  expect(cards.pendingFor(phone).map(({ a }) => a.computerOnly)).toEqual([undefined, 'Why', undefined]);
});

test('a card that waits when its window closes goes to the library windows', () => {
  const shown: string[] = [];
  const { window, first } = setUp();
  let close = () => {};
  const cards = createCards({
    show: ({ id }, _sid, card, { elsewhere }) => shown.push(`${card} in ${id}${elsewhere ? ' elsewhere' : ''}`),
    libraryWindows: () => [window(2), window(3)],
    phones: () => [],
    onGone(_window, gone) {
      // Keeps the callback so that the test can close the window whenever it likes, even after the
      // card is settled.
      close = gone;
      return () => {};
    },
    settled() {},
    trustChanged() {},
  });
  void cards.askGate(first, 'a', card);
  close();
  cards.answer(1, 'allow');
  // Nothing more is shown, since the card no longer waits.
  close();
  expect(shown).toEqual(['1 in 1', '1 in 2', '1 in 3']);
});
