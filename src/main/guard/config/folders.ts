// An agent reads its project's folder without a question. A chat file may have come from anybody, so the folder that it
// names counts only where this device remembers that a person chose it.
import { readdir, readFile } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { isFromAgent, parseSetMeta, SET_FILE } from '@lumivane/core/formats';
import { getFolder } from '@lumivane/runtime';
import { readChatHeads } from '../../chat-list/index.ts';
import { currentVaultRoot } from '../../library/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';
import { deviceMemory } from './device-memory.ts';
import { diskName, earlierChats } from './levels.ts';

interface Memory {
  /** Real paths. What lies in one is chosen too, such as a working copy. */
  folders: string[];
  /** The chats that had worked on this device before it began to remember, and whose folders are not known yet. */
  earlier: string[];
}

const CHATS = join('.vibe', '.ai', 'chats');
/** Where the application makes folders for chats without a project, and phones make projects. */
const OWN_PLACES = [join('.vibe', 'files'), '.vibe-projects'];

const libraryRoot = () => currentVaultRoot() ?? getFolder('userData');
const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((each) => typeof each === 'string');

const { current, save } = deviceMemory<Memory>({
  file: 'chosen-folders.json',
  read: ({ folders, earlier }) => (isTexts(folders) && isTexts(earlier) ? { folders, earlier } : null),
  nothing: { folders: [], earlier: [] },
  first: () => ({ folders: [], earlier: earlierChats() }),
});

async function adoptEarlierFolders(library: string): Promise<void> {
  const waiting = new Set(current().earlier);
  if (waiting.size === 0) return;
  const files = await readdir(join(library, CHATS)).catch(() => []);
  const chats = files
    .map((name) => ({ file: join(library, CHATS, name), sid: diskName(`.vibe::${name.replace(/\.json$/, '')}`) }))
    .filter(({ sid }) => waiting.has(sid));
  if (chats.length === 0) return;
  const heads = await readChatHeads(chats.map((chat) => chat.file));
  const found = heads.flatMap((head) => {
    const project = head && head !== 'damaged' && head.project;
    return typeof project === 'string' && project ? realOf(project) : [];
  });
  for (const { sid } of chats) waiting.delete(sid);
  save({ folders: [...new Set([...current().folders, ...found])], earlier: [...waiting] });
}

const adoptions = new Map<string, Promise<void>>();

/** Once for each library: who has worked in a folder before is not asked about it. */
function adoptEarlier(library: string): Promise<void> {
  const adoption = adoptions.get(library) ?? adoptEarlierFolders(library);
  adoptions.set(library, adoption);
  return adoption;
}

/** Links are followed, so that none leads out of a chosen folder or of the library's own. */
export async function isChosenFolder(folder: string): Promise<boolean> {
  const library = libraryRoot();
  await adoptEarlier(library);
  const real = realOf(folder);
  const own = OWN_PLACES.map((place) => join(realOf(library), place));
  return [...current().folders, ...own].some((chosen) => isInside(real, chosen));
}

/** Whether an agent may have written the file: it lies where agents work, or came into the library through one. */
export async function isAgentsFile(path: string): Promise<boolean> {
  if (await isChosenFolder(dirname(path))) return true;
  const [set, place] = relative(realOf(libraryRoot()), realOf(path)).split(sep);
  if (!set || place !== 'sources') return false;
  const text = await readFile(join(libraryRoot(), set, SET_FILE), 'utf8').catch(() => '');
  const meta = parseSetMeta(text, set);
  return meta !== null && isFromAgent(meta, basename(path));
}

/** Call it only with what a person has chosen on this device, never with what a file of the library says. */
export function rememberFolder(folder: string): void {
  const { folders, earlier } = current();
  const real = realOf(folder);
  if (!folders.some((chosen) => isInside(real, chosen))) save({ folders: [...folders, real], earlier });
}
