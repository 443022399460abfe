/*
 * Checks the sample of each language in `LANGS` against its own markdown, walking the card tree
 * flattened.
 */
import { LANGS } from '@lumivane/core/i18n';
import { expect, it } from 'vitest';
import { type SampleCard, sampleIn } from './sample.ts';

// Splitting the text at a quotation must give two pieces: one would mean it is missing, three that
// it occurs twice.
it.each(LANGS.map(({ id }) => id))('has titles in %s, and quotes what stands in its text', async (lang) => {
  const { text, cards, fileName } = await sampleIn(lang);
  const all = (card: SampleCard): SampleCard[] => [card, ...(card.below ?? []).flatMap(all)];
  const flat = cards.flatMap(all);
  expect(fileName.length).toBeGreaterThan(6);
  for (const { title, excerpt, formula } of flat) {
    expect(title || excerpt).toBeTruthy();
    const quoted = excerpt ?? formula;
    if (quoted) expect(text.split(quoted).length, quoted).toBe(2);
  }
});
