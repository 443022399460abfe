import { expect, it } from 'vitest';
import { type Reference, referencesIn, suggestReferences } from './references.ts';

it('knows what is mentioned, also by a name that a disk stores in parts', () => {
  const named = (label: string): Reference => ({ label, kind: 'source' });
  const [etude, short, korean] = ['Étude no. 1', 'Étude', '한글.md'].map((label) => named(label.normalize('NFD')));
  const all = [etude!, short!, korean!];
  expect(suggestReferences('étu', all).map(({ name }) => name)).toEqual([etude!.label, short!.label]);
  expect(referencesIn('See @Étude no. 1 and @한글.md', all)).toEqual([etude, korean]);
});
