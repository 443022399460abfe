/*
 * Writes a manifest for a tiny installer, first with a fresh signing key and then without one, and
 * checks the recorded file and the signature beside it.
 */
import { generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isSigned } from '@lumivane/downloads';
import { expect, it, onTestFinished } from 'vitest';
import { writeManifest } from './manifest.mjs';

it('names what each system installs, signed when there is a key', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'manifest-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [installer, keyFile] = [join(folder, 'Lumivane 1.exe'), join(folder, 'key.pem')];
  writeFileSync(installer, 'abc');
  // No list of official keys has this one; `signManifest` only warns of that and signs all the
  // same.
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(keyFile, privateKey.export({ format: 'pem', type: 'pkcs8' }));
  const known = publicKey.export({ format: 'der', type: 'spki' }).toString('base64');

  const manifest = await writeManifest({ 'win-x64': installer }, keyFile);
  const content = readFileSync(manifest);
  // The space in the name becomes `%20`, and the size and digest are those of the three bytes
  // `abc`.
  expect(JSON.parse(String(content)).files).toEqual({
    'win-x64': {
      url: 'Lumivane%201.exe',
      size: 3,
      sha256: 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
    },
  });
  // The signature covers the file's exact bytes, so the raw buffer is checked and not the parsed
  // content.
  expect(isSigned(content, readFileSync(`${manifest}.sig`, 'utf8'), [known])).toBe(true);

  // An old signature would be one for other bytes.
  await writeManifest({ 'win-x64': installer }, '');
  expect(existsSync(`${manifest}.sig`)).toBe(false);
});
