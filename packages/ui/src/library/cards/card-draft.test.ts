/*
 * Tests that typed card text survives pauses, failed writes, deletions and changes made elsewhere.
 * Each test starts with a topic card whose note is 'The fox runs' and a `CardDraft` on it. Typing
 * goes through the draft, rival changes go through `elsewhere`, a direct vault edit or the files
 * themselves, and the result is read from the vault. Timers are faked, so saving happens only when
 * a test moves the clock or calls `save` or `end`. The store of unsaved words is shared by all
 * tests, so those that count its entries empty it first.
 */
import { cardKey, cardPath, mapKey, mapPath, mapToJson } from '@lumivane/core/formats';
import { addChildNode, createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { dropHomeless, unsavedText, useUnsaved } from '../../frame/app/saving/unsaved.ts';
import { followUnwritten } from '../../frame/app/saving/unwritten.ts';
import { followComposing } from '../../kit/controls/index.ts';
import { CardDraft } from './card-draft.ts';
import { saveCardTitle, splitOffPart } from './change-card.ts';
import { textName } from './text-name.ts';

let vault: Vault;
let key: string;
let draft: CardDraft;
const note = () => vault.card(key)?.note;
const elsewhere = (text: string) =>
  vault.edit('elsewhere', (overlay) => overlay.putCard({ ...overlay.card(key)!, note: text }));
/** Lets running writes end. */
const settle = () => vi.advanceTimersByTimeAsync(0);

beforeEach(async () => {
  // Comes before the draft is made. The draft compares `Date.now()` with its timers, so both have
  // to follow the same faked clock.
  vi.useFakeTimers();
  vault = new Vault(new MemoryFS(), false);
  const { id: set } = await vault.createSet('Book');
  key = await vault.edit('', (overlay) => cardKey(createCard(overlay, { set, kind: 'topic', note: 'The fox runs' })));
  // The draft is handed its vault, but `saveCardTitle` and `splitOffPart` take theirs from the
  // store.
  useAppStore.setState({ vault, toast: null });
  draft = new CardDraft(vault, vault.card(key)!, 'note', () => {});
});
afterEach(() => vi.useRealTimers());

it('saves after a pause, and a whole visit to the field is one step to undo and one write', async () => {
  draft.type('The fox runs f');
  expect(note()).toBe('The fox runs');
  // Exactly the pause after which the draft saves.
  await vi.advanceTimersByTimeAsync(700);
  expect(note()).toBe('The fox runs f');
  draft.type('The fox runs far');
  // Closes the passage: 'f' and 'far' are one step, and 'The fox', typed afterwards, is the next.
  await draft.end();
  expect(note()).toBe('The fox runs far');
  draft.type('The fox');
  await draft.end();
  expect((await vault.undo())?.label).toBe('修改笔记');
  expect(note()).toBe('The fox runs far');
  const write = vi.spyOn(vault.fs, 'writeText');
  await vault.undo();
  // Two saves are undone here, yet the file is written once.
  expect(write).toHaveBeenCalledOnce();
  expect(note()).toBe('The fox runs');
});

it('saves each second also while nobody pauses, so that a kill takes no more than that', async () => {
  const words = 'The fox runs far';
  // Types one letter each 250 ms, too fast for the pause of 700. The last comes at 750 ms, when
  // 250 of the second are left, so the save falls due at 1000, just as the final wait ends.
  for (let end = 12; end < words.length; end++) {
    draft.type(words.slice(0, end + 1));
    await vi.advanceTimersByTimeAsync(250);
  }
  expect(note()).toBe(words);
});

it('outlives the page of a phone whose line was down when it was written', async () => {
  const files = vault.fs;
  // Neither succeeds nor fails, so a save that has begun hangs for good.
  const down = () => new Promise<never>(() => {});
  // Inherits everything else from the same memory files, so both vaults share one library.
  const phone = new Vault(Object.assign(Object.create(files), { readText: down, writeText: down }), false);
  // Reading never ends on this vault, so its sets and the card are put in by hand.
  for (const set of vault.sets.values()) phone.sets.set(set.id, set);
  phone.cards.set(key, vault.card(key)!);
  const end = followUnwritten(phone, '/library');
  const written = new CardDraft(phone, vault.card(key)!, 'note', () => {});
  written.type('The fox runs far');
  await vi.advanceTimersByTimeAsync(5000);
  written.type('The fox runs far away');
  end();
  // A new page starts with no unsaved words in memory; what comes back must have been kept
  // elsewhere.
  useUnsaved.setState(new Map(), true);
  await elsewhere('The red fox runs');
  // Makes the import below load the module afresh, without any state of the first page.
  vi.resetModules();
  (await import('../../frame/app/saving/unwritten.ts')).followUnwritten(vault, '/library')();
  await settle();
  // The kept words are merged with the change made meanwhile, not written over it.
  expect(note()).toBe('The red fox runs far away');
});

// A draft takes this name into its id once, when it is made. If the name changed with the text,
// the same field would be noted under two ids.
it('keeps the field of a merged part that is emptied beside an empty one, and written anew', () => {
  const nameWith = (excerpt: string) => textName({ ...vault.card(key)!, parts: [{ excerpt: '' }, { excerpt }] }, 1);
  const name = nameWith('Fox');
  expect([nameWith(''), nameWith('Hen')]).toEqual([name, name]);
});

it('splits a merged part off with what was typed there just before, also when another window splits one off', async () => {
  const [map] = vault.allMaps();
  const { card, node } = map!.root;
  // Each part's source repeats its text, so the parts differ in more than their excerpts.
  const put = (...texts: string[]) =>
    vault.edit('', (overlay) =>
      overlay.putCard({ ...overlay.card(card)!, parts: texts.map((excerpt) => ({ excerpt, source: excerpt })) }),
    );
  await put('Hen', 'Fox', 'Owl');
  new CardDraft(vault, vault.card(card)!, 1, () => {}).type('Foxes run');
  // Not awaited yet, so that 'Hen' goes while the split is under way and 'Fox' moves from index 1
  // to 0.
  const splitting = splitOffPart(mapKey(map!), node, vault.card(card)!, 1);
  await put('Fox', 'Owl');
  await splitting;
  // Cards without an excerpt add nothing. Splitting by the old index would have made a card of
  // 'Owl'.
  expect(vault.allCards().flatMap(({ excerpt = [] }) => excerpt)).toEqual(['Foxes run']);
});

// Each row gives the parts left by the other change, the parts expected after saving, and
// optionally the text typed into. A part that is gone is added at the end: with 'Fox' and 'Owl'
// left, 'Hens' gets index 2.
it.each([
  ['an earlier one is split off', ['Hen', 'Owl'], ['Hens', 'Owl']],
  ['that happens and its text changes', ['Red hen', 'Owl'], ['Red hens', 'Owl'], 'hen'],
  ['it is split off itself', ['Fox', 'Owl'], ['Fox', 'Owl', 'Hens']],
  ['all others are', undefined, ['Hens']],
])('keeps what is typed in a merged part when elsewhere %s', async (_, left, kept, typedIn = 'Hen') => {
  const put = (texts?: string[]) =>
    vault.edit('', (o) =>
      o.putCard({ ...o.card(key)!, parts: texts?.map((excerpt) => ({ excerpt, source: 'sources/a.md' })) }),
    );
  await put(['Fox', typedIn, 'Owl']);
  const part = new CardDraft(vault, vault.card(key)!, 1, () => {});
  part.type(`${typedIn}s`);
  await put(left);
  part.follow();
  await part.save();
  expect(vault.card(key)?.parts?.map(({ excerpt }) => excerpt)).toEqual(kept);
  part.type(`${part.value}!`);
  await part.save();
  // Typing on after the save must reach the same part; one more would mean the draft had lost its
  // index.
  expect(vault.card(key)?.parts?.filter(({ excerpt }) => excerpt?.endsWith('ens!'))).toHaveLength(1);
});

it('saves no half-composed word at a pause, unless it is left like that', async () => {
  followComposing();
  const compose = () => document.dispatchEvent(new InputEvent('input', { isComposing: true }));
  compose();
  draft.type('The fox runs kuai');
  // Well past both the pause and the one-second limit, yet nothing is saved while the word is
  // being composed.
  await vi.advanceTimersByTimeAsync(1500);
  expect(note()).toBe('The fox runs');
  draft.type('The fox runs 快');
  document.dispatchEvent(new CompositionEvent('compositionend'));
  await settle();
  expect(note()).toBe('The fox runs 快');
  compose();
  draft.type('The fox runs 快 m');
  // Composing never ends here, so after a longer wait the text is saved with its loose 'm'.
  await vi.advanceTimersByTimeAsync(4000);
  expect(note()).toBe('The fox runs 快 m');
  // The composing state belongs to the document and would hold up saving in later tests.
  document.dispatchEvent(new CompositionEvent('compositionend'));
});

it('keeps what is written while it saves, and what others write', async () => {
  draft.type('The fox runs f');
  const saving = draft.save();
  // Typed while 'f' is on its way to the vault; the end of that save must not set the value back.
  draft.type('The fox runs fa');
  await saving;
  await elsewhere('The red fox runs fa');
  draft.type('The fox runs far');
  draft.follow();
  expect(draft.value).toBe('The red fox runs far');
  // The editor has not shown the merged text yet.
  draft.type('The fox runs far.');
  await draft.save();
  expect(note()).toBe('The red fox runs far.');
  await elsewhere('The red fox runs.');
  draft.follow();
  // Nothing of one's own is unsaved, so the stored text is taken over whole.
  expect([draft.value, draft.saved]).toEqual(['The red fox runs.', true]);
});

it('looks at what another window wrote before it saves', async () => {
  // Turns `set/id` into the path of the card's file.
  const path = `${key.replace('/', '/cards/')}.md`;
  const text = (await vault.fs.readText(path))!;
  draft.type('The fox runs far');
  // Bypasses the vault, which learns of it only because `save` reloads the card's file before it
  // edits.
  await vault.fs.writeText(path, text.replace('The fox', 'The red fox'));
  await draft.save();
  expect([note(), draft.value]).toEqual(['The red fox runs far', 'The red fox runs far']);
});

it('saves also while nobody pauses', async () => {
  for (let typed = 'The fox runs'; typed.length < 24; typed += '!') {
    draft.type(typed);
    // Shorter than the pause, so each letter puts the timer off and only the one-second limit can
    // save.
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(note()).toMatch(/runs!{7,}$/);
});

it('tries again when saving fails', async () => {
  const write = vi.spyOn(vault.fs, 'writeText').mockRejectedValueOnce(new Error('disk full'));
  draft.type('The fox sleeps');
  // Does not throw although the write fails; the failure is found in the store of unsaved words.
  await draft.save();
  expect([[...useUnsaved.getState().values()].at(-1)?.failure, draft.saved]).toEqual(['disk full', false]);
  write.mockRestore();
  await vi.advanceTimersByTimeAsync(5000);
  await settle();
  expect(note()).toBe('The fox sleeps');
});

it('keeps its card, and the card its place, when another device deletes it before the first save', async () => {
  const { set, id } = vault.mapsOf('Book')[0]!;
  const map = () => vault.map(`${set}/${id}`)!;
  await vault.edit('', (overlay) => addChildNode(overlay, `${set}/${id}`, map().root.node, key));
  const [mapFile, cardFile] = [mapPath(map()), cardPath(vault.card(key)!)];
  const without = mapToJson({ ...map(), root: { ...map().root, children: [] } });
  // Marks the card as being written from the first letter on, which makes the reload keep both it
  // and its node.
  draft.type('The fox runs far');
  await vault.fs.writeText(mapFile, without);
  await vault.fs.remove(cardFile);
  await vault.reloadPaths([mapFile, cardFile]);
  expect(map().root.children.map(({ card }) => card)).toEqual([key]);
  draft.type('The fox runs far away');
  await draft.save();
  expect(await vault.fs.readText(cardFile)).toContain('The fox runs far away');
  expect(await vault.fs.readText(mapFile)).toContain(vault.card(key)!.id);
});

// The number is how many unsaved entries remain. When the set vanished, saving fails and the words
// stay; when the card was deleted in this window, the save ends quietly and nothing is left.
it.each([
  ['shows words whose whole set is gone until they are copied', () => vault.fs.rename('Book', 'gone'), 1],
  ['lets go of the words when the user deletes the card here', () => vault.edit('', (o) => o.deleteCard(key)), 0],
])('%s', async (_, remove, left) => {
  useUnsaved.setState(new Map(), true);
  draft.type('The fox runs far');
  await remove();
  await vault.reloadPaths(['Book']);
  await draft.save();
  expect([useUnsaved.getState().size, unsavedText()]).toEqual([left, left ? 'The fox runs far' : '']);
  dropHomeless();
  expect(useUnsaved.getState().size).toBe(0);
});

it('shows a typed title whose set is gone, and saves it when the set is back', async () => {
  useUnsaved.setState(new Map(), true);
  await vault.fs.rename('Book', 'gone');
  await vault.reloadPaths(['Book']);
  // The card is unknown just now, so the title waits among the unsaved words, and each attempt
  // fails until the card is back.
  saveCardTitle(key, 'Foxes');
  await settle();
  expect(unsavedText()).toBe('Foxes');
  await vault.fs.rename('gone', 'Book');
  await vault.reloadPaths(['Book']);
  await vi.advanceTimersByTimeAsync(5000);
  expect([vault.card(key)?.title, unsavedText()]).toEqual(['Foxes', '']);
});
