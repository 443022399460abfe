// Lists that follow from the files of a folder. Git does not keep them, so nobody has to write or merge them.
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './steps.mjs';

/** Every feature's channels as one contract. */
function channels(files, read) {
  const features = files.map((file) => ({ ...file, text: read(file.name) }));
  const typesOf = ({ text }, kind) =>
    [...text.matchAll(/^export interface (\w+) /gm)].map(([, name]) => name).filter((name) => name.endsWith(kind));
  const asking = features.filter((feature) => typesOf(feature, 'Requests').length > 0);
  const all = (kind) => features.flatMap((feature) => typesOf(feature, kind)).join(', ');
  return [
    `import type { Rights } from './rights.ts';`,
    ...asking.map(({ name, id }) => `import { rights as ${id} } from './${name}.ts';`),
    ...features.map((feature) => {
      const types = [...typesOf(feature, 'Requests'), ...typesOf(feature, 'Events')];
      return `import type { ${types.join(', ')} } from './${feature.name}.ts';`;
    }),
    ...features.map(({ name }) => `export type * from './${name}.ts';`),
    '/** Every request that a page can make: channel name to the shape of its handler. */',
    `export interface Requests extends ${all('Requests')} {}`,
    '/** Every message that the main process sends to pages: channel name to its arguments. */',
    `export interface Events extends ${all('Events')} {}`,
    '/** What a phone needs for each request. */',
    `export const rights: Rights<Requests> = { ${asking.map(({ id }) => `...${id}`).join(', ')} };`,
  ];
}

/** The built-in English dictionary: Chinese source text to English text. */
const english = (files) => [
  ...files.map(({ name, id }) => `import ${id} from './${name}.ts';`),
  `export const english: Record<string, string> = { ${files.map(({ id }) => `...${id}`).join(', ')} };`,
];

const lists = { 'packages/core/src/channels': channels, 'packages/core/src/i18n/en': english };

/** Brings the `all.ts` of each folder up to date. */
export function writeLists() {
  for (const [path, compose] of Object.entries(lists)) {
    const folder = join(root, path);
    const names = readdirSync(folder).map((file) => file.replace(/\.ts$/, ''));
    const files = names
      .filter((name) => !['all', 'index'].includes(name))
      .sort()
      .map((name) => ({ name, id: name.replace(/-(\w)/g, (_, letter) => letter.toUpperCase()) }));
    const lines = compose(files, (name) => readFileSync(join(folder, `${name}.ts`), 'utf8'));
    const text = ['// Made by scripts/lists.mjs from the files beside it.', ...lines, ''].join('\n');
    const list = join(folder, 'all.ts');
    if (!existsSync(list) || readFileSync(list, 'utf8') !== text) writeFileSync(list, text);
  }
}
