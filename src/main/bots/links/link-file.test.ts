/*
 * Checks the encrypted link file in a temporary folder with a small cipher whose keychain is open,
 * locked or lost. Locked makes both cipher calls throw; lost makes decrypting answer null. Each
 * call of open builds a link file with nothing cached, so a test can change the state and see what
 * a fresh read makes of the same bytes.
 */
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { createLinkFile, type Link } from './link-file.ts';

const link = (id: string): Link => ({
  id,
  name: id,
  added: 1,
  rv: 'rv',
  d: 'd',
  hostId: id,
  rendezvous: '',
  lan: [],
  ts: null,
  pub: null,
  last: 'http://a:1',
});

function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'links-'));
  const file = join(folder, 'bots/links.json');
  const keychain: { state: 'open' | 'locked' | 'lost' } = { state: 'open' };
  const open = () =>
    createLinkFile(file, {
      async encrypt(text) {
        if (keychain.state === 'locked') throw new Error('locked');
        return Buffer.from(text).reverse();
      },
      async decrypt(bytes) {
        if (keychain.state === 'locked') throw new Error('locked');
        return keychain.state === 'lost' ? null : Buffer.from(bytes).reverse().toString();
      },
    });
  return { keychain, open, file, files: () => readdirSync(join(folder, 'bots')) };
}

it('keeps the pairings through a time in which the keychain is locked', async () => {
  const { keychain, open, file } = setUp();
  await open().change(() => [link('one')]);
  const before = readFileSync(file, 'utf8');
  keychain.state = 'locked';
  const links = open();
  await expect(links.list()).rejects.toThrow('locked');
  await expect(links.change((all) => [...all, link('two')])).rejects.toThrow('locked');
  expect(readFileSync(file, 'utf8')).toBe(before);
  keychain.state = 'open';
  // The instance that has just rejected twice now succeeds, because a failed read leaves nothing
  // cached and the next call reads again.
  await links.change((all) => [...all, link('two')]);
  expect((await open().list()).map(({ id }) => id)).toEqual(['one', 'two']);
});

it('keeps a copy of pairings that can never be opened here', async () => {
  const { keychain, open, files } = setUp();
  await open().change(() => [link('one')]);
  keychain.state = 'lost';
  // Null from decrypting parses to no array, so the read copies the file aside before the change
  // saves a new list over it.
  await open().change((all) => [...all, link('two')]);
  expect(files().filter((name) => name.startsWith('links.json.old-'))).toHaveLength(1);
});
