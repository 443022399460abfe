import { runInNewContext } from 'node:vm';

/**
 * All English texts, which the built script holds as `table`, as an expression. They come from a hundred modules, and
 * joining those took 30 ms of every start; one text is read in 5.
 */
export function joinedTexts(code: string, table: string): string {
  const texts = runInNewContext(`${code.replace(/^export .*$/gm, '')}\nJSON.stringify(${table})`);
  return `JSON.parse(${JSON.stringify(texts)})`;
}
