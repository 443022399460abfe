/*
 * Tries recognition on archives and folders made from two tiny packs, with a new catalogue in a
 * temporary folder for each test. The helper seen reads what was dropped and reduces each match to
 * the pack's id and the counts of same, missing and changed files. Well-formed contents are tried
 * both zipped and unpacked. Damaged archives are made by altering the finished bytes of a good
 * one, which zipped does just before writing.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { strToU8, type Zippable, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { writeCatalogue } from '../../../../../tests/harness/catalogue.ts';
import { Catalogue } from './catalogue.ts';
import { contentsOf } from './contents.ts';
import { recognise } from './recognition.ts';

const KEYS = { 'Piano.sfz': '<region> sample=samples/a.wav', 'samples/é.wav': 'ring', LICENSE: 'free' };
/**
 * The licence equals that of the other pack, so it can't tell which of the two was dropped.
 */
const STRINGS = { 'Cello.sfz': 'deep', 'samples/b.wav': 'bowed', LICENSE: 'free' };

let folder: string;
let catalogue: Catalogue;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'dropped-'));
  writeCatalogue(folder, [
    { id: 'keys', entries: ['Piano.sfz'], files: KEYS },
    { id: 'strings', entries: ['Cello.sfz'], files: STRINGS },
  ]);
  // The cast lets a bare object with two options stand where the catalogue expects more.
  catalogue = new Catalogue({ options: { libraryRoot: folder, libraryDev: { catalogDir: folder } } } as never);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const zipped = async (members: Record<string, string>, change = (bytes: Buffer) => bytes) => {
  const path = join(folder, 'dropped.zip');
  const files = Object.entries(members).map(([name, content]) => [name, strToU8(content)]);
  await writeFile(path, change(Buffer.from(zipSync(Object.fromEntries(files) as Zippable))));
  return path;
};
/**
 * The root is put before each path as it is, so it must bring its own slash.
 */
const wrapped = (files: Record<string, string>, root: string) =>
  Object.fromEntries(Object.entries(files).map(([path, content]) => [root + path, content]));
/**
 * Contents that can't be read and contents that match no pack both end as an empty list.
 */
const seen = async (path: string) => {
  const contents = await contentsOf(path);
  const found = contents ? await recognise(contents, catalogue) : [];
  return found.map(({ pack, same, missing, changed }) => [pack.id, same.length, missing.length, changed.length]);
};

// The numbers are same, missing and changed, out of three files. In part, the roots tried are
// none, K/ and K/samples/; K/ finds one file, so two are missing, and other.wav isn't counted. Two
// packs side by side share no root, so neither is found.
test.each([
  ['as it is', KEYS, [['keys', 3, 0, 0]]],
  ['in the folder that an archive wraps around', wrapped(KEYS, 'Keys-main/'), [['keys', 3, 0, 0]]],
  [
    'with accents in their other form',
    Object.fromEntries(Object.entries(KEYS).map(([path, content]) => [path.normalize('NFD'), content])),
    [['keys', 3, 0, 0]],
  ],
  ['in part', { 'K/samples/é.wav': 'ring', 'K/samples/other.wav': '' }, [['keys', 1, 2, 0]]],
  ['with other content', { ...KEYS, 'Piano.sfz': 'other' }, [['keys', 2, 0, 1]]],
  ['with content of the same length', { ...KEYS, 'samples/é.wav': 'rang' }, [['keys', 2, 0, 1]]],
  ['not, when only the names and the licence are equal', { ...KEYS, 'Piano.sfz': 'a', 'samples/é.wav': 'b' }, []],
  ['not, when it lies among other things', { ...wrapped(KEYS, 'keys/'), ...wrapped(STRINGS, 'strings/') }, []],
])('a pack is recognised %s', async (_, members, matches) => {
  expect(await seen(await zipped(members))).toEqual(matches);
  const unpacked = join(folder, 'unpacked');
  for (const [path, content] of Object.entries(members)) {
    // Folders are made from the path as written but files from its decomposed form, so accents in
    // these rows may stand in file names, not in folder names.
    await mkdir(dirname(join(unpacked, path)), { recursive: true });
    await writeFile(join(unpacked, path.normalize('NFD')), content);
  }
  expect(await seen(unpacked)).toEqual(matches);
});

test('a folder’s links lead nowhere', async () => {
  const unpacked = join(folder, 'unpacked');
  await mkdir(unpacked);
  // This is the true content of Piano.sfz: if the link to it were followed, the pack would match.
  await writeFile(join(folder, 'secret'), KEYS['Piano.sfz']);
  await writeFile(join(unpacked, 'LICENSE'), KEYS.LICENSE);
  await symlink(join(folder, 'secret'), join(unpacked, 'Piano.sfz'));
  // A folder that contains itself would keep a reader that follows links going round.
  await symlink(unpacked, join(unpacked, 'samples'));
  expect(await seen(unpacked)).toEqual([]);
});

/**
 * These four bytes open each entry in a ZIP archive's central list; the members' own headers begin
 * otherwise.
 */
const LIST = Buffer.from('PK\x01\x02');
/** Changes a number in the archive's list for its first member. */
const lying = (field: number, value: number) => (bytes: Buffer) => {
  bytes.writeUInt32LE(value, bytes.indexOf(LIST) + field);
  return bytes;
};
/**
 * With its listed length set to the 29 bytes of the real Piano.sfz, this passes the comparison of
 * sizes, so the reading itself has to notice the 50 million.
 */
const BOMB = { 'Piano.sfz': '0'.repeat(50e6), 'samples/é.wav': 'ring', LICENSE: 'free' };
/** As many more members as an archive can list, all of them the first one. */
const crowded = (bytes: Buffer) => {
  const list = bytes.indexOf(LIST);
  const first = bytes.subarray(list, bytes.indexOf(LIST, list + 1));
  // An archive without a comment ends in a record of 22 bytes. It is copied so that the original
  // stays as it was.
  const end = Buffer.from(bytes.subarray(-22));
  // With three members listed, 65,532 more reach the 65,535 that the 16-bit field can hold.
  const count = 0xffff - end.readUInt16LE(10);
  end.writeUInt16LE(0xffff, 10);
  // The list grows at its end, so its length changes but its start doesn't.
  end.writeUInt32LE(end.readUInt32LE(12) + first.length * count, 12);
  return Buffer.concat([bytes.subarray(0, -22), Buffer.alloc(first.length * count, first), end]);
};

// Damage to one member's entry costs at most that member, while a lost end or beginning leaves
// nothing to recognise.
test.each<[string, Record<string, string>, (bytes: Buffer) => Buffer, unknown[]]>([
  ['climbs out of its folder', wrapped(KEYS, '../../'), (bytes) => bytes, []],
  ['unpacks to more than it says', BOMB, lying(24, KEYS['Piano.sfz'].length), [['keys', 2, 0, 1]]],
  ['names a place beyond its end', KEYS, lying(42, 0xfffffff0), [['keys', 2, 0, 1]]],
  ['names a content beyond its end', KEYS, lying(20, 0xfffffff0), [['keys', 3, 0, 0]]],
  ['is cut off', KEYS, (bytes) => bytes.subarray(0, -30), []],
  ['has lost its beginning', KEYS, (bytes) => bytes.subarray(60), []],
  ['lists the same member 65,000 times', KEYS, crowded, [['keys', 3, 0, 0]]],
])('an archive that %s does no harm', async (_, members, change, matches) => {
  expect(await seen(await zipped(members, change))).toEqual(matches);
});
