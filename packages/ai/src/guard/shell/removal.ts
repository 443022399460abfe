import { contains, normalizeAbsPath } from '../paths.ts';
import { invocationsOf, wordSet } from './facts.ts';

const REMOVERS = wordSet('rm rmdir remove-item del');
const EVERYTHING = /^(\.?\*|(\/\/?|~\/?)\*|\$(HOME|\{HOME\})(\/?\*|\/)?)$/;

function isVital(arg: string, root?: string, home?: string): boolean {
  if (EVERYTHING.test(arg)) return true;
  const target = arg.replace(/[/\\]\*$/, '/').replace(/^(~|\$HOME|\$\{HOME\})(?=[/\\]|$)/, () => home ?? '/home/user');
  if (/^[a-z]:$/i.test(target)) return true;
  const path = normalizeAbsPath(target, root ?? '/home/user/project');
  if (path === null) return false;
  if (/^([a-z]:)?\/[^/]*$/.test(path)) return true;
  return [home ?? '/home/user', root ?? '/home/user/project'].some((folder) =>
    contains(path, normalizeAbsPath(folder, '/') ?? '/'),
  );
}

/** Whether a command removes the home folder, the project, a folder above them or a top-level folder. */
export function dangerousRemoval(command: string, root?: string, home?: string): boolean {
  return invocationsOf(command).invocations.some(({ readings }) =>
    readings.some(
      ([name = '', ...args]) =>
        REMOVERS.has(name) && args.some((arg) => !arg.startsWith('-') && isVital(arg, root, home)),
    ),
  );
}
