import { posix } from 'node:path';
import { areas, mayUse } from './rules.ts';

/** Source files by their path from the project's root, with `/` between the names. */
export type Sources = ReadonlyMap<string, string>;

const UI = 'packages/ui/src';
/** The lists of features. Only they import a `register.ts`. */
const LISTS: Record<string, string> = { 'packages/ui': `${UI}/features.ts`, 'src/main': 'src/main/index.ts' };
const IMPORT = /(?:\bfrom|^import|\bimport\()\s*['"]([^'"\n]+)['"]/gm;

export const layerOf = (file: string): string => file.split('/').slice(0, 2).join('/');
const isTest = (file: string) => /\.test\.tsx?$/.test(file);
const areaOf = (file: string) => file.match(/^packages\/ui\/src\/([^/]+)\//)?.[1];

/** The source file that an import means; nothing for outside packages, styles and other data. */
function resolve(file: string, target: string): string | undefined {
  if (target.startsWith('.')) return /\.tsx?$/.test(target) ? posix.join(posix.dirname(file), target) : undefined;
  if (!target.startsWith('@lumivane/') || target.endsWith('?raw')) return undefined;
  const [, name, ...inside] = target.split('/');
  const path = posix.join('packages', name as string, 'src', ...inside);
  return inside.at(-1) === 'register' ? `${path}.ts` : `${path}/index.ts`;
}

/**
 * The borders around a file, outermost first: its feature's folder, and every folder that has an index. A folder that only
 * groups features, such as an area, has none and is no border.
 */
function bordersOf(file: string, sources: Sources): string[] {
  const names = file.split('/').slice(0, -1);
  const top = file.startsWith('packages/') ? 3 : 2;
  const folders = names.map((_, at) => names.slice(0, at + 1).join('/')).slice(top);
  const hasIndex = (folder: string) => sources.has(`${folder}/index.ts`);
  const groups = !hasIndex(folders[0] ?? '') && (areaOf(file) !== undefined || hasIndex(folders[1] ?? ''));
  const feature = folders[groups ? 1 : 0];
  return folders.filter((folder) => folder === feature || hasIndex(folder));
}

/** A way from `start` back to it, by breadth-first search. */
export function circleThrough(start: string, edges: Map<string, Set<string>>): string[] | undefined {
  const ways = [[start]];
  const seen = new Set<string>();
  for (const way of ways)
    for (const next of edges.get(way.at(-1) as string) ?? []) {
      if (next === start) return [...way, start];
      if (!seen.has(next)) ways.push([...way, next]);
      seen.add(next);
    }
  return undefined;
}

/** A circle for every folder that is on one, each named once. */
function circlesIn(edges: Map<string, Set<string>>, sources: Sources): string[][] {
  const named = new Set<string>();
  return [...edges.keys()].flatMap((start) => {
    const circle = sources.has(start) || named.has(start) ? undefined : circleThrough(start, edges);
    for (const member of circle ?? []) named.add(member);
    return circle ? [circle] : [];
  });
}

/** Where the ways to two files part: the neighbouring folders or files that hold one of them each. */
function partingOf(file: string, other: string): [string, string] {
  const [own, others] = [file.split('/'), other.split('/')];
  const end = own.findIndex((name, at) => name !== others[at]) + 1;
  return [own.slice(0, end).join('/'), others.slice(0, end).join('/')];
}

function layerFault(file: string, target: string, aim: string): string | undefined {
  const [from, to] = [layerOf(file), layerOf(aim)];
  if (from === to) {
    const [own, other] = [areaOf(file), areaOf(aim)];
    const upward = own && areas.indexOf(other ?? own) > areas.indexOf(own);
    return upward ? `the area ${own} comes before ${other}` : undefined;
  }
  if (!mayUse[from]?.includes(to)) return `${from} may not use ${to}`;
  return target.startsWith('.') && to.startsWith('packages/') ? 'import the package by its name' : undefined;
}

/** Every import that goes to a later layer or area, reaches past an index or closes a circle between folders. */
export function borderFaults(sources: Sources): string[] {
  const faults = new Set<string>();
  const edges = new Map<string, Set<string>>();
  const neighbours = new Map<string, Set<string>>();
  const link = (graph: typeof edges, from: string, to: string) =>
    void graph.set(from, (graph.get(from) ?? new Set()).add(to));
  for (const [file, text] of sources) {
    const area = areaOf(file);
    if (!mayUse[layerOf(file)]) faults.add(`${layerOf(file)} has no rule in scripts/checks/rules.ts`);
    if (area && !areas.includes(area)) faults.add(`${UI}/${area} is no area of scripts/checks/rules.ts`);
    if (isTest(file) || file.endsWith('.d.ts')) continue;
    const around = bordersOf(file, sources);
    for (const [, target = ''] of text.matchAll(IMPORT)) {
      const aim = resolve(file, target);
      if (!aim) continue;
      const say = (why: string | undefined) => why && faults.add(`${file}: ${target}: ${why}`);
      say(layerFault(file, target, aim));

      const aimed = bordersOf(aim, sources);
      const crossed = aimed.find((folder) => !around.includes(folder));
      const list = LISTS[layerOf(aim)];
      if (list && aim.endsWith('/register.ts')) {
        if (file !== list) say(`only ${list} imports a register.ts`);
      } else if (crossed && aim !== `${crossed}/index.ts`) say(`reaches past the index of ${crossed}`);

      // Seen from the border that holds both, a file inside a further border stands for that whole folder.
      const from = around.find((folder) => !aimed.includes(folder)) ?? file;
      link(edges, from, crossed ?? aim);
      const [own, other] = partingOf(file, aim);
      if (own !== other && !sources.has(own) && !sources.has(other)) link(neighbours, own, other);
    }
  }
  for (const circle of [...circlesIn(edges, sources), ...circlesIn(neighbours, sources)])
    faults.add(`circle: ${circle.join(' → ')}`);
  return [...faults];
}
