import { fileURLToPath } from 'node:url';
import type { Rolldown } from 'vite';

export const source = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url)).replaceAll('\\', '/');

/** Pages that show no interface, or only after a login. */
const pagesApart = ['remote.html', 'widget-host.html', 'english.ts'].map((name) => source(`src/renderer/${name}`));
/** What a phone shows first, and a computer's window only when a chat is opened. */
const chatScreen = source('packages/ui/src/agents/zarize/ZarizeScreen.tsx');
/** On a phone the interface's modules run before it is connected, and these only then. */
const ownModules = source('src/renderer/');
/** The login imports a folder that has them, but uses none. */
const ofCards = /[\\/](node_modules[\\/]yaml|core[\\/]src[\\/]formats[\\/](?!(index|json)\.ts))/;
const englishTexts = /[\\/]i18n[\\/]en[\\/]/;

function withImports(starts: string[], graph: Rolldown.ChunkingContext, leftOut?: RegExp): Set<string> {
  const found = new Set(starts);
  for (const id of found)
    for (const next of graph.getModuleInfo(id)?.importedIds ?? []) if (!leftOut?.test(next)) found.add(next);
  return found;
}

/** What the pages beside the interface run at their start, and what a chat needs. */
let parts: { apart: Set<string>; chat: Set<string> } | undefined;

type Part = 'apart' | 'chat' | 'interface';

function partOf(id: string, graph: Rolldown.ChunkingContext): Part | undefined {
  parts ??= { apart: withImports(pagesApart, graph, ofCards), chat: withImports([chatScreen], graph) };
  if (id.startsWith(ownModules) || englishTexts.test(id)) return undefined;
  if (parts.apart.has(id)) return 'apart';
  return parts.chat.has(id) ? 'chat' : 'interface';
}

const group = (
  name: string,
  of: Part[],
  rest: Partial<Rolldown.CodeSplittingGroup> = {},
): Rolldown.CodeSplittingGroup => ({
  debugName: name,
  name: (id, graph) => (of.some((part) => part === partOf(id, graph)) ? name : null),
  includeDependenciesRecursively: false,
  ...rest,
});

/** A file for each set of views that share something, unless that is less than so many bytes. */
const shared = (least: number) => ({ entriesAware: true, entriesAwareMergeThreshold: least });

/**
 * Puts the modules of the interface's start into three files, which the browser reads side by side, and the icons into
 * another. By itself the bundler makes a file for each set of views that share something: over a hundred at every start,
 * each of which costs the browser some work, and a phone the way to the computer.
 */
export const fewFiles: Rolldown.CodeSplittingGroup[] = [
  group('base', ['apart'], { tags: ['$initial'], priority: 5, ...shared(20_000) }),
  group('react-dom', ['chat', 'interface'], { test: /[\\/]node_modules[\\/](react-dom|scheduler)[\\/]/, priority: 4 }),
  group('shared', ['chat', 'interface'], {
    test: /[\\/](node_modules|core[\\/]src)[\\/]/,
    tags: ['$initial'],
    priority: 3,
  }),
  group('start', ['chat', 'interface'], { tags: ['$initial'], priority: 2 }),
  group('icons', ['chat', 'interface'], { test: /[\\/]lucide-react[\\/]/, priority: 1 }),
  group('chat', ['chat'], shared(8000)),
];
