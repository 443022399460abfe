// What follows from the files of a folder: git does not keep it, so nobody has to write or merge it.
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './steps.mjs';

const HEAD = '// Made by scripts/lists.mjs from the files beside it.';

/** The modules of a folder, each with a name that code can use. */
const modulesOf = (names) =>
  names
    .filter((file) => file !== 'index.ts')
    .map((file) => file.replace(/\.ts$/, ''))
    .map((name) => ({ name, id: name.replace(/-(\w)/g, (_, letter) => letter.toUpperCase()) }));

/** Every feature's channels as one contract. */
function channels(names, read) {
  const features = modulesOf(names).map((module) => {
    const declared = read(`${module.name}.ts`).matchAll(/^export interface (\w+(?:Requests|Events)) /gm);
    const types = [...declared].map(([, type]) => type);
    return { ...module, types, asks: types.some((type) => type.endsWith('Requests')) };
  });
  const asking = features.filter(({ asks }) => asks);
  const types = features.flatMap((feature) => feature.types);
  const all = (kind) => types.filter((type) => type.endsWith(kind)).join(', ');
  return [
    HEAD,
    `import type { Rights } from './rights.ts';`,
    ...asking.map(({ name, id }) => `import { rights as ${id} } from './${name}.ts';`),
    ...features.map(({ name, types }) => `import type { ${types.join(', ')} } from './${name}.ts';`),
    ...features.map(({ name }) => `export type * from './${name}.ts';`),
    '/** Every request that a page can make: channel name to the shape of its handler. */',
    `export interface Requests extends ${all('Requests')} {}`,
    '/** Every message that the main process sends to pages: channel name to its arguments. */',
    `export interface Events extends ${all('Events')} {}`,
    '/** What a phone needs for each request. */',
    `export const rights: Rights<Requests> = { ${asking.map(({ id }) => `...${id}`).join(', ')} };\n`,
  ];
}

/** The built-in English dictionary: Chinese source text to English text. */
function english(names) {
  const modules = modulesOf(names);
  return [
    HEAD,
    ...modules.map(({ name, id }) => `import ${id} from './${name}.ts';`),
    `export const english: Record<string, string> = { ${modules.map(({ id }) => `...${id}`).join(', ')} };\n`,
  ];
}

/** The chapters of the user guide in the order of their numbers. */
const guide = (lang) => (names, read) => names.filter((name) => name.endsWith(`.${lang}.md`)).map(read);

const lists = {
  'packages/core/src/channels/all.ts': channels,
  'packages/core/src/i18n/en/all.ts': english,
  'packages/core/guide/all.en.md': guide('en'),
  'packages/core/guide/all.zh.md': guide('zh'),
};

/** Brings every list up to date. */
export function writeLists() {
  for (const [path, linesOf] of Object.entries(lists)) {
    const list = join(root, path);
    const folder = join(list, '..');
    const names = readdirSync(folder).filter((name) => !name.startsWith('all.'));
    const text = linesOf(names.sort(), (name) => readFileSync(join(folder, name), 'utf8')).join('\n');
    if (!existsSync(list) || readFileSync(list, 'utf8') !== text) writeFileSync(list, text);
  }
}
