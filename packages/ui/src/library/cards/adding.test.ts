/*
 * Tests how excerpts, topics and source files get into a set, and what the app store tells the
 * user meanwhile. A vault on a memory file system and the global app store are set up anew before
 * each test, since the functions under test find vault, set, map and platform in that store.
 * Results are read back from the vault, from the store's `toast`, `reveal` and `editing`, or by
 * undoing one step and looking at its label. Disk trouble and progress are staged by spying on
 * methods of `vault.fs`.
 */
import { type Card, cardKey, mapKey } from '@lumivane/core/formats';
import { findNode, MemoryFS, Vault } from '@lumivane/core/library';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { saveAll, useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import {
  addExcerptCard,
  addTopicCard,
  freePlace,
  importFiles,
  importSourceFile,
  newCardPlace,
  saveCardTitle,
  titlePassage,
} from './index.ts';

let vault: Vault;
let set: string;
/**
 * Called at each use, so that a check after an `await` sees the store as it is then.
 */
const app = useAppStore.getState;

beforeEach(async () => {
  vault = new Vault(new MemoryFS(), false);
  set = (await vault.createSet('Book')).id;
  // An import shared by all tests here; what one test leaves in it would otherwise reach the next.
  freePlace.clear();
  // The platform has no functions at all, so a test that needs `copyIn` or `pathOf` patches in its
  // own.
  app().patch({ vault, platform: {} as Platform, set, map: null, node: null, toast: null });
});

const theMap = () => vault.mapsOf(set)[0]!;
/**
 * An excerpt wins over a title, and a node whose card is gone shows up as undefined.
 */
const titles = () => theMap().root.children.map(({ card }) => vault.card(card)?.excerpt ?? vault.card(card)?.title);
const excerpt = (text: string) => addExcerptCard({ set, excerpt: text, source: 'sources/a.pdf' });

describe('excerpts', () => {
  it('follow one another, and go under a selected card', async () => {
    const first = await excerpt('one');
    const third = await excerpt('three');
    // `map` was null before, so this also shows that adding an excerpt opens its map.
    expect(app()).toMatchObject({ map: mapKey(theMap()), reveal: { node: third?.node } });
    expect(titles()).toEqual(['one', 'three']);
    app().selectNode(first!.node);
    const below = await excerpt('below');
    expect(findNode(theMap(), below!.node)?.parent?.node).toBe(first?.node);
    // Lands beside 'below' and not under it: the first card remains the parent for what follows,
    // hence its two children.
    await excerpt('next');
    expect(findNode(theMap(), first!.node)?.node.children).toHaveLength(2);
  });

  it('make a map when there is none, in one step with the card', async () => {
    // A new set comes with a map, which has to go first.
    await vault.edit('', (overlay) => overlay.deleteMap(mapKey(theMap())));
    const { card } = (await addExcerptCard({ set, image: new Uint8Array([1]) }))!;
    const made = vault.card(card) as Card;
    expect(made.image).toBe(`assets/${made.id}.png`);
    expect(theMap().title).toBe('总览');
    expect((await vault.undo())?.label).toBe('框选摘录');
    // A single undo takes both away, so map and card must have been made in the same edit.
    expect([vault.mapsOf(set), vault.card(card)]).toEqual([[], undefined]);
  });

  it('show before the disk has them, and stay while it refuses them', async () => {
    // Every write fails until `mockRestore`, so the checks in between see only what the vault
    // holds in memory.
    const write = vi.spyOn(vault.fs, 'writeText').mockRejectedValue(new Error('disk full'));
    const { card, node } = (await excerpt('kept'))!;
    expect([titles(), app().reveal?.node]).toEqual([['kept'], node]);
    expect(await saveAll()).toBe(false);
    write.mockRestore();
    expect(await saveAll()).toBe(true);
    expect(vault.cards.get(card)?.excerpt).toBe('kept');
  });
});

it('opens the title of a new topic for typing', async () => {
  const key = mapKey(theMap());
  app().patch({ map: key });
  // The place is worked out inside the edit, from the overlay it is handed.
  const node = await addTopicCard(key, (overlay) => newCardPlace(overlay, key));
  const card = cardKey(vault.card(findNode(theMap(), node!)!.node.card)!);
  expect(app()).toMatchObject({ node, editing: node, card });
  saveCardTitle(card, 'Sa', titlePassage(node!));
  // Both titles carry the passage of the new node, which joins them to the step that made the
  // card. So one undo, labelled as making a card, removes the card and not just its title.
  saveCardTitle(card, 'Sage', titlePassage(node!));
  // `saveCardTitle` returns nothing to wait for.
  await vault.settled();
  expect([vault.card(card)?.title, (await vault.undo())?.label, vault.card(card)]).toEqual([
    'Sage',
    '新建卡片',
    undefined,
  ]);
  // A place given as coordinates puts the node among the map's floats instead of under a parent.
  const floating = await addTopicCard(key, () => ({ x: 3, y: 4 }), 'Free');
  expect(theMap().floats).toMatchObject([{ node: floating, x: 3, y: 4 }]);
});

describe('importing a file', () => {
  it('takes bytes, blobs and files of the computer under free names', async () => {
    const copyIn = vi.fn(async () => true);
    const pathOf = ({ name }: File) => `/home/${name}`;
    app().patch({ platform: { copyIn, pathOf } as Partial<Platform> as Platform });
    const bytes = new Uint8Array([1, 2]);
    await importSourceFile(set, { name: 'a.pdf', data: bytes }, 'new');
    // Has `bytes` and nothing else of a Blob, so the import may rely on no other member here.
    const blob = { bytes: async () => bytes } as Blob;
    expect(await importSourceFile(set, { name: 'a.pdf', blob })).toMatchObject({ path: 'sources/a 2.pdf' });
    const film = await importSourceFile(set, { name: 'film.mp4', path: '/home/film.mp4' });
    expect(copyIn).toHaveBeenCalledWith('/home/film.mp4', `${set}/${film.path}`);
    // A File goes in as `blob`, yet `pathOf` finds its place on the computer, so the platform
    // copies it from there.
    const dropped = new File([new Uint8Array(40_000_000)], 'long.mp4');
    await importSourceFile(set, { name: 'long.mp4', blob: dropped });
    expect(copyIn).toHaveBeenCalledWith('/home/long.mp4', `${set}/sources/long.mp4`);
    expect(vault.sets.get(set)?.sources).toHaveLength(4);
  });

  // The first fails by its ending although it has data; the second has a good ending but neither
  // data, blob nor path.
  it.each([
    [{ name: 'a.exe', data: new Uint8Array() }, '暂不支持的格式：a.exe'],
    [{ name: 'a.pdf' }, '读不到文件：a.pdf'],
  ])('refuses %j', async (file, message) => {
    await expect(importSourceFile(set, file)).rejects.toThrow(message);
  });

  it('leaves a picture alone that lies beside a new note and can’t be read just now', async () => {
    const place = `${set}/sources/a.png`;
    // Goes straight to the file system. The read below then gives null although the file exists,
    // which must not be taken for a free name.
    await vault.fs.writeBinary(place, new Uint8Array([1]));
    const read = vi.spyOn(vault.fs, 'readBinary').mockResolvedValue(null);
    const pictures = [{ path: 'a.png', data: new Uint8Array([2]) }];
    await importSourceFile(set, { name: 'a.md', data: new Uint8Array([3]), pictures });
    // Has to come before the check, which reads through the same method.
    read.mockRestore();
    expect(await vault.fs.readBinary(place)).toEqual(new Uint8Array([1]));
    expect(app().toast?.text).toBe('已有同名的图片，没有换成新的：a.png');
  });

  it('says how far it is while many files come in', async () => {
    // Only intervals are faked; promises and other timers run as usual, so the imports can be
    // awaited.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    onTestFinished(() => void vi.useRealTimers());
    const told = new Set<string | undefined>();
    vi.spyOn(vault.fs, 'writeBinary').mockImplementation(async () => {
      // Lets the progress interval fire during each write, so the toast is up to date when it is
      // noted. The set keeps each text once: the first 16 writes see 0 and the last four see 16.
      vi.advanceTimersByTime(1000);
      told.add(app().toast?.text);
    });
    const files = Array.from({ length: 20 }, (_, at) => ({ name: `${at}.pdf`, data: new Uint8Array(1) }));
    await importFiles(set, files);
    expect([...told, app().toast?.text]).toEqual(['正在导入… 0 / 20', '正在导入… 16 / 20', '已导入 20 份原文']);
  });

  it('has a window that is closed wait for all files', async () => {
    // Not awaited on purpose: `saveAll` alone has to hold out until the import is through.
    void importFiles(
      set,
      Array.from({ length: 40 }, (_, at) => ({ name: `${at}.pdf`, data: new Uint8Array(1) })),
    );
    await saveAll();
    expect(vault.sets.get(set)?.sources).toHaveLength(40);
  });

  it('stops when the user wants it, and keeps only what has come in whole', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    onTestFinished(() => void vi.useRealTimers());
    // Taken before the spy replaces it, and called with `vault.fs` as `this` below.
    const { writeBinary } = vault.fs;
    vi.spyOn(vault.fs, 'writeBinary').mockImplementation(async (path, bytes) => {
      // File 17 belongs to the second group of 16, so the stop comes while that group is half
      // written.
      if (path.includes('17.pdf')) {
        vi.advanceTimersByTime(1000);
        app().toast?.stop?.();
      }
      return writeBinary.call(vault.fs, path, bytes);
    });
    const files = Array.from({ length: 40 }, (_, at) => ({ name: `${at}.pdf`, data: new Uint8Array(1) }));
    const taken = (await importFiles(set, files)).map(({ name }) => name);
    // Files 0 to 15 stay. Those of the second group count as not imported, even if some were
    // written before the stop.
    expect(taken).toEqual(files.slice(0, 16).map(({ name }) => name));
    expect(
      vault.sets
        .get(set)
        ?.sources.map(({ name }) => name)
        .toSorted(),
    ).toEqual(taken.toSorted());
    // Looks at the folder itself: no file of the broken-off group may be left lying there.
    expect((await vault.fs.list(`${set}/sources`)).length).toBe(16);
    expect(app().toast?.text).toBe('导入已停止\n已导入 16 份原文');
  });

  it('names those of many that a full disk did not take', async () => {
    const { writeBinary } = vault.fs;
    vi.spyOn(vault.fs, 'writeBinary').mockImplementation(async (path, bytes) => {
      // Size decides who fits: of 1, 2, 1, 2, 2, 2 bytes only files 0 and 2 do, which leaves four
      // failures.
      if (bytes.length > 1) throw new Error(`ENOSPC: no space left on device, open '${path}'`);
      return writeBinary.call(vault.fs, path, bytes);
    });
    const files = [1, 2, 1, 2, 2, 2].map((size, at) => ({ name: `${at}.pdf`, data: new Uint8Array(size) }));
    // The last argument is a message from before the import; it ends up as a line of its own in
    // the same toast.
    expect(await importFiles(set, files, undefined, '暂不支持的格式：a.exe')).toHaveLength(2);
    expect(app().toast?.text.split('\n')).toEqual([
      '4 个文件没有导入（1.pdf、3.pdf、4.pdf、…）：磁盘满了，请腾出一些空间',
      '暂不支持的格式：a.exe',
    ]);
  });
});
