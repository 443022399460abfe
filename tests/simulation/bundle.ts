import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, type Plugin } from 'vite';
import { inProject } from '../harness/project.ts';

/**
 * From the source file, seen from the project root, to the name of the file that replaces it.
 */
const standIns = {
  'packages/runtime/src/index.ts': 'runtime',
  'src/main/remote/door/server.ts': 'door',
  'src/main/remote/lines/index.ts': 'lines',
  'src/main/models/index.ts': 'models',
  'src/main/agent/tools/index.ts': 'tools',
  'src/main/agent/prompts/index.ts': 'prompts',
  'src/main/watching/index.ts': 'watching',
} as const;

/** Puts the stand-ins in the place of what a simulation can't have. */
const outermost: Plugin = {
  name: 'outermost',
  enforce: 'pre',
  async resolveId(source, importer, options) {
    if (source === 'ws') return inProject('tests/simulation/stand-ins/ws.ts');
    if (!importer || importer.includes('/simulation/stand-ins/')) return null;
    // Resolved first and compared by full path, so it doesn't matter how an import spells the
    // file. Without `skipSelf` this hook would call itself again.
    const found = await this.resolve(source, importer, { ...options, skipSelf: true });
    const name = Object.entries(standIns).find(([file]) => found?.id === inProject(file))?.[1];
    return name ? inProject(`tests/simulation/stand-ins/${name}.ts`) : null;
  },
};

/** Nobody looks at the pages. */
const unseen: Plugin = {
  name: 'unseen',
  enforce: 'pre',
  // `packages/ui/src/Button.tsx` would become empty, `packages/ui/src/lazy.tsx` would not. Names
  // imported from an emptied module are undefined, thanks to `shimMissingExports` below.
  load: (id) => (/\.css$|\/packages\/ui\/.*(?<!\/(?:Underway|lazy))\.tsx$/.test(id) ? 'export {}' : null),
};

/** What modules find beside themselves, they still find beside their sources. */
const places: Plugin = {
  name: 'places',
  enforce: 'pre',
  transform(code, id) {
    if (!code.includes('import.meta.') || id.includes('node_modules')) return null;
    // An id may carry a query, as in `a.ts?raw`, which is no part of the path.
    const file = id.split('?')[0]!;
    const known = { url: pathToFileURL(file).href, filename: file, dirname: dirname(file) };
    return code.replace(/\bimport\.meta\.(url|filename|dirname)\b/g, (_, name: keyof typeof known) =>
      JSON.stringify(known[name]),
    );
  },
};

export async function bundle(entry: string, isPage: boolean): Promise<string> {
  // No config file is read, so the alias and the constant must be given here. With `ssr`, packages
  // stay outside the bundle unless `noExternal` names them.
  const result = await build({
    configFile: false,
    root: inProject('.'),
    logLevel: 'error',
    publicDir: false,
    plugins: [places, isPage ? unseen : outermost],
    define: { 'import.meta.env.LUMIVANE_BUILD': '""' },
    resolve: { alias: { '#english': inProject('packages/core/src/i18n/en/index.ts') } },
    ...(!isPage && { ssr: { noExternal: ['nanoid', 'typebox', 'yaml', /^@earendil-works/] } }),
    build: {
      ssr: !isPage,
      write: false,
      minify: false,
      target: 'esnext',
      rolldownOptions: {
        input: inProject(entry),
        preserveEntrySignatures: 'strict',
        shimMissingExports: true,
        checks: { ineffectiveChunkOptimization: false },
        output: { format: 'cjs', codeSplitting: false },
      },
    },
  });
  // Vite may answer with one result or a list. Without code splitting there is a single chunk, and
  // assets are passed over.
  const { output } = [result].flat()[0] as { output: { type: string; code?: string }[] };
  return output.find(({ type }) => type === 'chunk')!.code!;
}
