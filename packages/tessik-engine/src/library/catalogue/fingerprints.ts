import type { Fingerprint, LibraryError, Texts } from '@lumivane/core/music';
import { refusal } from '../../engine/index.ts';
import { type CataloguePack, versionOf } from './catalogue.ts';
import { fingerprintOf } from './contents.ts';

/** Which content a pack has by its table, also in files that nothing needs yet: a newer engine may need them. */
export const listedFingerprint = (pack: CataloguePack, table: string): Fingerprint => ({
  version: versionOf(pack),
  sha256: fingerprintOf(
    table.split('\n').flatMap((line) => {
      const [, , , sha256, path] = line.split('\t');
      return path ? [{ sha256, path }] : [];
    }),
  ),
});

/** A version never changes: who lists other content under it than was installed once may have been deceived. */
export function changeOf(
  pack: CataloguePack,
  table: string,
  verified: Fingerprint | undefined,
  lang: keyof Texts,
): LibraryError | null {
  const { version, sha256 } = listedFingerprint(pack, table);
  if (!verified || verified.version !== version || verified.sha256 === sha256) return null;
  const { code, texts } = refusal(
    'source_changed',
    `${pack.id}：上次核对的是 ${verified.sha256}，这次是 ${sha256}`,
    `${pack.id}: expected ${verified.sha256}, received ${sha256}`,
  );
  return {
    code,
    message: texts[lang],
    detail: { pack: pack.id, expected: verified.sha256, received: sha256 },
    homepage: pack.homepage,
  };
}
