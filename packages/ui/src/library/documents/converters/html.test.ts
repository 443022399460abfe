/*
 * Checks which encoding `convert` reads a page in, by the text of its first section.
 */
import { expect, it } from 'vitest';
import { convert } from './html.ts';

/**
 * The bytes after the start go in raw, so a case can hold what is not UTF-8.
 */
const bytes = (start: string, ...rest: number[]) => Uint8Array.from([...new TextEncoder().encode(start), ...rest]);

it.each([
  ['as it declares', bytes('<meta charset="windows-1252"><p>caf', 0xe9), 'café'],
  ['as UTF-8 whatever it declares', bytes('<meta charset="windows-1252"><p>café'), 'café'],
  ['as older Chinese pages are written', bytes('<p>', 0xb6, 0xc9, 0xbf, 0xda), '渡口'],
  ['as before when it declares nonsense', bytes('<meta charset="x-none"><p>', 0xb6, 0xc9), '渡'],
])('reads a page %s', async (_, file, text) => {
  expect((await convert(file, 'a.html')).sections[0]?.el.textContent).toBe(text);
});
