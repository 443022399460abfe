import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createClock } from './clock.ts';
import { hostIdentity } from './identity.ts';
import { createSealKey } from './seal-key.ts';

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'lumivane-services-'));
});
// Stubbed variables and fake timers belong to the whole process, so they are undone here even when
// a test fails halfway.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});
const put = (name: string, text: string) => {
  mkdirSync(dirname(join(folder, name)), { recursive: true });
  writeFileSync(join(folder, name), text);
};

const keychain = { locked: false };
const open = () =>
  createSealKey(folder, {
    encrypt: async (text) => Buffer.from(`sealed ${text}`),
    async decrypt(bytes) {
      if (keychain.locked) throw new Error('locked');
      // The `s` flag lets the sealed text contain line feeds. Bytes without the prefix give null,
      // unlike a locked keychain, which throws.
      const [, text] = /^sealed (.*)$/s.exec(bytes.toString()) ?? [];
      return text ?? null;
    },
  });

it('keeps one key and what was sealed with it, and waits for a locked keychain', async () => {
  const port = open();
  const key = await port.key();
  // Both marks start at once, so neither may overwrite the other.
  await Promise.all(['one', 'two'].map(port.markSealed));
  // Alters the caller's bytes. The comparisons below prove that this does not reach the key the
  // port hands out next.
  key[0] = key[0]! + 1;
  keychain.locked = true;
  const next = open();
  // A failed decryption must not be taken for a damaged key: the file has to stay byte for byte
  // the same.
  const before = readFileSync(join(folder, 'rules-key.bin'));
  await expect(next.state()).rejects.toThrow('locked');
  expect(readFileSync(join(folder, 'rules-key.bin'))).toEqual(before);
  keychain.locked = false;
  expect([await next.state(), await next.sealed('one'), await next.sealed('two')]).toEqual(['ok', true, true]);
  expect(await next.key()).toEqual(await port.key());
  expect(await next.key()).not.toEqual(key);
  await expect(next.markSealed('../x')).rejects.toThrow('bad vault key');
});

it.each<[string, Record<string, string>, string, string[]]>([
  ['nothing is there', {}, 'new', []],
  [
    'only rules that ask are there',
    { 'vaults/a/rules.json': '{"ask":[{}]}', 'vaults/b/rules.json': '{no' },
    'new',
    ['a'],
  ],
  ['a permission has lost its seal', { 'vaults/a/rules.json': '{"allow":[{}]}' }, 'replaced', ['a']],
  ['a sealed book has lost its key', { 'vaults/a/rules.json': '{"seal":"x"}' }, 'replaced', []],
  ['the key is garbage', { 'rules-key.bin': 'garbage' }, 'replaced', []],
])('makes a new key when %s', async (_, files, state, legacy) => {
  for (const [name, text] of Object.entries(files)) put(name, text);
  const port = open();
  // Asked twice because a port keeps its first answer, while a new port over the same folder then
  // says 'ok'.
  expect([await port.state(), await port.state()]).toEqual([state, state]);
  const found = await Promise.all(['a', 'b'].map(async (name) => ((await port.legacy?.(name)) ? [name] : [])));
  expect(found.flat()).toEqual(legacy);
  expect(await open().state()).toBe('ok');
  expect(readdirSync(folder).filter((name) => name.includes('.old-'))).toHaveLength('rules-key.bin' in files ? 1 : 0);
});

it('stays the same host on this computer, and becomes another one on the next', async () => {
  const identify = (hardware: string, name = 'Desk') => {
    vi.stubEnv('KQ_BOT_HWID', hardware);
    return hostIdentity(folder, name);
  };
  const first = await identify('one');
  expect(first).toMatchObject({ name: 'Desk', copied: false });
  // Written back without spacing, so a needless rewrite in another layout would show in the
  // comparison below.
  const known = JSON.stringify(JSON.parse(readFileSync(join(folder, 'host.json'), 'utf8')));
  put('host.json', known);
  expect(await identify('one', 'Renamed')).toEqual(first);
  expect(readFileSync(join(folder, 'host.json'), 'utf8')).toBe(known);
  for (const damaged of ['', known.slice(0, 9), '\0\0\0']) {
    put('host.json', damaged);
    expect(await identify('one')).toEqual(first);
  }
  const copy = await identify('two', 'Laptop');
  expect(copy).toMatchObject({ name: 'Laptop', copied: true });
  expect(copy.id).not.toBe(first.id);
});

it('waits longer than one timer can, and runs faster only in an instance of its own', () => {
  vi.useFakeTimers();
  const done = vi.fn();
  // One timer holds at most 2 ** 31 - 1 milliseconds, and Node cuts a longer delay to 1, which
  // would fire at once.
  const month = 2 ** 31 + 5000;
  createClock().after(month, done);
  const cancel = createClock().after(month, () => done('cancelled'));
  vi.advanceTimersByTime(2 ** 31);
  cancel();
  expect(done).not.toHaveBeenCalled();
  vi.advanceTimersByTime(5000);
  // One call without arguments: the cancelled wait would have added a call with 'cancelled'.
  expect(done.mock.calls).toEqual([[]]);
  vi.stubEnv('KQ_BOT_CLOCK', 'fast');
  createClock().after(60_000, done);
  // The variable alone changes nothing, so the count stays at one. This wait still has 58 seconds
  // left at the end, so the second call comes from the clock made after KQ_USER_DATA is set.
  vi.advanceTimersByTime(1000);
  expect(done).toHaveBeenCalledOnce();
  vi.stubEnv('KQ_USER_DATA', folder);
  createClock().after(60_000, done);
  vi.advanceTimersByTime(1000);
  expect(done).toHaveBeenCalledTimes(2);
});
