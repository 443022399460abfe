/*
 * Checks which release information is accepted, against a local server that hands out a manifest
 * and its signature. Key pairs made for the run sign the exact text that is served, and the public
 * key is passed in place of the built-in ones. Each signed case goes through both fetchUpdate and
 * fetchManifest, because only the former refuses releases that aren't newer.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { fetchManifest, fetchUpdate } from './manifest.ts';

const makers = generateKeyPairSync('ed25519');
const stranger = generateKeyPairSync('ed25519');
const keys = [makers.publicKey.export({ format: 'der', type: 'spki' }).toString('base64')];
const release = (version: string) => JSON.stringify({ version, files: {} });
/**
 * Ed25519 does its own hashing, hence null for the algorithm. The signature covers bytes, so the
 * served text must come from the same release() call form.
 */
const signed = (text: string, { privateKey } = makers) => sign(null, Buffer.from(text), privateKey).toString('base64');

async function serve(files: Record<string, string | undefined>): Promise<string> {
  const server = createServer(({ url = '' }, response) => {
    // The query goes away before the lookup, since each request for a manifest carries the time,
    // version and platform. A name without a text gives 404, which is how a case leaves out its
    // signature.
    const file = files[url.replace(/^\/|\?.*$/g, '')];
    response.writeHead(file === undefined ? 404 : 200).end(file);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

const unsigned = '没有制作者的有效签名';
const old = '不比现在的新';
it.each([
  { name: 'a newer release', version: '1.3.0', signature: `${signed(release('1.3.0'))}\n` },
  { name: 'a release without a signature', version: '1.3.0', refused: unsigned },
  { name: 'another release’s signature', version: '1.3.0', signature: signed(release('1.2.9')), refused: unsigned },
  {
    name: 'a stranger’s signature',
    version: '1.3.0',
    signature: signed(release('1.3.0'), stranger),
    refused: unsigned,
  },
  { name: 'an older release', version: '1.1.0', signature: signed(release('1.1.0')), isOld: true, refused: old },
  { name: 'the running release', version: '1.2.0', signature: signed(release('1.2.0')), isOld: true, refused: old },
])('with the makers’ key known: $name', async ({ version, signature, isOld, refused }) => {
  const base = await serve({ 'latest.json': release(version), 'latest.json.sig': signature });
  // Success becomes the version and failure the message, so one toContain can check either.
  const ask = (fetchIt: typeof fetchUpdate) =>
    fetchIt(base, '1.2.0', 'win-x64', keys).then(
      (manifest) => manifest.version,
      ({ message }) => message,
    );
  expect(await ask(fetchUpdate)).toContain(refused ?? version);
  // One may look at an old release, to learn that there is no newer one.
  expect(await ask(fetchManifest)).toContain(isOld ? version : (refused ?? version));
});

it('asks for no signature where no key is known', async () => {
  const base = await serve({ 'latest.json': release('1.1.0') });
  // Version 1.1.0 is older than 1.2.0 and still comes back: without keys, neither the signature
  // nor the order of versions is checked.
  expect(await fetchUpdate(base, '1.2.0', 'win-x64', [])).toMatchObject({ version: '1.1.0' });
});

it('reads no more than a manifest can hold', async () => {
  // Spaces after JSON keep it valid, so the refusal can come only from the size: over 2,000,000
  // bytes against a limit of 1,048,576.
  const base = await serve({ 'latest.json': release('1.3.0') + ' '.repeat(2_000_000) });
  await expect(fetchManifest(base, '1.2.0', 'win-x64', [])).rejects.toThrow('更新信息格式不对');
});
