import { tx } from '@lumivane/core/i18n';

export interface CountedFile {
  path: string;
  added?: number;
  removed?: number;
}

export interface RepoGroup<File extends CountedFile = CountedFile> {
  root: string;
  name: string;
  files: File[];
  added: number;
  removed: number;
  /** Whether any file brought counts. */
  counted: boolean;
}

const comparable = (path: string): string => path.replaceAll('\\', '/').replace(/\/+$/, '');
const folderOf = (path: string): string => (path.includes('/') ? path.slice(0, path.lastIndexOf('/')) : path);
const contains = (root: string, path: string): boolean => path === root || path.startsWith(`${root}/`);

export const isCounted = ({ added, removed }: CountedFile): boolean => added !== undefined || removed !== undefined;

/** The folder of a subagent's working copy is named by an id alone. */
function groupName(root: string): string {
  const [, name, id] = /([^/]+)\/\.lumivane\/worktrees\/([^/]+)$/.exec(root) ?? [];
  return name && id ? tx('{name} 的工作副本 {id}', { name, id }) : root.slice(root.lastIndexOf('/') + 1) || '/';
}

/** Each file goes to the innermost repository that holds it, or else to its own folder. */
export function groupByRepo<File extends CountedFile>(
  files: readonly File[],
  repoRoots: readonly string[],
): RepoGroup<File>[] {
  const roots = repoRoots.map(comparable).sort((a, b) => b.length - a.length);
  const byRoot = Map.groupBy(files, (file) => {
    const path = comparable(file.path);
    return roots.find((root) => contains(root, path)) ?? folderOf(path);
  });
  return [...byRoot].map(([root, own]) => ({
    root,
    name: groupName(root),
    files: own,
    added: own.reduce((sum, { added = 0 }) => sum + added, 0),
    removed: own.reduce((sum, { removed = 0 }) => sum + removed, 0),
    counted: own.some(isCounted),
  }));
}

/** The project and the folders in it that lie above one of the paths: any of them may be a repository. */
export function foldersAbove(project: string, paths: readonly string[]): string[] {
  const root = comparable(project);
  const folders = new Set([root]);
  for (const path of paths) {
    for (
      let folder = folderOf(comparable(path));
      contains(root, folder) && !folders.has(folder);
      folder = folderOf(folder)
    ) {
      folders.add(folder);
    }
  }
  return [...folders].sort();
}

/** A folder that was made for a new file is reported as changed, too. */
export function withoutFolders<File extends CountedFile>(files: readonly File[]): File[] {
  const folders = new Set(
    foldersAbove(
      '',
      files.map(({ path }) => `/${path}`),
    ),
  );
  return files.filter(({ path }) => !folders.has(comparable(`/${path}`)));
}
