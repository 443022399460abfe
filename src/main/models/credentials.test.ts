/*
 * Runs EncryptedStore and modelFiles against real files in a folder made afresh for each test,
 * with a fake keychain in front of the store. Several tests write with one store and look with a
 * second, because a store remembers what it has loaded and only a new one has to read the file.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { EncryptedStore } from './credentials.ts';
import { modelFiles } from './files.ts';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'credentials-'));
  path = join(folder, 'credentials.bin');
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Base64 takes the place of encryption, so a test can write readable content with btoa. Bytes that
 * begin with 33, the code of "!", decrypt to null, as if their key were lost.
 */
const keychain = () => ({
  encrypt: vi.fn(async (text: string) => Buffer.from(btoa(text))),
  decrypt: vi.fn(async (bytes: Uint8Array) => (bytes[0] === 33 ? null : atob(bytes.toString()))),
});
const key = (key: string) => async () => ({ type: 'api_key' as const, key });

it('keeps changes made at once, privately, and decrypts once', async () => {
  const first = new EncryptedStore(path, keychain());
  // Nothing waits between the four calls, so the store's queue must run them in turn: a comes, b
  // comes, a goes, c comes, which leaves b and c. Without it, changes would start from the same
  // map and overwrite one another.
  await Promise.all([
    first.modify('a', key('1')),
    first.modify('b', key('2')),
    first.delete('a'),
    first.modify('c', key('3')),
  ]);
  if (process.platform !== 'win32') expect(statSync(path).mode & 0o777).toBe(0o600);
  const chain = keychain();
  const second = new EncryptedStore(path, chain);
  // Both calls start before anything is loaded and must share one load, hence the single decrypt.
  expect(await Promise.all([second.read('b'), second.list()])).toMatchObject([
    { key: '2' },
    [{ providerId: 'b' }, { providerId: 'c' }],
  ]);
  expect(chain.decrypt).toHaveBeenCalledOnce();
});

it('answers reads while a sign-in is being refreshed', async () => {
  const store = new EncryptedStore(path, keychain());
  await store.modify('a', key('1'));
  // This update never settles and holds the queue for good, so read has to answer without
  // queueing.
  void store.modify('a', () => new Promise(() => {}));
  expect(await store.read('a')).toMatchObject({ key: '1' });
});

it.each(['decrypt', 'encrypt'] as const)('changes nothing when the keychain refuses to %s', async (step) => {
  await new EncryptedStore(path, keychain()).modify('a', key('1'));
  const before = readFileSync(path);
  const chain = keychain();
  // A refused decrypt fails the load, which isn't remembered, so the read below loads again. A
  // refused encrypt fails before any file is touched, and the old map stays loaded.
  chain[step].mockRejectedValueOnce(new Error('locked'));
  const store = new EncryptedStore(path, chain);
  await expect(store.delete('a')).rejects.toThrow('locked');
  expect(await store.read('a')).toMatchObject({ key: '1' });
  expect([readdirSync(folder), readFileSync(path)]).toEqual([['credentials.bin'], before]);
});

it.each(['!damaged', btoa('[]'), btoa('{')])('sets the unreadable file %s aside, once', async (content) => {
  writeFileSync(path, content);
  const store = new EncryptedStore(path, keychain());
  // The list has to come first, since it is the load that sets isUnreadable.
  expect([await store.list(), store.isUnreadable]).toEqual([[], true]);
  await store.modify('a', key('1'));
  // The first save has cleared the mark, so this one makes no further copy.
  await store.modify('b', key('2'));
  expect(store.isUnreadable).toBe(false);
  const aside = readdirSync(folder).filter((name) => name.includes('.unreadable-'));
  expect(aside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([content]);
});

it('reads what is stored again once its key is back', async () => {
  await new EncryptedStore(path, keychain()).modify('a', key('1'));
  const chain = keychain();
  // Null just once: the first load remembers nothing, so modify loads again, finds a and adds b to
  // it.
  chain.decrypt.mockResolvedValueOnce(null);
  const store = new EncryptedStore(path, chain);
  expect([await store.list(), store.isUnreadable]).toEqual([[], true]);
  await store.modify('b', key('2'));
  expect([(await store.list()).length, store.isUnreadable, readdirSync(folder)]).toEqual([
    2,
    false,
    ['credentials.bin'],
  ]);
});

it('sets unreadable settings aside, and keeps a sound device id', () => {
  const files = modelFiles(folder);
  writeFileSync(join(folder, 'ai-settings.json'), '{"chat":');
  writeFileSync(join(folder, 'device-id'), '');
  files.saveSettings({ ...files.loadSettings(), agentEngine: 'pro' });
  expect(files.loadSettings()).toEqual({ agentEngine: 'pro' });
  expect(readFileSync(join(folder, 'ai-settings.json.broken'), 'utf8')).toBe('{"chat":');
  expect(files.deviceId()).toHaveLength(36);
  expect(files.deviceId()).toBe(files.deviceId());
});
