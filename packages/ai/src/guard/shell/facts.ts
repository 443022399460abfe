import { fromPowerShell, readingsOf } from './powershell.ts';
import { type SimpleCommand, scanShell, type Token, wordsOf } from './scan.ts';

export interface ShellFacts {
  /** Each simple command's tokens joined by a blank; a change of directory adds none. */
  segments: string[];
  /** Their command names, `?` for a computed one. */
  words: string[];
  /** Targets of output redirections, unquoted. */
  writes: string[];
  /** Changes directory. */
  moves: boolean;
  /** What runs cannot be fully known from the text. */
  opaque: boolean;
  /** Nothing in it is computed, and no variable is set: the words alone say what happens. */
  literal: boolean;
}

/** A simple command seen through its leading assignments, keywords and wrappers. */
export interface Invocation {
  command: SimpleCommand;
  /** From the first token that is no assignment or keyword. */
  tokens: Token[];
  name: string;
  args: string[];
  /** Program and arguments in every reading that is possible, since a wrapper's option may or may not take a value. */
  readings: string[][];
}

export const wordSet = (words: string): Set<string> => new Set(words.trim().split(/\s+/));

const KEYWORDS = wordSet('if then else elif fi do done while until ! { } coproc');
const WRAPPERS = wordSet(`sudo doas env command builtin exec time timeout nice ionice nohup setsid stdbuf caffeinate
  noglob nocorrect busybox wsl`);
const RUNS_ARGUMENTS = wordSet(`eval source . xargs parallel watch trap alias su ssh script awk gawk osascript
  invoke-expression iex invoke-command icm start-process saps start`);
/** Their arguments are read as a command line of its own. */
const READS_TEXT = wordSet('eval iex invoke-expression');
export const SHELLS = wordSet('sh bash zsh dash ksh fish csh tcsh ash cmd powershell pwsh');
export const INTERPRETER = /^(python[\d.]*|py|pypy\d?|node|nodejs|deno|bun|tsx|ruby|perl|php|lua|rscript|julia|swift)$/;
const FIND_ACTIONS = wordSet('-exec -execdir -ok -okdir -delete');
const MOVES = wordSet('cd pushd popd');
const ASSIGNMENT = /^[A-Za-z_]\w*(\[[^\]]*\])?\+?=/;
const MAX_READINGS = 12;
const LONGEST_INNER = 10_000;

const baseName = (word: string) =>
  word
    .slice(Math.max(word.lastIndexOf('/'), word.lastIndexOf('\\')) + 1)
    .toLowerCase()
    .replace(/\.(exe|cmd|bat|com)$/, '');

function commandName(word?: Token): string {
  if (!word) return '';
  const matchesFiles = word.glob && !/^\[\[?$/.test(word.raw);
  return word.computed || matchesFiles || /^["']?\$/.test(word.raw) ? '?' : baseName(word.value);
}

function commandPosition(words: Token[]): number {
  const last = words.length - 1;
  const skipped = ({ value }: Token) =>
    value.startsWith('-') || value.includes('=') || /^\d+(\.\d+)?[smhd]?$/.test(value);
  let at = 0;
  while (at < last && WRAPPERS.has(baseName(words[at].value))) {
    at += 1;
    while (at < last && skipped(words[at])) at += 1;
  }
  return at;
}

function invocationOf(command: SimpleCommand): Invocation | null {
  const first = command.tokens.findIndex(({ raw, redir }) => redir || !(KEYWORDS.has(raw) || ASSIGNMENT.test(raw)));
  if (first < 0) return null;
  const tokens = command.tokens.slice(first);
  const all = tokens.filter((token) => !token.redir);
  const words = all.slice(
    Math.max(
      0,
      all.findIndex(({ raw }) => !ASSIGNMENT.test(raw)),
    ),
  );
  const at = commandPosition(words);
  const name = commandName(words[at]);
  const values = words.map((word) => word.value);
  const action = name === 'find' ? values.findIndex((word) => FIND_ACTIONS.has(word)) + 1 : 0;
  const runsAnother = at > 0 || (RUNS_ARGUMENTS.has(name) && !READS_TEXT.has(name));
  const starts = runsAnother ? [...values.keys()].slice(at, at + MAX_READINGS) : [action];
  const readings = [...new Set([0, ...starts])].map((start) => [
    baseName(values[start] ?? ''),
    ...values.slice(start + 1),
  ]);
  return { command, tokens, name, args: values.slice(at + 1), readings };
}

const isPowerShell = (name: string) => name === 'powershell' || name === 'pwsh';

/** The shell text that a command hands to another shell. */
function innerText({ name, args }: Invocation): string | undefined {
  if (name === 'eval') return args.join(' ');
  if (name === 'invoke-expression' || name === 'iex' || isPowerShell(name)) {
    const command = args.findIndex((arg) => /^[-/]c/i.test(arg));
    const code = command < 0 ? args.filter((arg) => !arg.startsWith('-')) : args.slice(command + 1);
    const text = code.join(' ');
    // Nested texts would be read again and again.
    return text.length > LONGEST_INNER ? text : fromPowerShell(text).text;
  }
  if (name === 'cmd') return /\/[ckr]\s*(.*)/is.exec(args.join(' '))?.[1]?.replaceAll('^', '');
  const option = SHELLS.has(name) ? args.findIndex(isCommandOption) : -1;
  return option < 0 ? undefined : (args[option + 1] ?? '');
}

const isShortOption = (arg: string) => /^-[a-z]+$/i.test(arg);
const isCommandOption = (arg: string) => (isShortOption(arg) && /c/i.test(arg)) || /^\/[ck]$/i.test(arg);

function runsUnknownCode({ name, args, command }: Invocation): boolean {
  if (name === '?' || RUNS_ARGUMENTS.has(name)) return true;
  if (name === 'find') return args.some((arg) => FIND_ACTIONS.has(arg));
  const readsInput = command.hereDocument || args.every((arg) => arg.startsWith('-'));
  // Windows' own takes its first words for a command, not for the name of a script.
  if (name === 'powershell' && !args.some((arg) => /^[-/]f/i.test(arg))) return true;
  if (SHELLS.has(name)) return readsInput || args.some(isCommandOption);
  if (!INTERPRETER.test(name)) return false;
  const takesCode = (arg: string) =>
    (isShortOption(arg) && /[cepr]/i.test(arg)) || /^--(eval|print|command)\b/.test(arg);
  return readsInput || args[0] === 'eval' || args.some(takesCode);
}

/** Whether a command may run a text that stands among its arguments. */
export function takesCode(command: SimpleCommand): boolean {
  const name = invocationOf(command)?.name ?? '';
  return SHELLS.has(name) || RUNS_ARGUMENTS.has(name) || INTERPRETER.test(name);
}

interface Invocations {
  invocations: Invocation[];
  opaque: boolean;
  literal: boolean;
}

/** The program's word and all that stands before it: wrappers, keywords and assignments. */
export const headOf = ({ command, args }: Invocation) =>
  wordsOf(command).slice(0, wordsOf(command).length - args.length);

function invocationsIn(text: string, depth: number): Invocations {
  const scan = scanShell(text, depth);
  const invocations: Invocation[] = [];
  let { opaque, plain: literal } = scan;
  for (const command of scan.commands) {
    const invocation = invocationOf(command);
    const head = invocation ? headOf(invocation) : wordsOf(command);
    literal &&= !command.tokens.some(({ computed }) => computed) && !head.some(({ raw }) => ASSIGNMENT.test(raw));
    if (!invocation) continue;
    opaque ||= runsUnknownCode(invocation);
    const inner = innerText(invocation);
    if (inner) for (const found of invocationsIn(inner, command.depth + 1).invocations) invocations.push(found);
    invocations.push(invocation);
  }
  return { invocations, opaque, literal };
}

/** Everything that a command line can be seen to run, at any depth and in each shell that may get it. */
export function invocationsOf(command: string, windows: boolean): Invocations {
  const found = readingsOf(command, windows).map(({ text, plain }) => {
    const { literal, ...rest } = invocationsIn(text, 0);
    return { ...rest, literal: literal && plain };
  });
  return {
    literal: found.every(({ literal }) => literal),
    invocations: found.flatMap(({ invocations }) => invocations),
    opaque: found.some(({ opaque }) => opaque),
  };
}

export function parseShellForGuard(command: string, windows = false): ShellFacts {
  const { invocations, opaque, literal } = invocationsOf(command, windows);
  const facts: ShellFacts = { segments: [], words: [], writes: [], moves: false, opaque, literal };
  for (const { name, tokens } of invocations) {
    for (const token of tokens) if (token.redir === 'write') facts.writes.push(token.value);
    if (MOVES.has(name)) {
      facts.moves = true;
    } else {
      facts.segments.push(tokens.map((token) => token.raw).join(' '));
      facts.words.push(name);
    }
  }
  return facts;
}
