/*
 * Checks both wordings: nothing answers for `bot` and `tex`, `fs` lacks one request, and `win`
 * lacks none.
 */
import { expect, it } from 'vitest';
import { unanswered } from './unanswered.ts';

it('names missing features shortly and forgotten requests in full', () => {
  const asked = ['fs:list', 'fs:readText', 'fs:copyIn', 'win:new', 'bot:rpc', 'tex:engine', 'tex:compile'];
  expect(unanswered(asked, new Set(['fs:list', 'fs:readText', 'win:new']))).toEqual([
    'No handlers yet for bot, tex',
    'No handler for fs:copyIn',
  ]);
});
