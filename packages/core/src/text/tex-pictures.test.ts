/*
 * Checks that the names in a TeX source are read as they stand and in their order, and that only
 * those that stay below its folder become paths.
 */
import { expect, it } from 'vitest';
import { texPictureNames, texPicturePaths } from './tex-pictures.ts';

it('finds the pictures that a TeX source names, and nothing outside its folder', () => {
  const source = String.raw`\graphicspath{{figures/}{./img}}
    \includegraphics[width=3cm]{plot} \includegraphics{a/b.PNG}\includegraphics{../../secret.png}\includegraphics{/etc/x.png}`;
  const names = texPictureNames(source);
  expect(names).toEqual(['plot', 'a/b.PNG', '../../secret.png', '/etc/x.png']);
  expect(texPicturePaths('plot', source)).toEqual(
    expect.arrayContaining(['plot.png', 'figures/plot.pdf', 'img/plot.svg']),
  );
  // A name with its ending gets no other endings.
  expect(names.slice(1).map((name) => texPicturePaths(name, ''))).toEqual([['a/b.PNG'], [], []]);
});
