import { realpathSync } from 'node:fs';
import { dirname, resolve, sep } from 'node:path';
import { type Command, pathsOfCommands, REFUSALS } from '@lumivane/core/music';
import { type Context, refusal } from '../engine/index.ts';

/** Where a path really leads, also when its last parts don't exist yet. */
function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    const folder = dirname(path);
    return folder === path ? path : resolve(realPathOf(folder), path.slice(folder.length).replace(/^[\\/]/, ''));
  }
}

export function leadsInto(folder: string, path: string): boolean {
  const root = realPathOf(folder);
  const target = realPathOf(resolve(folder, path));
  return target === root || target.startsWith(root.endsWith(sep) ? root : root + sep);
}

/** An agent names only files of the project and of the sound library, wherever in a command the path stands. */
export function checkAgentPaths(
  commands: readonly Command[],
  folder: string,
  { options: { libraryRoot } }: Pick<Context, 'options'>,
): void {
  const refused = pathsOfCommands(commands).find(
    (path) => !leadsInto(folder, path) && !(libraryRoot && leadsInto(libraryRoot, resolve(folder, path))),
  );
  if (refused !== undefined)
    throw refusal(
      REFUSALS.pathRefused,
      `要在工程文件夹或音源库里：${refused}`,
      `This must be inside the project folder or the sound library: ${refused}`,
    );
}
