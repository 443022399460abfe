/*
 * Tests how an open file is saved and watched while other programs write to it too. Each test
 * starts with a four-line note on disk, an `OpenFile` for it and an empty `heard`, which collects
 * what the file tells its window. Direct `writeFileSync` calls play the other programs, so both
 * the content on disk and `heard` show whose text survived and who was told.
 */
import {
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { OpenFile } from './open-file.ts';

let path: string;
let heard: (string | null)[];
let file: OpenFile;
const content = () => readFileSync(path, 'utf8');

async function othersWriteWhileItSaves(text: string): Promise<void> {
  // A name ending in `.partial` shows that the save has begun but not yet replaced the file. Each
  // round gives way to the event loop, without which the save couldn't go on.
  while (!readdirSync(dirname(path)).some((name) => name.endsWith('.partial'))) await new Promise(setImmediate);
  writeFileSync(path, text);
}

beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'open-file-'));
  // `force` is needed because one test deletes the folder itself.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  path = join(folder, 'note.md');
  writeFileSync(path, '1\n2\n3\n4\n');
  heard = [];
  file = new OpenFile(path, (text) => heard.push(text));
});

it('keeps what others wrote since the text was read, and tells it', async () => {
  await file.read();
  writeFileSync(path, '1 also\n2\n3\n4 theirs\n');
  await file.write('1 mine\n2\n3\n4\n');
  expect(content()).toBe('1 mine also\n2\n3\n4 theirs\n');
  expect(heard).toEqual([content()]);
});

it('keeps what others write while it saves', async () => {
  await file.read();
  const written = file.write('1 mine\n2\n3\n4\n');
  await othersWriteWhileItSaves('1\n2\n3\n4 theirs\n');
  await written;
  expect(content()).toBe('1 mine\n2\n3\n4 theirs\n');
});

it('replaces no handwriting that others write while it saves', async () => {
  path = join(dirname(path), 'note.inkbook');
  writeFileSync(path, 'before');
  file = new OpenFile(path, (text) => heard.push(text));
  const save = (text: string, former: string) => file.writeBytes(Buffer.from(text), former);
  expect(await save('mine', 'before')).toBe(true);
  const written = save('mine again', 'mine');
  await othersWriteWhileItSaves('theirs');
  // Bytes are not merged: the file no longer holds `mine`, so the save gives false and leaves
  // `theirs` in place.
  expect([await written, content()]).toEqual([false, 'theirs']);
});

it('keeps what it has told while the page was sending its text', async () => {
  const before = await file.read();
  writeFileSync(path, '1\n2\n3\n4 theirs\n');
  await file.look();
  await file.write('1 mine\n2\n3\n4\n', before);
  expect(heard).toEqual(['1\n2\n3\n4 theirs\n', '1 mine\n2\n3\n4 theirs\n']);
  expect(content()).toBe(heard[1]);
});

it('hears others, but not itself', async () => {
  await file.read();
  await file.write('mine');
  await file.look();
  expect(heard).toEqual([]);
  // `look` reads the file only when its time has changed. A write within the same tick of the
  // clock goes unnoticed, so it is repeated until the time differs.
  await vi.waitFor(async () => {
    writeFileSync(path, 'theirs');
    await file.look();
    expect(heard).toEqual(['theirs']);
  });
  unlinkSync(path);
  await file.look();
  expect(heard).toEqual(['theirs']);
  // The file is gone, so the save puts a new one in its place.
  await file.write('mine again');
  expect(content()).toBe('mine again');
});

it.each([
  ['note.md', (file: OpenFile) => file.write('mine'), 'theirs'],
  ['note.inkbook', (file: OpenFile) => file.writeBytes(Buffer.from('mine')), null],
])('hears what others write into %s just after itself', async (name, write, told) => {
  path = join(path, '..', name);
  writeFileSync(path, 'before');
  file = new OpenFile(path, (text) => heard.push(text));
  await file.size();
  const written = write(file);
  while (content() !== 'mine') await new Promise(setImmediate);
  // This lands after the file's own bytes but before `write` has settled, when the newest time on
  // disk is already that of the others.
  writeFileSync(path, 'theirs');
  await written;
  await file.look();
  expect(heard).toEqual([told]);
});

it('writes through a link, and says what is wrong when it can’t', async () => {
  const link = `${path}.link.md`;
  symlinkSync(path, link);
  await new OpenFile(link, () => {}).write('new');
  expect([content(), lstatSync(link).isSymbolicLink()]).toEqual(['new', true]);
  rmSync(join(path, '..'), { recursive: true });
  await expect(file.write('x')).rejects.toThrow('文件不在原来的位置了');
});
