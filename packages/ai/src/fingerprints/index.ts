/** From a path below the project, with slashes, to `size:mtime`, or to `gone` for a file that git misses. */
export type Fingerprints = Record<string, string>;

/** Holds the commit in fingerprints made by git; no path can equal it. */
export const HEAD_KEY = '\0HEAD';
/** Stands under `HEAD_KEY` in fingerprints made by a snapshot. */
export const TREE_HEAD = 'tree';

/** The paths that were added, removed or given another fingerprint. */
export const changedPaths = (before: Fingerprints, after: Fingerprints): string[] =>
  Object.keys({ ...before, ...after }).filter((path) => path !== HEAD_KEY && before[path] !== after[path]);

/** Those of a repository's paths that lie in its folder `prefix`, relative to that. */
export const underPrefix = (paths: string[], prefix: string): string[] =>
  paths.filter((path) => path !== '' && path.startsWith(prefix)).map((path) => path.slice(prefix.length));

/** The paths in the output of `git status --porcelain -z`. A renamed file gives both its names. */
export function parseStatusZ(output: string, prefix: string): string[] {
  const fields = output.split('\0');
  const paths: string[] = [];
  for (let index = 0; index < fields.length; index++) {
    const status = fields[index].slice(0, 2);
    paths.push(fields[index].slice(3));
    if (status.includes('R')) paths.push(fields[++index] ?? '');
    else if (status.includes('C')) index++;
  }
  return underPrefix(paths, prefix);
}
