import type { Sources } from './borders.ts';

export interface Manifest {
  dependencies?: Record<string, string>;
  /** What its host lends it. */
  peerDependencies?: Record<string, string>;
  devDependencies?: Record<string, string>;
}

/** `from '…'` at the end of a statement, which may have begun lines before, `import '…'` and `import('…')`. */
const OUTSIDE =
  /(?:^(?:import|export|\}) .*?\bfrom |^import |(?<!\.)\bimport\()'((?:@[\w.-]+\/)?[\w-][\w.-]*)(?:\/[^']*)?'/gm;

const TESTING = /^(?:tests|bench|scripts)\/|\.test\.tsx?$|\/fake-[\w-]+\.ts$/;

/**
 * Every use of an outside package that the folder's own `package.json` does not declare. What is under `src` belongs to
 * the project's. Tests and scripts may use what any of them declares. Manifests stand under their folder's path.
 */
export function undeclaredPackages(sources: Sources, manifests: ReadonlyMap<string, Manifest>): string[] {
  const all = manifests
    .values()
    .flatMap(({ dependencies, devDependencies }) => [
      ...Object.keys(dependencies ?? {}),
      ...Object.keys(devDependencies ?? {}),
    ]);
  const known = new Set(all);
  const faults = new Set<string>();
  for (const [file, text] of sources) {
    const folder = file.split('/').slice(0, 2).join('/');
    const owner = manifests.has(folder) ? folder : '';
    const { dependencies, peerDependencies } = manifests.get(owner) ?? {};
    const declared = { ...dependencies, ...peerDependencies };
    for (const [, name = ''] of text.matchAll(OUTSIDE)) {
      if (name.startsWith('@lumivane/') || Object.hasOwn(declared, name)) continue;
      if (!(TESTING.test(file) && known.has(name))) faults.add(`${file}: ${owner || '.'}/package.json lacks ${name}`);
    }
  }
  return [...faults];
}
