import { contains, foldPath, normalizeAbsPath } from '../paths.ts';
import { invocationsOf, wordSet } from './facts.ts';

const REMOVERS = wordSet('rm rmdir remove-item del ri rd erase');
const EVERYTHING = /^(\.?\*|(\/\/?|~\/?)\*|\$(HOME|\{HOME\})(\/?\*|\/)?)$/;
const OWN_HOME = /^(~|\$HOME|\$\{HOME\})(?=[/\\]|$)/;
/** The folder in which the command runs, for which we take the project. */
const CURRENT = /^\$(PWD|\{PWD\})(?=[/\\]|$)/;

interface Folders {
  root: string;
  home: string;
  windows: boolean;
}

function isVital(arg: string, { root, home, windows }: Folders): boolean {
  if (EVERYTHING.test(arg)) return true;
  const written = arg
    .replace(/[/\\]\*$/, '/')
    .replace(OWN_HOME, () => home)
    .replace(CURRENT, '.');
  // Git's bash writes a drive so.
  const target = windows ? written.replace(/^\/([a-z])(?=\/|$)/i, '$1:') : written;
  if (/^[a-z]:$/i.test(target)) return true;
  const path = normalizeAbsPath(target, root, windows);
  if (path === null) return false;
  if (/^([a-z]:)?\/[^/]*$/.test(path)) return true;
  return [home, root].some((folder) =>
    contains(foldPath(path), foldPath(normalizeAbsPath(folder, '/', windows) ?? '/')),
  );
}

/** Whether a command removes the home folder, the project, a folder above them or a top-level folder. */
export function dangerousRemoval(
  command: string,
  root = '/home/user/project',
  home = '/home/user',
  windows = false,
): boolean {
  return invocationsOf(command, windows).invocations.some(({ readings }) =>
    readings.some(
      ([name = '', ...args]) =>
        REMOVERS.has(name) && args.some((arg) => !arg.startsWith('-') && isVital(arg, { root, home, windows })),
    ),
  );
}
