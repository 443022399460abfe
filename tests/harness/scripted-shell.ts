import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { folderWith } from './folder.ts';

interface Script {
  /** What it prints, by its arguments. With any others it serves JSON-RPC. */
  prints?: Record<string, string>;
  /** The results of each method, in their order; the last one repeats. Other methods get an empty result. */
  results?: Record<string, unknown[]>;
}

/** A stand-in for a shell that can't be had, or for answers that the real one can't be made to give. */
export function scriptedShell({ prints = {}, results = {} }: Script) {
  const text = `#!${process.execPath}
const [prints, results] = ${JSON.stringify([prints, results])};
const note = (line) => require('node:fs').appendFileSync(__filename + '.log', line + '\\n');
const args = process.argv.slice(2).join(' ');
note(args);
if (args in prints) console.log(prints[args]);
else require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  note([method, params?.cursor].filter(Boolean).join(' '));
  const list = results[method] ?? [{}];
  if (id !== undefined) console.log(JSON.stringify({ id, result: list.length > 1 ? list.shift() : list[0] }));
});`;
  const path = join(folderWith({ shell: text }), 'shell');
  chmodSync(path, 0o755);
  return {
    path,
    /** The arguments of each start, and each method that it was sent. */
    heard: (): string[] => (existsSync(`${path}.log`) ? readFileSync(`${path}.log`, 'utf8').trim().split('\n') : []),
  };
}
