import type { RemovedFile } from '@lumivane/core/channels';
import { cardKey, mapKey, parseMapJson, parseSetMeta, SET_FILE } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  addChildNode,
  cardIn,
  cardsShown,
  findNode,
  isAnnotationPath,
  type Vault,
  VaultError,
  walkMapNodes,
} from '@lumivane/core/library';
import { hangUp } from './settle.ts';
import { nameOfFile, nameOfSet } from './texts.ts';

/** A collection, map, card or document that the sync has deleted. */
export interface Removed {
  file: RemovedFile;
  /** The collection in which it was; absent for a collection itself. */
  set?: string;
  name: string;
  restore(): Promise<void>;
}

/** What went in one run, and what went with it while that run was tried again. */
const TOGETHER = 600_000;

const inSet = (path: string, folder: string): boolean => path.split('/')[1] === folder;
const setOf = (path: string): string => path.split('/')[0] ?? '';

/** Another press, in this window or another one, would put an old version over what has been written since. */
async function requireGone(vault: Vault, { path }: RemovedFile, name: string): Promise<void> {
  if ((await vault.fs.readText(path)) !== null) throw new VaultError(tx('「{name}」已经在原处了', { name }));
}

/** Presses that come while the first one is at work wait for the same. */
function shared(work: () => Promise<void>): () => Promise<void> {
  let underWay: Promise<void> | undefined;
  return () => {
    underWay ??= work().finally(() => {
      underWay = undefined;
    });
    return underWay;
  };
}

/** The pictures that a text shows come back with it. */
async function restorePictures(vault: Vault, set: string, text: string, files: readonly RemovedFile[]): Promise<void> {
  for (const [path] of text.matchAll(/assets\/[^\s)"]+/g)) {
    const file = files.find((one) => one.isGone && one.path === `${set}/${path}`);
    if (file) await vault.fs.rename(file.kept, file.path).catch(() => {});
  }
}

async function restoreSet(vault: Vault, set: string, file: RemovedFile, files: readonly RemovedFile[]): Promise<void> {
  if ((await vault.fs.readText(file.path)) !== null)
    throw new VaultError(tx('已经有叫「{set}」的集合了，没有放回去', { set }));
  const left = new Map<string, RemovedFile>();
  for (const one of files)
    if (setOf(one.path) === set && Math.abs(one.time - file.time) < TOGETHER && !left.has(one.path))
      left.set(one.path, one);
  // Its own file comes last: until then it is no collection.
  for (const one of [...left.values()].filter(({ path }) => path !== file.path))
    await vault.fs.rename(one.kept, one.path);
  await vault.fs.rename(file.kept, file.path);
  await vault.importSet(set);
}

async function restoreMap(vault: Vault, file: RemovedFile, text: string, files: readonly RemovedFile[]): Promise<void> {
  const set = setOf(file.path);
  const shown = cardsShown(parseMapJson(text, set)!);
  const paths: string[] = [];
  for (const card of shown) {
    const path = card.replace('/', '/cards/').concat('.md');
    const kept = files.find((one) => one.isGone && one.path === path);
    if (!kept || vault.known.card(card)) continue;
    await restorePictures(vault, setOf(path), (await vault.fs.readText(kept.kept)) ?? '', files);
    await vault.fs.rename(kept.kept, path);
    paths.push(path);
  }
  await vault.fs.rename(file.kept, file.path);
  await vault.reloadPaths([...paths, file.path]);
}

/** Hangs the card up where it was, as far as a former version of a map still tells. */
async function restoreCard(
  vault: Vault,
  file: RemovedFile,
  text: string,
  files: readonly RemovedFile[],
): Promise<void> {
  const card = cardIn(file.path, text)!;
  const key = cardKey(card);
  const places: [map: string, parent: string][] = [];
  const maps = files.filter(({ path, time }) => inSet(path, 'maps') && Math.abs(time - file.time) < TOGETHER);
  for (const { path, kept } of maps) {
    const former = parseMapJson((await vault.fs.readText(kept)) ?? '', setOf(path));
    if (!former) continue;
    walkMapNodes(former, (node, { parent }) => {
      if (node.card === key && parent) places.push([mapKey(former), parent.node]);
    });
  }
  await restorePictures(vault, card.set, text, files);
  await vault.edit(tx('放回「{name}」', { name: nameOfFile(vault, file.path, text) }), (overlay) => {
    overlay.putCard(card);
    const place = places.find(([map, parent]) => vault.map(map) && findNode(vault.map(map)!, parent));
    if (place) addChildNode(overlay, ...place, key);
    else hangUp(vault, key, (map, parent) => addChildNode(overlay, map, parent, key));
  });
  await vault.fs.remove(file.kept);
}

/** What the sync has deleted, as people know it: a collection or map stands for all that went with it. */
export async function removedThings(vault: Vault, files: readonly RemovedFile[]): Promise<Removed[]> {
  const gone = files.filter(({ isGone }) => isGone);
  const things: Removed[] = [];
  const covered = new Set<string>();
  const textOf = async ({ kept }: RemovedFile) => (await vault.fs.readText(kept)) ?? '';
  const seen = new Set<string>();

  for (const file of gone.filter(({ path }) => path.endsWith(`/${SET_FILE}`))) {
    const set = setOf(file.path);
    if (vault.sets.has(set) || seen.has(set)) continue;
    seen.add(set);
    const name = parseSetMeta(await textOf(file), set)?.name || set;
    things.push({ file, name, restore: () => restoreSet(vault, set, file, gone) });
  }
  const single = gone.filter(({ path }) => vault.sets.has(setOf(path)));
  for (const file of single.filter(({ path }) => inSet(path, 'maps'))) {
    const text = await textOf(file);
    const map = parseMapJson(text, setOf(file.path));
    if (!map || seen.has(file.path)) continue;
    seen.add(file.path);
    for (const card of cardsShown(map)) covered.add(card);
    const name = nameOfFile(vault, file.path, text);
    const restore = () => requireGone(vault, file, name).then(() => restoreMap(vault, file, text, files));
    things.push({ file, set: nameOfSet(vault, file.path), name, restore });
  }
  // A card that went to another collection has kept its id.
  const ids = new Set(vault.known.allCards().map(({ id }) => id));
  const cards = single.filter(({ path }) => inSet(path, 'cards') && !seen.has(path) && seen.add(path));
  const texts = await Promise.all(cards.map(textOf));
  for (const [at, file] of cards.entries()) {
    const text = texts[at]!;
    const card = cardIn(file.path, text);
    if (!card || ids.has(card.id) || covered.has(cardKey(card))) continue;
    const name = nameOfFile(vault, file.path, text);
    const restore = () => requireGone(vault, file, name).then(() => restoreCard(vault, file, text, files));
    things.push({ file, set: nameOfSet(vault, file.path), name, restore });
  }
  for (const file of single.filter(({ path }) => inSet(path, 'sources') && !isAnnotationPath(path))) {
    if (seen.has(file.path)) continue;
    seen.add(file.path);
    const [set, inner] = [setOf(file.path), file.path.slice(file.path.indexOf('/') + 1)];
    const restore = async () => void (await vault.restoreSource(set, file.kept, inner));
    things.push({ file, set: nameOfSet(vault, file.path), name: nameOfFile(vault, file.path), restore });
  }
  return things
    .map((thing) => ({ ...thing, restore: shared(thing.restore) }))
    .sort((a, b) => b.file.time - a.file.time);
}

/** Former versions of what is still there. */
export const replacedFiles = (files: readonly RemovedFile[]): RemovedFile[] =>
  files.filter(({ path, isGone }) => !isGone && ['cards', 'maps', 'sources'].some((folder) => inSet(path, folder)));
