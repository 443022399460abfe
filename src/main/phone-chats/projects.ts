/*
 * Decides whether a folder that a phone names counts as a project for a chat. An exact match in
 * either lookup is enough; otherwise the folder has to lie inside one of three roots, both as
 * written and after links are resolved.
 */
import { realpath } from 'node:fs/promises';
import { isAbsolute, join, resolve, sep } from 'node:path';

export interface ProjectPorts {
  /** Where this library's chats work. */
  known(root: string): Promise<Set<string>>;
  browsed(device: string, folder: string): Promise<boolean>;
  /** Where new projects are made. */
  projectsRoot(): string;
}

const isCleanProjectPath = (path: string) => isAbsolute(path) && resolve(path) === path;

/**
 * The separator keeps siblings apart: '/a/bc' is not inside '/a/b'. A root such as '/' already
 * ends with one.
 */
export const pathInside = (path: string, root: string): boolean =>
  path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);

const realOf = (path: string) => realpath(path).catch(() => path);

/** Whether a phone may name a folder as the project of a chat. */
export async function knownRemoteProject(
  project: string,
  device: string,
  library: string,
  { known, browsed, projectsRoot }: ProjectPorts,
): Promise<boolean> {
  if (!isCleanProjectPath(project)) return false;
  if ((await known(library)).has(project) || (await browsed(device, project))) return true;
  const real = await realOf(project);
  for (const root of [join(library, '.vibe-projects'), join(library, '.vibe', 'files'), projectsRoot()])
    if (pathInside(project, root) && (pathInside(real, root) || pathInside(real, await realOf(root)))) return true;
  return false;
}
