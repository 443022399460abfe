import { isHarmlessTarget } from './paths.ts';
import type { Place, Places } from './places.ts';
import { takesCode, wordSet } from './shell/facts.ts';
import { readingsOf } from './shell/powershell.ts';
import {
  copiedBy,
  gitStrays,
  HERE,
  printedBy,
  printsKeptFiles,
  readOnlyCommand,
  searchedBy,
  soughtBy,
  wanders,
} from './shell/read-only.ts';
import { type SimpleCommand, scanShell, type Token, wordsOf } from './shell/scan.ts';

/** What one simple command of a line does. Among places, null is one that cannot be known. */
export interface Step {
  /** Its words as written, without redirections. */
  text: string;
  /** `read` and `edit` touch only the places below; of `other` only the redirections are known. */
  kind: 'read' | 'edit' | 'other';
  /** For `other`, the places that its arguments may name. */
  named: (Place | null)[];
  /** What may be files' names inside its arguments: in code, in a list of braces, behind an `@`. */
  hinted(): (Place | null)[];
  /** Folders in which it may read every file. */
  searched: Place[];
  /** Folders that it searches, copies or packs, as far as can be seen. */
  copied: Place[];
  /** Which files in those folders, by their names. */
  seeks(path: string): boolean;
  /** Files whose content it prints. */
  shown: (Place | null)[];
  /** Folders of repositories from which it may print any file. */
  printed: Place[];
  /** Files that it is given as input. */
  inputs: (Place | null)[];
  /** Files that its output is sent to. */
  outputs: (Place | null)[];
  /** Options of git that no permission with a wildcard means. */
  strays: string[];
  /** Names a file in a way that no rule can be tried on. */
  disguised: boolean;
  /** Runs in the project root and gets no input, as it would if it stood alone. */
  standalone: boolean;
}

/** Beyond these a command is judged as unknown, which keeps the work on hostile text bounded. */
const MAX_LENGTH = 20_000;
const MAX_PLACES = 3000;
const MAX_FOLDERS = 8;

const NAMES_NO_FILES = wordSet(`echo true false pwd seq tr basename dirname whoami id uname date
  get-date get-command select-object sort-object measure-object format-table format-list out-string write-output
  write-host`);
const TAKES_PATTERNS = wordSet('grep egrep fgrep rg git sed find cut sort select-string');
const EDIT_OPTIONS = new Map([
  ['mkdir', /^-[pv]+$/],
  ['touch', /^-[acm]+$/],
  ['mv', /^-[fnv]+$/],
  ['cp', /^-[fnv]+$/],
]);

const GIT_BASH_FOLDER =
  /^([a-z]|bin|cmd|cygdrive|dev|etc|home|lib|mingw\d+|mnt|opt|proc|root|run|sbin|tmp|ucrt64|usr|var)$/;

/** It may hold another folder by now. */
const OWN_FOLDER = /^\$\{?(PWD|HOME)\}?(?=\/[^$`]*$|$)/;

/** The command inside `bash -lc '…'`, as outside agents send them. */
function unwrapped(command: string): string {
  const { commands, plain } = scanShell(command);
  const [shell, option, inner, ...more] = plain && commands.length === 1 ? commands[0].tokens : [];
  const wraps =
    inner && more.length === 0 && /^((\/usr)?\/bin\/)?(ba|z)?sh$/.test(shell.raw) && /^-l?c$/.test(option.raw);
  return wraps && !inner.redir && !inner.computed && !inner.glob ? inner.value : command;
}

/** Every path that an argument may stand for: itself, an option's attached value, or the path in `revision:path`. */
function pathsIn(arg: string, program: string): string[] {
  const paths = [arg];
  if (arg.includes('=')) paths.push(arg.slice(arg.indexOf('=') + 1));
  if (program === 'git' && arg.includes(':')) paths.push(arg.slice(arg.lastIndexOf(':') + 1));
  const letters = /^-[a-zA-Z\d]+/.exec(arg)?.[0].length ?? 0;
  for (let at = 2; at <= Math.min(letters, MAX_PLACES); at++) paths.push(arg.slice(at));
  return paths.filter(Boolean);
}

const EXCLUSION = /^--exclude(?:-dir)?(?:=|$)/;

/** Without what a program is told to leave alone. */
const withoutExclusions = (words: Token[]): Token[] =>
  words.filter(({ value }, at) => !EXCLUSION.test(value) && !/^--exclude(?:-dir)?$/.test(words[at - 1]?.value ?? ''));

/** What may stand before a program: another that starts it, with its options, and variables. */
const BEFORE_PROGRAM = /^(?:sudo|doas|env|nice|ionice|nohup|command|exec|stdbuf|time|timeout|-.*|\d+[smh]?|\w+=.*)$/s;

const BETWEEN_NAMES = /[\s'"`()<>=,;|&{}@]+|file:\/\//;
const MAX_LOCATED = 4000;

const textOf = (words: Token[]) => words.map((word) => word.raw).join(' ');

/** These only change how a program writes its answer. */
const HARMLESS_VARIABLE = /^(LC_[A-Z]+|LANG|NO_COLOR|COLUMNS)=[\w@-]*(\.[\w-]+)?$/;

/** A command behind what sets its language, measures its time or ends it in time. */
function withoutHarmlessStart(words: Token[]): Token[] {
  const [first, second] = words.slice(0, 2).map(({ raw }) => raw);
  const isHarmless = HARMLESS_VARIABLE.test(first ?? '');
  if (isHarmless || (first === 'time' && /^\w/.test(second ?? ''))) return withoutHarmlessStart(words.slice(1));
  return first === 'timeout' && /^\d+[smh]?$/.test(second ?? '') ? withoutHarmlessStart(words.slice(2)) : words;
}

function onlyEdits([first, ...args]: Token[]): boolean {
  const options = first && !first.computed ? EDIT_OPTIONS.get(first.value) : undefined;
  if (!options) return false;
  return args.every((arg) => !arg.computed && !arg.glob && (!arg.value.startsWith('-') || options.test(arg.value)));
}

/** Follows a line from command to command, with every folder that the shell may be in by then. */
function createWalk(places: Places) {
  let folders = [places.root];
  let budget = MAX_PLACES;
  const located = new Map<string, (Place | null)[]>();
  /** After a move or a copy, a path may lead through a link that is not there yet. */
  let rearranged = false;
  /** After any write, a wildcard may match a name that is not there yet. */
  let written = false;

  /** Looks at the disk once for each path, and no more when so many are known. */
  function at(path: string, folder: string | null, most = Infinity): (Place | null)[] {
    const key = `${folder}\0${path}`;
    const known = located.get(key);
    if (known || located.size >= most) return known ?? [];
    const found = places.locate(path, folder);
    located.set(key, found);
    return found;
  }

  function locate(paths: (string | null)[]): (Place | null)[] {
    return paths.flatMap((path) =>
      folders.flatMap((folder) => (path === null || rearranged || --budget < 0 ? [null] : at(path, folder))),
    );
  }

  /** The words that the program may get for a token. */
  function expand(token: Token): (string | null)[] {
    const isHome = token.raw.startsWith('~') || (places.windows && /^~([\\/]|$)/.test(token.value));
    const value = isHome ? places.fromHome(token.value) : token.value;
    const [variable, name] = (token.computed && OWN_FOLDER.exec(token.value)) || [];
    const start = name === 'PWD' ? '.' : places.home;
    if (variable && start) return [null, start + token.value.slice(variable.length)];
    if (token.computed || value === null || budget < 0 || (token.glob && written)) return [null];
    if (!token.glob) return [value];
    budget -= MAX_PLACES / 100;
    return [value, ...folders.flatMap((folder) => (folder && places.expand(value, folder)) ?? [null])];
  }

  /** A pattern such as `/api/users` is no path when the disk has no such top folder, nor is `HEAD:a` on Windows. */
  function isNoPath(written: string, program: string): boolean {
    const { windows, top } = places;
    if (windows && program !== 'select-string' && /^[\w%-]{2,}:(?!:)/.test(written)) return true;
    const text = windows ? written.replaceAll('\\', '/') : written;
    const word = /^\/([\w-]+)/.exec(text)?.[1].toLowerCase();
    if (!word || /\.\.|[^ -~]/.test(text)) return false;
    const isTop = (name: string) => name.toLowerCase().startsWith(word);
    // Programs that can't work on a network share look on the system's own drive.
    const names = places.list(top)?.concat(windows ? (places.list('C:/') ?? []) : []) ?? null;
    if (!windows) return names !== null && !names.some(isTop);
    // There most patterns look like paths, such as `\d+`. Git's bash has folders that the disk doesn't know.
    const first = text
      .split('/', 2)[1]!
      .toLowerCase()
      .replace(/[. ]+$/, '');
    if (/[~:]/.test(first) || GIT_BASH_FOLDER.test(first)) return false;
    return names !== null && !names.some((name) => name.toLowerCase() === first);
  }

  /** Git takes settings, and with them programs to run, from its repository, and from any folder laid out as a bare one. */
  function gitMayBeMisled(): boolean {
    return locate(['.']).some((place) => {
      const names = place?.relative?.split('/') ?? [];
      const above = Array.from({ length: names.length + 1 }, (_, depth) => [places.realRoot, ...names.slice(0, depth)]);
      const isBare = above.some((folder) =>
        places.list(folder.join('/'))?.some((name) => name.toUpperCase() === 'HEAD'),
      );
      return isBare || (place !== null && places.gitIsMisled(place));
    });
  }

  function read(program: string, args: Token[]): (Place | null)[] {
    const words = args.flatMap(expand);
    const known = words.filter((word) => word !== null);
    // A variable's value may be a secret.
    if (known.length < words.length || wanders(program, known))
      return [null, ...locate(known.flatMap((word) => pathsIn(word, program)))];
    if (NAMES_NO_FILES.has(program) && !args.some((arg) => arg.glob)) {
      // `-OutVariable function:ls` gives a command another meaning.
      const redefines = known.some((word) => /^-\w*v/i.test(word)) && known.some((word) => /^\w{2,}:\S/.test(word));
      return places.windows && redefines ? [null] : [];
    }
    const paths = known.flatMap((word) => pathsIn(word, program)).filter((path) => !isHarmlessTarget(path));
    const named = locate(TAKES_PATTERNS.has(program) ? paths.filter((path) => !isNoPath(path, program)) : paths);
    // diff reads a folder through its links.
    if (program === 'diff' && named.some((place) => place && places.list(place.real))) return [null];
    return [...named, ...locate(['.'])];
  }

  /** Also after a copy or a move, which seldom puts a link in a folder's place. */
  const foldersAmong = (args: Token[]): Place[] =>
    args
      .flatMap(expand)
      .flatMap((path) => (path === null ? [] : folders.flatMap((folder) => at(path, folder))))
      .filter((place) => place !== null && places.list(place.real) !== null) as Place[];

  /** The folders that a command takes in whole, whatever starts it, and which of their files. */
  function takenIn(words: Token[], piped: boolean): Pick<Step, 'copied' | 'seeks'> {
    const [first, ...options] = words.slice(words.findIndex(({ value }) => !BEFORE_PROGRAM.test(value)));
    const program = first?.value.toLowerCase().replace(/^.*\//, '') ?? '';
    const args = withoutExclusions(options);
    const values = options.map(({ value }) => value);
    const copied = program === 'git' ? [] : [...copiedBy(program, args), ...searchedBy(program, options, piped)];
    return { copied: foldersAmong(copied), seeks: soughtBy(program, values) };
  }

  function searched(program: string, args: Token[], piped: boolean): Place[] {
    return locate(searchedBy(program, args, piped).flatMap(expand)).filter((place) => place !== null);
  }

  /** Moving a folder moves files that no argument names, perhaps out of a rule's reach or into a protected place. */
  function mayMoveFolder(program: string, args: Token[]): boolean {
    if (program !== 'mv') return false;
    const sources = args.filter((arg) => !arg.value.startsWith('-')).slice(0, -1);
    return locate(sources.flatMap(expand)).some((place) => place && (!places.exists(place) || places.list(place.real)));
  }

  function edit(program: string, args: Token[]): (Place | null)[] {
    const paths = args.filter((arg) => !arg.value.startsWith('-')).flatMap(expand);
    written = true;
    if (program !== 'mv' && program !== 'cp') return locate(paths);
    const target = paths.at(-1);
    const inTarget = paths
      .slice(0, -1)
      .map((source) => target && source && `${target}/${source.split('/').findLast(Boolean)}`);
    const named = locate([...paths, ...inTarget.map((path) => path ?? null)]);
    rearranged = true;
    return named;
  }

  function changeFolder(args: Token[]): (Place | null)[] {
    const [target] = args;
    const known = args.length === 1 && !target.glob && /^[^-+]/.test(target.value);
    const reached = known ? locate(expand(target)) : [null];
    const next = new Set([...folders, ...reached.flatMap((place) => (place ? [place.written, place.real] : [null]))]);
    folders = next.size > MAX_FOLDERS ? [null] : [...next];
    return reached;
  }

  function hintsOf(command: SimpleCommand): () => (Place | null)[] {
    const within = folders;
    return () => {
      const isCode = takesCode(command);
      const values = withoutExclusions(command.tokens)
        .map(({ value }) => value)
        .filter((value) => isCode || !/\s/.test(value));
      const names = new Set(values.flatMap((value) => value.split(BETWEEN_NAMES)).filter(Boolean));
      return [...names].flatMap((name) => within.flatMap((folder) => at(name, folder, MAX_LOCATED)));
    };
  }

  /** PowerShell's own commands look for wildcards by themselves, also in quotes. */
  function asGiven(line: SimpleCommand): SimpleCommand {
    const program = withoutHarmlessStart(wordsOf(line))[0]?.value.toLowerCase() ?? '';
    if (!places.windows) return line;
    const expands = ({ redir, value }: Token) =>
      /[*?[]/.test(value) &&
      (redir
        ? redir === 'write'
        : program === 'select-string' || !(TAKES_PATTERNS.has(program) || NAMES_NO_FILES.has(program)));
    return { ...line, tokens: line.tokens.map((token) => (expands(token) ? { ...token, glob: true } : token)) };
  }

  return (line: SimpleCommand): Step => {
    const command = asGiven(line);
    const redirected = (kind: Token['redir']) =>
      command.tokens
        .filter((token) => token.redir === kind && !isHarmlessTarget(token.raw))
        .flatMap((token) => (token.glob ? [null] : locate(expand(token))));
    const words = wordsOf(command);
    const fed = command.piped || command.tokens.some(({ raw, redir }) => redir === 'operator' && /^0|</.test(raw));
    const bare = withoutHarmlessStart(words);
    const [first, ...options] = bare;
    const args = withoutExclusions(options);
    const program = first?.value.toLowerCase();
    const values = options.map(({ value }) => value);
    const step = {
      text: textOf(words),
      strays: program === 'git' ? gitStrays(values) : [],
      disguised: command.tokens.some(({ value }) => pathsIn(value, '').some(places.isDisguised)),
      hinted: hintsOf(command),
      searched: [],
      ...takenIn(words, command.piped),
      shown: [],
      printed: program === 'git' && printsKeptFiles(values) ? foldersAmong([HERE]) : [],
      inputs: [
        ...redirected('read'),
        ...(command.tokens.some((token) => token.redir === 'text' && token.computed) ? [null] : []),
      ],
      outputs: redirected('write'),
      standalone: !fed && folders.every((folder) => folder === places.root || folder === places.realRoot),
    };
    written ||= step.outputs.length > 0;
    if (first?.raw === 'cd') return { ...step, kind: 'read', named: changeFolder(args) };
    if (readOnlyCommand(textOf(bare)) && !(program === 'git' && gitMayBeMisled())) {
      return {
        ...step,
        kind: 'read',
        named: read(program, args),
        searched: searched(program, args, command.piped),
        shown: locate(
          printedBy(program, args)
            .flatMap(expand)
            .flatMap((word) => (word ? pathsIn(word, program) : [])),
        ),
      };
    }
    if (onlyEdits(words) && !mayMoveFolder(program, args)) return { ...step, kind: 'edit', named: edit(program, args) };
    // An argument of a .NET method stands alone in its parenthesis.
    const mentioned = places.windows ? withoutExclusions(words) : args;
    const named = locate(mentioned.flatMap(expand).flatMap((word) => (word === null ? [] : pathsIn(word, program))));
    return { ...step, kind: 'other', named };
  };
}

/** The steps of a command line. Unless it is `plain`, they are only as much as can be seen of it. */
export function stepsOf(command: string, places: Places): { steps: Step[]; plain: boolean } {
  if (command.length > MAX_LENGTH) return { steps: [], plain: false };
  const scans = readingsOf(unwrapped(command), places.windows).map(({ text, plain }) => {
    const scan = scanShell(text);
    return { steps: scan.commands.map(createWalk(places)), plain: plain && scan.plain };
  });
  return { steps: scans.flatMap(({ steps }) => steps), plain: scans.every(({ plain }) => plain) };
}
