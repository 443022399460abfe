import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { isSecretPath } from '@lumivane/ai/guard';
import type { ShellCaps, ShellId } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { statOf } from '../../regular-files/index.ts';
import { isInside, reallyInside, realOf, relativePath } from '../../workspace/index.ts';
import { expandSlash, recallCommands } from '../commands/index.ts';

const MOST_FILES = 20;
/** Nothing longer can be a path. */
const MENTION = /(?<!\S)@(?:"([^"]{1,4096})"|([^\s@]{1,4096}))/g;
const TRAILING = /(?<![，。；：！？、,.;:!?)）\]】"'`])[，。；：！？、,.;:!?)）\]】"'`]+$/;
const CUT_MARK = /[，。；：！？、（）【】"'`]/;

/** A name may run into the sentence around it, or bear a line's number. */
function readingsOf(word: string): string[] {
  const names = [word, word.replace(TRAILING, ''), word.split(CUT_MARK)[0]!.replace(TRAILING, '')];
  return [...new Set([...names, ...names.map((name) => name.replace(/:\d+(?:[-:]\d+)?$/, ''))])];
}

/** The project's files that a message names with `@`, relative to the root. */
function mentionedFiles(text: string, root: string): string[] {
  const files = new Set<string>();
  for (const [, quoted, word = ''] of text.matchAll(MENTION)) {
    const paths = (quoted ? [quoted] : readingsOf(word)).map((name) => resolve(root, name));
    const file = paths.find((path) => isInside(path, resolve(root)) && statOf(path)?.isFile());
    if (file && files.add(relativePath(root, file)).size === MOST_FILES) break;
  }
  return [...files];
}

const ANY_MENTION = /(?<!\w)@(?=(?:"([^"]{1,4096})"|((?:\\ |\S){1,4096})))/g;

/** The absolute paths that a shell may take one mention for. */
function placesOf(quoted: string | undefined, word: string, base: string): string[] {
  const bare = [word, word.split(/[@\\]/)[0]!, word.replaceAll('\\ ', ' '), word.replace(/(?<!\W)\W+$/, '')];
  const names = (quoted ? [quoted] : bare.flatMap(readingsOf)).flatMap((name) => [name, name.split('#')[0]!]);
  const paths = [...new Set(names)].map((name) => resolve(base, name.trim().replace(/^~(?=[\\/])/, homedir)));
  // To look at a network path would sign in to its server.
  return paths.filter((path) => !path.startsWith('\\\\') || isInside(path, base));
}

/**
 * The absolute paths of all files that a shell may attach by itself for a text. It reads mentions more freely than we
 * do: outside the project too, after any punctuation, and with a range such as `#L3-9`.
 */
export function reachedFiles(text: string, base: string, most = 100): string[] {
  const files = new Set<string>();
  for (const [, quoted, word = ''] of text.matchAll(ANY_MENTION)) {
    for (const path of placesOf(quoted, word, base))
      if (statOf(path)?.isFile() && files.add(path).size === most) return [...files];
  }
  return [...files];
}

const isSecretIn = (root: string, path: string) => isSecretPath(isInside(path, root) ? relativePath(root, path) : path);

/** Whether a file, or what it links to, is a secret one. */
export const leadsToSecret = (path: string, root: string): boolean =>
  isSecretIn(root, path) || isSecretIn(realOf(root), realOf(path));

/** Whether an agent's own tools would have to ask before they read it. */
const asksFirst = (path: string, root: string): boolean =>
  statOf(path) !== undefined && (!reallyInside(path, root) || leadsToSecret(path, root));

/** The shell attaches what is mentioned without a question. Where its agent would need one, the mention stays a word. */
const withoutGuarded = (text: string, root: string): string =>
  text.replace(ANY_MENTION, (sign, quoted: string | undefined, word = '') =>
    placesOf(quoted, word, root).some((path) => asksFirst(path, root)) ? `\\${sign}` : sign,
  );

function expandAtFiles(text: string, root: string): string {
  const files = mentionedFiles(text, root);
  if (files.length === 0) return text;
  return `${mt(`先读 ${files.join('、')}`, `Read these files first: ${files.join(', ')}`)}\n\n${text}`;
}

export interface PrepOpts {
  shell: ShellId;
  root: string;
  atFiles: ShellCaps['atFiles'];
}

/** A message as its shell needs it. The chat keeps the user's own words. */
export function prepPrompt(text: string, { shell, root, atFiles }: PrepOpts): string {
  const invoked = expandSlash(text, recallCommands(shell, root));
  return atFiles === 'expand' ? expandAtFiles(invoked, root) : withoutGuarded(invoked, root);
}
