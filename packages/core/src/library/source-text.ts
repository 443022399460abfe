import { decodeText } from '../text/index.ts';
import { joinPath } from './paths.ts';
import { changeMeta } from './set-meta.ts';
import { readSource } from './source-files.ts';
import type { Vault } from './vault.ts';

/** A source's text as editors hold it: decoded, with line feeds only. Null when the file is missing. */
export async function readSourceText(vault: Vault, set: string, path: string): Promise<string | null> {
  const bytes = await readSource(vault, set, path);
  return bytes && decodeText(bytes).replace(/\r\n?/g, '\n');
}

/** Writes a source's text while it still reads as `former`, null for no file; false when it doesn't. */
export function replaceSourceText(
  vault: Vault,
  set: string,
  path: string,
  text: string,
  former: string | null,
): Promise<boolean> {
  const { fs } = vault;
  const file = joinPath(set, path);
  async function replace(): Promise<boolean> {
    if (fs.replaceText) return fs.replaceText(file, text, former);
    if ((await readSourceText(vault, set, path)) !== former) return false;
    await fs.writeBinary(file, new TextEncoder().encode(text));
    return true;
  }
  return vault.turns.take(file, async () => {
    if (!(await replace())) return false;
    if (former === null) await vault.reloadPaths([file]);
    vault.sourceVersions.set(file, vault.sourceVersion(set, path) + 1);
    vault.announce();
    return true;
  });
}

export const noteCompiled = (vault: Vault, set: string, source: string, name: string, sha256: string): Promise<void> =>
  changeMeta(vault, set, (meta) => ({ ...meta, compiled: { ...meta.compiled, [source]: { name, sha256 } } }));
