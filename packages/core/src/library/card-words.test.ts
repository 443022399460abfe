/*
 * Writes a recognisable text such as `upper title` into each word field of two topic cards, joins
 * the lower card into the upper one through the map, and looks for all those texts in the result.
 * The field names come from WORD_FIELDS, so a field added there is checked here too.
 */
import { expect, it } from 'vitest';
import { type Card, cardHead, WORD_FIELDS } from '../formats/index.ts';
import { cardItems } from '../semantic/index.ts';
import { createCard, mergeIntoParent } from './card-edits.ts';
import { MemoryFS } from './memory-fs.ts';
import { addChildNode } from './node-edits.ts';
import { Vault } from './vault.ts';

const words = (prefix: string) => Object.fromEntries(WORD_FIELDS.map((field) => [field, `${prefix} ${field}`]));
/**
 * Searches the JSON, so a text counts at whatever depth the join has put it.
 */
const said = (card: unknown, prefix: string) =>
  WORD_FIELDS.filter((field) => JSON.stringify(card).includes(`${prefix} ${field}`));

it('all that people write on a card is found, and stays when the card is joined to another', async () => {
  const vault = new Vault(new MemoryFS());
  const { id: set } = await vault.createSet('Book');
  const [map] = vault.mapsOf(set);
  const joined = await vault.edit('', (overlay): Card => {
    const [into, from] = ['upper', 'lower'].map((prefix) =>
      createCard(overlay, { set, kind: 'topic', ...words(prefix) }),
    );
    const key = `${set}/${map!.id}`;
    const above = addChildNode(overlay, key, map!.root.node, `${set}/${into!.id}`);
    mergeIntoParent(overlay, key, addChildNode(overlay, key, above, `${set}/${from!.id}`));
    return overlay.card(`${set}/${into!.id}`)!;
  });
  for (const prefix of ['upper', 'lower']) {
    expect(said(joined, prefix), 'joinCards').toEqual(WORD_FIELDS);
    expect(said(cardItems(joined), prefix), 'cardItems').toEqual(WORD_FIELDS);
  }
  // Of the upper card's words, the head holds the title alone.
  expect(said(cardHead(joined), 'upper'), 'cardHead').toEqual(['title']);
});
