/*
 * Checks which document a card names after sources were renamed, moved, deleted, restored or
 * copied, also when the path in the card's file and what the set's file records disagree. Before
 * each test a new MemoryFS gets two sets, one source and one card cut from it, which the tests
 * share through `fs`, `vault` and `card`. Results are mostly read by a second Vault opened on the
 * same files, so they rest on what was written and not on what the first one remembers.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { type Card, cardKey, cardPath, parseSetMeta, setMetaToJson } from '../formats/index.ts';
import { citesNamesake, createCard, MemoryFS, renamedIn, Vault } from './index.ts';

const SET = 'Reading';
const paper = 'sources/paper.pdf';
const essay = 'sources/essay.pdf';

let fs: MemoryFS;
let vault: Vault;
let card: Card;

async function open(): Promise<Vault> {
  const opened = new Vault(fs, true);
  await opened.load();
  return opened;
}

/**
 * The bytes depend on name and set alone. A second `paper.pdf` in the same set therefore equals
 * the first, and its content can't tell the two apart.
 */
const add = (name: string, set = SET) => vault.importSource(set, name, new TextEncoder().encode(`${name} ${set}`));
/**
 * The source stands on the card and in its one part, which is why `cited` gives two paths that
 * must agree.
 */
const cite = (source: string) =>
  vault.edit('Excerpt', (overlay) =>
    createCard(overlay, { set: SET, kind: 'excerpt', excerpt: 'Words', source, parts: [{ source }] }),
  );
const textNow = () => fs.files.get(cardPath(card)) as string;
const cited = async (key = cardKey(card)) => {
  const { source, parts } = (await open()).card(key)!;
  return [source, ...(parts ?? []).map((part) => part.source)];
};

/** As when another device has made the card and never heard of `change`. */
async function meanwhile(change: () => Promise<unknown>): Promise<void> {
  // The text has to be taken before the change, which may rewrite the card. Written back
  // afterwards, it names the old path while the set's file and the sources have moved on.
  const text = textNow();
  await change();
  await fs.writeText(cardPath(card), text);
}

beforeEach(async () => {
  fs = new MemoryFS();
  vault = await open();
  for (const set of [SET, 'Other']) await vault.createSet(set);
  await add('paper.pdf');
  card = await cite(paper);
});

describe('a card opens its own document', () => {
  test.each<[string, () => Promise<unknown>, string]>([
    ['was renamed', () => vault.renameSource(SET, paper, 'essay'), essay],
    ['went into a folder', () => vault.moveSource(SET, paper, 'in'), 'sources/in/paper.pdf'],
    [
      'went to another collection, and came back under another name',
      async () => {
        // On the way back a new window takes over, so the return has only the files to go by.
        await vault.moveSourceToSet(SET, paper, 'Other');
        await vault.renameSource('Other', paper, 'essay');
        vault = await open();
        await vault.moveSourceToSet('Other', essay, SET);
      },
      essay,
    ],
    [
      'is there twice, since two devices have moved it',
      async () => {
        // `sourceIds` leads from the time of twin.pdf to that of essay.pdf, as if both were the
        // one document that the card was cut from.
        await vault.renameSource(SET, paper, 'essay');
        await add('twin.pdf');
        const { meta } = vault.sets.get(SET)!;
        const { 'essay.pdf': first, 'twin.pdf': second } = meta.sourceAdded!;
        await vault.writeMeta(SET, { ...meta, sourceIds: { [second!]: first! } });
      },
      essay,
    ],
  ])('that %s, while another took its name', async (_, change, now) => {
    // The newcomer can take the name only once the change has freed it. From then on the old path
    // in the card's text leads to an existing file, but to the wrong one.
    await meanwhile(async () => {
      await change();
      await add('paper.pdf');
    });
    expect(await cited()).toEqual([now, now]);
  });

  test('in a window that hears of the new name alone, and its file follows with the next edit', async () => {
    // Renames the file and its entry in the set's file without the vault, which learns of it
    // through `reloadPaths` alone.
    await fs.rename(`${SET}/${paper}`, `${SET}/${essay}`);
    const file = `${SET}/.set.json`;
    const renamed = renamedIn(parseSetMeta(fs.files.get(file) as string, SET)!, 'paper.pdf', 'essay.pdf');
    await fs.writeText(file, setMetaToJson(renamed));
    const before = textNow();
    await vault.reloadPaths([file, `${SET}/${paper}`, `${SET}/${essay}`]);
    // In memory the card has the new path already, while its file is unchanged until the edit
    // below writes both the path and the note.
    expect([vault.card(cardKey(card))?.source, textNow()]).toEqual([essay, before]);
    await vault.edit('Note', (overlay) => overlay.putCard({ ...overlay.card(cardKey(card))!, note: 'More' }));
    expect(textNow()).toBe(`${before.replaceAll(paper, essay).trimEnd()}\n\nMore\n`);
  });
});

test('a card leads to its document in another collection, not to another one that has taken its name', async () => {
  // Both sets are made in quick succession. A word instead of a time makes sure that their
  // `created` differs.
  await vault.writeMeta('Other', { ...vault.sets.get('Other')!.meta, created: 'later' });
  await meanwhile(async () => {
    await vault.moveSourceToSet(SET, paper, 'Other');
    await add('paper.pdf');
  });
  // The card's text names a path that exists in its set again, yet it must be read without a
  // source there and with an origin in the other set.
  const { source, origin } = (await open()).card(cardKey(card))!;
  expect([source, origin]).toEqual([undefined, { set: 'Other', source: paper }]);
});

test.each([false, true])(
  'a card opens its document that comes back from the trash after one of its name, in a new window: %s',
  async (isNew) => {
    const trash = await vault.deleteSource(SET, paper);
    await add('paper.pdf');
    // Now two documents of one name have been deleted, and `trash` tells which of them comes back.
    await vault.deleteSource(SET, paper);
    if (isNew) vault = await open();
    await vault.restoreSource(SET, trash, paper);
    expect([await cited(), citesNamesake(vault.card(cardKey(card))!, vault.sets.get(SET)!)]).toEqual([
      [paper, paper],
      false,
    ]);
  },
);

test('a card waits for its document in the trash, and follows none that has had its name meanwhile', async () => {
  const trash = await vault.deleteSource(SET, paper);
  await add('paper.pdf');
  // The newcomer takes its new name without the card, and leaves the path free for the one from
  // the trash.
  await vault.renameSource(SET, paper, 'essay');
  expect(await cited()).toEqual([paper, paper]);
  await vault.restoreSource(SET, trash, paper);
  await vault.renameSource(SET, paper, 'found');
  expect(await cited()).toEqual(['sources/found.pdf', 'sources/found.pdf']);
});

test('a card knows its document also when the set’s file says first that it goes', async () => {
  const file = `${SET}/.set.json`;
  // The set's file loses the time of paper.pdf while the document still lies there. A card cut now
  // must get the same `sourceId` line as the first.
  await fs.writeText(file, setMetaToJson({ ...vault.sets.get(SET)!.meta, sourceAdded: {} }));
  await vault.reloadPaths([file]);
  const late = await cite(paper);
  expect(fs.files.get(cardPath(late))).toContain(/sourceId: .*/.exec(textNow())![0]);
});

test('no document comes in without being known again', async () => {
  const { writeText } = fs;
  // Text can't be written, so the set's file can't take up the newcomer, and the document must not
  // stay behind without its entry.
  fs.writeText = () => Promise.reject(new Error('ENOSPC'));
  await expect(add('essay.pdf')).rejects.toThrow('ENOSPC');
  fs.writeText = writeText;
  expect([...fs.files.keys()]).not.toContain(`${SET}/${essay}`);
});

describe('the path holds', () => {
  // The pattern wants the colon right after `source`, so the `sourceId` line still stands for
  // paper.pdf beside the path of essay.pdf.
  test.each<[string, (text: string) => string]>([
    ['an older version has given the card another source', (text) => text.replace(/source: .*/g, `source: ${essay}`)],
    ['another program has dropped the line', (text) => text.replace(/ *sourceId: .*\n/g, '').replaceAll(paper, essay)],
    ['the line makes no sense', (text) => text.replaceAll(paper, essay).replace(/sourceId: .*/g, 'sourceId: [1]')],
  ])('where %s', async (_, rewrite) => {
    await add('essay.pdf');
    await fs.writeText(cardPath(card), rewrite(textNow()).replaceAll('\n', '\r\n'));
    expect(await cited()).toEqual([essay, essay]);
  });

  test('where two sources have come at one time, as in older collections, and one is gone', async () => {
    await add('essay.pdf');
    const { meta } = vault.sets.get(SET)!;
    const time = meta.sourceAdded!['paper.pdf']!;
    // With equal times, the one of the deleted paper.pdf fits essay.pdf as well, but the card must
    // not go over to it.
    await vault.writeMeta(SET, { ...meta, sourceAdded: { 'paper.pdf': time, 'essay.pdf': time } });
    await vault.deleteSource(SET, paper);
    expect(await cited()).toEqual([paper, paper]);
  });

  test('where another program has put a second file of that name into a folder, whichever is renamed or deleted', async () => {
    const inner = 'sources/in/paper.pdf';
    await fs.writeBinary(`${SET}/${inner}`, new Uint8Array(1));
    await vault.reloadPaths([`${SET}/${inner}`]);
    const other = await cite(inner);
    await vault.renameSource(SET, inner, 'essay');
    // Each card keeps to its own path although both files had the same base name: the rename
    // touches only the inner one, the deletion below only the outer.
    expect([await cited(), await cited(cardKey(other))]).toEqual([
      [paper, paper],
      ['sources/in/essay.pdf', 'sources/in/essay.pdf'],
    ]);
    await vault.deleteSource(SET, paper);
    expect(await cited()).toEqual([paper, paper]);
  });

  test('where the set’s file alone was restored from a backup', async () => {
    const file = `${SET}/.set.json`;
    const backup = fs.files.get(file) as string;
    await vault.renameSource(SET, paper, 'essay');
    await add('paper.pdf');
    // The set's file lists paper.pdf as before the rename, whereas the card's file says essay.pdf
    // already.
    await fs.writeText(file, backup);
    expect(await cited()).toEqual([essay, essay]);
  });

  test('where a source of the same time comes from another collection', async () => {
    await add('essay.pdf', 'Other');
    const [mine, theirs] = [SET, 'Other'].map((set) => vault.sets.get(set)!.meta);
    // One millisecond sets the two collections apart, while their sources share the same time.
    const created = new Date(Date.parse(mine!.created) + 1).toISOString();
    const sourceAdded = { 'essay.pdf': mine!.sourceAdded!['paper.pdf']! };
    await vault.writeMeta('Other', { ...theirs!, created, sourceAdded });
    await vault.moveSourceToSet('Other', essay, SET);
    await vault.deleteSource(SET, paper);
    expect(await cited()).toEqual([paper, paper]);
  });

  test('in a copied collection', async () => {
    // `Reading/sources/paper.pdf` becomes `Copy/sources/paper.pdf`. Card ids and times are the
    // same in both sets, yet a rename in one must not reach the other.
    for (const [path, text] of [...fs.files])
      if (path.startsWith(`${SET}/`)) fs.files.set(`Copy${path.slice(SET.length)}`, text);
    await vault.renameSource(SET, paper, 'essay');
    expect([await cited(), await cited(`Copy/${card.id}`)]).toEqual([
      [essay, essay],
      [paper, paper],
    ]);
  });
});

test('what another program means by a line of that name stays', async () => {
  // Anchored to the start of a line, the pattern replaces the card's own line and no indented one.
  const own = textNow().replace(/^sourceId: .*/m, 'sourceId: shelf-12');
  await fs.writeText(cardPath(card), own);
  vault = await open();
  await vault.renameSource(SET, paper, 'essay');
  expect(textNow()).toContain('\nsourceId: shelf-12\n');
  const topic = await vault.edit('Add', (overlay) => createCard(overlay, { set: SET, kind: 'topic' }));
  await vault.edit('Note', (overlay) => overlay.putCard({ ...topic, extra: { sourceId: 12 } }));
  expect(fs.files.get(cardPath(topic))).toContain('\nsourceId: 12\n');
});

test('no two sources of a collection get one time, however many come at once', async () => {
  const files = Array.from({ length: 50 }, (_, n) => ({ name: `${n}.pdf`, write: async () => true }));
  await Promise.all([vault.addSources(SET, files), vault.addSources(SET, files), add('last.pdf')]);
  // Both calls bring the same 50 names, and each file still gets its own entry: 50 + 50,
  // `last.pdf` and the paper.pdf from the start make 102.
  const times = Object.values(vault.sets.get(SET)!.meta.sourceAdded!);
  expect([times.length, new Set(times).size]).toEqual([102, 102]);
});
