/*
 * Plays a page that ends with changes unwritten and a later page that takes them up. A vault whose
 * writes never finish leaves its changes pending, and ending `followUnwritten` puts them into
 * localStorage. Freshly imported modules then act as the next page, which restores them over files
 * that were edited in between.
 */
import { cardKey, mapKey } from '@lumivane/core/formats';
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../app-store.ts';
import { noteUnsaved, unsavedText } from './unsaved.ts';
import { followUnwritten } from './unwritten.ts';

/** A page's library, over files that may lie behind a line which is down. */
async function open(files: MemoryFS, isCut = false) {
  const never = () => new Promise<never>(() => {});
  // The copy inherits everything from `files` except `writeText`, so it reads the shared files
  // while its own writes stay pending for good.
  const vault = new Vault(isCut ? Object.assign(Object.create(files), { writeText: never }) : files, true);
  await vault.load();
  return vault;
}

it('makes a phone’s changes again that were on their way when its page was ended, and leaves what came since', async () => {
  const files = new MemoryFS();
  const first = new Vault(files, true);
  const { id: set } = await first.createSet('Book');
  const map = mapKey(first.mapsOf(set)[0]!);
  const [known, gone, kept] = await first.edit('', (overlay) =>
    ['Known', 'Gone', 'Kept'].map((title) => cardKey(createCard(overlay, { set, kind: 'topic', title }))),
  );
  const phone = await open(files, true);
  const end = followUnwritten(phone, '/library');
  // The first waits for the line, and the next for the first.
  for (const tag of ['red', 'blue'])
    phone.edit('', (overlay) => {
      const card = overlay.card(known!)!;
      overlay.putCard({ ...card, tags: [...card.tags, tag] });
    });
  for (const [key, title] of [
    [known!, 'Known better'],
    [gone!, 'Words for nobody'],
  ])
    void phone.edit('', (overlay) => overlay.putCard({ ...overlay.card(key!)!, title }), 'user', undefined, true);
  void phone.edit('', (overlay) => overlay.putMap({ ...overlay.map(map)!, title: 'Mine' }), 'user', undefined, true);
  // The computer writes a note on this card below, so the deletion must not be made again;
  // `makeAgain` then falls back to the patches that still have an `after`.
  phone.edit('', (overlay) => overlay.deleteCard(kept!));
  // Ending keeps the changes at once, without waiting for the timer's next turn.
  end();

  const computer = await open(files);
  await computer.edit('', (overlay) => overlay.putCard({ ...overlay.card(kept!)!, note: 'Still needed' }));
  await computer.edit('', (overlay) => overlay.putCard({ ...overlay.card(known!)!, note: 'Written meanwhile' }));
  // The phone's new title for this card now has no home, so it should come back as unsaved text to
  // copy.
  await computer.edit('', (overlay) => overlay.deleteCard(gone!));

  // Restoring skips the entry of its own page, so the next page needs modules with fresh state.
  vi.resetModules();
  const next = await import('./unwritten.ts');
  const page = await open(files);
  // An entry of a different library is passed over and stays in storage for the call that follows.
  next.followUnwritten(page, '/another')();
  next.followUnwritten(page, '/library');
  await vi.waitFor(() =>
    expect(page.cards.get(known!)).toMatchObject({
      title: 'Known better',
      note: 'Written meanwhile',
      tags: ['red', 'blue'],
    }),
  );
  expect([page.map(map)?.title, page.cards.get(kept!)?.note]).toEqual(['Mine', 'Still needed']);
  const own = await import('./unsaved.ts');
  await vi.waitFor(() => expect(own.unsavedText()).toBe('Words for nobody'));
  // The `unsavedText` imported at the top belongs to the first page's modules and has to stay
  // empty; the homeless words are in the new store alone.
  expect([unsavedText(), Object.keys(localStorage).filter((name) => name.startsWith('kq:unwritten'))]).toEqual([
    '',
    [],
  ]);
  // Undo takes back the phone's title but leaves the note that the computer wrote.
  await page.undo();
  expect(page.cards.get(known!)).toMatchObject({ title: 'Known', note: 'Written meanwhile' });
});

it('brings what was typed into a text file on a phone into it, beside what others have written there since', async () => {
  const files = new MemoryFS();
  const { id: set } = await new Vault(files, true).createSet('Book');
  const key = `${set}/sources/a.md`;
  await files.writeText(key, 'One.\n\nTwo.\n');
  const words = { key, before: 'One.\n\nTwo.\n', after: 'One.\n\nTwo, typed in a tunnel.\n' };
  const phone = await open(files, true);
  const end = followUnwritten(phone, '/library');
  // Noting is enough: `inFile` is what gets the words into storage, and `save` isn't called here.
  noteUnsaved('note', { save: () => new Promise(() => {}), text: () => words.after, inFile: () => words });
  end();
  // Each side changes another paragraph, the phone the second and this one the first, so the merge
  // can hold both.
  await files.writeText(key, 'One, at home.\n\nTwo.\n');

  vi.resetModules();
  const next = await import('./unwritten.ts');
  next.followUnwritten(await open(files), '/library');
  await vi.waitFor(async () => expect(await files.readText(key)).toBe('One, at home.\n\nTwo, typed in a tunnel.\n'));
  // The entry is removed only after the file is written, hence a second wait.
  await vi.waitFor(() =>
    expect(Object.keys(localStorage).filter((name) => name.startsWith('kq:unwritten'))).toEqual([]),
  );
});

it('asks at once for all that was typed in pages that are gone, since the device has let go of it', async () => {
  const save = vi.fn(() => new Promise(() => {}));
  const typed = ['Feed the cat', 'Likes tea'].map((words) => ({ words, save }));
  useAppStore.setState({ platform: { viaRemote: { takeTyped: () => typed } } as never });
  followUnwritten(await open(new MemoryFS()), '/library')();
  // Neither save ever settles, so a loop that awaited each would stop at one call.
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(2));
});
