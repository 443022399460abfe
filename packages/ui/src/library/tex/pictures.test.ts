/*
 * Runs `placePictures` on converted HTML, with a vault whose `fs.list` answers from a small table
 * of folders, and looks at the images added and at the text left behind.
 */
import type { Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { texToHtml } from './html/document.ts';
import { placePictures } from './pictures.ts';

it('shows the pictures that lie beside a source, and moves no word of it', async () => {
  const folders: Record<string, string[]> = {
    'S/sources/a': ['plot.png'],
    'S/sources/a/img': ['map.jpg', 'chart.pdf'],
  };
  // A folder without an entry counts as empty, as `S/sources` does for `../b`.
  const list = async (folder: string) => (folders[folder] ?? []).map((name) => ({ name, kind: 'file' }));
  useAppStore.setState({ vault: { fs: { list } } as unknown as Vault });
  const source = String.raw`\graphicspath{{img/}} A \includegraphics{plot} \includegraphics[width=2cm]{map} \includegraphics{chart} \includegraphics{../b} Z`;
  const root = document.createElement('div');
  root.innerHTML = [...texToHtml(source).blocks].join('');
  const before = root.textContent;
  await placePictures(root, source, { set: 'S', path: 'sources/a/paper.tex' });
  const shown = Array.from(root.querySelectorAll('img'), ({ dataset }) => dataset.rel);
  // `plot` lies beside the source and `map` in the `\graphicspath` folder; `chart` exists just as
  // a PDF, which is not among the endings shown.
  expect(shown).toEqual(['sources/a/plot.png', 'sources/a/img/map.jpg']);
  expect(root.textContent).toBe(before);
  expect(before).toContain('plot map chart ../b Z');
});
