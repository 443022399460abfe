interface Locked {
  os?: string | string[];
  cpu?: string | string[];
  optionalDependencies?: Record<string, string>;
  hasInstallScript?: boolean;
}

/** Where the application is to run. */
const systems = ['linux', 'darwin', 'win32'].flatMap((os) => ['x64', 'arm64'].map((cpu) => ({ os, cpu })));

/** Parts of the bundler that one system alone needs: a watcher, and a look at when a process began. */
const forOneSystem = ['fsevents', 'napi-windows-process-start-time'];

type System = (typeof systems)[number];

const runsOn = ({ os = [], cpu = [] }: Locked, system: System) =>
  [os].flat().includes(system.os) && [cpu].flat().includes(system.cpu);

/** The package that another one finds by this name. */
function resolve(packages: Record<string, Locked>, from: string, name: string): Locked | undefined {
  for (let folder = from; ; folder = folder.replace(/(?:^|\/)node_modules\/(?:@[^/]+\/)?[^/]+$/, '')) {
    const found = packages[`${folder && `${folder}/`}node_modules/${name}`];
    if (found || !folder.includes('node_modules')) return found ?? packages[`node_modules/${name}`];
  }
}

/**
 * Packages with machine code that lack a build for some system, where an installation would fail or leave them useless,
 * and those that run scripts then, which may fetch what some system lacks. `filesIn` gives the names in a package's folder.
 */
export function missingBuilds(
  packages: Record<string, Locked>,
  allowScripts: Record<string, boolean>,
  filesIn: (folder: string) => string[],
): string[] {
  return Object.entries(packages).flatMap(([path, locked]) => {
    const name = path.split('node_modules/').at(-1)!;
    const faults: string[] = [];
    const needs = systems.filter((system) => !locked.os || runsOn(locked, system));
    const expect = (has: (system: System) => boolean) => {
      const missing = needs.filter((system) => !has(system)).map(({ os, cpu }) => `${os}-${cpu}`);
      if (missing.length > 0) faults.push(`${name || 'package.json'}: no build for ${missing.join(', ')}`);
    };
    const parts = Object.keys(locked.optionalDependencies ?? {})
      .filter((part) => !forOneSystem.includes(part))
      .map((part) => resolve(packages, path, part));
    if (parts.some((part) => part?.os)) expect((system) => parts.some((part) => part && runsOn(part, system)));
    if (!path.includes('node_modules/')) return faults;
    if (locked.hasInstallScript && allowScripts[name] !== false)
      faults.push(`${name}: fetches or builds something at its installation unless "allowScripts" forbids it`);
    const files = locked.os ? [] : filesIn(path);
    const builds = [...files.filter((file) => file.endsWith('.node')), ...filesIn(`${path}/prebuilds`)];
    if (!locked.os && (builds.length > 0 || files.includes('binding.gyp')))
      expect(({ os, cpu }) => builds.some((build) => build.includes(`${os}-${cpu}`)));
    return faults;
  });
}
