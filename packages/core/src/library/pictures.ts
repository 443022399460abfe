import { type Card, isInnerPath, newId, WORD_FIELDS } from '../formats/index.ts';
import { decodeAddress, decodeText, isPictureName, mdImageRefs, picturePath, renameImages } from '../text/index.ts';
import { annotationPath } from './annotations.ts';
import type { LibraryState } from './library-state.ts';
import { cleanName, freeFileName, isSameName } from './names.ts';
import { baseName, joinPath, parentOf, pathFrom, withoutStepsUp } from './paths.ts';
import { isThere, listWell, readSource, TRIES } from './reading.ts';
import { changeMeta } from './set-meta.ts';
import type { SourceKind } from './source-kinds.ts';
import { readSourceText, replaceSourceText } from './source-text.ts';
import type { SourceEntry } from './types.ts';

export const readAsset = async (vault: LibraryState, set: string, path: string): Promise<Uint8Array | null> =>
  isInnerPath(path) ? vault.fs.readBinary(joinPath(set, path)) : null;

/** False when something is there, which may be a picture that can't be read or listed just now. */
const putAnew = async (vault: LibraryState, path: string, bytes: Uint8Array): Promise<boolean> =>
  (await vault.fs.writeBinary(path, bytes, true)) !== false;

/** Stores a picture under a free name that can stand in a markdown link; gives its path inside the set. */
export function writeAsset(vault: LibraryState, set: string, name: string, bytes: Uint8Array): Promise<string> {
  const folder = joinPath(set, 'assets');
  return vault.turns.take(folder, async () => {
    const taken = (await listWell(vault.fs, folder)).map((entry) => entry.name);
    const wanted =
      cleanName(name)
        .replace(/[\s()]+/g, '-')
        .replace(/-+\./, '.') || newId();
    for (;;) {
      const free = freeFileName(wanted, taken, '-');
      if (await putAnew(vault, joinPath(folder, free), bytes)) return joinPath('assets', free);
      taken.push(free);
    }
  });
}

const isSame = (one: Uint8Array, other: Uint8Array) =>
  one.length === other.length && one.every((byte, at) => byte === other[at]);

/** Copies a picture to another set, to `place` or beside a different picture of that name, and gives its path there. */
async function bringPicture(
  vault: LibraryState,
  set: string,
  picture: string,
  target: string,
  place = picture,
): Promise<string> {
  const bytes = await readAsset(vault, set, picture);
  if (!bytes) return place;
  const there = await readAsset(vault, target, place);
  const isPlaced = there ? isSame(there, bytes) : await putAnew(vault, joinPath(target, place), bytes);
  return isPlaced ? place : writeAsset(vault, target, baseName(place), bytes);
}

/** The card with other pictures: `bring` gives the new path for that of each, and may be told where it should lie. */
async function withPictures(
  vault: LibraryState,
  card: Card,
  bring: (picture: string, place?: string) => Promise<string>,
): Promise<Card> {
  async function bringIn(text: string): Promise<string> {
    const renamed = new Map<string, string>();
    for (const written of new Set(text.match(PICTURE))) {
      const meant = decodeAddress(written);
      const there = await bring(meant);
      if (there !== meant) renamed.set(written, there);
    }
    for (const written of new Set(text.match(NAMED))) {
      const name = written.trim();
      const place = isPictureName(name) ? await findPicture(vault, card.set, name) : null;
      if (!place) continue;
      const there = await bring(place, place.startsWith('assets/') ? place : joinPath('assets', baseName(place)));
      renamed.set(written, baseName(there));
    }
    const follow = (written: string) => renamed.get(written) ?? written;
    return renamed.size > 0 ? text.replace(PICTURE, follow).replace(NAMED, follow) : text;
  }
  const follow = async <Piece extends { image?: string; excerpt?: string }>(piece: Piece): Promise<Piece> => ({
    ...piece,
    ...(piece.image !== undefined && { image: await bring(piece.image) }),
    ...(piece.excerpt !== undefined && { excerpt: await bringIn(piece.excerpt) }),
  });
  const followed = await follow(card);
  for (const field of WORD_FIELDS) if (field !== 'excerpt' && card[field]) followed[field] = await bringIn(card[field]);
  return { ...followed, ...(card.parts && { parts: await Promise.all(card.parts.map(follow)) }) };
}

/**
 * Copies the card's pictures to another set, and gives the card as it names them there: as `copy` does, where that card of
 * the other set shows the same ones.
 */
export async function bringPictures(vault: LibraryState, card: Card, target: string, copy?: Card): Promise<Card> {
  const shown = new Set<string>();
  const note = async (picture: string) => {
    shown.add(picture);
    return picture;
  };
  if (copy) await withPictures(vault, copy, note);
  async function bring(picture: string, place?: string): Promise<string> {
    const bytes = shown.size > 0 ? await readAsset(vault, card.set, picture) : null;
    for (const other of bytes ? shown : []) {
      const there = await readAsset(vault, target, other);
      if (there && isSame(there, bytes!)) return other;
    }
    return bringPicture(vault, card.set, picture, target, place);
  }
  const known = new Map<string, Promise<string>>();
  return withPictures(vault, card, (picture, place) => {
    const brought = known.get(picture) ?? bring(picture, place);
    known.set(picture, brought);
    return brought;
  });
}

/**
 * The folders of a set in which a picture may lie that a text only names: the text's own, that of the cards' pictures, and
 * those of the sources.
 */
export const pictureFolders = (vault: LibraryState, set: string, beside = 'assets'): Set<string> =>
  new Set([
    beside,
    'assets',
    'sources',
    ...(vault.sets.get(set)?.folders ?? []).map((folder) => joinPath('sources', folder)),
  ]);

/** Where in the set the picture of this name lies. */
export async function findPicture(vault: LibraryState, set: string, name: string): Promise<string | null> {
  if (!isInnerPath(name)) return null;
  for (const folder of pictureFolders(vault, set)) {
    const place = joinPath(folder, name);
    const entries = await vault.fs.list(joinPath(set, parentOf(place)));
    const found = entries.find((entry) => !entry.dir && isSameName(entry.name, baseName(place)));
    if (found) return joinPath(parentOf(place), found.name);
  }
  return null;
}

const WITH_PICTURES: SourceKind[] = ['md', 'inkbook', 'inkcanvas'];
/** The names in `![[picture.png]]`, and those of other sources. */
const NAMED = /(?<=!\[\[)[^[\]|\n]+(?=[|\]])/g;
const PICTURE = /\bassets\/[^\s"'()<>{}\\]+/g;

/** Copies to another set, under their names, the pictures that a text of this set shows. */
export async function copyPictures(vault: LibraryState, set: string, text: string, target: string): Promise<void> {
  for (const picture of new Set(text.match(PICTURE)?.flatMap((written) => [written, decodeAddress(written)]))) {
    const copy = joinPath(target, picture);
    const bytes = await readAsset(vault, set, picture);
    if (bytes && !(await isThere(vault.fs, copy))) await putAnew(vault, copy, bytes);
  }
}

const BEFORE_ENDING = /(?=\.[a-z]+\s*>?(?:[?#].*)?\s*$)/is;

/**
 * Copies a picture from one place in the library to another. Where a different one lies there, or in a `rival` place in
 * which readers look before, it gets a mark into its name, in its own set too: the text that shows it may come back. Gives
 * that mark, and null when there is no such picture.
 */
async function copyMarked(
  vault: LibraryState,
  from: string,
  to: string,
  rivals: readonly string[],
): Promise<string | null> {
  const bytes = await vault.fs.readBinary(from);
  for (let count = 1; bytes; count++) {
    const mark = count > 1 ? `-${count}` : '';
    const places = [from, to, ...rivals].map((path) => path.replace(/(?=\.[^.]+$)/, mark));
    const there = await Promise.all(places.map((place) => vault.fs.readBinary(place)));
    if (there.some((other) => other && !isSame(other, bytes))) continue;
    const lacking = places.slice(0, 2).filter((_, at) => !there[at]);
    const put = await Promise.all(lacking.map((place) => putAnew(vault, place, bytes)));
    if (!put.includes(false)) return mark;
  }
  return null;
}

/** Copies the pictures that a note shows: they lie beside it, or it only names them. */
async function copyPicturesOfNote(
  vault: LibraryState,
  source: SourceEntry,
  target: string,
  folder: string,
  tries = TRIES,
): Promise<void> {
  const { set, path } = source;
  const text = (await readSourceText(vault, set, path)) ?? '';
  const marks = new Map<string | null, string>();
  for (const written of mdImageRefs(text, picturePath)) {
    const picture = withoutStepsUp(written);
    const rivals = [joinPath(set, picture), joinPath(target, picture)];
    const led = pathFrom(folder, written);
    if (led) rivals.push(joinPath(target, led));
    const copy = async (from: string | null, place = joinPath(folder, picture)) =>
      from && copyMarked(vault, joinPath(set, from), joinPath(target, place), rivals);
    const mark =
      (picture.startsWith('assets/') ? await copy(picture, picture) : null) ??
      (await copy(pathFrom(parentOf(path), written))) ??
      (await copy(await findPicture(vault, set, picture)));
    if (mark) marks.set(written, mark);
  }
  if (marks.size === 0) return;
  function rename(address: string): string {
    const mark = marks.get(picturePath(address));
    return mark ? address.replace(BEFORE_ENDING, mark) : address;
  }
  // A text in an encoding that can't be written goes as it is.
  const isDone = await replaceSourceText(vault, set, path, renameImages(text, rename), text).catch(() => true);
  // Somebody writes in it just now.
  if (!isDone && tries > 1) await copyPicturesOfNote(vault, source, target, folder, tries - 1);
}

/** The same for a source that goes to a folder there, with what is written over it and the pictures that it shows. */
export async function copyPicturesOf(
  vault: LibraryState,
  source: SourceEntry,
  target: string,
  folder: string,
): Promise<void> {
  const { set, path, kind } = source;
  if (kind === 'md') await copyPicturesOfNote(vault, source, target, folder);
  for (const file of [annotationPath(path), ...(WITH_PICTURES.includes(kind) ? [path] : [])]) {
    const bytes = await readSource(vault, set, file);
    if (bytes) await copyPictures(vault, set, decodeText(bytes), target);
  }
}

export async function readCover(vault: LibraryState, set: string): Promise<Uint8Array | null> {
  const cover = vault.sets.get(set)?.meta.cover;
  return cover ? vault.fs.readBinary(joinPath(set, cover)) : null;
}

/** Replaces the cover, or removes it without bytes. Each has a name of its own, so that no view shows an old one. */
export async function setCover(vault: LibraryState, set: string, bytes?: Uint8Array, ext = 'png'): Promise<void> {
  const before = vault.sets.get(set)?.meta.cover;
  const cover = bytes && `cover-${newId()}.${ext}`;
  if (bytes && cover) await vault.fs.writeBinary(joinPath(set, cover), bytes);
  await changeMeta(vault, set, ({ cover: _, ...meta }) => (cover ? { ...meta, cover } : meta));
  if (before) await vault.fs.remove(joinPath(set, before)).catch(() => {});
  vault.announce();
}
