/*
 * Publishes signed catalogues on a test hub, has a running engine fetch them, and checks which
 * catalogue holds afterwards. The hub starts with one pack, which the engine has built in as
 * serial 1, and a refused update has to leave that in place. `publish` only changes what the hub
 * offers; nothing reaches the engine before `updateCatalog` is asked. Hub and engine are made anew
 * for each test, since the tests change both.
 */
import { generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { askLibrary, listed, startCatalogue } from '../../../../../tests/harness/catalogue.ts';
import { startMusicEngine } from '../../../../../tests/harness/music-engine.ts';
import { Catalogue } from './catalogue.ts';

const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const other = generateKeyPairSync('ed25519').privateKey;
/**
 * The engine takes its keys as base64 of the SPKI DER form. `other` is left out, so what it signs
 * is well formed and still not accepted.
 */
const trustedKeys = [publicKey.export({ format: 'der', type: 'spki' }).toString('base64')];
const url = 'https://sounds.example/makers/list/resolve/main/all.json';

let home: string;
let hub: Awaited<ReturnType<typeof startCatalogue>>;
let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'catalogue-'));
  // The hub comes before the engine, which needs `hub.libraryDev` in its options.
  hub = await startCatalogue(join(home, 'list'), [{ id: 'keys', entries: ['A.sfz'], files: { 'A.sfz': 'a' } }]);
  music = await startMusicEngine({ libraryDev: { ...hub.libraryDev, trustedKeys } });
});
afterEach(async () => {
  await music.stop();
  await rm(home, { recursive: true, force: true });
});

const ask = (verb: string, args?: object) => askLibrary(music, verb, args);

/**
 * What is left out falls back to serial 2, the trusted key and unspoiled text, which together make
 * an update that is accepted over serial 1.
 */
interface Published {
  serial?: number;
  key?: KeyObject;
  /** Spoils the text, which is signed after that. */
  change?(text: string): string;
}

/** A catalogue as its makers publish it. */
function publish(
  { serial = 2, key = privateKey, change = (text) => text }: Published = {},
  files: Record<string, string> = { 'Drum.sfz': 'boom' },
  id = 'drums',
): void {
  const { pack, table } = listed({ id, entries: ['Drum.sfz'], files });
  // The text is spoiled before it is signed, so such a catalogue passes the signature check and
  // has to be refused for its content.
  const content = Buffer.from(change(JSON.stringify({ serial, packs: [pack], files: { [id]: table } })));
  // Ed25519 does its own hashing, so `sign` gets `null` for the digest. The signature is served as
  // base64 text, not as raw bytes.
  const signature = Buffer.from(sign(null, content, key).toString('base64'));
  // Replaces both files at once. A case that wants to pair a new list with an old signature has to
  // keep that signature before it publishes again.
  hub.contents['makers/list'] = { 'all.json': content, 'all.json.sig': signature };
}

test('a newer catalogue holds once it is signed, also after a restart, and a broken one never', async () => {
  expect(await ask('catalog')).toMatchObject({
    serial: 1,
    source: 'builtin',
    packs: 1,
    officialKeys: [],
    trustedKeys,
  });
  publish();
  expect(await ask('updateCatalog', { url })).toMatchObject({ result: 'updated', version: '2' });
  expect(music.events).toContainEqual({ ev: 'library', event: expect.objectContaining({ event: 'catalogUpdated' }) });
  expect(await ask('catalog')).toMatchObject({ serial: 2, source: 'update', packs: 1 });
  // The four bytes are the content `boom` of the only file.
  expect(await ask('plan', { pack: 'drums' })).toMatchObject({ plans: [{ downloadBytes: 4 }] });
  // A serial has to be higher to count as newer: 2 against 2 is up to date, and so is the
  // well-signed serial 1 that follows.
  expect(await ask('updateCatalog', { url })).toMatchObject({ result: 'up-to-date' });
  publish({ serial: 1 });
  expect(await ask('updateCatalog', { url })).toMatchObject({ result: 'up-to-date' });

  const sounds = join(music.folder, 'sounds');
  // A new `Catalogue` over the same folder does the work of a restart. It gets nothing but
  // options, hence the cast.
  const restarted = (keys: string[]) =>
    new Catalogue({
      options: { libraryRoot: sounds, libraryDev: { ...hub.libraryDev, trustedKeys: keys } },
    } as never).about();
  expect(await restarted(trustedKeys)).toMatchObject({ serial: 2 });
  // The stored file is checked against the keys of each start, so without the key that signed it
  // the built-in catalogue holds again.
  expect(await restarted([])).toMatchObject({ serial: 1, source: 'builtin' });
  const [file] = (await readdir(sounds)).filter((name) => name.startsWith('catalogue'));
  // Changes the signed bytes but leaves the signature in the first line as it was. If the
  // signature weren't checked on reading, serial 3 would win here instead of 1.
  await writeFile(
    join(sounds, file),
    (await readFile(join(sounds, file), 'utf8')).replace('boom', 'bang').replace('"serial":2', '"serial":3'),
  );
  expect(await restarted(trustedKeys)).toMatchObject({ serial: 1 });
  expect(await ask('updateCatalog', { url: '' })).toMatchObject({ version: '1' });
  expect(await ask('catalog')).toMatchObject({ source: 'builtin' });
});

/**
 * Quotes in a pattern keep it to whole JSON strings: `"drums"` changes the id of the pack and its
 * key in `files` together.
 */
const replacing = (from: string, to: string) => ({ change: (text: string) => text.replaceAll(from, to) });

// Each case has a name, a step that spoils one thing, and the part of the answer that matters. The
// 21 million spaces exceed the limit of 20,000,000 bytes but are signed like the rest, so size is
// the only ground for refusal.
test.each<[string, () => void, object]>([
  ['signed by somebody else', () => publish({ key: other }), { result: 'rejected', reason: 'Its signature is wrong' }],
  [
    'with the signature of another file',
    () => {
      // Both lists are signed with the trusted key, but the signature for serial 2 ends up beside
      // serial 3.
      publish();
      const { 'all.json.sig': signature } = hub.contents['makers/list'];
      publish({ serial: 3 });
      hub.contents['makers/list']['all.json.sig'] = signature;
    },
    { result: 'rejected', reason: 'Its signature is wrong' },
  ],
  ['without a signature', () => delete hub.contents['makers/list']['all.json.sig'], { result: 'offline' }],
  [
    'of 21 MB',
    () => publish({ change: (text) => text + ' '.repeat(21e6) }),
    { result: 'rejected', reason: 'The file is too large' },
  ],
  ['with plain addresses', () => publish(replacing('https:', 'http:')), { result: 'rejected' }],
  ['that climbs out of its folder', () => publish({}, { 'Drum.sfz': '', '../../b.wav': '' }), { result: 'rejected' }],
  ['that names a place on the disk', () => publish({}, { 'Drum.sfz': '', '/etc/b.wav': '' }), { result: 'rejected' }],
  ['with a path of Windows', () => publish({}, { 'Drum.sfz': '', 'C:\\b.wav': '' }), { result: 'rejected' }],
  [
    'that writes what the library itself keeps',
    () => publish({}, { 'Drum.sfz': '', '.pack.json': '' }),
    { result: 'rejected' },
  ],
  [
    'with one file over another',
    () => publish({}, { 'Drum.sfz': '', 'a.wav': '', 'A.WAV': '' }),
    { result: 'rejected' },
  ],
  [
    'with a pack in the place of the previews',
    () => publish({}, { 'Drum.sfz': '' }, 'previews'),
    { result: 'rejected' },
  ],
  ['with a pack outside of the library', () => publish(replacing('"drums"', '"../drums"')), { result: 'rejected' }],
  ['with sizes that aren’t true', () => publish(replacing('"bytes":4', '"bytes":5')), { result: 'rejected' }],
])('a catalogue %s changes nothing', async (_, prepare, answer) => {
  // A good catalogue goes first, so that a case can take away or swap a part of it.
  publish();
  prepare();
  expect(await ask('updateCatalog', { url })).toMatchObject(answer);
  expect(await ask('catalog')).toMatchObject({ serial: 1, source: 'builtin' });
});
