import { execSync } from 'node:child_process';
import { folderWith } from '../harness/folder.ts';

export const shell = (cwd: string, command: string): string => execSync(command, { cwd, encoding: 'utf8' }).trim();

/** A real repository whose one commit, on `main`, holds these files. */
export function repositoryWith(files: Record<string, string>): string {
  const top = folderWith(files);
  shell(top, 'git init -q -b main && git config user.name Test && git config user.email test@example.com');
  shell(top, 'git add . && git commit -qm first');
  return top;
}
