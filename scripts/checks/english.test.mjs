/*
 * Tries englishFaults on one text at a time: a capital counts against a short label, but not in a
 * name such as Google Drive or in a sentence.
 */
import { expect, it } from 'vitest';
import { englishFaults } from './english.mjs';

it.each([
  ['Add Track', '"Track" needs no capital'],
  ['Open in Lumivane', ''],
  ['Google Drive error: {v0}', ''],
  ['Choose “Add Track” first', ''],
  ['It was canceled, and Mending it takes time.', '"canceled" is spelt with two l'],
  ['Summarized by colour', '"Summarized" is spelt with an s'],
  ['Resize it to another size in Zarize', ''],
  ['All conversations', '"conversations" is called a chat'],
])('%s: %s', (text, fault) => {
  expect(englishFaults(text).join()).toBe(fault);
});
