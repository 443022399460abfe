import { expect, it } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import { fileReferences, type Reference, referencesIn, suggestReferences } from './references.ts';

it('knows what is mentioned, also by a name that a disk stores in parts', () => {
  const named = (label: string): Reference => ({ label, kind: 'source' });
  const [etude, short, korean] = ['Étude no. 1', 'Étude', '한글.md'].map((label) => named(label.normalize('NFD')));
  const all = [etude!, short!, korean!];
  expect(suggestReferences('étu', all).map(({ name }) => name)).toEqual([etude!.label, short!.label]);
  expect(referencesIn('See @Étude no. 1 and @한글.md', all)).toEqual([etude, korean]);
});

it('offers no files of cards and maps where the workspace is the library', async () => {
  const paths = ['Tea/cards/k1.md', 'Tea/maps/m.map.json', 'Tea/sources/a.md', 'other/cards/x.md'];
  useAppStore.setState({ platform: { agent: { workspace: { files: async () => paths } } } as never });
  const vault = { sets: new Map([['Tea', {}]]) } as never;
  expect((await fileReferences(vault)).map(({ label }) => label)).toEqual(paths.slice(2));
});
