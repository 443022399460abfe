// Types of every layer, style, the contract and the borders between folders, and texts without their English.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { appStateFaults } from './checks/app-state.ts';
import { borderFaults, layerOf } from './checks/borders.ts';
import { missingBuilds } from './checks/builds.ts';
import { dictionaryFaults } from './checks/dictionary.mjs';
import { undeclaredPackages } from './checks/packages.ts';
import { valueCircles } from './checks/value-circles.ts';
import { filesLike } from './files-like.mjs';
import { root, step, tool } from './steps.mjs';

const sources = filesLike('{packages,src,native}/*/**/*.{ts,tsx}');
const layers = [...new Set(sources.keys().map(layerOf))].sort();

const TESTS = 'tsconfig.tests.json';

/**
 * Types are checked anew only where something has changed since the last time. A layer answers for its own files, but not
 * for its tests: those of others, which it may read without the types that they need, are checked with what they may use.
 */
async function typesOf(project) {
  // Each project keeps a memory file of its own, as the checks run at the same time. Slashes
  // become dashes, so packages/ui would give packages-ui.tsbuildinfo.
  const memory = join(root, 'node_modules', '.cache', 'types', `${project.replaceAll('/', '-')}.tsbuildinfo`);
  const result = await step(tool('tsc'), ['-p', project, '--incremental', '--tsBuildInfoFile', memory]);
  // Splits only before lines that start without indentation, so that the indented lines of a
  // longer message stay with their fault.
  const faults = result.output.split(/\n(?=\S)/).filter((fault) => fault.trim());
  const layerIn = (fault) => layers.find((layer) => fault.startsWith(`${layer}/`)) ?? project;
  // A fault in a test file counts for the tests' project, whichever project reports it, and any
  // other for the layer whose folder it names. One that names no layer stays with the project at
  // hand, so that it isn't lost.
  const own = faults.filter((fault) => (/^[^(]+\.test\.tsx?\(/.test(fault) ? TESTS : layerIn(fault)) === project);
  // With nothing filtered out the compiler's own exit code stands, so a run that failed without
  // printing a fault still fails.
  if (own.length === faults.length) return result;
  return { code: own.length > 0 ? 1 : 0, output: `${own.join('\n')}\n` };
}

const only = process.argv.slice(2);
const all = [
  ...[...layers, TESTS].map((project) => ({
    name: `types ${project}`,
    run: () => typesOf(project),
  })),
  { name: 'style', run: () => step(tool('biome'), ['check', '--error-on-warnings', '--max-diagnostics=40', '.']) },
  { name: 'contract', run: () => step(process.execPath, ['scripts/build.mjs', 'contract']) },
  {
    name: 'borders',
    run: async () => list([...borderFaults(sources), ...appStateFaults(sources), ...valueCircles(sources)]),
  },
  { name: 'packages', run: async () => list(undeclared()) },
  { name: 'builds for every system', run: async () => list(builds()) },
  { name: 'dictionary', run: async () => list(await dictionaryFaults(sources)) },
];
const jobs = all.filter((job) => only.length === 0 || only.some((word) => job.name.includes(word)));

/**
 * A word that matches no check ends the run, or a misspelt name could pass with nothing checked.
 */
const unknown = only.filter((word) => !all.some((job) => job.name.includes(word)));
if (unknown.length > 0) {
  console.error(`There is no check named ${unknown.join(' or ')}.`);
  process.exit(1);
}

function undeclared() {
  const manifests = filesLike('{.,packages/*,native/*}/package.json').entries();
  const declared = manifests.map(([file, text]) => [dirname(file) === '.' ? '' : dirname(file), JSON.parse(text)]);
  return undeclaredPackages(
    new Map([...sources, ...filesLike('{scripts,tests,bench}/**/*.{ts,tsx,mjs}')]),
    new Map(declared),
  );
}

function builds() {
  const json = (file) => JSON.parse(readFileSync(join(root, file), 'utf8'));
  const filesIn = (folder) => (existsSync(join(root, folder)) ? readdirSync(join(root, folder)) : []);
  return missingBuilds(json('package-lock.json').packages, json('package.json').allowScripts, filesIn);
}

/**
 * Gives checks that run in this process the same shape of result as a step that starts a program.
 */
function list(faults) {
  return { code: faults.length > 0 ? 1 : 0, output: `${faults.join('\n')}\n` };
}

/**
 * The jobs start together and report as they finish, so the order of the lines varies. A failing
 * job doesn't stop the others, and the exit code is set after the last one.
 */
const codes = await Promise.all(
  jobs.map(async ({ name, run }) => {
    const { code, output } = await run();
    console.log(`${code === 0 ? 'ok  ' : 'FAIL'}  ${name}`);
    if (code !== 0) console.log(output);
    return code;
  }),
);
process.exit(codes.some((code) => code !== 0) ? 1 : 0);
