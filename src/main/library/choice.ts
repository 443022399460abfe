import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, relative } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, showMessage } from '@lumivane/runtime';
import { namesIn } from '../regular-files/index.ts';
import { hasSets } from './roots.ts';

/** The library around or in a folder that has no collections of its own. */
export function libraryNear(folder: string): { library: string; isAround: boolean } | undefined {
  if (existsSync(join(folder, '.set.json'))) return { library: dirname(folder), isAround: true };
  if (hasSets(folder)) return undefined;
  const inside = (namesIn(folder) ?? []).filter((name) => !name.startsWith('.')).map((name) => join(folder, name));
  const library = inside.find(hasSets);
  return library === undefined ? undefined : { library, isAround: false };
}

/** Whether the home folder would be in this library, with all programs' settings and secrets. */
function holdsHome(folder: string): boolean {
  const rest = relative(folder, homedir());
  return !isAbsolute(rest) && !rest.startsWith('..') && !hasSets(folder);
}

/** In the system's dialog, "OK" takes the folder that is shown, which at first is the home folder. */
async function askAboutHome(window: AppWindow | null, folder: string): Promise<string | undefined> {
  const name = basename(folder) || folder;
  const answer = await showMessage(window, {
    message: tx('「{name}」里还有你的其他文件和各个程序的设置', { name }),
    detail: tx('用作书库的话，同步和备份会把它们全部带走。'),
    buttons: [tx('在里面新建文件夹「{name}」', { name: 'Lumivane' }), tx('仍用「{name}」', { name }), tx('取消')],
  });
  if (answer !== 0) return [undefined, folder][answer];
  const inside = join(folder, 'Lumivane');
  await mkdir(inside, { recursive: true });
  return inside;
}

/** Whoever takes the folder beside their library, as after unpacking a backup, would find an empty shelf. */
async function askAboutNear(window: AppWindow | null, folder: string): Promise<string | undefined> {
  const near = libraryNear(folder);
  if (!near) return folder;
  const [name, library] = [basename(folder), basename(near.library)];
  const answer = await showMessage(window, {
    message: near.isAround
      ? tx('「{name}」是一个集合，它的书库是外面的文件夹「{library}」', { name, library })
      : tx('「{name}」里没有集合，书库在里面的文件夹「{library}」', { name, library }),
    buttons: [tx('打开「{name}」', { name: library }), tx('仍用「{name}」', { name }), tx('取消')],
  });
  return [near.library, folder][answer];
}

/** The folder that becomes the library once the user has seen what speaks against the chosen one; none if they leave it. */
export async function askWhichLibrary(window: AppWindow | null, folder: string): Promise<string | undefined> {
  const chosen = await askAboutNear(window, folder);
  return chosen !== undefined && holdsHome(chosen) ? askAboutHome(window, chosen) : chosen;
}
