import { tx } from '../i18n/index.ts';
import { decodeText, encodingOf, requireCertain } from '../text/index.ts';
import { VaultError } from './errors.ts';
import type { LibraryState } from './library-state.ts';
import { joinPath } from './paths.ts';
import { readSource } from './reading.ts';
import { changeMeta } from './set-meta.ts';

/**
 * A source's text as editors hold it: decoded, with line feeds only. Null when the file is missing. With `toEdit` it
 * throws for a file that can't be written into.
 */
export async function readSourceText(
  vault: LibraryState,
  set: string,
  path: string,
  toEdit = false,
): Promise<string | null> {
  const bytes = await readSource(vault, set, path);
  if (bytes && toEdit) requireCertain(encodingOf(bytes));
  return bytes && editorText(bytes);
}

const editorText = (bytes: Uint8Array): string => decodeText(bytes).replace(/\r\n?/g, '\n');

/** Writes a source's text while it still reads as `former`, null for no file; false when it doesn't. */
export function replaceSourceText(
  vault: LibraryState,
  set: string,
  path: string,
  text: string,
  former: string | null,
): Promise<boolean> {
  const { fs } = vault;
  const file = joinPath(set, path);
  async function replace(): Promise<boolean> {
    if (fs.replaceText) return fs.replaceText(file, text, former);
    const found = await readSource(vault, set, path);
    const encoding = found && encodingOf(found);
    if (encoding) requireCertain(encoding);
    if ((found && editorText(found)) !== former) return false;
    if (encoding && encoding.name !== 'utf-8')
      throw new VaultError(tx('这个文件的编码是 {name}，在这里不能修改', { name: encoding.name }));
    await fs.writeText(file, text);
    return true;
  }
  return vault.turns.take(file, async () => {
    if (!(await replace())) return false;
    if (former === null) await vault.reloadPaths([file]);
    vault.noteSourceChange(file);
    vault.announce();
    return true;
  });
}

export const noteCompiled = (
  vault: LibraryState,
  set: string,
  source: string,
  name: string,
  sha256: string,
): Promise<void> =>
  changeMeta(vault, set, (meta) => ({ ...meta, compiled: { ...meta.compiled, [source]: { name, sha256 } } }));
