import { devNull } from 'node:os';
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
  /** What `settingsOf` gave for this same folder. Without it, every command looks whether they have changed. */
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

export const failure = (code: number, err: string): GitRes => ({ code, out: Buffer.alloc(0), err, truncated: false });

/** With the filters of these names off. Never rejects. */
export async function start(ctx: GitCtx, filters: string[], args: string[], options: GitOptions): Promise<GitRes> {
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
export const splitZ = (output: string): string[] => output.split('\0').filter(Boolean);
export const joinZ = (paths: string[]): string => paths.map((path) => `${path}\0`).join('');
