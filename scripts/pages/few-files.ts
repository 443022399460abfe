import { fileURLToPath } from 'node:url';
import type { Rolldown } from 'vite';

const inPages = (name: string) =>
  fileURLToPath(new URL(`../../src/renderer/${name}`, import.meta.url)).replaceAll('\\', '/');

/** Pages that show no interface, or only after a login. */
const apart = ['remote.html', 'widget-host.html', 'english.ts'].map(inPages);
/** On a phone the interface's modules run before it is connected, and these only then. */
const ownModules = inPages('');

/** What the pages beside the interface run at their start. */
function modulesApart(graph: Rolldown.ChunkingContext): Set<string> {
  const found = new Set(apart);
  for (const id of found) for (const next of graph.getModuleInfo(id)?.importedIds ?? []) found.add(next);
  return found;
}

let others: Set<string> | undefined;

const group = (name: string, rest: Partial<Rolldown.CodeSplittingGroup>): Rolldown.CodeSplittingGroup => ({
  debugName: name,
  name(id, graph) {
    others ??= modulesApart(graph);
    return others.has(id) || id.startsWith(ownModules) ? null : name;
  },
  includeDependenciesRecursively: false,
  ...rest,
});

/**
 * Puts the modules of the interface's start into three files, which the browser reads side by side, and the icons into
 * another. By itself the bundler makes a file for each set of views that share something: over a hundred at every start,
 * each of which costs the browser some work.
 */
export const fewFiles: Rolldown.CodeSplittingGroup[] = [
  group('react-dom', { test: /[\\/]node_modules[\\/](react-dom|scheduler)[\\/]/, priority: 3 }),
  group('shared', { test: /[\\/](node_modules|core[\\/]src)[\\/]/, tags: ['$initial'], priority: 2 }),
  group('start', { tags: ['$initial'], priority: 1 }),
  group('icons', { test: /[\\/]lucide-react[\\/]/ }),
];
