// Types of every layer, style, the borders between folders, and texts without their English.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { root, step, tool } from './steps.mjs';

const layers = ['packages/core', 'packages/runtime', 'packages/ui', 'src/main', 'src/renderer', '.'];

/** What each folder may import besides itself and the packages it declares. */
const mayUse = {
  'packages/core': [],
  'packages/runtime': [],
  'packages/ui': ['core'],
  'src/main': ['core', 'runtime'],
  'src/bridge': ['core', 'runtime'],
  'src/renderer': ['core', 'runtime', 'ui'],
};

const sources = Object.keys(mayUse).flatMap((layer) =>
  readdirSync(join(root, layer), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name) && !entry.parentPath.includes('node_modules'))
    .map((entry) => ({ layer, file: join(entry.parentPath, entry.name) })),
);

/** The feature folder of a file: the first folder below the layer's source folder. */
function featureOf(layer, file) {
  const below = relative(join(root, layer, layer.startsWith('packages/') ? 'src' : ''), file).split(/[\\/]/);
  return below.length > 1 ? below[0] : '';
}

function borderFaults() {
  const faults = [];
  for (const { layer, file } of sources) {
    if (file.endsWith('.d.ts')) continue;
    const text = readFileSync(file, 'utf8');
    const test = /\.test\.tsx?$/.test(file);
    for (const [, target] of text.matchAll(/(?:\bfrom|\bimport|\bimport\()\s*['"]([^'"\n]+)['"]/g)) {
      const say = (why) => faults.push(`${relative(root, file)}: ${target}: ${why}`);
      if (target.startsWith('@lumivane/')) {
        const name = target.split('/')[1];
        if (!test && !mayUse[layer].includes(name)) say(`${layer} may not use this layer`);
      } else if (target.startsWith('.') && /\.tsx?$/.test(target)) {
        const aim = resolve(dirname(file), target);
        const inside = relative(join(root, layer), aim);
        if (inside.startsWith('..')) {
          if (!test && !(layer === 'src/renderer' && inside.startsWith('../bridge/')))
            say('import the package by its name');
        } else {
          const from = featureOf(layer, file);
          const to = featureOf(layer, aim);
          if (to && to !== from && !/[\\/]index\.tsx?$/.test(aim) && !test) say('reaches past the folder’s index');
        }
      }
    }
  }
  return faults;
}

/** Texts that two dictionary files translate: one would silently win. */
async function doubledTexts() {
  const folder = new URL('../packages/core/src/i18n/en/', import.meta.url);
  const owners = new Map();
  const faults = [];
  for (const file of readdirSync(folder).filter((name) => name !== 'index.ts')) {
    const { default: texts } = await import(new URL(file, folder).href);
    for (const key of Object.keys(texts)) {
      if (owners.has(key)) faults.push(`dictionary: "${key}" stands in ${owners.get(key)} and in ${file}`);
      owners.set(key, file);
    }
  }
  return faults;
}

async function dictionaryFaults() {
  const { english } = await import(new URL('../packages/core/src/i18n/en/index.ts', import.meta.url).href);
  const faults = await doubledTexts();
  const used = /\btx\(\s*(?:'((?:[^'\\\n]|\\.)*)'|"((?:[^"\\\n]|\\.)*)"|`((?:[^`\\$]|\\.)*)`)/g;
  for (const { file } of sources) {
    if (/\.test\.tsx?$/.test(file)) continue;
    const text = readFileSync(file, 'utf8');
    for (const match of text.matchAll(used)) {
      const raw = match[1] ?? match[2] ?? match[3];
      const key = raw.replace(/\\(u\{[0-9a-fA-F]+\}|u[0-9a-fA-F]{4}|.|\n)/g, (_, what) => {
        if (what[0] === 'u' && what.length > 1)
          return String.fromCodePoint(Number.parseInt(what.replace(/[u{}]/g, ''), 16));
        return { n: '\n', t: '\t', r: '\r', '\n': '' }[what] ?? what;
      });
      if (/[\u3400-\u9fff]/.test(key) && !Object.hasOwn(english, key))
        faults.push(`${relative(root, file)}: no English for "${key}"`);
    }
  }
  const names = (text) =>
    [...text.matchAll(/\{(\w+)\}/g)]
      .map(([, name]) => name)
      .sort()
      .join();
  for (const [key, value] of Object.entries(english)) {
    const [wanted, given] = [key, value].map((text) => [...new Set(names(text).split(','))].join());
    if (wanted !== given) faults.push(`dictionary: "${key}" and its English name other placeholders`);
  }
  return faults;
}

const only = process.argv.slice(2);
const jobs = [
  ...layers.map((layer) => ({
    name: `types ${layer === '.' ? 'of tests' : layer}`,
    run: () => step(tool('tsc'), ['-p', layer === '.' ? 'tsconfig.tests.json' : layer]),
  })),
  { name: 'style', run: () => step(tool('biome'), ['check', '--error-on-warnings', '--max-diagnostics=40', '.']) },
  { name: 'borders', run: async () => list(borderFaults()) },
  { name: 'dictionary', run: async () => list(await dictionaryFaults()) },
].filter((job) => only.length === 0 || only.some((word) => job.name.includes(word)));

function list(faults) {
  return { code: faults.length > 0 ? 1 : 0, output: `${faults.join('\n')}\n` };
}

const results = await Promise.all(jobs.map(async (job) => ({ ...job, ...(await job.run()) })));
for (const { name, code, output } of results) {
  console.log(`${code === 0 ? 'ok  ' : 'FAIL'}  ${name}`);
  if (code !== 0) console.log(output);
}
process.exit(results.some(({ code }) => code !== 0) ? 1 : 0);
