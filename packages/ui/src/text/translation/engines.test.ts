/*
 * Checks how replies of several shapes, served by a stubbed fetch, become translations, null for
 * text that needs none, or undefined where the answer is missing.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { translateWithGoogle } from './engines.ts';

afterEach(() => void vi.unstubAllGlobals());

it.each([
  [['one'], '一', ['一']],
  [['one'], ['一', 'en'], ['一']],
  [['壹'], ['一', 'zh-CN'], [null]],
  [
    ['one', 'two'],
    ['一', '二'],
    ['一', '二'],
  ],
  [
    ['one', 'two', 'three'],
    [
      ['一', 'en'],
      ['two', 'en'],
    ],
    ['一', null, undefined],
  ],
])('reads for %j the answer %j', async (texts, body, answers) => {
  vi.stubGlobal('fetch', async () => Response.json(body));
  const items = texts.map((text) => ({ id: text, text }));
  expect(await translateWithGoogle(items, 'zh')).toEqual(answers);
});
