import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { inOrder, makeFolder } from '../save/index.ts';
import { assertSourceDest } from './source-destination.ts';

const picked = new Set<string>();

/** Lets pages copy a file that the user has just picked. */
export const allowCopy = (path: string): void => void picked.add(path);

/** Copies a picked file into the library without its bytes passing through the page. False where something stands there. */
export async function copyIn(source: string, destination: string, place: (path: string) => string): Promise<boolean> {
  if (!picked.has(source)) throw new Error(tx('只能导入刚选的文件'));
  const [root, target] = [place(''), place(destination)];
  if (target === root) throw new Error(tx('路径越界：{rel}', { rel: destination }));
  await assertSourceDest(root, destination);
  return inOrder([target], async ({ copy }) => {
    if (existsSync(target)) return false;
    await makeFolder(dirname(target));
    await copy(source, target);
    return true;
  });
}
