// What checkpoints and diffs leave out.
import { readFileSync } from 'node:fs';
import { isSecretPath, setExtraProtected } from '@lumivane/ai/guard';
import { hubPath } from '../folder/index.ts';

const segmentsOf = (path: string) => path.split(/[\\/]/).filter(Boolean);

/** Git's folders, our own at a repository's top, and the temporary files of a restore. */
export function isNeverPath(path: string): boolean {
  const segments = segmentsOf(path);
  return segments.includes('.git') || segments[0] === '.lumivane' || /\.lumivane-tmp-\d+$/.test(segments.at(-1) ?? '');
}

export const skipPath = (path: string): boolean => isNeverPath(path) || isSecretPath(path);

/** From now on the names in the user's `protect.txt` count as secrets too, for every engine. */
export function protectNamed(): void {
  try {
    setExtraProtected(readFileSync(hubPath('protect.txt'), 'utf8').split('\n'));
  } catch {}
}
