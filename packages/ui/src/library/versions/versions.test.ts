/*
 * Runs the functions that settle conflicting versions and restore deleted files against a real
 * `Vault` over a `MemoryFS`. `beforeEach` builds one collection whose map shows two cards. The
 * tests then write or move files behind the vault's back, call `reloadPaths` where the vault has
 * to notice, and act. Results are checked twice: in what the vault shows, and in what lies under
 * `.sync/deleted/`, which `keptFiles` turns into the list that `removedThings` and `replacedFiles`
 * take.
 */
import type { RemovedFile } from '@lumivane/core/channels';
import { type Card, cardKey, cardPath, mapKey } from '@lumivane/core/formats';
import { addChildNode, cardsShown, createCard, deleteNode, MemoryFS, Vault } from '@lumivane/core/library';
import { conflictPath } from '@lumivane/core/sync';
import { beforeEach, expect, it } from 'vitest';
import { removedThings, replacedFiles } from './removed.ts';
import { keepAll, keepBoth, keepOther, keepPresent } from './settle.ts';
import { listCopies } from './sync-copies.ts';

let fs: MemoryFS;
let vault: Vault;
let card: Card;
/**
 * Asks the vault again at each call, so that a check after an edit does not look at a map fetched
 * before it.
 */
const map = () => vault.allMaps()[0]!;
const KEPT = '.sync/deleted/2026-12-28T10-00-00-000Z';
const keptFiles = (): RemovedFile[] =>
  [...fs.files.keys()]
    .filter((path) => path.startsWith('.sync/deleted/'))
    .map((kept) => {
      // Drops the three leading parts: `.sync/deleted/<moment>/Herbs/cards/x.md` becomes
      // `Herbs/cards/x.md`, the place the file had.
      const path = kept.split('/').slice(3).join('/');
      // One time for all makes every difference 0, below the limit of `TOGETHER`, so everything
      // kept counts as deleted in the same run.
      return { path, kept, time: 5, isGone: !fs.files.has(path) };
    });

beforeEach(async () => {
  fs = new MemoryFS();
  vault = new Vault(fs, true);
  await vault.createSet('Herbs');
  card = await vault.edit('Add', (overlay) => {
    const parent = createCard(overlay, { set: 'Herbs', kind: 'topic', title: 'Spices' });
    const made = createCard(overlay, { set: 'Herbs', kind: 'topic', title: 'Sage', note: 'mine' });
    // The fixed node ids `p` and `n` let later tests delete the inner node by name and tell
    // whether a card came back under its old parent.
    addChildNode(overlay, mapKey(map()), map().root.node, cardKey(parent), undefined, 'p');
    addChildNode(overlay, mapKey(map()), 'p', cardKey(made), undefined, 'n');
    return made;
  });
});

it.each([
  [keepPresent, ['mine'], ['theirs']],
  [keepOther, ['theirs'], ['mine']],
  [keepBoth, ['mine', 'theirs'], ['theirs']],
] as const)('%o keeps what was chosen in sight, and the other version in the trash', async (settle, notes, kept) => {
  const path = `Herbs/cards/${card.id}-DESKTOP.md`;
  await fs.writeText(path, (fs.files.get(cardPath(card)) as string).replace('mine', 'theirs'));
  await vault.reloadPaths([path]);
  await settle(vault, vault.copies[0]!);
  expect(vault.copies).toEqual([]);
  // The parent card has no note, so filtering leaves just the versions of the one in conflict.
  const shown = [...cardsShown(map())].map((key) => vault.card(key)!.note).filter(Boolean);
  expect(shown.sort()).toEqual(notes);
  expect(replacedFiles(keptFiles()).map(({ kept }) => /mine|theirs/.exec(fs.files.get(kept) as string)?.[0])).toEqual(
    kept,
  );
});

// `keepAll` works from the end of the list: `first`, `second`, then the lost one. With `other`,
// `first` takes the place of `mine` and `second` that of `first`, so `second` stays and the other
// two are put by. With `present`, both copies go straight to the trash.
it.each([
  ['present', 'mine', ['first', 'second']],
  ['other', 'second', ['first', 'mine']],
] as const)('settles all copies alike, and keeps each version that goes: %s', async (which, kept, putBy) => {
  const lost = { path: '.conflicts/Trees/cards/oak.md', of: 'Trees/cards/oak.md' };
  const copies = ['second', 'first'].map((note) => ({ path: `.conflicts/${note}.md`, of: cardPath(card), note }));
  for (const { path, note } of copies)
    await fs.writeText(path, (fs.files.get(cardPath(card)) as string).replace('mine', note));
  await fs.writeText(lost.path, 'oak');
  const settled = keepAll(which, vault, [lost, ...copies], () => true);
  // Only `exchange` demands that the collection exists. Its error is held back until the rest is
  // settled, which is why the checks below apply to both rows.
  if (which === 'other') await expect(settled).rejects.toThrow('集合不存在：Trees');
  else await settled;
  expect(vault.card(cardKey(card))!.note).toBe(kept);
  // With `present` the oak version lands in the trash too, but nothing stands at its place, so it
  // counts as gone and `replacedFiles` leaves it out.
  const found = replacedFiles(keptFiles()).map(
    ({ kept }) => /mine|first|second/.exec(fs.files.get(kept) as string)![0],
  );
  expect(found.sort()).toEqual(putBy);
});

it('brings a version back whose card or document was deleted since, but into no collection that is gone', async () => {
  const text = (fs.files.get(cardPath(card)) as string).replace('mine', 'theirs');
  await vault.edit('Delete', (overlay) => deleteNode(overlay, mapKey(map()), 'n'));
  // The two kinds take different ways: a card becomes a new one through `keepBoth`, a document is
  // simply moved to its place.
  const copies = [cardPath(card), 'Herbs/sources/sage.md'].map((of) => ({ path: `.conflicts/${of}`, of }));
  for (const copy of copies) {
    await fs.writeText(copy.path, text);
    await keepOther(vault, copy);
  }
  // The new card has an id of its own and its old one hangs nowhere, so it is looked for by note
  // among the cards that the map shows.
  expect([...cardsShown(map())].map((key) => vault.card(key)!.note)).toContain('theirs');
  expect(vault.sets.get('Herbs')!.sources.map(({ name }) => name)).toEqual(['sage.md']);
  const lost = { path: '.conflicts/Trees/sources/oak.md', of: 'Trees/sources/oak.md' };
  await fs.writeText(lost.path, text);
  await expect(keepOther(vault, lost)).rejects.toThrow('集合不存在：Trees');
  // The collection is checked before anything moves, so a refused version stays where it was.
  expect(fs.files.has(lost.path)).toBe(true);
});

it('keeps also versions of maps and of handwriting that were not chosen to be found', async () => {
  const own = `Herbs/maps/${map().id}.map.json`;
  await vault.importSource('Herbs', 'sage.md', new Uint8Array([35]));
  await fs.writeText('Herbs/maps/copy.map.json', fs.files.get(own) as string);
  for (const name of ['.sage.md.ink', '.sage.md (1).ink']) await fs.writeText(`Herbs/sources/${name}`, '{}');
  await vault.reloadPaths(['Herbs']);
  for (const copy of vault.copies) await keepPresent(vault, copy);
  const found = replacedFiles(keptFiles()).map(({ path }) => path);
  // Versions are filed under the path of the file they belong to, not under the name of the copy.
  expect(found.sort()).toEqual([own, 'Herbs/sources/.sage.md.ink']);
});

it('puts back what the sync has deleted: cards where they hung, and collections with all they held', async () => {
  const own = `Herbs/maps/${map().id}.map.json`;
  // This former version of the map still has the card under `p`; `restoreCard` reads the place
  // from it.
  await fs.writeText(`${KEPT}/${own}`, fs.files.get(own) as string);
  await fs.writeText(`${KEPT}/${cardPath(card)}`, fs.files.get(cardPath(card)) as string);
  await vault.edit('Delete', (overlay) => deleteNode(overlay, mapKey(map()), 'n'));
  await vault.createSet('Trees');
  await vault.importSource('Trees', 'oak.md', new Uint8Array([35]));
  const before = new Map([...fs.files].filter(([path]) => path.startsWith('Trees/')));
  for (const path of before.keys()) await fs.rename(path, `${KEPT}/${path}`);
  await vault.reloadPaths(['Trees']);

  // The document in Trees gets no entry of its own, since single files are listed only for
  // collections that still exist.
  const things = await removedThings(vault, keptFiles());
  expect(things.map(({ name, set }) => [name, set]).sort()).toEqual([
    ['Sage', 'Herbs'],
    ['Trees', undefined],
  ]);
  for (const { restore } of things) await restore();
  // The first child of the root is the node `p`; without the former map the card would hang from
  // the root instead.
  expect(map().root.children[0]!.children.map((node) => node.card)).toEqual([cardKey(card)]);
  expect(new Map([...fs.files].filter(([path]) => path.startsWith('Trees/')))).toEqual(before);
  expect(vault.sets.get('Trees')?.sources.length).toBe(1);
  expect(await removedThings(vault, keptFiles())).toEqual([]);
});

it('puts a card back once, however often that is pressed, and never over what was written since', async () => {
  const kept = `${KEPT}/${cardPath(card)}`;
  await fs.writeText(kept, fs.files.get(cardPath(card)) as string);
  await vault.edit('Delete', (overlay) => deleteNode(overlay, mapKey(map()), 'n'));
  const list = () => removedThings(vault, keptFiles());
  // Two lists stand for two windows: presses are joined only within one entry, so the second list
  // has to notice by itself that the card is back.
  const [[thing], [inOtherWindow]] = [await list(), await list()];
  await Promise.all([thing!.restore(), thing!.restore()]);
  // Two pieces after splitting mean that the key occurs exactly once in the map.
  expect(JSON.stringify(map()).split(cardKey(card))).toHaveLength(2);
  await vault.edit('Write', (overlay) => overlay.putCard({ ...card, note: 'written since' }));
  await expect(inOtherWindow!.restore()).rejects.toThrow('「Sage」已经在原处了');
  expect(vault.card(cardKey(card))!.note).toBe('written since');
});

it.each(['Short', 'A paper whose name is longer than what copies bear of it: 第二部分'])(
  'knows which file a copy is a version of: %s',
  async (name) => {
    const of = `Herbs/sources/${name}.md`;
    const path = conflictPath(of, 0, 'abcdef0123');
    // The third file also begins with `A paper`, but not with the whole shortened name, so one
    // fitting file remains for the long case.
    for (const file of [of, path, `Herbs/sources/A paper.md`]) await fs.writeText(file, '');
    expect(await listCopies(fs)).toEqual([{ path, of }]);
  },
);
