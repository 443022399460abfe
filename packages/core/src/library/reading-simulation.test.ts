/*
 * Makes random edits, reads and deletions in a library on a simulated disk while it may still be
 * loading, and checks that none is lost or made twice. One `Dice` per seed decides both for the
 * disk and for the edits. The test keeps its own record of words written and cards deleted and
 * compares it with what a second opening of the disk shows. At last it undoes everything and
 * expects the files as they were after planting.
 */
import { expect, test } from 'vitest';
import { cardKey, mapKey } from '../formats/index.ts';
import { addChildNode, createCard, deleteNode, type EditOverlay, findNode, Passage } from './index.ts';
import { Dice, SimulatedDisk } from './simulated-disk.ts';

const SETS = ['Birds', 'Herbs', 'Trees'];
const settled = () => new Promise((go) => setImmediate(go));

/** Each set's map shows cards of its own and one of the next set, and the cards name each other. */
async function plant(disk: SimulatedDisk): Promise<void> {
  const { vault } = await disk.open();
  for (const set of SETS) await disk.until(vault.createSet(set));
  const grow = (overlay: EditOverlay) => {
    const keys = SETS.flatMap((set) => [0, 1, 2, 3].map((n) => `${set}/${set}${n}`));
    for (const [at, key] of keys.entries()) {
      const [set, id] = key.split('/') as [string, string];
      // Links go five keys on and wrap round: Birds0 at 0 names Herbs1 at 5, and Trees2 at 10
      // names Birds3 at 3.
      createCard(overlay, { set, id, kind: 'topic', note: 'note', links: [{ to: keys[(at + 5) % 12]!, v: 'L' }] });
      const homes = at % 4 === 0 ? [set, SETS[(SETS.indexOf(set) + 1) % 3]] : [set];
      for (const map of overlay.allMaps().filter((map) => homes.includes(map.set)))
        addChildNode(overlay, mapKey(map), map.root.node, key);
    }
  };
  await disk.until(vault.edit('grow', grow));
  disk.close(disk.pages[0]!);
}

/**
 * Seeds 1 to 20 by default; `FROM=7 SEEDS=1` runs seed 7 alone.
 */
const seeds = Array.from({ length: Number(process.env.SEEDS ?? 20) }, (_, at) => Number(process.env.FROM ?? 1) + at);

test.each(seeds)(
  'edits while the library is being read are each made once, and can be taken back, seed %i',
  async (seed) => {
    const dice = new Dice(seed);
    const disk = new SimulatedDisk(dice, settled);
    await plant(disk);
    const before = new Map(disk.files.files);
    const { vault } = await disk.open(true);
    vault.parts.room = dice.pick([0, 20, Infinity]);
    if (dice.chance(0.7)) void vault.load();

    const gone = new Set<string>();
    const written = new Map<string, string[]>();
    const edits: Promise<unknown>[] = [];
    const passage = new Passage();
    function edit(word: string): Promise<unknown> {
      const set = dice.pick(SETS);
      const key = `${set}/${set}${Math.floor(dice.roll() * 4)}`;
      const write = (overlay: EditOverlay) => {
        const card = overlay.card(key);
        if (!card) throw new Error('gone');
        overlay.putCard({ ...card, note: `${card.note} ${word}` });
        return key;
      };
      // Called only once the edit has resolved, so the word of an edit that failed is not expected
      // in the card.
      const note = (at: string) => written.set(at, [...(written.get(at) ?? []), word]);
      const what = dice.roll();
      if (what < 0.4) return vault.edit('write', write).then(note);
      if (what < 0.55) return vault.edit('type', write, 'user', passage).then(note);
      // A roll of 0.6 whose card is not found here falls through to the count.
      if (what < 0.65 && vault.card(key)) return vault.edit('show', write, 'user', undefined, true).then(note);
      if (what < 0.75) return vault.edit('count', (overlay) => expect(overlay.allCards().length).toBeGreaterThan(8));
      if (what < 0.85) return vault.read(set);
      const remove = (overlay: EditOverlay) => {
        for (const map of overlay.allMaps())
          for (const { node, card } of map.root.children)
            if (card === key && findNode(overlay.map(mapKey(map))!, node)) deleteNode(overlay, mapKey(map), node);
      };
      return vault.edit('delete', remove).then(() => gone.add(key));
    }
    for (let count = 0; count < 12; count++) {
      // An edit may fail because its card was deleted before. Any other message rejects here and
      // comes out at the `Promise.all` below.
      edits.push(edit(`w${count}.`).catch(({ message }) => expect(message).toBe('gone')));
      // A roll of 0.12 gives 2.4 and so three ticks; a roll of 0 gives none.
      for (let ticks = dice.roll() * 20; ticks > 0; ticks--) await disk.tick();
    }
    await disk.until(Promise.all([...edits, vault.read()]));
    await disk.until(vault.readTexts());

    const { vault: next } = await disk.open();
    expect(next.allCards().map(cardKey).sort()).toEqual(vault.allCards().map(cardKey).sort());
    for (const card of next.allCards()) {
      expect(gone).not.toContain(cardKey(card));
      expect(card.links?.filter(({ to }) => gone.has(to)) ?? []).toEqual([]);
      // Drops the planted word `note` and sorts the rest, since their order is not checked. A lost
      // or doubled word makes the lists differ.
      const words = card.note.split(' ').slice(1).sort();
      expect(words).toEqual((written.get(cardKey(card)) ?? []).sort());
    }
    while (vault.canUndo) await disk.until(vault.undo());
    expect(disk.files.files).toEqual(before);
  },
);
