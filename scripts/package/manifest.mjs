// `latest.json`: by it the application learns of a new version, and knows the published installer again.
import { createPrivateKey, createPublicKey, sign } from 'node:crypto';
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { digestOf } from '@lumivane/downloads';
import { root } from '../steps.mjs';

const readJson = (...path) => JSON.parse(readFileSync(join(root, ...path), 'utf8'));

const recordOf = async (file) => ({
  url: encodeURIComponent(basename(file)),
  size: statSync(file).size,
  sha256: await digestOf(file),
});

/** What people write themselves: the version's name, and its notes by language. */
function aboutRelease() {
  if (!existsSync(join(root, 'packaging', 'release.json'))) return {};
  const { codename, notes } = readJson('packaging', 'release.json');
  return { codename, notes };
}

/** Signs the manifest with the makers' private key, a file that stays where it is. */
function signManifest(manifest, keyFile) {
  const officialKeys = readJson('src', 'main', 'updates', 'official-keys.json');
  if (!keyFile) {
    if (officialKeys.length > 0)
      console.warn('latest.json is not signed, so no installed Lumivane will take it: docs/releasing.md says how.');
    return;
  }
  const key = createPrivateKey(readFileSync(keyFile));
  if (key.asymmetricKeyType !== 'ed25519') throw new Error('The key for updates must be an Ed25519 key.');
  const known = createPublicKey(key).export({ format: 'der', type: 'spki' }).toString('base64');
  if (!officialKeys.includes(known))
    console.warn(`The key for updates is not in src/main/updates/official-keys.json. Its public half is ${known}`);
  writeFileSync(`${manifest}.sig`, `${sign(null, readFileSync(manifest), key).toString('base64')}\n`);
}

/** Writes the manifest beside the installers, which `files` names by system. Gives its path. */
export async function writeManifest(files, keyFile = process.env.KQ_UPDATE_SIGNING_KEY) {
  const records = await Promise.all(
    Object.entries(files).map(async ([system, file]) => [system, await recordOf(file)]),
  );
  const { version } = readJson('package.json');
  const date = new Date().toISOString().slice(0, 10);
  const content = { version, ...aboutRelease(), date, files: Object.fromEntries(records) };
  const manifest = join(dirname(Object.values(files)[0]), 'latest.json');
  rmSync(`${manifest}.sig`, { force: true });
  writeFileSync(manifest, `${JSON.stringify(content, null, 2)}\n`);
  signManifest(manifest, keyFile);
  return manifest;
}
