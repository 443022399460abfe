import { tx } from '@lumivane/core/i18n';
import type { VaultFS } from '@lumivane/core/library';
import { folderName, isQuickFolder } from '@lumivane/core/projects';

export interface Project {
  /** Absolute. */
  path: string;
  name: string;
  /** While it is being cloned: the job's id, and the address without credentials. */
  cloning?: string;
  url?: string;
}

export const PROJECTS_FILE = '.vibe/projects.json';
const MOST_TRIES = 5;

const WORKING_COPY = /[\\/]\.lumivane[\\/]worktrees[\\/]kvr-[^\\/]+/;

/** The folder that the user has chosen for a chat, which may work in a copy of it; none for an everyday chat. */
export const chosenProject = ({ project }: { project?: string }): string | undefined =>
  project && !isQuickFolder(project) ? project.replace(WORKING_COPY, '') : undefined;

type Stored = (Partial<Project> | null)[];

function parse(text: string | null): Stored | undefined {
  try {
    const stored: unknown = JSON.parse(text ?? '[]');
    return Array.isArray(stored) ? stored : undefined;
  } catch {
    return undefined;
  }
}

export async function readProjects(fs: VaultFS): Promise<Project[]> {
  const stored = parse(await fs.readText(PROJECTS_FILE).catch(() => null)) ?? [];
  return stored.flatMap((each) => {
    if (typeof each?.path !== 'string') return [];
    return { ...each, path: each.path, name: (typeof each.name === 'string' && each.name) || folderName(each.path) };
  });
}

/** Applies the change to the list as it is stored at that moment, and keeps what this version does not know. */
async function changeProjects(fs: VaultFS, change: (stored: Stored) => Stored): Promise<void> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const text = await fs.readText(PROJECTS_FILE);
    const stored = parse(text);
    if (!stored) await fs.writeText(`${PROJECTS_FILE}.unreadable-${Date.now()}`, text ?? '');
    const changed = change(stored ?? []);
    if (changed === stored) return;
    if ((await fs.writeText(PROJECTS_FILE, `${JSON.stringify(changed, null, 2)}\n`, text)) !== false) return;
  }
  throw new Error(tx('项目列表没能保存，请再试一次'));
}

export const addProject = (fs: VaultFS, path: string): Promise<void> =>
  changeProjects(fs, (stored) =>
    stored.some((each) => each?.path === path) ? stored : [{ path, name: folderName(path) }, ...stored],
  );

/** Marks a listed project as being cloned; without `clone` it is an ordinary one again. */
export const markCloning = (fs: VaultFS, path: string, clone?: Pick<Project, 'cloning' | 'url'>): Promise<void> =>
  changeProjects(fs, (stored) =>
    stored.some((each) => each?.path === path && each.cloning !== clone?.cloning)
      ? stored.map((each) => (each?.path === path ? { ...each, cloning: clone?.cloning, url: clone?.url } : each))
      : stored,
  );

export const removeProject = (fs: VaultFS, path: string): Promise<void> =>
  changeProjects(fs, (stored) => stored.filter((each) => each?.path !== path));
