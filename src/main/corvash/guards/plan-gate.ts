import { homedir } from 'node:os';
import { resolve } from 'node:path';
import {
  asText,
  filesNamedBy,
  globMatchesSecret,
  isProtectedPath,
  isSecretDirSelf,
  isSecretPath,
  NO_RULES,
  normalizePerm,
  permDecide,
} from '@lumivane/ai/guard';
import { mt } from '@lumivane/core/i18n';
import { isInside, realOf, relativePath } from '../../workspace/index.ts';
import type { KvDeps } from '../adapter/index.ts';

/** Judged from the root, so that a project inside a secret folder is not secret as a whole. */
export function isSecretRel(path: string, root: string): boolean {
  const absolute = resolve(root, path);
  const judged = isInside(absolute, root) ? relativePath(root, absolute) : absolute;
  return isSecretPath(judged) || isSecretDirSelf(judged);
}

/** A scan of the words, in which nothing is expanded. It errs on the side of asking. */
export function touchesProtected(command: string, root: string): boolean {
  const isSecret = (word: string) => word !== '' && (isSecretRel(word, root) || globMatchesSecret(word));
  return command.split(/[\s;|&<>()]+/).some((piece) => {
    const word = piece.replace(/^["']|["']$/g, '');
    if (word === '') return false;
    if (word.startsWith('-')) return word.includes('=') && isSecret(word.slice(word.indexOf('=') + 1));
    return [resolve(root, word), word].some(isProtectedPath) || [word, ...word.split(/[:=]/).slice(1)].some(isSecret);
  });
}

/** The engine's own text names a tool that the shells don't have. */
const planRefusal = () =>
  mt(
    '现在是只读的计划档：只能读文件、搜索、运行只读命令，不能改任何东西。把方案写出来告诉用户，等用户切换档位后再动手。',
    'Plan mode is read-only: you may read files, search and run read-only commands, but must not change anything. Write out your plan for the user and wait until they switch modes before making changes.',
  );

/** Makes paths real, keeps the level `plan` read-only without any card, and has secrets confirmed at every level. */
export function planGate(deps: Pick<KvDeps, 'check' | 'getPerm' | 'disk'>, folder: string): KvDeps['check'] {
  const root = realOf(folder);
  const home = homedir();
  const surroundings = { root, home, windows: process.platform === 'win32', disk: deps.disk };
  const reachesSecret = (command: string) =>
    touchesProtected(command, root) || filesNamedBy(command, surroundings).some((file) => isSecretRel(file, root));

  return async (sid, { tool, input = {} }, card, signal, options) => {
    // Joined to the root, a path in the home folder would pass for one of the project.
    const named = asText(input.path).replace(/^~(?=$|[\\/])/, () => home);
    const path = named && realOf(resolve(root, named));
    const call = { tool, input: path ? { ...input, path } : input };

    if (normalizePerm(deps.getPerm(sid)) === 'plan') {
      const verdict = permDecide({ ...surroundings, mode: 'plan', rules: NO_RULES, call });
      const isSecret = verdict.action === 'ask' && verdict.reason === 'secret';
      if (verdict.action !== 'allow' && !isSecret) throw new Error(planRefusal());
    }
    const hard = (tool === 'bash' && reachesSecret(asText(input.command))) || (path !== '' && isSecretRel(path, root));
    return hard
      ? deps.check(sid, call, { ...card, hard }, signal, { ...options, root, confirm: true })
      : deps.check(sid, call, card, signal, { ...options, root });
  };
}
