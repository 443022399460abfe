/*
 * Checks where keys lie on Windows, with a folder, a variable and a function in place of the key
 * file, the credential store and PowerShell. Each `start()` makes an encryption that has no keys
 * in memory yet, as after a restart, while the folder and `state` live on between them. The last
 * test compiles the C# class against a small C library and looks for faults in the scripts.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { compileCSharp } from '../../../../tests/harness/csharp.ts';
import { faultsIn } from '../../../../tests/harness/powershell.ts';
import { createEncryption, type KeyStorage } from './encryption.ts';
import { keyInFile, keyInKeychain } from './key-stores.ts';
import { type Ask, CREDENTIAL_CS, credentialScript, keyInProtectedFile, protectionScript } from './windows.ts';

/** A Windows whose credential store and data protection work, and whose library for the first comes and goes. */
function windows() {
  const folder = mkdtempSync(join(tmpdir(), 'keys-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const state = { library: false, stored: null as string | null, answer: undefined as string | undefined };
  class AsyncEntry {
    getPassword = async () => state.stored;
    async setPassword(text: string) {
      state.stored = text;
    }
  }
  const load = async () => {
    // With the library gone, `keyInKeychain` reads through `readOtherwise`, and the storage for
    // new secrets becomes `protected`.
    if (!state.library) throw new Error('The specified module could not be found.');
    return { AsyncEntry } as never;
  };
  // Reversing twice gives the key back, so one function serves for both `Protect` and `Unprotect`.
  const reversed = (text: string) => Buffer.from(Buffer.from(text, 'base64').reverse()).toString('base64');
  // A set `answer` replaces the result of `Unprotect` alone; `Protect` goes on working, so a new
  // key can still be written.
  const powershell: Ask = async (script, input) => (script.includes('::Unprotect(') && state.answer) || reversed(input);
  const start = () =>
    createEncryption(
      {
        keychain: keyInKeychain('L', {
          isThere: async () => true,
          load,
          readOtherwise: async () => state.stored ?? '',
        }),
        protected: keyInProtectedFile(() => join(folder, 'key'), powershell),
        file: keyInFile(() => join(folder, 'never')),
      },
      async (): Promise<KeyStorage> => (state.library ? 'keychain' : 'protected'),
    );
  return { folder, state, start };
}

it('keeps secrets readable on Windows while the keychain’s library comes and goes', async () => {
  const { folder, state, start } = windows();
  const first = await start().encryptString('without');
  state.library = true;
  const second = await start().encryptString('with');
  expect(readFileSync(join(folder, 'key'), 'utf8')).not.toBe(state.stored);
  for (const library of [true, false]) {
    state.library = library;
    // A fresh start has to fetch both keys from their stores. The marks lead `first` to the
    // protected file and `second` to the keychain, whichever storage is current.
    const { decryptStored } = start();
    expect(await Promise.all([first, second].map(decryptStored))).toEqual(['without', 'with']);
  }
});

it('makes a new key only when Windows says that the old one is lost', async () => {
  const { folder, state, start } = windows();
  const secret = await start().encryptString('secret');
  // This code isn't in `LOST`, so `change` throws. Encrypting reads before it makes a key, hence
  // it rejects too and the file stays as it was.
  state.answer = '!80090345';
  await expect(start().decryptStored(secret)).rejects.toMatchObject({ reason: 'locked' });
  await expect(start().encryptString('more')).rejects.toMatchObject({ reason: 'locked' });
  expect(readdirSync(folder)).toEqual(['key']);

  // This one is in `LOST`: the read gives null, so decrypting gives null and encrypting makes a
  // new key. Before that is written, `keyInFile` copies the old file aside.
  state.answer = '!8009000B';
  const { decryptStored, encryptString } = start();
  expect(await decryptStored(secret)).toBeNull();
  const later = await encryptString('more');
  // The new key was stored reversed, so the next start needs the working `Unprotect` again.
  state.answer = undefined;
  expect(readdirSync(folder)).toEqual(['key', expect.stringContaining('key.unreadable-')]);
  expect(await start().decryptStored(later)).toBe('more');
});

/** The layout is that of 64-bit Windows. */
const CREDENTIALS = `
#include <errno.h>
#include <string.h>
static struct { int flags, type; void *target, *comment; long written; int size; char *text; } found;
int CredReadW(unsigned short *target, int type, int flags, void **out) {
  static const unsigned short name[] = u"storage-key.Lumivane";
  if (type != 1 || memcmp(target, name, sizeof name)) { errno = 1168; return 0; }
  found.size = 12; found.text = (char *)u"AbC+/=and more"; *out = &found;
  return 1;
}
void CredFree(void *credential) {}
`;

// With 8-byte pointers and `long`, the C struct has `size` at offset 32 and `text` at 40, where
// the C# class reads them.
it('reads Windows’ credential store without the library', async (test) => {
  const body = 'foreach (string name in args) Console.Write(LumivaneCredential.Read(name) + ";");';
  const libraries = ['advapi32'];
  const [program, args] = compileCSharp(test, { source: CREDENTIAL_CS, body, windows: CREDENTIALS, libraries });
  const names = ['storage-key.Lumivane', 'another'];
  // Size 12 is in bytes, so six UTF-16 characters are read and ` and more` is left out. The other
  // name fails with 1168 and gives empty text before its semicolon.
  expect(execFileSync(program, [...args, ...names], { encoding: 'utf8' })).toBe('AbC+/=;;');
  const scripts = [
    credentialScript('storage-key.Lumivane'),
    protectionScript('Protect'),
    protectionScript('Unprotect'),
  ];
  expect((await Promise.all(scripts.map(faultsIn))).flat()).toEqual([]);
});
