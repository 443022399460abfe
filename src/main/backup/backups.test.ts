import { execFileSync } from 'node:child_process';
import { randomBytes, randomUUID } from 'node:crypto';
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { LANGS, parsePack, setLang, setPack } from '@lumivane/core/i18n';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { needPeer } from '../../../tests/harness/peers.ts';
import { writeArchive } from './archive.ts';
import { type BackupPorts, createBackups } from './backups.ts';
import { ZipFile } from './zip-file.ts';

vi.mock('node:crypto', async (original) => {
  const real = await original<typeof import('node:crypto')>();
  return { ...real, randomUUID: vi.fn(real.randomUUID) };
});

/** Some files can't be opened, and of others the disk has lost a part. */
let spoilt = false;
const damaged = vi.hoisted(() => ({ file: -1 }));
const failure = (code: string) => Object.assign(new Error(code), { code });
vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>();
  return {
    ...real,
    readSync(file: number, bytes: Buffer, offset: number, length: number, position: number) {
      if (file === damaged.file && position > 0) throw failure('EIO');
      return real.readSync(file, bytes, offset, length, position);
    },
  };
});
vi.mock('../regular-files/index.ts', async (original) => {
  const real = await original<typeof import('../regular-files/index.ts')>();
  return {
    ...real,
    openRegularNow(place: string | Buffer) {
      if (spoilt && String(place).includes('locked')) throw failure('EACCES');
      const opened = real.openRegularNow(place);
      damaged.file = spoilt && String(place).includes('damaged') ? opened.file : -1;
      return opened;
    },
  };
});

const HOUR = 3_600_000;
let root: string;
let stored: object;
const at = (...names: string[]) => join(root, ...names);
const FOLDER = 'disk/lumivane 书库备份';

function put(path: string, content: string | Uint8Array = 'x', hoursAgo = 0): void {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), content);
  const time = new Date(Date.now() - hoursAgo * HOUR);
  utimesSync(at(path), time, time);
}
const old = (day: number) => `lumivane-书库-2020-01-0${day}-1200.zip`;
let isFull = false;
const archive: BackupPorts['archive'] = async (job, signal, report) => {
  signal.throwIfAborted();
  return writeArchive(job, report);
};
const backups = (changed = () => {}) =>
  createBackups({
    archive,
    stored: () => stored,
    store: (settings) => {
      if (isFull) throw new Error('ENOSPC');
      stored = settings;
    },
    library: () => at('library'),
    changed,
  });

beforeEach(() => {
  spoilt = false;
  isFull = false;
  root = mkdtempSync(join(tmpdir(), 'backup-'));
  stored = { dir: at('disk') };
  put('library/读书/cards/卡片.md', '多年的笔记');
  mkdirSync(at('disk'));
  return () => rmSync(root, { recursive: true, force: true });
});

it.for([
  ['unzip', (zip: string) => ['-q', zip, '-d', at('out')]],
  ['python3', (zip: string) => ['-m', 'zipfile', '-e', zip, at('out')]],
] as const)('unpacks with %s to the same bytes', async ([program, args], context) => {
  needPeer(context, program);
  for (const path of ['-v/@x', 'C: 语言/a.md', '.conflicts/a.md', '读书/.set.json']) put(`library/${path}`);
  put('library/读书/sources/书.pdf', randomBytes(3_000_000));
  put('library/empty', '');
  put('library/读书/long.txt', 'many words '.repeat(500_000));
  // Windows has no such names.
  if (process.platform !== 'win32') for (const name of ['a\\b.md', '..\\x']) put(`library/${name}`);
  mkdirSync(at('library/读书/assets'));
  const leftOut = ['.trash/a/b.md', '读书/.DS_Store', '读书/.a.md.1.2.partial'];
  for (const path of leftOut) put(`library/${path}`);
  symlinkSync('/etc/hostname', at('library/link'));
  // As old archives from Windows leave them, in Latin-1.
  const odd = [Buffer.from(at('library/读书/sources/Gr')), Buffer.from([0xfc, 0xdf, 0x65])];
  if (process.platform === 'linux') writeFileSync(Buffer.concat(odd), 'old words');
  execFileSync('mkfifo', [at('library/pipe')]);

  execFileSync(program, args((await backups().backupNow()) as string));
  if (program === 'unzip') expect(readlinkSync(at('out/link'))).toBe('/etc/hostname');
  for (const path of [...leftOut, '.trash', 'pipe', 'link', '../out/link'])
    rmSync(at('library', path), { recursive: true });
  if (process.platform === 'linux') renameSync(Buffer.concat(odd), at('library/读书/sources/Grüße'));
  execFileSync('diff', ['-r', at('library'), at('out')]);
});

it('holds more files than the first zip archives could count', (context) => {
  needPeer(context, 'unzip');
  const file = openSync(at('many.zip'), 'wx');
  const zip = new ZipFile(file);
  const content = { pieces: [Buffer.from('x')], size: 1, isPacked: false };
  for (let number = 0; number < 70_000; number++) zip.add(`${number}.md`, statSync(root), content);
  zip.end();
  closeSync(file);
  expect(String(execFileSync('unzip', ['-tq', at('many.zip')]))).toContain('No errors');
  expect(String(execFileSync('unzip', ['-Z', '-h', at('many.zip')]))).toContain('entries: 70000');
});

it('counts as made, and replaces an older one, while the disk of the settings is full', async () => {
  put(`${FOLDER}/${old(1)}`, 'x', 100);
  stored = { ...stored, keep: 1 };
  isFull = true;
  const made = backups();
  const file = (await made.backupNow()) as string;
  expect(readdirSync(at(FOLDER))).toEqual([basename(file)]);
  expect((await made.status()).lastError).toBeNull();
});

it('leaves out what can’t be read, names it, and lets no such backup take a whole one’s place', async (context) => {
  needPeer(context, 'unzip');
  put('library/读书/cards/locked.md');
  put('library/读书/sources/damaged.pdf', randomBytes(6_000_000));
  for (const day of [1, 2]) put(`${FOLDER}/${old(day)}`, 'x', 100 * day);
  stored = { ...stored, keep: 2 };
  const made = backups();
  spoilt = true;
  const files = [await made.backupNow(), await made.backupNow(), await made.backupNow()] as string[];
  expect(readdirSync(at(FOLDER)).sort()).toEqual(
    [old(1), old(2), ...files.slice(1).map((file) => basename(file))].sort(),
  );
  const listed = String(execFileSync('unzip', ['-Z1', files[2]!]));
  expect([listed.includes('卡片.md'), /locked|damaged/.test(listed)]).toEqual([true, false]);
  expect((await made.status()).lacking).toEqual(['读书/cards/locked.md', '读书/sources/damaged.pdf']);
  spoilt = false;
  const whole = basename((await made.backupNow()) as string);
  expect(readdirSync(at(FOLDER))).toEqual(expect.arrayContaining([old(1), whole]));
  expect((await made.status()).lacking).toEqual([]);

  spoilt = true;
  rmSync(at('library/读书/cards/卡片.md'));
  rmSync(at('library/读书/sources/damaged.pdf'));
  await expect(made.backupNow()).rejects.toThrow('EACCES');
});

it('goes on with the backups of another language', async () => {
  const first = (await backups().backupNow()) as string;
  setLang('en');
  onTestFinished(() => setLang('zh'));
  expect(await backups().status()).toMatchObject({ count: 1, last: { file: first } });
  expect(dirname((await backups().backupNow()) as string)).toBe(dirname(first));
  stored = { dir: at('elsewhere') };
  mkdirSync(at('elsewhere'));
  expect((await backups().status()).folder).not.toContain('书库');
});

it.each(LANGS.map(({ id }) => id))('finds its own backups again where the language is %s', async (lang) => {
  const pack = new URL(`../../../packages/core/src/i18n/packs/${lang}/backup.json`, import.meta.url);
  if (existsSync(pack)) setPack(lang, parsePack(readFileSync(pack, 'utf8')));
  setLang(lang);
  onTestFinished(() => {
    setLang('zh');
    setPack(lang, null);
  });
  const file = await backups().backupNow();
  expect(await backups().status()).toMatchObject({ count: 1, last: { file } });
});

it.each([
  [3, 10, [old(1), old(2)]],
  [0, 10, []],
  [2, -10, [old(3)]],
])('keeps %i with the new one, when the others are about %i hours old', async (keep, hours, staying) => {
  for (const day of [1, 2, 3]) put(`${FOLDER}/${old(day)}`, 'x', hours * day);
  put(`${FOLDER}/own.zip`, 'x', 999);
  put(`${FOLDER}/old.zip.partial`, 'x', 48);
  put(`${FOLDER}/fresh.zip.partial`, 'x', 1);
  stored = { ...stored, keep };
  const file = basename((await backups().backupNow()) as string);
  expect(readdirSync(at(FOLDER)).sort()).toEqual([...staying, file, 'own.zip', 'fresh.zip.partial'].sort());
});

it('removes no older backup after failing on an empty library', async () => {
  put(`${FOLDER}/${old(1)}`, 'x', 100);
  stored = { ...stored, keep: 1 };
  rmSync(at('library/读书'), { recursive: true });
  const made = backups();
  await made.tick();
  expect(await made.status()).toMatchObject({ running: false, lastError: '书库是空的' });
  expect(readdirSync(at(FOLDER))).toEqual([old(1)]);
});

it('leaves the backups of another library, and writes its own one beside them', async () => {
  stored = { ...stored, keep: 1 };
  const first = await backups().backupNow();
  renameSync(at('library'), at('other'));
  const settings = { stored: () => stored, store: () => {} };
  const other = createBackups({ ...settings, archive, library: () => at('other'), changed: () => {} });
  vi.mocked(randomUUID).mockReturnValueOnce('a1b24c3d-4ef6-4a7b-8c9d-0123456789ab');
  await other.tick();
  expect(await other.status()).toMatchObject({ count: 1 });
  await other.backupNow();
  expect(readdirSync(at(FOLDER))).toHaveLength(2);
  expect(readdirSync(at(FOLDER))).toContain(basename(first!));
});

it('follows a folder that is renamed meanwhile, and fails for a library that goes away', async (context) => {
  needPeer(context, 'unzip');
  put('library/a.md');
  function archiveWhileRenaming(name: string, from: string): string[] {
    const rename = vi.fn().mockImplementationOnce(() => renameSync(at(from), at(`${from}2`)));
    const reasons = { isEmpty: 'empty', isGone: 'gone' };
    return writeArchive({ root: at('library'), target: at(name), reasons }, rename);
  }
  archiveWhileRenaming('one.zip', 'library/读书');
  expect(String(execFileSync('unzip', ['-p', at('one.zip')]))).toContain('多年的笔记');
  expect(() => archiveWhileRenaming('two.zip', 'library')).toThrow('gone');
});

it.runIf(existsSync('/dev/shm'))('writes none into the empty folder that its disk has left', async () => {
  const disk = mkdtempSync('/dev/shm/kq-');
  onTestFinished(() => rmSync(disk, { recursive: true }));
  rmSync(at('disk'), { recursive: true });
  symlinkSync(disk, at('disk'));
  await backups().backupNow();
  rmSync(at('disk'));
  mkdirSync(at('disk'));
  await expect(backups().backupNow()).rejects.toThrow('找不到备份位置');
  expect(readdirSync(at('disk'))).toEqual([]);
});

it('takes in a file that is dated before 1970', async () => {
  put('library/old.md', 'x', 600_000);
  expect(await backups().backupNow()).toMatch(/\.zip$/);
});

it('refuses a place that leads into the library', async () => {
  symlinkSync(at('library/读书'), at(FOLDER));
  await expect(backups().choose(at(FOLDER))).rejects.toThrow('书库以外');
  await expect(backups().backupNow()).rejects.toThrow('书库以外');
});

it('writes one when it is due, and leaves nothing of one that is cancelled', async () => {
  put(`${FOLDER}/${old(1)}`, 'x', 23);
  await backups().tick();
  const cancelled = backups(() => cancelled.cancel());
  expect(await cancelled.backupNow()).toBeUndefined();
  expect(await cancelled.status()).toMatchObject({ lastError: null });
  expect(readdirSync(at(FOLDER))).toEqual([old(1)]);
  stored = { ...stored, everyHours: 12 };
  put(`${FOLDER}/${old(2)}`, 'x', -9999);
  await backups().tick();
  await backups().tick();
  expect(readdirSync(at(FOLDER))).toHaveLength(3);
});
