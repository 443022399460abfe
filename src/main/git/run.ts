import { isUtf8 } from 'node:buffer';
import { devNull } from 'node:os';
import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { type Limits, type Outcome, run } from '../launcher/index.ts';
import { findGit, gitEnv } from './program.ts';

export interface GitCtx {
  cwd: string;
  /** A bare repository, and the work tree that goes with it. */
  gitDir?: string;
  workTree?: string;
  /** Other places for the settings and refs, and for the objects. */
  commonDir?: string;
  objectDir?: string;
  /** An index file of our own. Without one, run only commands that do not write the index. */
  index?: string;
  /** The index is not written, not even with what git finds unchanged. */
  onlyReads?: boolean;
  /** What `settingsOf` gave for this same folder. Without it, they are read anew for every command. */
  filters?: string[];
  /** Lets the user's `core.autocrlf` apply, as in a git command of their own. */
  convertsLineEnds?: boolean;
  /** Further settings, as `name=value`. */
  settings?: string[];
  /** Kills the running git, and keeps later ones from starting. */
  signal?: AbortSignal;
}

export type GitOptions = Limits;

/** The code is 127 when git could not start, and 130 when the signal had fired before. */
export type GitRes = Outcome;

const TIMEOUT_MS = 120_000;
const EMPTY_VARIABLE = 'LUMIVANE_GIT_EMPTY';

const FIXED_SETTINGS = [
  `core.hooksPath=${devNull}`,
  // Empty, because an older git takes "false" for the name of a program.
  'core.fsmonitor=',
  // Writing a split index would let the shared files expire that the user's own index refers to.
  'core.splitIndex=false',
  'core.safecrlf=false',
  'core.quotepath=off',
  'commit.gpgsign=false',
  'tag.gpgsign=false',
  'submodule.recurse=false',
];

const FIXED_VARIABLES = {
  GIT_AUTHOR_NAME: 'lumivane',
  GIT_AUTHOR_EMAIL: 'checkpoints@lumivane.invalid',
  GIT_COMMITTER_NAME: 'lumivane',
  GIT_COMMITTER_EMAIL: 'checkpoints@lumivane.invalid',
  GIT_EDITOR: 'true',
  LC_ALL: 'C',
  // A partial clone fetches what it lacks, through a program that its settings name.
  GIT_NO_LAZY_FETCH: '1',
  GIT_ALLOW_PROTOCOL: 'none',
  GIT_NO_REPLACE_OBJECTS: '1',
  [EMPTY_VARIABLE]: '',
};

/** These neither convert a file's content nor change a ref, so they can start no filter and no hook. */
const HARMLESS =
  /^(?:rev-parse|rev-list|for-each-ref|check-ignore|check-attr|config|init|cat-file (?:commit|--batch)) /;
const NAMED_PROGRAM = /^filter\.(.*)\.(?:clean|smudge|process|required)$|^hook\.(.*)\.event$/s;

/** `-c` would cut a key at its first equals sign. A git too old for the other form refuses to run. */
const blank = (key: string) => (key.includes('=') ? [`--config-env=${key}=${EMPTY_VARIABLE}`] : ['-c', `${key}=`]);

const overrides = (filters: string[]): string[] => [
  ...FIXED_SETTINGS.flatMap((setting) => ['-c', setting]),
  ...filters.flatMap((name) => [
    ...['clean', 'smudge', 'process', 'required'].flatMap((key) => blank(`filter.${name}.${key}`)),
    ...blank(`hook.${name}.event`),
  ]),
];

const environmentOf = ({ gitDir, workTree, commonDir, objectDir, index, onlyReads }: GitCtx): NodeJS.ProcessEnv => ({
  ...gitEnv(),
  ...FIXED_VARIABLES,
  // Only in an index of our own may git note what it has found unchanged.
  GIT_OPTIONAL_LOCKS: index && !onlyReads ? '1' : '0',
  GIT_DIR: gitDir,
  GIT_WORK_TREE: workTree,
  GIT_COMMON_DIR: commonDir,
  GIT_OBJECT_DIRECTORY: objectDir,
  GIT_INDEX_FILE: index,
});

let found: { searchPath?: string; program: string | null } | undefined;

function gitProgram(): string {
  const searchPath = process.env.PATH;
  if (!found?.program || found.searchPath !== searchPath) found = { searchPath, program: findGit() };
  if (!found.program) throw new Error('git is not installed');
  return found.program;
}

const failure = (code: number, err: string): GitRes => ({ code, out: Buffer.alloc(0), err, truncated: false });

async function start(ctx: GitCtx, filters: string[], args: string[], options: GitOptions): Promise<GitRes> {
  const { signal = ctx.signal, timeout = TIMEOUT_MS } = options;
  if (signal?.aborted) return { ...failure(130, 'aborted'), killed: true };
  const settings = [...(ctx.convertsLineEnds ? [] : ['core.autocrlf=false']), ...(ctx.settings ?? [])];
  const all = [...overrides(filters), ...settings.flatMap((setting) => ['-c', setting]), ...args];
  try {
    const place = { cwd: ctx.cwd, env: environmentOf(ctx) };
    return await run(gitProgram(), all, { ...options, ...place, signal, timeout });
  } catch (error) {
    found = undefined;
    return failure(127, (error as Error).message);
  }
}

export const text = (result: GitRes): string => result.out.toString('utf8');

/** The text of a patch, in which each file's part is written as the file is. */
export const patchText = ({ out }: GitRes): string =>
  isUtf8(out)
    ? out.toString()
    : out
        .toString('latin1')
        .split(/^(?=diff --git )/m)
        .map((part) => decodeText(Buffer.from(part, 'latin1')))
        .join('');
export const splitZ = (output: string): string[] => output.split('\0').filter(Boolean);
export const joinZ = (paths: string[]): string => paths.map((path) => `${path}\0`).join('');

const errorOf = (cmd: string, { code, err }: GitRes) =>
  new Error(tx('git {cmd} 失败（{code}）：{err}', { cmd, code, err: err.trim().slice(0, 300) }));

/** The names under which these settings define filters, or hooks. */
export function programNames(keys: string[]): string[] {
  const named = keys.flatMap((key) => {
    const match = NAMED_PROGRAM.exec(key);
    return match ? [{ key, name: match[1] ?? match[2]! }] : [];
  });
  // A name that is no UTF-8 cannot be handed back to git.
  const unsafe = named.find(({ name }) => name.includes('\uFFFD'));
  if (unsafe) throw new Error(tx('这个仓库的 git 设置没法安全地使用：{key}', { key: unsafe.key }));
  return [...new Set(named.map(({ name }) => name))];
}

async function readFilters(ctx: GitCtx, options: GitOptions): Promise<string[] | GitRes> {
  const listing = await start(ctx, [], ['config', '--list', '--name-only', '-z'], options);
  if (listing.code !== 0) return listing;
  try {
    return programNames(splitZ(text(listing)));
  } catch (error) {
    return failure(1, (error as Error).message);
  }
}

/** Never rejects. */
export async function git(ctx: GitCtx, args: string[], options: GitOptions = {}): Promise<GitRes> {
  const { timeout, signal } = options;
  const filters =
    ctx.filters ?? (HARMLESS.test(`${args[0]} ${args[1]} `) ? [] : await readFilters(ctx, { timeout, signal }));
  return Array.isArray(filters) ? start(ctx, filters, args, options) : filters;
}

/** The output of a command that must succeed. */
export async function gitOk(ctx: GitCtx, args: string[], options?: GitOptions): Promise<string> {
  const result = await git(ctx, args, options);
  if (result.code !== 0) throw errorOf(args[0]!, result);
  return text(result);
}

/** The same without the final line break, for an id or a path. */
export const gitLine = async (ctx: GitCtx, args: string[], options?: GitOptions): Promise<string> =>
  (await gitOk(ctx, args, options)).replace(/\n$/, '');

/** The output, or null when git fails for any reason. */
export const gitOut = (ctx: GitCtx, args: string[], options?: GitOptions): Promise<string | null> =>
  gitOk(ctx, args, options).catch(() => null);
