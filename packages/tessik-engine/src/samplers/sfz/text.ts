import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { decodeText } from '@lumivane/core/text';
import { placeNamed } from '../../engine/index.ts';

const MOST_BYTES = 4 * 1024 * 1024;
/** For what variables stand, all uses together. */
const MOST_FILLED = 4 * MOST_BYTES;
const LONGEST_VARIABLE = 100;
/** What each inclusion counts for beside the file's size: an empty one may be included again and again. */
const INCLUDE_BYTES = 256;
const DEEPEST_INCLUDE = 8;

export type Locate = (name: string) => string;

/** Finds the files that an instrument names. Many were made where upper and lower case are one. */
export function locatorIn(root: string): Locate {
  const folders = new Map<string, Map<string, string>>();
  const plain = (name: string) => name.normalize('NFC').toLowerCase();
  function namesIn(folder: string): Map<string, string> {
    let names = folders.get(folder);
    if (!names) {
      const listed = existsSync(folder) ? readdirSync(folder) : [];
      names = new Map(listed.map((name) => [plain(name), name]));
      folders.set(folder, names);
    }
    return names;
  }
  function existing(path: string): string {
    const folder = dirname(path);
    if (folder === path || existsSync(path)) return path;
    const place = existing(folder);
    return join(place, namesIn(place).get(plain(basename(path))) ?? basename(path));
  }
  const places = new Map<string, string>();
  return (name) => {
    const place = places.get(name) ?? existing(placeNamed(root, name.replaceAll('\\', '/')));
    places.set(name, place);
    return place;
  };
}

function withoutComments(text: string): string {
  const kept: string[] = [];
  for (let at = 0; ; ) {
    const start = text.indexOf('/*', at);
    const end = start < 0 ? -1 : text.indexOf('*/', start + 2);
    if (end < 0) return [...kept, text.slice(at)].join(' ').replace(/\/\/[^\n]*/g, ' ');
    kept.push(text.slice(at, start));
    at = end + 2;
  }
}

const DIRECTIVE = /#define[ \t]+(\$\w+)[ \t]+(\S+)|#include\s+"([^"\n]+)"|\$\w+/g;

/** The text with everything that it includes, without comments, and with what its variables stand for at each place. */
export function textOf(path: string, locate: Locate): string {
  const variables = new Map<string, string>();
  let left = MOST_BYTES;
  let room = MOST_FILLED;

  /** One name may begin another, and text may follow a name at once: the longest that is known counts. */
  function standsFor(written: string): string {
    for (let end = Math.min(written.length, LONGEST_VARIABLE); end > 1; end--) {
      const value = variables.get(written.slice(0, end));
      if (value === undefined) continue;
      room -= value.length;
      return room < 0 ? '' : value + written.slice(end);
    }
    return written;
  }
  const filled = (text: string) => text.replace(/\$\w+/g, standsFor);

  function read(file: string, depth: number): string {
    const found = statSync(file);
    // A device has no size and no end.
    if (depth > DEEPEST_INCLUDE || !found.isFile() || found.size === 0 || found.size > left) return '';
    const bytes = readFileSync(file);
    left -= bytes.length;
    return withoutComments(decodeText(bytes)).replace(
      DIRECTIVE,
      (found, name?: string, value?: string, included?: string) => {
        if (name !== undefined && value !== undefined) {
          variables.set(name, filled(value));
          return '';
        }
        if (included === undefined) return standsFor(found);
        left -= INCLUDE_BYTES;
        if (left < 0) return '';
        try {
          return read(locate(filled(included)), depth + 1);
        } catch {
          return '';
        }
      },
    );
  }
  return read(path, 0);
}
