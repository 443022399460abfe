import type { LibraryError } from '../refused.ts';
import type { Fingerprint } from '../shelf.ts';
import { type CatalogueFile, type CataloguePack, versionOf } from './catalogue.ts';
import { fingerprintOf } from './contents.ts';

/** Which content a pack has by the catalogue. */
export const listedFingerprint = (pack: CataloguePack, files: readonly CatalogueFile[]): Fingerprint => ({
  version: versionOf(pack),
  sha256: fingerprintOf(files),
});

/** A version never changes: who lists other content under it than was installed once may have been deceived. */
export function changeOf(
  pack: CataloguePack,
  files: readonly CatalogueFile[],
  verified: Fingerprint | undefined,
): LibraryError | null {
  const { version, sha256 } = listedFingerprint(pack, files);
  if (!verified || verified.version !== version || verified.sha256 === sha256) return null;
  return {
    code: 'source_changed',
    message: `${pack.id}: expected ${verified.sha256}, received ${sha256}`,
    detail: { pack: pack.id, expected: verified.sha256, received: sha256 },
    homepage: pack.homepage,
  };
}
