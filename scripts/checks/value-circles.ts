import { posix } from 'node:path';
import { circleThrough, type Sources } from './borders.ts';
import { withoutCircles } from './rules.ts';

const IMPORT = /^(?:import|export) (?!type )([^;]*?)\s*from '(\.\.?\/[^']+)'/gm;

/** Whether more than types is taken: those are gone when the program runs. */
const takesValues = (names: string): boolean =>
  !names.startsWith('{') ||
  names
    .replace(/[{}\s]+/g, ' ')
    .split(',')
    .some((name) => name.trim() !== '' && !name.trim().startsWith('type '));

/** Files in and below a folder that need each other to run, where everything should stand on what lies below it. */
export function valueCircles(sources: Sources): string[] {
  return withoutCircles.flatMap((folder) => {
    const files = [...sources.keys()].filter((file) => file.startsWith(`${folder}/`) && !file.endsWith('.test.ts'));
    const edges = new Map(
      files.map((file) => {
        const imports = [...(sources.get(file) ?? '').matchAll(IMPORT)].filter(([, names = '']) => takesValues(names));
        return [file, new Set(imports.map(([, , target = '']) => posix.join(posix.dirname(file), target)))];
      }),
    );
    const named = new Set<string>();
    return files.flatMap((file) => {
      const circle = named.has(file) ? undefined : circleThrough(file, edges);
      for (const member of circle ?? []) named.add(member);
      return circle ? [`circle: ${circle.join(' → ')}`] : [];
    });
  });
}
