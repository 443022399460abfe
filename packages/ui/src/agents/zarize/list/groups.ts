import { tx } from '@lumivane/core/i18n';
import { folderName } from '@lumivane/core/projects';
import { chosenProject, type Project } from './projects.ts';
import type { ChatEntry } from './reader.ts';

export interface ChatGroup {
  /** The kind, or for a project its path. */
  id: string;
  kind: 'pinned' | 'project' | 'everyday' | 'archived';
  /** A project's name. */
  name?: string;
  chats: ChatEntry[];
}

/** In place of a project's path, for the chats without a project. */
export const EVERYDAY = 'everyday';

function namesOf(projects: Project[]): (path: string) => string {
  const names = new Map(projects.map(({ path, name }) => [path, name]));
  return (path) => names.get(path) ?? folderName(path);
}

/** What the list can be narrowed to: the projects by their paths, with their names, and `EVERYDAY`. */
export function chatScopes(chats: ChatEntry[], projects: Project[]): Map<string, string> {
  const nameOf = namesOf(projects);
  const paths = new Set([...chats.flatMap((chat) => chosenProject(chat) ?? []), ...projects.map(({ path }) => path)]);
  const scopes = new Map([...paths].map((path) => [path, nameOf(path)]));
  return chats.every(chosenProject) ? scopes : scopes.set(EVERYDAY, tx('日常聊天'));
}

interface Wanted {
  query?: string;
  /** The chats in whose messages the words were found. */
  said?: ReadonlyMap<string, string>;
  /** One of `chatScopes`. */
  scope?: string;
}

/**
 * Sorts chats, which come newest first, into the sidebar's groups: the pinned ones, one group per project, those without
 * one, the archived ones. Projects that were worked in last come first. A search leaves only groups with a match.
 */
export function groupChats(
  chats: ChatEntry[],
  projects: Project[],
  { query = '', said = new Map(), scope }: Wanted = {},
): ChatGroup[] {
  const nameOf = namesOf(projects);
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const plain = (kind: ChatGroup['kind']): ChatGroup => ({ id: kind, kind, chats: [] });
  const [pinned, everyday, archived] = [plain('pinned'), plain('everyday'), plain('archived')];
  const byProject = new Map<string, ChatGroup>();
  const groupOf = (path: string): ChatGroup => {
    const group = byProject.get(path) ?? { id: path, kind: 'project', name: nameOf(path), chats: [] };
    byProject.set(path, group);
    return group;
  };

  for (const chat of chats) {
    const project = chosenProject(chat);
    if (scope && scope !== (project ?? EVERYDAY)) continue;
    const searched = () => `${chat.title} ${chat.opening ?? ''} ${project ? nameOf(project) : ''}`.toLowerCase();
    if (!said.has(chat.id) && !words.every((word) => searched().includes(word))) continue;
    (chat.archived ? archived : chat.pinned ? pinned : project ? groupOf(project) : everyday).chats.push(chat);
  }
  if (words.length === 0) for (const { path } of projects) if (!scope || scope === path) groupOf(path);
  return [pinned, ...byProject.values(), everyday, archived].filter(
    ({ kind, chats }) => kind === 'project' || chats.length > 0,
  );
}

/** The chats of the title menu. */
export function recentChats(chats: ChatEntry[], most = 15): ChatEntry[] {
  const current = chats.filter(({ archived }) => !archived);
  return [...current.filter(({ pinned }) => pinned), ...current.filter(({ pinned }) => !pinned)].slice(0, most);
}
