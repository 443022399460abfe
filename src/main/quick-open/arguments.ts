import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { isQuickPath } from './kinds.ts';

/** The files that a command line names and that can be opened on their own, each once. */
export function filesFromArgv(args: readonly string[], folder = process.cwd()): string[] {
  const paths = args
    .filter((argument) => argument !== '' && !argument.startsWith('-') && isQuickPath(argument))
    .map((argument) => resolve(folder, argument));
  return [...new Set(paths)].filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false);
}
