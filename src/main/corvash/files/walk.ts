import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import ignore, { type Ignore } from 'ignore';
import { skipDir, skipped } from '../../project-files/index.ts';
import { readRegular } from '../../regular-files/index.ts';

const MAX_DEPTH = 10;

/** The rules of one `.gitignore`. `base` is its folder, with a final slash unless it is the root. */
interface Layer {
  base: string;
  rules: Ignore;
}

const rulesOf = (source: string | Ignore) => ignore({ ignorecase: false, allowRelativePaths: true }).add(source);

/** A folder's path ends with a slash. The deepest layer with an opinion decides. */
function isIgnored(layers: Layer[], path: string): boolean {
  for (const { base, rules } of layers.toReversed()) {
    const { ignored, unignored } = rules.test(path.slice(base.length));
    if (ignored || unignored) return ignored;
  }
  return false;
}

/** A layer that ignores a folder would ignore all inside it, though a deeper layer has let the folder in again. */
function entering(folder: string, { base, rules }: Layer): Layer {
  const path = folder.slice(base.length);
  return { base, rules: rules.ignores(path) ? rulesOf(rules).add(`!/${path.replace(/[\\*?[]/g, '\\$&')}`) : rules };
}

/** Outside a repository. A folder's own files come before those of its subfolders; links to folders are not followed. */
export async function walkFiles(root: string, cap: number): Promise<string[]> {
  const files: string[] = [];
  const { compare } = new Intl.Collator();
  const leadsToFile = async (path: string) => (await stat(join(root, path)).catch(() => {}))?.isFile();

  async function visit(base: string, depth: number, outer: Layer[]): Promise<void> {
    if (depth > MAX_DEPTH || files.length >= cap) return;
    const entries = await readdir(join(root, base), { withFileTypes: true }).catch((): Dirent[] => []);
    const own =
      entries.some(({ name }) => name === '.gitignore') &&
      (await readRegular(join(root, base, '.gitignore')).catch(() => {}));
    const layers = outer.map((layer) => entering(base, layer));
    if (own) layers.push({ base, rules: rulesOf(own.toString()) });

    const folders: string[] = [];
    for (const entry of entries.sort((a, b) => compare(a.name, b.name))) {
      if (files.length >= cap) return;
      const path = base + entry.name;
      if (entry.isDirectory()) {
        if (!skipDir(entry.name) && !isIgnored(layers, `${path}/`)) folders.push(`${path}/`);
      } else if (!skipped(entry.name) && !isIgnored(layers, path)) {
        if (entry.isFile() || (entry.isSymbolicLink() && (await leadsToFile(path)))) files.push(path);
      }
    }
    for (const folder of folders) await visit(folder, depth + 1, layers);
  }

  await visit('', 0, []);
  return files;
}
