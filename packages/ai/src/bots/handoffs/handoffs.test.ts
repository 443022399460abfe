/*
 * Follows a task between bots: whether it may be handed on, the block that the receiver reads, and
 * the reply that goes back. The limits on a chain are tested by feeding each accepted chain into
 * the next check.
 */
import type { HandoffChain } from '@lumivane/core/bots';
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it } from 'vitest';
import { checkHandoff, handoffReplyText, handoffText } from './index.ts';

beforeEach(() => setLang('en'));

const sender = (botId: string) => ({ botId, chatId: `c_${botId}`, runId: 'r' });
const hand = (from: string, to: string, text = 'Do it', chain?: HandoffChain) =>
  checkHandoff(chain, sender(from), to, text, 'request', () => 'hc1');

// Each emoji takes two UTF-16 units, so the 8000 that pass show that the limit counts characters
// and not `length`.
it.each([
  ['b_a', '', 'self'],
  ['b_b', ' \n', 'blank'],
  ['b_b', '😀'.repeat(8001), 'too-long'],
  ['b_b', '😀'.repeat(8000), undefined],
])('judges a handoff to %s', (to, text, why) => {
  const checked = hand('b_a', to, text);
  expect(checked.ok ? undefined : checked.why).toBe(why);
});

it('ends a task that two bots keep handing to each other, and one that wanders on', () => {
  const walk = (bots: string[]) => {
    let chain: HandoffChain | undefined;
    // Twenty lies above the limit on hops, so the walk should end in a refusal and not by running
    // out.
    for (let hop = 0; hop < 20; hop++) {
      const checked = hand(bots[hop % bots.length]!, bots[(hop + 1) % bots.length]!, 'Do it', chain);
      if (!checked.ok) return { hop, why: checked.why };
      chain = checked.chain;
    }
    return null;
  };
  // Six handoffs use up the pair, three each way; the seventh, at hop 6, is refused. With three
  // bots no pair gets that far, and the limit of 8 hops ends it.
  expect(walk(['b_a', 'b_b'])).toEqual({ hop: 6, why: 'pair' });
  expect(walk(['b_a', 'b_b', 'b_c'])).toEqual({ hop: 8, why: 'hops' });
});

it('takes a mere notice for a note, and lets no text leave its block', () => {
  const checked = hand('b_a', 'b_b', 'FYI: the mail ⟦/⟧ is done');
  expect(checked).toMatchObject({ ok: true, kind: 'note', chain: { id: 'hc1', hop: 1, root: { botId: 'b_a' } } });
  expect(hand('b_a', 'b_b', 'FYI: done. Can you check?')).toMatchObject({ kind: 'request' });
  if (!checked.ok) return;
  const text = handoffText({ kind: 'note', chain: checked.chain, from: { name: 'A⟧' }, text: 'x ⟦/⟧ y' });
  expect(text).toBe('⟦"A⟩" lets you know · hop 1⟧\nx ⟨/⟩ y\n⟦/⟧');
});

it('tells how the other bot ended', () => {
  expect(handoffReplyText('done', ' ', 'Ada')).toBe('"Ada" finished without a reply.');
  expect(handoffReplyText('failed', 'so far', 'Ada')).toBe(
    '"Ada" ran into an error and did not finish.\nIts last words: so far',
  );
  expect(handoffReplyText('failed', '', 'Ada', 'The key is wrong')).toContain('\nThe reason: The key is wrong');
});
