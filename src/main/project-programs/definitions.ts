import { join } from 'node:path';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { readRegularNow, statOf } from '../regular-files/index.ts';

const LARGEST = 300_000;
const NAMED_LINE = /^\s*(?:"([^"]+)"|([\w.-]+))[^\S\n]*[:=(]/;

/** By name, the lines that give it a meaning: the one that begins with it, and what is indented below. */
function definitionsIn(text: string): Map<string, string> {
  const value = parseJson(text);
  const lines = (isRecord(value) ? JSON.stringify(value, null, 1) : text).split('\n');
  const indents = lines.map((line) => (line.trim() ? line.search(/\S/) : Number.POSITIVE_INFINITY));
  const found = new Map<string, string>();
  for (const [at, line] of lines.entries()) {
    const [, quoted, bare] = NAMED_LINE.exec(line) ?? [];
    const name = quoted ?? bare;
    if (!name) continue;
    let end = at + 1;
    while (end < lines.length && indents[end]! > indents[at]!) end += 1;
    found.set(name, `${found.get(name) ?? ''}${lines.slice(at, end).join('\n')}\n`);
  }
  return found;
}

/** What the files of a folder say a word means: the scripts of `package.json`, the targets of a Makefile and their like. */
export function createDefinitions(folder: string, names: string[]) {
  const files = names.flatMap((name) => {
    const info = statOf(join(folder, name));
    const content = info?.isFile() && info.size <= LARGEST && readRegularNow(join(folder, name));
    return content && !content.includes(0) ? [{ name, meanings: definitionsIn(content.toString()) }] : [];
  });

  return (word: string): [name: string, meaning: string][] =>
    files.flatMap(({ name, meanings }) => {
      // A package's one program has the name of the package.
      const isPackage = meanings.get('name')?.includes(`"${word}"`);
      return [word, `pre${word}`, `post${word}`, ...(isPackage ? ['bin'] : [])].flatMap((each) => {
        const meaning = meanings.get(each);
        return meaning ? [[`${name}: ${each}`, meaning] as [string, string]] : [];
      });
    });
}
