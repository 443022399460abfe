import { wildcardMatches } from '../wildcard.ts';
import { wordSet } from './facts.ts';
import { scanShell, type Token, wordsOf } from './scan.ts';

/** No option of these writes or runs anything. */
const HARMLESS = wordSet(`ls cat head tail wc pwd echo true false basename dirname realpath readlink stat du df which
  whoami id uname nl cut tr tac rev seq cmp comm diff grep egrep fgrep od md5sum sha1sum sha256sum shasum
  dir type get-childitem get-content get-location get-item get-filehash get-date select-string test-path
  resolve-path select-object sort-object measure-object format-table format-list out-string write-output write-host`);

const GIT_READS = wordSet(`status log diff show blame grep shortlog describe rev-parse rev-list ls-files ls-tree
  cat-file merge-base show-ref for-each-ref`);
const GIT_BRANCH_OPTIONS = wordSet('-a -v -vv -r --list --show-current --all');
/** To name one without a value shows it. Others may hold a token. */
const GIT_SETTINGS = /^(user\.(name|email)|init\.defaultbranch|branch\.[\w./-]+\.(remote|merge))$/i;
const GIT_LISTINGS = new Set(['remote', 'remote -v', 'tag', 'tag -l', 'tag --list', 'stash list', 'worktree list']);

/** Whether one of the short options stands in any cluster, or one of the long ones in any abbreviation. */
export function hasOption(args: string[], short: string, long: string[] = []): boolean {
  return args.some((arg) => {
    if (!arg.startsWith('--')) return arg.startsWith('-') && [...short].some((letter) => arg.includes(letter));
    const name = arg.slice(2).split('=', 1)[0] ?? '';
    return name !== '' && long.some((option) => option.startsWith(name));
  });
}

function gitReads(all: string[]): boolean {
  const args = all[0] === '--no-pager' ? all.slice(1) : all;
  const [subcommand = '', ...rest] = args;
  if (subcommand === 'branch') return rest.every((arg) => GIT_BRANCH_OPTIONS.has(arg));
  if (GIT_LISTINGS.has(args.join(' '))) return true;
  if (subcommand === 'config') return rest.length === 1 && GIT_SETTINGS.test(rest[0]!);
  if (subcommand === 'grep' && hasOption(rest, 'O', ['open-files-in-pager'])) return false;
  return GIT_READS.has(subcommand) && !hasOption(rest, '', ['output', 'ext-diff', 'help', 'show-signature']);
}

/** Options of git that start a program, write a file or lead to another repository, by subcommand where letters differ. */
const GIT_STRAYS = [
  'output',
  'output-directory',
  'ext-diff',
  'open-files-in-pager',
  'upload-pack',
  'receive-pack',
  'exec',
  'extcmd',
  'template',
  'config',
];
const GIT_STRAY_LETTERS = new Map([
  ['grep', 'O'],
  ['format-patch', 'o'],
  ['archive', 'o'],
  ['rebase', 'x'],
  ['difftool', 'x'],
  ['clone', 'uc'],
]);

/** What follows these is a command. */
const GIT_RUNS = /^(bisect run|submodule foreach|hook run)$/;
/** Other settings may name programs. */
const GIT_PLAIN_SETTING =
  /^(user|color|column|push|pull|fetch|branch|rebase|init\.defaultbranch|merge\.(ff|conflictstyle)|core\.(autocrlf|eol|ignorecase|filemode|quotepath|longpaths))(\.|$)/i;

function setsProgram([key = '', ...value]: string[], args: string[]): boolean {
  const reads = key === 'get' || key === 'list' || args.some((arg) => /^--(get|list)/.test(arg));
  return !reads && value.length > 0 && !GIT_PLAIN_SETTING.test(key);
}

/** Which options of a git command a permission for its subcommand does not mean. */
export function gitStrays(args: string[]): string[] {
  const at = args.findIndex((arg) => !arg.startsWith('-'));
  const isFree = (arg: string) => arg === '--no-pager' || arg === '-P' || arg === '-p';
  const before = args.slice(0, Math.max(at, 0)).filter((arg) => !isFree(arg));
  const letters = GIT_STRAY_LETTERS.get(args[at] ?? '') ?? '';
  const [subcommand = '', ...words] = args.slice(Math.max(at, 0)).filter((arg) => !arg.startsWith('-'));
  const [first = ''] = words;
  const setting = subcommand === 'config' ? words.filter((word) => word !== 'set') : [];
  const runs = GIT_RUNS.test(`${subcommand} ${first}`) || setsProgram(setting, args) ? [first] : [];
  return [...before, ...runs, ...args.slice(at + 1).filter((arg) => hasOption([arg], letters, GIT_STRAYS))];
}

const PATCH_OPTIONS = ['patch', 'unified', 'cc', 'binary', 'remerge-diff', 'word-diff', 'color-words', 'diff-merges'];
const SUMMARY = /^-s$|^--(no-patch|(short|num|dir)?stat|name-(only|status)|summary|raw|quiet)\b/;

const printsPatches = (args: string[]) => args.includes('log') && hasOption(args, 'puUcW', PATCH_OPTIONS);

/** A git command without the options before its name. */
function gitCommand(words: string[]): string[] {
  const [option = ''] = words;
  if (!option.startsWith('-')) return words;
  return gitCommand(words.slice(/^-[cC]$/.test(option) ? 2 : 1));
}

/** Whether a git command may print the content of any file that the repository has kept. */
export function printsKeptFiles(all: string[]): boolean {
  const [subcommand = '', ...args] = gitCommand(all);
  if (/^(?:archive|bundle|format-patch|whatchanged)$/.test(subcommand)) return true;
  const paths = args.slice(args.indexOf('--') + 1 || args.length);
  const namesFiles =
    (paths.length > 0 && !paths.some((path) => /^(?:\.\/?|:\/|\*)$/.test(path))) ||
    args.some((arg) => /^[^-:].*:./.test(arg));
  if (namesFiles) return false;
  if (subcommand === 'status') return hasOption(args, 'v', ['verbose']);
  if (subcommand === 'grep' || subcommand === 'cat-file') return true;
  const hasPatch = hasOption(args, 'puUcW', PATCH_OPTIONS);
  if (subcommand === 'log') return hasPatch;
  return /^(diff|show)$/.test(subcommand) && (hasPatch || !args.some((arg) => SUMMARY.test(arg)));
}

const ADDRESS = String.raw`(\d+|\$|/[^/\\[\n]*/)`;
const PRINTS_LINES = new RegExp(`^${ADDRESS}(,${ADDRESS})?p$`);

/** Programs that only read unless an argument says otherwise. */
const CHECKED = new Map<string, (args: string[]) => boolean>([
  ['git', gitReads],
  ['find', (args) => !args.some((arg) => /^-(delete|exec|ok|fprint|fls)/.test(arg))],
  [
    'sort',
    (args) => !hasOption(args, 'oT', ['temporary-directory']) && !args.some((arg) => /^(--o|--co|\/o)/i.test(arg)),
  ],
  ['rg', (args) => !hasOption(args, 'z', ['pre', 'hostname-bin', 'search-zip'])],
  ['tree', (args) => !hasOption(args, 'oR', ['output'])],
  ['file', (args) => !hasOption(args, 'CzZp', ['compile', 'uncompress', 'uncompress-noreport', 'preserve-date'])],
  // A second operand is the output file, and some versions take whatever follows the first as one.
  ['uniq', (args) => args.slice(0, -1).every((arg) => /^-[cdiu]+$/.test(arg))],
  // A name with a path in it may load a module.
  ['get-command', (args) => args.every((arg) => /^[\w.-]+$/.test(arg))],
  ['date', (args) => args.every((arg) => /^(\+|-[uRI]$)/.test(arg))],
  [
    'sed',
    ([flag, script = '', ...files]) =>
      flag === '-n' && PRINTS_LINES.test(script) && !files.some((file) => file.startsWith('-')),
  ],
]);

/** A wildcard can turn into an option through a file of such a name, and into any number of operands. */
function mayBecomeOption({ value, glob }: Token, program: string): boolean {
  if (!glob) return false;
  if (program === 'uniq' || program === 'date' || (program === 'sed' && value.startsWith('/'))) return true;
  return /^[-*?[]/.test(value) && !/^--[\w-]+=/.test(value);
}

/** Whether these words, a program and its arguments, change nothing and start nothing else. */
export function onlyReads([first, ...args]: Token[]): boolean {
  if (!first || first.computed) return false;
  const program = first.value.toLowerCase();
  const check = CHECKED.get(program);
  if (!check) return HARMLESS.has(program);
  return !args.some((arg) => arg.computed || mayBecomeOption(arg, program)) && check(args.map((arg) => arg.value));
}

/** True for a single simple command without redirections that only reads. Where it reads is not judged here. */
export function readOnlyCommand(command: string): boolean {
  const { commands, plain } = scanShell(command);
  const [only] = commands;
  if (!only || !plain || only.text !== command.trim()) return false;
  const words = wordsOf(only);
  return words.length === only.tokens.length && onlyReads(words);
}

/** Options by which a reader follows links on its way down, or takes the names of its files from another file. */
const WANDERING: [programs: RegExp, short: string, long: string[]][] = [
  [/^(ls|dir|du)$/, 'L', ['dereference', 'files0-from']],
  [/^tree$/, 'l', []],
  [/^rg$/, 'L', ['follow']],
  [/^file$/, 'f', ['files-from']],
  [/^[ef]?grep$/, 'RS', ['dereference-recursive']],
  [/^(wc|sort)$/, '', ['files0-from']],
  [/sum$/, 'c', ['check']],
];

/** Whether a reading program can reach files that neither its arguments name nor lie below them. */
export function wanders(program: string, args: string[]): boolean {
  if (program === 'find') return args.some((arg) => /^-([A-Z]*L[A-Z]*|follow|files0-from)$/.test(arg));
  return WANDERING.some(([programs, short, long]) => programs.test(program) && hasOption(args, short, long));
}

/** Options that neither take the next word nor bring a pattern. */
const FLAGS = {
  grep: /^-[rRniIlwHhEFcosv]+$|^--(in|ex)clude(-dir)?=/,
  rg: /^-[nilwHFcosvSu.]+$|^--(hidden|no-ignore|no-heading)$|^--(glob|type)=/,
};

export const HERE: Token = { raw: '.', value: '.', computed: false, glob: false };

/** The paths below which a reading program opens every file: none, its operands, or perhaps the current folder too. */
export function searchedBy(program: string, tokens: Token[], piped: boolean): Token[] {
  const args = tokens.map((token) => token.value);
  const operands = tokens.filter((token) => !token.value.startsWith('-'));
  if (program === 'git')
    return operands[0]?.value === 'grep' || hasOption(args, '', ['no-index']) ? [HERE, ...operands] : [];
  const recursive = /^[ef]?grep$/.test(program) && hasOption(args, 'rRd', ['recursive', 'directories']);
  if (!recursive && program !== 'rg') return [];
  const flags = recursive ? FLAGS.grep : FLAGS.rg;
  const isPlain = ({ value, glob }: Token) => (value.startsWith('-') ? flags.test(value) : !glob);
  if (!tokens.every(isPlain)) return [HERE, ...operands];
  return operands.length > 1 || (piped && !recursive) ? operands.slice(1) : [HERE];
}

/** What a program takes in whole where it is a folder: to copy or to pack it. */
export function copiedBy(program: string, tokens: Token[]): Token[] {
  const operands = tokens.filter(({ value }) => !value.startsWith('-'));
  const [first] = tokens;
  // Its last operand is where all goes.
  if (/^(?:cp|mv|rsync|scp|ditto|copy-item|move-item)$/.test(program)) return operands.slice(0, -1);
  if (/^(?:zip|7z[az]?|compress-archive)$/.test(program)) return operands;
  if (/^(?:bsd)?tar$/.test(program))
    return /^(?:-?[a-zA-Z]*[cru][a-zA-Z]*$|--create)/.test(first?.value ?? '') ? operands : [];
  return [];
}

/** These tell of files only that they are there. */
const TELLS_NAMES = wordSet(`ls dir tree stat du df file readlink realpath basename dirname which find echo wc cmp
  test-path get-childitem get-location md5sum sha1sum sha256sum shasum`);
const TAKES_PATTERN = /^(?:[ef]?grep|rg|sed|select-string)$/;

/** The arguments of a reading program that may name files whose content it prints. */
export function printedBy(program: string, tokens: Token[]): Token[] {
  if (TELLS_NAMES.has(program)) return [];
  const operands = tokens.filter((token) => !token.value.startsWith('-'));
  if (program === 'git') {
    const [subcommand, ...rest] = operands;
    const values = tokens.map((token) => token.value);
    const prints = /^(?:diff|show|blame|cat-file|grep)$/.test(subcommand?.value ?? '') || printsPatches(values);
    return prints ? rest.slice(subcommand?.value === 'grep' ? 1 : 0) : [];
  }
  const hasOwnPattern = tokens.some(({ value }) => /^-\w*[ef]|^--(?:regexp|file)\b/.test(value));
  return TAKES_PATTERN.test(program) && !hasOwnPattern ? operands.slice(1) : tokens;
}

/** Types to which no secret file belongs. */
const CODE_TYPE =
  /^(?:[jt]s|typescript|py|python|go|rust|java|kotlin|swift|c|cpp|csharp|ruby|php|css|html|md|markdown)$/;
const CHOOSING = {
  grep: /^--(?:in|ex)clude(?:=|$)/,
  rg: /^(?:--(?:i?glob|type)(?:=|$)|-[nilwHFcosvSu.]*[gt])/,
};

/** A choice of files by their names. Unless it is `sure`, the word may also be a pattern or belong to another option. */
interface Choice {
  option: string;
  value: string;
  sure: boolean;
}

function choicesIn(args: string[], tool: keyof typeof FLAGS): Choice[] {
  const end = args.indexOf('--');
  return args.flatMap((arg, at) => {
    const option = CHOOSING[tool].exec(arg)?.[0];
    if (option === undefined) return [];
    const before = args[at - 1] ?? '';
    const sure = (end < 0 || at < end) && (!before.startsWith('-') || FLAGS[tool].test(before));
    return [{ option, value: arg.slice(option.length) || (args[at + 1] ?? ''), sure }];
  });
}

/** Which files a search opens, or a program copies with a folder, by their paths from where it begins. */
export function soughtBy(program: string, args: string[]): (path: string) => boolean {
  // Git keeps to the files of its repository, which others have too.
  if (program === 'git') return () => hasOption(args, '', ['no-index', 'untracked', 'no-exclude-standard']);
  const isRg = program === 'rg';
  const takesPattern = TAKES_PATTERN.test(program);
  const choices = choicesIn(args, isRg ? 'rg' : 'grep').map((choice) => ({
    ...choice,
    sure: choice.sure || !takesPattern,
  }));
  const isType = ({ option }: Choice) => /type|t$/.test(option);
  const types = choices.filter(isType);
  const ofCode =
    types.length > 0 &&
    types.every(({ value, sure }) => sure && CODE_TYPE.test(value)) &&
    !args.some((arg) => arg.startsWith('--type-'));
  const globs = choices
    .filter((choice) => !isType(choice))
    .flatMap(({ option, value, sure }) => {
      const leavesOut = isRg ? value.startsWith('!') : option.startsWith('--ex');
      // What is copied needs no choice.
      if (!leavesOut && !takesPattern) return [];
      return globsIn(isRg && leavesOut ? value.slice(1) : value).map((glob) => ({ glob, leavesOut, sure }));
    });
  const fits = (name: string) => (choice: (typeof globs)[number]) => {
    const glob = choice.glob.replace(/^.*\//, '').toLowerCase();
    // Other signs may stand for anything.
    return /[?[\\]/.test(glob) ? !choice.leavesOut : wildcardMatches(glob, name);
  };
  const certain = globs.filter(({ sure }) => sure);
  const needsChoice = isRg ? certain.some(({ leavesOut }) => !leavesOut) : certain[0]?.leavesOut === false;
  const skipsHidden = isRg && !args.some((arg) => /^-\w*[.u]|^--(?:hidden|unrestricted)$/.test(arg));
  return (path) => {
    const names = path.toLowerCase().split('/');
    const isChosen = fits(names.at(-1)!);
    // Who chooses hidden files gets them.
    if (
      skipsHidden &&
      names.some((name) => name.startsWith('.')) &&
      !globs.some((one) => !one.leavesOut && isChosen(one))
    )
      return false;
    const last = certain.findLast(isChosen);
    return last ? !last.leavesOut : !needsChoice && !ofCode;
  };
}

/** `*.{ts,tsx}` as its two globs. */
function globsIn(text: string): string[] {
  const [, before = '', choices, after = ''] = /^([^{]*)\{([^{}]*)\}([^{]*)$/.exec(text) ?? [];
  return choices === undefined ? [text] : choices.split(',').map((choice) => before + choice + after);
}
