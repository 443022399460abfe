import { posix } from 'node:path';
import { circleThrough, type Sources } from './borders.ts';
import { withCircles } from './rules.ts';

const IMPORT = /^(?:import|export) (?!type )([^;]*?)\s*from '(\.\.?\/[^']+)'/gm;

/** Whether more than types is taken: those are gone when the program runs. */
const takesValues = (names: string): boolean =>
  !names.startsWith('{') ||
  names
    .replace(/[{}\s]+/g, ' ')
    .split(',')
    .some((name) => name.trim() !== '' && !name.trim().startsWith('type '));

type Edges = Map<string, Set<string>>;

/** Without the files from which no way leads into a circle. */
function onlyCircling(edges: Edges): Edges {
  const left = new Map([...edges].filter(([, targets]) => [...targets].some((target) => edges.has(target))));
  return left.size === edges.size ? edges : onlyCircling(left);
}

/** Files that need each other to run, where everything should stand on what lies below it. */
export function valueCircles(sources: Sources): string[] {
  const files = [...sources].filter(([file]) => !/\.test\.tsx?$/.test(file));
  const edges = onlyCircling(
    new Map(
      files.map(([file, text]) => {
        const imports = [...text.matchAll(IMPORT)].filter(([, names = '']) => takesValues(names));
        return [file, new Set(imports.map(([, , target = '']) => posix.join(posix.dirname(file), target)))];
      }),
    ),
  );
  const named = new Set<string>();
  return [...edges.keys()].flatMap((file) => {
    const circle = named.has(file) ? undefined : circleThrough(file, edges);
    for (const member of circle ?? []) named.add(member);
    const isKnown = withCircles.some((folder) => circle?.every((member) => member.startsWith(`${folder}/`)));
    return circle && !isKnown ? [`circle: ${circle.join(' → ')}`] : [];
  });
}
