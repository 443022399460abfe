import { annotatedName, isAnnotationPath } from './annotations.ts';
import { isKnown, itemAt } from './items.ts';
import type { LibraryState } from './library-state.ts';
import { joinPath } from './paths.ts';

/** A file that lies beside another one as a further version of it, as programs leave them that synchronise folders. */
export interface FileCopy {
  path: string;
  /** The path of the file that it is a version of. */
  of: string;
}

/**
 * What such programs put into a document's name, after its beginning. Only here the name must tell, since everything else
 * has an id: a document about a conflict is none of its neighbour's versions.
 */
const MARK =
  /^\s*[([（【].*(?:conflicted|(?:conflict|conflit|konflikt|конфликт|競合|충돌).*\d{4}-\d\d|(?:case|encoding|sf)\s?conflict|冲突|衝突).*[)\]）】]$|^(?:\.sync-|[._-])conflict-\d.*$|^\.conflict$/i;

/** What the longer name has more than the other one: at its end, or before its ending. */
function addedTo(original: string, name: string): string {
  const dot = original.lastIndexOf('.');
  const [stem, ending] = dot > 0 ? [original.slice(0, dot), original.slice(dot)] : [original, ''];
  const isLonger = name.length > original.length && name.startsWith(stem) && name.endsWith(ending);
  return isLonger ? name.slice(stem.length, name.length - ending.length) : '';
}

/** The further versions among the files of one folder of sources. */
export function copiesAmong(folder: string, names: readonly string[]): FileCopy[] {
  const there = new Set(names);
  const visible = names.filter((name) => !name.startsWith('.')).sort((a, b) => b.length - a.length);
  return names.flatMap((name) => {
    const copyOf = (original: string | undefined) =>
      original === undefined ? [] : [{ path: joinPath(folder, name), of: joinPath(folder, original) }];
    if (!isAnnotationPath(name)) return copyOf(visible.findLast((other) => MARK.test(addedTo(other, name))));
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
export function copiesIn(vault: LibraryState): FileCopy[] {
  const items = [...vault.files.copyOf].flatMap(([path, of]) => {
    const [copy, original] = [itemAt(path)!, itemAt(of)];
    return original && isKnown(vault, original) && !vault.referenced().has(copy.key) ? [{ path, of }] : [];
  });
  return [...items, ...[...vault.sets.values()].flatMap(({ copies = [] }) => copies)];
}
