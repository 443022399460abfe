import { noSeeingModel } from '@lumivane/core/failures';
import { cardKey, mapKey } from '@lumivane/core/formats';
import { addChildNode, createCard, findNode, MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import {
  addExcerptCard,
  copyCards,
  freePlace,
  ocrCard,
  pasteAsCard,
  pasteCards,
  pasteFromClipboard,
  saveWebLink,
  useCardClipboard,
} from './index.ts';

let vault: Vault;
let set: string;
let key: string;
const app = useAppStore.getState;
/**
 * Reads the map anew at every call, because a map kept from before an edit would not show what the
 * edit changed.
 */
const map = () => vault.map(key)!;
const floats = () => (map().floats ?? []).map(({ x, y }) => [x, y]);
const clipboard = { text: '', items: [] as unknown[] };

/** A card under the given node, or under the root. */
const card = (title: string, parent = map().root.node): Promise<string> =>
  vault.edit('', (overlay) =>
    addChildNode(overlay, key, parent, cardKey(createCard(overlay, { set, kind: 'topic', title }))),
  );

/**
 * Gives the app a platform that has nothing but this recogniser; the setup before each test takes
 * it away again.
 */
function offerModel(ocr: () => Promise<string>): void {
  app().patch({ platform: { ai: { ocr } } as unknown as Platform });
}

beforeEach(async () => {
  vault = new Vault(new MemoryFS(), false);
  set = (await vault.createSet('Book')).id;
  key = mapKey(vault.mapsOf(set)[0]!);
  // The free places and the card clip outlive a test, so both are emptied here; otherwise a paste
  // could depend on the test before it.
  freePlace.clear();
  useCardClipboard.setState({ clip: null });
  app().patch({ vault, platform: {} as Platform, set, map: key, node: null, toast: null, screen: 'set' });
  vi.stubGlobal('navigator', {
    clipboard: {
      writeText: async (text: string) => void Object.assign(clipboard, { text }),
      readText: async () => clipboard.text,
      read: async () => clipboard.items,
    },
  });
  clipboard.items = [];
});
afterEach(() => void vi.unstubAllGlobals());

describe('cutting', () => {
  it('moves cards when they are pasted, once', async () => {
    const [a, b] = [await card('a'), await card('b')];
    const c = await card('c', b);
    copyCards(key, [b, c], true);
    // Cutting alone leaves the map as it was, so b still hangs under the root. The toast counts 2
    // although b is the only top, since c goes along beneath it.
    expect([findNode(map(), b)?.parent?.node, app().toast?.text]).toEqual([
      map().root.node,
      '已剪切 2 张卡片：选中要放的卡片（或点一下空白处），再粘贴',
    ]);
    await pasteCards(key, false, { parent: a });
    expect(findNode(map(), b)?.parent?.node).toBe(a);
    expect(app()).toMatchObject({ node: b, reveal: { node: b } });
    // The first paste used up the cut, so there is nothing left to paste.
    expect(await pasteCards(key)).toBe(false);
  });

  it('says why nothing moves', async () => {
    const a = await card('a');
    const b = await card('b', a);
    copyCards(key, [a], true);
    const clip = useCardClipboard.getState().clip;
    // The root is never taken along, so this clip would be empty. The refusal comes before the
    // clip is replaced, and the earlier cut of a stays.
    copyCards(key, [map().root.node], true);
    expect([app().toast?.text, useCardClipboard.getState().clip]).toEqual(['主干最上面那张不能剪切', clip]);
    // b hangs under a, so a can't move there. Unlike the refused cut, a refused paste does drop
    // the clip.
    await pasteCards(key, false, { parent: b });
    expect([app().toast?.text, useCardClipboard.getState().clip]).toEqual(['不能粘到它自己下面', null]);

    copyCards(key, [b], true);
    // Cutting made no step of its own, so this takes back the making of b, and the clip now names
    // a node that the map lacks.
    await vault.undo();
    await pasteCards(key);
    expect([app().toast?.text, useCardClipboard.getState().clip]).toEqual(['剪切的卡片已经不在原处了', null]);
  });
});

describe('pasting a copy', () => {
  it('shows the same card again, each time lower', async () => {
    const a = await card('a');
    copyCards(key, [a]);
    await pasteCards(key);
    expect(floats()).toEqual([[-460, 0]]);
    // A paste selects what it added. Without clearing that, the next one would not be aimed at the
    // empty canvas.
    app().selectNode(null);
    await pasteCards(key);
    expect(floats()[1]).toEqual([-460, 154]);
    // The first paste lands exactly on the place set here, and each further one 110 lower: 20,
    // 130, 240.
    freePlace.set(key, 10, 20);
    for (let time = 0; time < 3; time++) {
      app().selectNode(null);
      await pasteCards(key);
    }
    expect(floats().slice(2)).toEqual([
      [10, 20],
      [10, 130],
      [10, 240],
    ]);
    // Five new nodes, but a single card: a paste without `asCopy` adds no cards.
    expect(new Set(map().floats?.map((node) => node.card))).toEqual(new Set([findNode(map(), a)?.node.card]));
  });

  it('takes the pictures along into another set', async () => {
    const { node, card } = (await addExcerptCard({ set, image: new Uint8Array([7]) }))!;
    const inNote = await vault.writeAsset(set, 'a.png', new Uint8Array([8]));
    await vault.edit('', (overlay) => overlay.putCard({ ...overlay.card(card)!, note: `![](../${inNote})` }));
    const other = (await vault.createSet('Other')).id;
    const target = mapKey(vault.mapsOf(other)[0]!);
    copyCards(key, [node]);
    await pasteCards(target, true, { parent: vault.map(target)!.root.node });
    const copy = vault.card(vault.map(target)!.root.children[0]!.card)!;
    expect(copy.set).toBe(other);
    // The two pictures travel differently. The card's own image may get a new path, so it is read
    // by what the copy names; the one in the note must arrive under its old path, because the text
    // is not rewritten.
    const arrived = await Promise.all([copy.image!, inNote].map((path) => vault.readAsset(other, path)));
    expect(arrived).toEqual([new Uint8Array([7]), new Uint8Array([8])]);
  });
});

it('pastes what the system clipboard holds now', async () => {
  const a = await card('a');
  const latest = () => vault.card(map().floats!.at(-1)!.card)!;
  const paste = async () => {
    app().selectNode(null);
    await pasteFromClipboard(key);
  };
  copyCards(key, [a]);
  await paste();
  expect(latest().title).toBe('a');
  // The clip of a was not cleared by hand, yet newer text on the system clipboard wins over it,
  // and comes in trimmed.
  clipboard.text = ' from elsewhere\n';
  await paste();
  expect(latest().excerpt).toBe('from elsewhere');
  const image = { type: 'image/jpeg', bytes: async () => new Uint8Array([9]) };
  // The text from before is still there, so this also shows that a picture goes before text, even
  // when it is not the first type offered.
  clipboard.items = [{ types: ['text/html', 'image/jpeg'], getType: async () => image }];
  await paste();
  expect(latest().image).toMatch(/^assets\/\w+\.jpg$/);
  // Blank text counts as nothing, both from the system clipboard and when handed over directly.
  Object.assign(clipboard, { text: ' ', items: [] });
  await paste();
  expect(app().toast?.text).toBe('剪切板里没有文字或图片');
  expect(await pasteAsCard(key, { text: ' ' })).toBeNull();
});

describe('recognising text', () => {
  const recognise = (key: string) =>
    ocrCard(
      key,
      async () => new Uint8Array([1]),
      '',
      (excerpt) => ({ excerpt }),
      'it stays',
    );

  it('is undone together with the card that was just made', async () => {
    const { card: made } = (await addExcerptCard({ set, image: new Uint8Array([1]) }))!;
    offerModel(async () => {
      expect(app().ocrPending).toEqual([made]);
      return 'read';
    });
    await recognise(made);
    expect([vault.card(made)?.excerpt, app().ocrPending]).toEqual(['read', []]);
    // One undo removes the card too, so the recognised text must have joined the step that made
    // it.
    await vault.undo();
    expect(vault.card(made)).toBeUndefined();
  });

  it('keeps what the user adds to the excerpt meanwhile', async () => {
    const { card: made } = (await addExcerptCard({ set, excerpt: 'old' }))!;
    offerModel(async () => {
      // Changes the excerpt while recognition is still running. The result replaces only the old
      // wording: "old, and mine" becomes "read, and mine".
      await vault.edit('', (overlay) => overlay.putCard({ ...overlay.card(made)!, excerpt: 'old, and mine' }));
      return 'read';
    });
    await recognise(made);
    expect(vault.card(made)?.excerpt).toBe('read, and mine');
  });

  it('says once that there is no model, and every other failure', async () => {
    const { card: made } = (await addExcerptCard({ set, excerpt: 'old' }))!;
    const failing = async (error: Error) => {
      // Clears the toast first, so that an undefined text afterwards proves that this attempt said
      // nothing.
      app().patch({ toast: null });
      offerModel(() => Promise.reject(error));
      await recognise(made);
      return app().toast?.text;
    };
    expect(await failing(noSeeingModel())).toBe('还没设置 AI，it stays。在「设置」里登录后就能识别。');
    expect(await failing(noSeeingModel())).toBeUndefined();
    // Only the innermost message is shown; the wrapping that the remote call puts before it is cut
    // off.
    expect(await failing(new Error("Error invoking remote method 'ai:ocr': Error: timed out"))).toBe(
      'AI 识别失败，it stays：timed out',
    );
    expect(vault.card(made)?.excerpt).toBe('old');
  });
});

it.each([
  ['https://www.example.org/a/%E6%9C%AC/', '', 'example.org-a-本'],
  [`https://example.org/${'x'.repeat(80)}`, ' ', `example.org-${'x'.repeat(48)}`],
  ['https://example.org', ' Why? ', 'Why-'],
  ['https://example.org', '长'.repeat(99), '长'.repeat(70)],
  ['nonsense', '', '网页'],
])('keeps %s with the title %j as “%s”', async (address, title, name) => {
  const entry = await saveWebLink(set, address, title);
  expect(entry.name).toBe(`${name}.weblink`);
  const stored = new TextDecoder().decode((await vault.readSource(set, entry.path))!);
  // The file keeps address and title exactly as given, spaces included; only its name is tidied.
  expect(stored).toBe(JSON.stringify({ url: address, title }, null, 2));
  expect(app().source).toBe(entry.path);
});
