// Claude Code sends a folder's instruction files to the model unasked, with all that they link to or import.
import { dirname, extname, join, resolve, sep } from 'node:path';
import { namesIn, readRegularNow, statOf } from '../../regular-files/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';
import { isSecretRel } from '../guards/index.ts';
import { reachedFiles } from '../mentions/index.ts';

const NAMES = ['CLAUDE.md', 'CLAUDE.local.md', 'AGENTS.md', '.claude/CLAUDE.md'];
const MAX_BYTES = 1_000_000;
/** Of files and imports together. What can't be looked through within it is left out whole. */
const MAX_STEPS = 5000;

const foldersUp = (folder: string): string[] =>
  dirname(folder) === folder ? [folder] : [folder, ...foldersUp(dirname(folder))];

/** The instruction files and imports of these folders that are secrets in truth. */
function leaksIn(folders: string[], root: string): string[] {
  const leaks: string[] = [];
  const seen = new Set<string>();
  let steps = 0;

  function visit(path: string): void {
    const info = !seen.has(path) && statOf(path);
    if (!info) return;
    seen.add(path);
    const real = realOf(path);
    const isOwn = isInside(real, root);
    // People do link their instructions to a text elsewhere.
    const isSecret = isSecretRel(real, root) || (!isOwn && extname(real) !== '.md');
    if (++steps > MAX_STEPS) leaks.push(path);
    else if (info.isDirectory()) for (const name of (isOwn && namesIn(real)) || []) visit(join(real, name));
    else if (isSecret || info.size > MAX_BYTES) leaks.push(path);
    else {
      const text = readRegularNow(path)?.toString() ?? '';
      steps += text.split('@').length;
      if (steps > MAX_STEPS) return void leaks.push(path);
      const imports = [...new Set([path, real])].flatMap((file) => reachedFiles(text, dirname(file), Infinity));
      for (const file of imports) if (isInside(file, root)) visit(file);
    }
  }

  for (const folder of folders) for (const name of [...NAMES, '.claude/rules']) visit(join(folder, name));
  return leaks;
}

/** `text` is the turn's message: a file that it mentions brings the instructions of its folder. */
export function guardInstructions(folder: string, text: string) {
  const root = realOf(folder);
  const subfoldersTo = (files: string[]) =>
    [...new Set(files.map(dirname).flatMap(foldersUp))].filter((each) => each !== root && isInside(each, root));
  const excluded = leaksIn([...foldersUp(root), ...subfoldersTo(reachedFiles(text, root))], root);
  const leaksWith = (files: string[]) => leaksIn(subfoldersTo(files), root).filter((path) => !excluded.includes(path));
  // The setting takes wildcards and knows no escape.
  const patterns = [...new Set(excluded.flatMap((path) => [path, realOf(path)]))].map((path) =>
    path.replaceAll(sep, '/').replace(/[*[\]{}()!+@|\\]/g, '?'),
  );
  return {
    excludes: patterns.flatMap((pattern) => [pattern, `${pattern}/**`]),
    /** What reading these files would let out. */
    leaksOfFiles: (files: string[]) =>
      leaksWith(files.map((file) => resolve(root, file)).flatMap((file) => [file, realOf(file)])),
    leaksOfMessage: (message: string) => leaksWith(reachedFiles(message, root)),
  };
}
