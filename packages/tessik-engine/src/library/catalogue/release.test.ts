/*
 * Puts the engine's own packs.json and unzipped file tables together as a release and expects
 * readRelease to give it back unchanged; one fault in one pack would make that undefined and fail
 * the test.
 */
import { readFileSync } from 'node:fs';
import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import type { CataloguePack } from './catalogue.ts';
import { readRelease } from './release.ts';

const read = (path: string) => readFileSync(new URL(`../../../catalogue/${path}`, import.meta.url));

test('the catalogue that comes with the engine could be an update', () => {
  const packs: CataloguePack[] = JSON.parse(String(read('packs.json')));
  const files = Object.fromEntries(packs.map(({ id }) => [id, String(gunzipSync(read(`files/${id}.tsv.gz`)))]));
  const release = { serial: 2, packs, files };
  expect(readRelease(Buffer.from(JSON.stringify(release)))).toEqual(release);
});
