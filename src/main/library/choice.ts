import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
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

/** Whoever takes the folder beside their library, as after unpacking a backup, would find an empty shelf. */
export async function askWhichLibrary(window: AppWindow | null, folder: string): Promise<string | undefined> {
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
