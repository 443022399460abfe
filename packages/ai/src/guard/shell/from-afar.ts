import { wordSet } from './facts.ts';
import { readingsOf } from './powershell.ts';
import { onlyReads } from './read-only.ts';
import { type SimpleCommand, scanShell, type Token, wordsOf } from './scan.ts';

// Commands that may be allowed by somebody who does not sit at the computer.

const SAFE_BIN =
  wordSet(`ls cat head tail wc grep egrep fgrep rg find echo printf pwd which date sort uniq diff cmp stat
  file du df basename dirname realpath readlink true false test cut tr nl column jq uname whoami hostname cd sleep`);
const SAFE_GIT = wordSet(
  `status diff log show blame ls-files rev-parse describe shortlog grep ls-tree cat-file rev-list`,
);
const SAFE_PKG = wordSet('npm pnpm yarn');
const SAFE_SCRIPT = wordSet('test lint typecheck check tsc');

/** These write nothing, whatever their arguments. */
const AS_THEY_ARE = wordSet('printf test column jq cd sleep');

function runsCheck([, second = '', third = '', ...more]: string[]): boolean {
  if (second === 'run' || second === 'run-script') return SAFE_SCRIPT.has(third) && more.length === 0;
  const rest = third === '' ? 0 : more.length + 1;
  return SAFE_SCRIPT.has(second) && rest <= (second === 'tsc' ? 3 : 1);
}

function isSafe(command: SimpleCommand): boolean {
  if (command.hereDocument) return false;
  if (command.tokens.some(({ redir, value }) => redir === 'write' && value !== '/dev/null')) return false;
  const words: Token[] = wordsOf(command);
  const [first, ...args] = words;
  // Written in another way, the word could be another program.
  if (!first || first.computed || first.raw !== first.value) return false;
  const program = first.value;
  const values = words.map(({ value }) => value);
  if (SAFE_PKG.has(program)) return !words.some(({ computed, glob }) => computed || glob) && runsCheck(values);
  if (program === 'git') return SAFE_GIT.has(values[1] ?? '') && onlyReads(words);
  if (!SAFE_BIN.has(program)) return false;
  if (program === 'hostname') return args.length === 0;
  return AS_THEY_ARE.has(program) || onlyReads(words);
}

/** Whether every command of a text only reads, or runs one of a project's usual checks. */
export function onlyReadOnly(command: string, windows = false): boolean {
  // Also in quotes: `test` and `printf` run what a subscript among their arguments holds.
  if (/\$\(|`/.test(command)) return false;
  return readingsOf(command, windows).every((reading) => {
    const { commands, opaque, plain } = scanShell(reading.text);
    return reading.plain && plain && !opaque && commands.length > 0 && commands.every(isSafe);
  });
}
