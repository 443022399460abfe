/*
 * Runs the library's file operations on real folders below the temporary directory, so links,
 * queues, encodings and absent disks meet an actual file system. Tests of reading and writing get
 * real roots and real saving from `library()`, and open a page in `roots` first, since a write
 * before that is refused. What happens around a write goes into the shared list `steps`, which
 * shows both the order of calls and that a refused write caused none. The last block tests the
 * collecting of news by itself, on a fake clock.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { noteDisk, readRegular, requireFolder } from '../regular-files/index.ts';
import { disk, diskNow } from '../save/disk.ts';
import { makeFolder, neverMakeAnew, setAside } from '../save/index.ts';
import { createSaving } from '../save/saving.ts';
import { createChanges } from './changes.ts';
import { askWhichLibrary, libraryNear } from './choice.ts';
import { libraryFiles } from './files.ts';
import { createRoots, plainPathIn } from './roots.ts';

// With `spy` the module keeps its real functions, and a single call can still be made to fail.
// That also reaches the imports of `files.ts`, so one `readRegular` there can be refused while all
// others read the disk.
vi.mock('../regular-files/index.ts', { spy: true });

/**
 * The library is a folder inside this one, so a test can put things beside the library, outside
 * its root, and they are still removed with it.
 */
let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'lumivane-library-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * A page counts together with its load: page 2 with load 2 is the same window after reloading, and
 * may be in another library than its load 1.
 */
const [a, b] = [
  { page: 1, load: 1 },
  { page: 2, load: 1 },
];
/**
 * `staysInside` below holds for this page number alone, which makes it the one asker that may not
 * follow links out of the library.
 */
const phone = { page: 3, load: 1 };

/** With `duringSave`, something else happens while a save waits for the disk. */
function library(duringSave = () => {}) {
  // The ports read this variable and `hadDisk` at each call, so a test can alter both after the
  // roots were created.
  let chosen: string | undefined;
  const standard = join(folder, 'Library');
  mkdirSync(standard);
  const toDiskPath = (path: string) => path;
  const staysInside = (page: number) => page === phone.page;
  let hadDisk = false;
  const ports = { chosen: () => chosen, hadDisk: () => hadDisk, standard: () => standard, toDiskPath, staysInside };
  const roots = createRoots(ports);
  const steps: string[] = [];
  // The real flush comes first, so `duringSave` acts when the new content is on disk but the old
  // file has not been replaced yet.
  async function flush(file: number): Promise<void> {
    await disk.flush(file);
    duringSave();
  }
  const files = libraryFiles({
    roots,
    inOrder: createSaving({ ...disk, flush }, diskNow).inOrder,
    makeFolder,
    fromDiskName: (name) => name,
    markOwn: () => {},
    setAside,
    // The returned function stands for work after the write. A write that succeeds therefore
    // leaves three steps: before, after, changed. One that is refused by its condition leaves
    // none.
    before: async (_, paths, kind) => {
      steps.push(`before ${kind} ${paths}`);
      return () => steps.push('after');
    },
    changed: ({ page }, paths) => steps.push(`changed ${page} ${paths}`),
  });
  const choose = (path: string) => (chosen = path);
  // Second roots over the same ports act as the next start of the application, which remembers
  // that the library had its own disk. The first roots stay usable beside them.
  const startAnew = () => {
    hadDisk = true;
    return createRoots(ports);
  };
  return { roots, files, steps, standard, choose, startAnew };
}

/**
 * The message goes on with the path as it was asked for, and `toThrow` looks for a part of the
 * message, so this prefix is enough.
 */
const outside = '路径越界：';

describe('library files', () => {
  it('lets the user’s windows follow a link out of the library, and no phone', async () => {
    const { roots, files, standard } = library();
    for (const asker of [a, phone]) roots.open(asker);
    mkdirSync(join(standard, 'S'));
    mkdirSync(join(folder, 'private'));
    writeFileSync(join(folder, 'private/diary.md'), 'secret');
    symlinkSync(join(folder, 'private/diary.md'), join(standard, 'S/chapter.md'));
    symlinkSync(join(folder, 'private'), join(standard, 'S/more'));
    expect(await files.readText(a, 'S/chapter.md')).toBe('secret');
    // Reads turn the refusal into null or an empty list, while a write rejects with it, because
    // `change` finds the places before anything can catch the error.
    expect(await files.readText(phone, 'S/chapter.md')).toBe(null);
    expect(await files.list(phone, 'S/more')).toEqual([]);
    await expect(files.writeText(phone, 'S/more/new/x.md', 'x')).rejects.toThrow(outside);
    expect(await files.writeText(phone, 'S/own.md', 'x')).toBe(true);
    // The temporary directory may itself lie behind a link, as on macOS, and `linkTarget` gives
    // resolved places.
    const real = realpathSync(join(folder, 'private'));
    // The folder `new` does not exist. Its target is still found, from the link above it with the
    // missing rest appended, so a write can't slip out through a folder yet to be made.
    expect(['S/own.md', 'S/chapter.md', 'S/more/new'].map((path) => roots.linkTarget(path))).toEqual([
      null,
      join(real, 'diary.md'),
      join(real, 'new'),
    ]);
  });

  it('knows a place by its own name, however it is reached', () => {
    const { standard } = library();
    mkdirSync(join(standard, '.vibe'));
    // The link gives the folder a second name in the form of a Windows short name. The result must
    // use the folder's own name, and small letters even for a file that does not exist.
    symlinkSync(join(standard, '.vibe'), join(standard, 'VIBE~1'));
    expect(plainPathIn(standard, join(standard, 'VIBE~1/Projects.json'))).toBe('.vibe/projects.json');
  });

  it('reads and writes below the root, parents made on the way', async () => {
    const { roots, files, steps, standard } = library();
    // Before a page has opened the library, `list` hides the error behind an empty list, but a
    // write must say that it failed.
    expect(await files.list(a, '')).toEqual([]);
    await expect(files.writeText(a, 'x', 'y')).rejects.toThrow('尚未打开书库');
    roots.open(a);
    await files.writeText(a, 'set/cards/a.md', '文');
    await files.writeBinary(a, 'set/b', new Uint8Array([1, 2]));
    // A folder can't be read as a file and gives null like a missing one; it does not spoil the
    // rest of the batch.
    expect(await files.readTexts(a, ['set/cards/a.md', 'missing', 'set'])).toEqual(['文', null, null]);
    await files.writeText(a, 'set/cards/b.md', '---\nid: b\ntitle: Tides\n---\n\nThe moon.\n');
    await files.writeText(a, 'set/cards/copy of b.md', '---\nid: b\n---\n');
    // The nulls differ in origin: `c.md` is missing and never gets to `headIn`, while the last
    // file and the copy are read and `headIn` itself gives null.
    expect(await files.readHeads(a, ['set/cards/b.md', 'set/cards/copy of b.md', 'set/cards/c.md', 'set/b'])).toEqual([
      expect.objectContaining({ id: 'b', set: 'set', title: 'Tides' }),
      ...[null, null, null],
    ]);
    expect(JSON.stringify(await files.readHeads(a, ['set/cards/b.md']))).not.toContain('moon');
    expect(await files.readBinary(a, 'set/b')).toEqual(Buffer.from([1, 2]));
    symlinkSync(join(standard, 'set'), join(standard, 'link'));
    // The link points to a folder but is listed with `dir: false`, because the directory entry
    // describes the link and not its target.
    expect(await files.list(a, '')).toEqual([
      { name: 'link', dir: false },
      { name: 'set', dir: true },
    ]);
    expect((await files.list(a, 'set', { times: true }))[0]?.mtime).toBeGreaterThan(0);
    expect(steps.slice(0, 3)).toEqual(['before write set/cards/a.md', 'after', 'changed 1 set/cards/a.md']);
  });

  // The third path ends in a sibling whose name begins like the root's, so comparing bare prefixes
  // would let it through. The empty path is the library itself, which may be listed but not
  // written, moved or removed.
  it.each(['../x', '/etc/x', 'set/../../Library2/x', ''])('never writes, moves or removes %j', async (path) => {
    const { roots, files, steps, standard } = library();
    roots.open(a);
    writeFileSync(join(standard, 'kept'), '');
    const attempts = [
      files.writeText(a, path, ''),
      files.remove(a, path),
      files.rename(a, path, 'new'),
      files.rename(a, 'kept', path),
    ];
    for (const attempt of attempts) await expect(attempt).rejects.toThrow(outside + path);
    expect(await files.readText(a, path)).toBeNull();
    expect(readdirSync(standard)).toEqual(['kept']);
    // The places are checked before the write gets its turn, so not even `before` has heard of
    // these attempts.
    expect(steps).toEqual([]);
  });

  // A zero character can't be in any path, and 256 letters are one more than common file systems
  // allow for a name.
  it.each(['a\0b', `set/${'a'.repeat(256)}/b`])('hands no impossible name to the disk: %j', async (path) => {
    const { roots, files, standard } = library();
    roots.open(phone);
    const said = await files.writeText(phone, path, '').catch(String);
    expect(said).toMatch(/路径越界|名字太长/);
    // Errors of Node's file functions contain the full path, and this message goes to a phone,
    // which must not learn where the library lies.
    expect(said).not.toContain(standard);
  });

  it('knows the library that somebody means who has chosen the folder above it, or a collection', () => {
    const { standard } = library();
    mkdirSync(join(standard, 'S'));
    // This file makes `S` a collection, and thereby the folder around it a library that can be
    // recognized.
    writeFileSync(join(standard, 'S/.set.json'), '{}');
    expect([dirname(standard), standard, join(standard, 'S')].map(libraryNear)).toEqual([
      { library: standard, isAround: false },
      undefined,
      { library: standard, isAround: true },
    ]);
  });

  it('asks before the whole home folder becomes a library, unless it is one, and makes one inside', async () => {
    const answers = join(folder, 'answers.json');
    vi.stubEnv('HOME', folder).stubEnv('USERPROFILE', folder).stubEnv('KQ_DIALOG_ANSWERS', answers);
    onTestFinished(() => void vi.unstubAllEnvs());
    // The answers are used up in turn by the first three places: none chosen, the folder itself, a
    // new folder inside. The last two places must raise no question, as no answer is left for
    // them.
    writeFileSync(answers, '[2, 1, 0]');
    const places = [folder, dirname(folder), folder, join(folder, 'Papers'), `${folder}-other`];
    const chosen = [];
    for (const place of places) chosen.push(await askWhichLibrary(null, place));
    expect(chosen).toEqual([undefined, dirname(folder), join(folder, 'Lumivane'), ...places.slice(3)]);
    expect(existsSync(join(folder, 'Lumivane'))).toBe(true);
    // With a collection in it the home folder is a library already, so it is taken without asking.
    mkdirSync(join(folder, 'S'));
    writeFileSync(join(folder, 'S/.set.json'), '{}');
    expect(await askWhichLibrary(null, folder)).toBe(folder);
  });

  it('begins no library anew while its disk is away', async () => {
    const { roots, files, standard } = library();
    roots.open(a);
    await files.writeText(a, 'set/a.md', 'kept');
    // Renaming the root stands for a disk that is taken away while the library is open.
    renameSync(standard, `${standard}-away`);
    for (const attempt of [
      () => files.writeText(a, 'set/b.md', 'new'),
      () => files.makeFolder(a, 'set'),
      () => files.remove(a, 'set/a.md'),
    ])
      await expect(attempt()).rejects.toThrow('找不到书库文件夹');
    renameSync(`${standard}-away`, standard);
    expect(await files.list(a, 'set')).toEqual([{ name: 'a.md', dir: false }]);
  });

  it('puts nothing new over a file that has come meanwhile', async () => {
    const { roots, files } = library();
    roots.open(a);
    const [one, two] = ['one', 'two'].map((text) => new TextEncoder().encode(text)) as [Uint8Array, Uint8Array];
    expect(await files.writeBinary(a, 'set/a', one, true)).toBe(true);
    // `anew` becomes an expected text of null, meaning no file. Without it, as for `set/b` below,
    // there is no condition and whatever is there gets replaced.
    expect(await files.writeBinary(a, 'set/a', two, true)).toBe(false);
    await files.writeBinary(a, 'set/b', two);
    // `isAnother` compares inode and device. Two different files give `WrittenMeanwhile`, which
    // `change` turns into false, and both stay as they were.
    expect(await files.rename(a, 'set/b', 'set/a', true)).toBe(false);
    expect([await files.readText(a, 'set/a'), await files.readText(a, 'set/b')]).toEqual(['one', 'two']);
    expect(await files.rename(a, 'set/b', 'set/c', true)).toBe(true);
  });

  it('lets no other library take the place of one that was renamed while it is open', async () => {
    const { roots, files, standard, choose } = library();
    const own = join(folder, 'Own');
    mkdirSync(own);
    choose(own);
    roots.open(a);
    renameSync(own, `${own}-new`);
    // A page that has the library open keeps its root even while the folder is gone. Another page
    // gets an error instead of the standard folder, or the two would work in different libraries.
    expect(roots.open(a)).toBe(own);
    expect(() => roots.open(b)).toThrow('找不到书库文件夹');
    await expect(files.writeText(a, 'set/a.md', 'new')).rejects.toThrow('找不到书库文件夹');
    // Code that makes folders without going through `files` must be stopped too, and this
    // registers the root for that check.
    neverMakeAnew(own, requireFolder);
    await expect(makeFolder(join(own, '.bots-local/b'))).rejects.toThrow('找不到书库文件夹');
    expect([roots.current(), existsSync(own), readdirSync(standard)]).toEqual([own, false, []]);
  });

  it.runIf(existsSync('/dev/shm'))('is not the empty folder that is left where its disk was', async () => {
    const { roots, files, choose, startAnew, standard } = library();
    // This is memory with a file system of its own, so its device differs from that of the
    // temporary folder, and the link can play a disk that comes and goes.
    const disk = mkdtempSync('/dev/shm/kq-');
    onTestFinished(() => rmSync(disk, { recursive: true }));
    const own = join(folder, 'Disk');
    symlinkSync(disk, own);
    choose(own);
    roots.open(a);
    noteDisk(own);
    await files.writeText(a, 'set/a.md', 'kept');
    // An empty folder takes the place of the link, like a mount point whose disk was removed. It
    // exists, so looking for the folder alone would not notice the loss.
    rmSync(own);
    mkdirSync(own);
    await expect(files.writeText(a, 'set/b.md', 'new')).rejects.toThrow('找不到书库文件夹');
    expect([readdirSync(own), roots.missing()]).toEqual([[], own]);
    const atNextStart = startAnew();
    expect(atNextStart.open(a)).toBe(standard);
    rmdirSync(own);
    symlinkSync(disk, own);
    expect(await files.writeText(a, 'set/b.md', 'new')).toBe(true);
    expect([atNextStart.open(b), atNextStart.hasReturned()]).toEqual([standard, true]);
    atNextStart.goBack();
    expect(atNextStart.open({ ...b, load: 2 })).toBe(own);
    rmSync(own);
    // A folder with a collection in it counts as the library even where a disk is remembered; only
    // an empty one is taken for a left mount point.
    mkdirSync(join(own, 'set'), { recursive: true });
    writeFileSync(join(own, 'set/.set.json'), '{}');
    expect(startAnew().open(a)).toBe(own);
  });

  it('refuses what is no text, no bytes or too much at once', async () => {
    const { roots, files, standard } = library();
    roots.open(a);
    // Types do not hold at run time for what arrives from a page, so wrong values must fail before
    // anything is put on disk.
    await expect(files.writeBinary(a, 'x', { copyOf: '/etc/hostname' } as never)).rejects.toThrow();
    await expect(files.writeText(a, 'x', undefined as never)).rejects.toThrow();
    await expect(files.readTexts(a, Array(33).fill('x'))).rejects.toThrow('Invalid read batch');
    await expect(files.readTexts(a, [1] as never)).rejects.toThrow('Invalid read batch');
    expect(readdirSync(standard)).toEqual([]);
  });

  // The damaged records are an unclosed brace in the head, bytes that are no UTF-8, a merge marker
  // and JSON cut short. The last one is readable, so no copy of it may appear.
  it.each([
    ['S/cards/a.md', Buffer.from('---\nid: a\nanchor: {type: doc\n---\n'), true],
    ['S/cards/a.md', Buffer.from('---\nid: a\n---\n\n\xd6\xd0', 'latin1'), true],
    ['S/maps/m.map.json', Buffer.from('<<<<<<< mine\n{}'), true],
    ['S/.set.json', Buffer.from('{"name":'), true],
    ['S/cards/a.md', Buffer.from('---\nid: a\n---\n\n中'), false],
  ])('copies %s aside before replacing it, if it could not be read (%#)', async (path, bytes, kept) => {
    const { roots, files, standard } = library();
    roots.open(a);
    await files.writeBinary(a, path, bytes);
    // Bytes that are no UTF-8 are decoded with the same replacement characters here and in the
    // check, so the expected text matches and the write goes ahead.
    await files.writeText(a, path, 'new', await files.readText(a, path));
    const copy = join(standard, `${path}.broken`);
    expect(existsSync(copy) && readFileSync(copy)).toEqual(kept && bytes);
  });

  it.each([undefined, 'old'])(
    'waits for another program that holds a record, and expects in it %s',
    async (expected) => {
      const { roots, files } = library();
      roots.open(a);
      await files.writeText(a, 'S/own.json', 'old');
      // With an expected text the check of the condition meets this one failure, without it the
      // look at the old record does. Both read patiently and must try again.
      vi.mocked(readRegular).mockRejectedValueOnce(Object.assign(new Error(), { code: 'EBUSY' }));
      expect(await files.writeText(a, 'S/own.json', '{}', expected)).toBe(true);
      expect(await files.readText(a, 'S/own.json')).toBe('{}');
    },
  );

  it('replaces no record that it can’t read at all', async () => {
    const { roots, files, standard } = library();
    roots.open(a);
    await files.writeText(a, 'S/.set.json', '{}');
    const place = join(standard, 'S/own.json');
    // Opening a link to itself fails with ELOOP and not ENOENT, so it must not pass for a missing
    // file that may simply be created.
    symlinkSync('own.json', place);
    await expect(files.writeText(a, 'S/own.json', '{}')).rejects.toThrow();
    expect(readdirSync(join(standard, 'S')).sort()).toEqual(['.set.json', 'own.json']);
    expect(readlinkSync(place)).toBe('own.json');
  });

  it.skipIf(process.platform === 'win32')('reads many files at once, and waits for no named pipe', async () => {
    const { roots, files, standard } = library();
    roots.open(a);
    writeFileSync(join(standard, 'a'), '文');
    writeFileSync(join(standard, 'empty'), '');
    writeFileSync(join(folder, 'outside'), 'secret');
    // Opening a pipe without a writer would block, and the whole batch with it.
    execFileSync('mkfifo', [join(standard, 'pipe')]);
    // The sizes tell how to cut the joined bytes: null is unreadable, 0 is an empty file. `文`
    // takes 3 bytes, and a path asked for twice is delivered twice.
    expect(await files.readPacked(a, ['a', 'pipe', 'missing', '../outside', 'empty', 'a'])).toEqual({
      sizes: [3, null, null, null, 0, 3],
      bytes: Buffer.from('文文'),
    });
    expect(await files.readText(a, 'pipe')).toBeNull();
  });

  it('lets the last of several unawaited writes win', async () => {
    const { roots, files, standard } = library();
    roots.open(a);
    // The first write is by far the largest, so it would probably finish last if writes to one
    // file did not wait for each other.
    const sizes = [3e6, 10, 2e6, 5];
    await Promise.all(sizes.map((size, n) => files.writeText(n % 2 ? a : b, 'x', String(n).repeat(size))));
    expect(readFileSync(join(standard, 'x'), 'utf8')).toBe('33333');
    // A folder and a file inside it must share one queue, or the write could bring the folder back
    // after its removal.
    await Promise.all([files.writeText(a, 'set/x', 'late'), files.remove(a, 'set')]);
    expect(existsSync(join(standard, 'set'))).toBe(false);
  });

  it('lets only one of two writes through that were made from the same text', async () => {
    const { roots, files, steps, standard } = library();
    roots.open(a);
    const write = (text: string, expected?: string | null) => files.writeText(a, 'x', text, expected);
    // Each condition is checked when the write's turn has come: the first finds no file, the
    // second finds `one` and gives up, the third finds just the text it expects.
    expect(await Promise.all([write('one', null), write('other', null), write('two', 'one')])).toEqual([
      true,
      false,
      true,
    ]);
    expect(await write('three', 'one')).toBe(false);
    expect(readFileSync(join(standard, 'x'), 'utf8')).toBe('two');
    expect(steps.filter((step) => step.startsWith('changed')).length).toBe(2);
  });

  it('never replaces what another program wrote while the save was under way', async () => {
    const theirs = () => writeFileSync(join(folder, 'Library/x'), 'theirs');
    let duringSave = () => {};
    const { roots, files } = library(() => duringSave());
    roots.open(a);
    for (const save of [files.writeText, files.replaceText]) {
      duringSave = () => {};
      await files.writeText(a, 'x', 'one');
      duringSave = theirs;
      // The text is still `one` when the condition is checked, and changes during the flush. Only
      // the comparison of versions right before replacing can notice that.
      expect(await save(a, 'x', 'two', 'one')).toBe(false);
    }
    expect(await files.write(a, 'x', async () => [Buffer.from('three')])).toBeNull();
    // An abandoned save must leave no temporary file behind.
    expect(readdirSync(join(folder, 'Library'))).toEqual(['x']);
    expect(await files.readText(a, 'x')).toBe('theirs');
  });

  it('removes a file only while it holds the expected text, if one is given', async () => {
    const { roots, files } = library();
    roots.open(a);
    await files.writeText(a, 'x', 'theirs');
    expect(await files.remove(a, 'x', 'mine')).toBe(false);
    expect(await files.readText(a, 'x')).toBe('theirs');
    expect(await files.remove(a, 'x', 'theirs')).toBe(true);
    // A missing file does not hold the expected text, so this is false, whereas removing without a
    // condition succeeds even when nothing is there.
    expect(await files.remove(a, 'x', 'theirs')).toBe(false);
    expect(await files.remove(a, 'x')).toBe(true);
  });

  it('goes on writing into an old file when too few words are left to tell its encoding by', async () => {
    const { roots, files } = library();
    roots.open(a);
    const place = join(folder, 'Library', 'x.tex');
    await files.writeBinary(a, 'x.tex', Buffer.from('Größe der Straße\nè\n', 'latin1'));
    expect(await files.replaceText(a, 'x.tex', 'è\n', 'Größe der Straße\nè\n')).toBe(true);
    // The file now has only two bytes, too few to guess from. The encoding comes from what the
    // previous call remembered, which counts only while place and bytes are still the same.
    expect(await files.replaceText(a, 'x.tex', 'è più\n', 'è\n')).toBe(true);
    expect(readFileSync(place, 'latin1')).toBe('è più\n');
  });

  it('saves what a window still held into the library it came from', async () => {
    const { roots, files, standard, choose } = library();
    for (const page of [a, b]) roots.open(page);
    const other = join(folder, 'Other');
    mkdirSync(other);
    choose(other);
    roots.choose(a, other);
    // The second window reloads into the new library. Its former load may still have unsaved text,
    // and that belongs to the library it was typed in.
    roots.open({ page: b.page, load: 2 });
    await files.writeText(b, 'x', 'last words');
    await files.writeText(a, 'x', 'first words');
    expect(readFileSync(join(standard, 'x'), 'utf8')).toBe('last words');
    expect(readFileSync(join(other, 'x'), 'utf8')).toBe('first words');
    expect([roots.isBehind(a), roots.isBehind(b)]).toEqual([false, true]);
  });

  it('keeps a copy of a lib file that nobody could read', async () => {
    const { roots, files, standard } = library();
    roots.open(a);
    // The second write finds broken JSON and sets it aside. The third finds `{}`, which is
    // readable, so two files remain and the copy is still the broken one.
    for (const text of ['{"order":["a","b"', '{}', '{"v":2}']) await files.writeText(a, '.library.json', text);
    expect(readFileSync(join(standard, '.library.json.broken'), 'utf8')).toBe('{"order":["a","b"');
    expect(readdirSync(standard).length).toBe(2);
  });

  it('falls back to the standard folder while the chosen one is missing', () => {
    const { roots, standard, choose } = library();
    choose(join(folder, 'unplugged'));
    expect(roots.resolved()).toBe(standard);
    mkdirSync(join(folder, 'unplugged'));
    // No page has opened anything yet, so the chosen folder is taken as soon as it exists.
    expect(roots.open(a)).toBe(join(folder, 'unplugged'));
  });
});

describe('news of changes', () => {
  it('reaches every other window once, 120 ms after the first change', () => {
    vi.useFakeTimers();
    const told: Record<number, string[][]> = { 1: [], 2: [], 3: [] };
    const { record, flush } = createChanges({
      pages: () => [1, 2, 3].map((id) => ({ id, tell: (paths: string[]) => told[id]!.push(paths) })),
    });
    record(1, ['set/cards/a.md']);
    vi.advanceTimersByTime(100);
    record(2, ['set/cards/b.md']);
    record(1, ['set/cards/a.md', 'both']);
    record(2, ['both']);
    // This makes 120 ms since the first record. The later ones joined that round and did not put
    // it off.
    vi.advanceTimersByTime(20);
    // A page is spared only what it alone has changed. Both pages changed `both`, so each hears of
    // it from the other, and the third page gets every path once although `a.md` was recorded
    // twice.
    expect(told).toEqual({
      1: [['set/cards/b.md', 'both']],
      2: [['set/cards/a.md', 'both']],
      3: [['set/cards/a.md', 'both', 'set/cards/b.md']],
    });
    vi.advanceTimersByTime(1000);
    expect(told[3]!.length).toBe(1);
    record(1, ['set/cards/c.md']);
    flush();
    expect(told[3]!.at(-1)).toEqual(['set/cards/c.md']);
    // The flush must also have ended the waiting round, or the same path would be told a second
    // time here.
    vi.advanceTimersByTime(1000);
    expect(told[3]!.length).toBe(2);
    vi.useRealTimers();
  });
});
