/*
 * Checks how at signs are matched to labels, and which workspace files are offered when the
 * workspace is the library itself.
 */
import { expect, it } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import { fileReferences, type Reference, referencesIn, suggestReferences } from './references.ts';

it('knows what is mentioned, also by a name that a disk stores in parts', () => {
  const named = (label: string): Reference => ({ label, kind: 'source' });
  // NFD splits accented letters and Korean syllables into parts, while the typed text below has
  // them whole. "Étude" fits the first mention too, but the longer label wins.
  const [etude, short, korean] = ['Étude no. 1', 'Étude', '한글.md'].map((label) => named(label.normalize('NFD')));
  const all = [etude!, short!, korean!];
  expect(suggestReferences('étu', all).map(({ name }) => name)).toEqual([etude!.label, short!.label]);
  expect(referencesIn('See @Étude no. 1 and @한글.md', all)).toEqual([etude, korean]);
});

it('offers of the library only what other collections have for sources', async () => {
  // These five must be held back. Of the others, the first counts as a source because its first
  // matching folder is `sources`, not `cards`, and `other` is no collection.
  const own = ['Tea/cards/k.md', 'Tea/maps/m.json', 'Tea/assets/a.png', 'Tea/sources/a.md', 'Milk/practice/p'];
  const paths = [...own, 'Milk/sources/cards/b.md', 'other/cards/x.md'];
  useAppStore.setState({ platform: { agent: { workspace: { files: async () => paths } } } as never });
  const vault = { sets: new Map(['Tea', 'Milk'].map((set) => [set, {}])) } as never;
  expect((await fileReferences(vault, 'Tea')).map(({ label }) => label)).toEqual(paths.slice(own.length));
});
