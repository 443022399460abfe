import { annotatedName, isAnnotationPath } from './annotations.ts';
import { itemAt } from './items.ts';
import { joinPath } from './paths.ts';
import type { Vault } from './vault.ts';

/** A file that lies beside another one as a further version of it, as programs leave them that synchronise folders. */
export interface FileCopy {
  path: string;
  /** The path of the file that it is a version of. */
  of: string;
}

/** How such programs mark a document's name. Only here the name must tell: everything else has an id. */
const MARKED = /conflict|冲突|衝突/i;

/** Whether the longer name is the other one with something put in: at its end, or before its ending. */
function extendsName(name: string, original: string): boolean {
  const dot = original.lastIndexOf('.');
  const [stem, ending] = dot > 0 ? [original.slice(0, dot), original.slice(dot)] : [original, ''];
  return name.length > original.length && name.startsWith(stem) && name.endsWith(ending);
}

/** The further versions among the files of one folder of sources. */
export function copiesAmong(folder: string, names: readonly string[]): FileCopy[] {
  const there = new Set(names);
  const visible = names.filter((name) => !name.startsWith('.')).sort((a, b) => b.length - a.length);
  return names.flatMap((name) => {
    const copyOf = (original: string | undefined) =>
      original === undefined ? [] : [{ path: joinPath(folder, name), of: joinPath(folder, original) }];
    if (!isAnnotationPath(name))
      return MARKED.test(name) ? copyOf(visible.find((other) => !MARKED.test(other) && extendsName(name, other))) : [];
    // What is written over a document bears its name. Where no document does, this is a version of a shorter one's.
    const document = annotatedName(name);
    if (there.has(document)) return [];
    const original = visible.find(
      (other) => document.startsWith(other) && /^[^\p{L}\p{N}]/u.test(document.slice(other.length)),
    );
    return copyOf(original && `.${original}.ink`);
  });
}

/** A copied card that a map shows has become one of its own. */
export function copiesIn(vault: Vault): FileCopy[] {
  const items = [...vault.copyOf].flatMap(([path, of]) => {
    const [copy, original] = [itemAt(path)!, itemAt(of)];
    const isThere = original && (original.kind === 'card' ? vault.cards : vault.maps).has(original.key);
    return isThere && !vault.referenced().has(copy.key) ? [{ path, of }] : [];
  });
  return [...items, ...[...vault.sets.values()].flatMap(({ copies = [] }) => copies)];
}
