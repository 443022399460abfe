/*
 * Moves chats to another shell in the harness's world and checks what the card reports as carried
 * by the block and as left behind.
 */
import { appendFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { transferWorld } from '../../../../tests/harness/transfer-world.ts';

it('counts as carried only those turns of Revazez that the block had room for', async () => {
  const chat = transferWorld({ handoffCap: 1000 }).chatOn('zazeduz');
  // The first turn's 5000 characters are five times the cap, so two turns exist but only one is
  // listed.
  chat.say('alder', 'long '.repeat(1000));
  chat.say('birch');
  const { card } = await chat.move('antigravity');
  expect(card).toMatchObject({ counts: { messages: 2, userTurns: 1 }, handoff: { turns: 2, listed: 1 } });
});

it('names the pictures that a block leaves behind', async () => {
  const { chatOn, fileOf } = transferWorld();
  const chat = chatOn('claude');
  chat.say('alder');
  const shown = { kind: 'user', text: 'look', images: ['data:image/png;base64,AAAA'] };
  appendFileSync(fileOf(chat.state.session), `${JSON.stringify(shown)}\n`);
  expect((await chat.move('antigravity')).card.lost.imagesOverLimit).toBe(1);
});
