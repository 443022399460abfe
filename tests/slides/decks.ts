import { readFileSync } from 'node:fs';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';

/** The same six slides, as the program of this name wrote them. */
export const deck = (writer: 'libreoffice' | 'pandoc'): Buffer =>
  readFileSync(new URL(`files/${writer}.pptx`, import.meta.url));

/** The deck with some entries written anew. */
export function changedDeck(changes: Record<string, (text: string) => string>): Uint8Array {
  const files = unzipSync(deck('pandoc'));
  for (const [path, change] of Object.entries(changes)) files[path] = strToU8(change(strFromU8(files[path]!)));
  return zipSync(files, { level: 1 });
}

/** A deck that repeats the six slides; the title of each begins with its number and a full stop. */
export function longDeck(count: number): Uint8Array {
  const files = unzipSync(deck('libreoffice'));
  const text = (path: string) => strFromU8(files[path]!);
  const numbers = Array.from({ length: count }, (_, index) => index + 1);
  for (const number of numbers) {
    const original = `slide${((number - 1) % 6) + 1}.xml`;
    files[`ppt/slides/copy${number}.xml`] = strToU8(text(`ppt/slides/${original}`).replace('<a:t>', `$&${number}. `));
    files[`ppt/slides/_rels/copy${number}.xml.rels`] = files[`ppt/slides/_rels/${original}.rels`]!;
  }
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slide';
  const rels = numbers.map(
    (number) => `<Relationship Id="copy${number}" Type="${type}" Target="slides/copy${number}.xml"/>`,
  );
  const ids = numbers.map((number) => `<p:sldId id="${1000 + number}" r:id="copy${number}"/>`);
  const [list, main] = ['ppt/_rels/presentation.xml.rels', 'ppt/presentation.xml'];
  files[list] = strToU8(text(list).replace('</Relationships>', `${rels.join('')}$&`));
  files[main] = strToU8(text(main).replace(/(?<=<p:sldIdLst>).*(?=<\/p:sldIdLst>)/s, ids.join('')));
  return zipSync(files);
}
