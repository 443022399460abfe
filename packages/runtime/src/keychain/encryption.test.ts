/*
 * Checks encryption against key stores held in memory: which texts survive a restart, and whether
 * a failure means lost bytes or a keychain that is away. Each test changes the shared `state`
 * between calls to play the desktop's part.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { createEncryption, KeychainRefused, type KeyStorage } from './encryption.ts';

/**
 * Each `start` makes a new instance over the same `state`, as a restart of the application would:
 * stored keys remain, and what an instance remembered is gone.
 */
function computer() {
  const state = {
    storage: 'keychain' as KeyStorage,
    locked: false,
    isAsking: false,
    keys: {} as Record<string, Buffer>,
  };
  const store = (name: KeyStorage) => ({
    async read() {
      if (state.locked) throw new KeychainRefused('locked');
      if (name === 'keychain' && state.storage === 'file') throw new KeychainRefused('missing');
      return state.keys[name] ?? null;
    },
    async write(key: Buffer) {
      // A promise that never settles stands for a password prompt left open. Reading still works
      // meanwhile.
      if (state.isAsking) await new Promise(() => {});
      state.keys[name] = key;
    },
  });
  const start = () =>
    createEncryption(
      { keychain: store('keychain'), protected: store('protected'), file: store('file') },
      async () => state.storage,
    );
  return { state, start };
}

it('reads after a restart what was encrypted at once, also when a keychain has come since', async () => {
  const { state, start } = computer();
  state.storage = 'file';
  // Both texts are encrypted at the same time while no key exists yet, so they must not end up
  // with different keys of which only one is kept.
  const secrets = await Promise.all(['secret 一', ''].map(start().encryptString));
  expect(Buffer.concat(secrets).includes('secret')).toBe(false);
  state.storage = 'keychain';
  expect(await Promise.all(secrets.map(start().decryptStored))).toEqual(['secret 一', '']);
});

it('tells bytes that are lost from a keychain that is away', async () => {
  const { state, start } = computer();
  const secret = await start().encryptString('secret');
  // A new instance has read no key yet, so the refusals below reach it.
  const { decryptStored, encryptString } = start();

  state.storage = 'file';
  await expect(decryptStored(secret)).rejects.toMatchObject({ reason: 'missing' });
  Object.assign(state, { storage: 'keychain', locked: true });
  await expect(decryptStored(secret)).rejects.toMatchObject({ reason: 'locked' });
  await expect(encryptString('more')).rejects.toMatchObject({ reason: 'locked' });
  // The same instance must recover, so a refusal may not be remembered.
  state.locked = false;
  expect(await decryptStored(secret)).toBe('secret');

  // One byte inverted, the end cut off, and bytes that were never encrypted: each gives null and
  // no error.
  for (const damaged of [secret.with(17, ~(secret[17] ?? 0)), secret.subarray(0, 9), Buffer.from('{}')]) {
    expect(await decryptStored(damaged)).toBeNull();
  }
  state.keys = {};
  expect(await start().decryptStored(secret)).toBeNull();
  // Reading with no key at hand must not make a new one.
  expect(state.keys).toEqual({});
});

it('reads what lies in a file while the desktop waits for the password of a new keychain', async () => {
  const { state, start } = computer();
  state.storage = 'file';
  const secret = await start().encryptString('secret');
  Object.assign(state, { storage: 'keychain', isAsking: true });
  const { encryptString, decryptStored } = start();
  void encryptString('more');
  // Lets the encryption get under way before the reading starts.
  await setImmediate();
  expect(await decryptStored(secret)).toBe('secret');
});
