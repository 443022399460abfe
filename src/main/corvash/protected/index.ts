// What checkpoints and diffs leave out.
import { isSecretPath } from '@lumivane/ai/guard';

const segmentsOf = (path: string) => path.split(/[\\/]/).filter(Boolean);

/** Git's folders, our own at a repository's top, and the temporary files of a restore. */
export function isNeverPath(path: string): boolean {
  const segments = segmentsOf(path);
  return segments.includes('.git') || segments[0] === '.lumivane' || /\.lumivane-tmp-\d+$/.test(segments.at(-1) ?? '');
}

export const skipPath = (path: string): boolean => isNeverPath(path) || isSecretPath(path);
