/*
 * Tests the project git code against a real git and against shell scripts put in its place. Each
 * test gets a fresh temporary root and its own global git config, so the settings of the user's
 * account play no part. clonerOf collects the emitted jobs in a list, and reaches polls the last
 * of them, since clones run on in the background after start returns. The scripts need a POSIX
 * shell.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CloneJob } from '@lumivane/core/channels';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { findGit, gitEnv, winGitCandidates } from '../git/index.ts';
import { Cloner, type ClonerOpts } from './cloner.ts';
import { checkPath } from './folders.ts';
import { detectGit, lastLine } from './git.ts';
import { lastProgress, overallPercent } from './progress.ts';
import { createProject, gitLookup } from './projects.ts';

const URL = 'https://token@host/repo.git';
const soon = { timeout: 15_000 };
let root: string;
const at = (...parts: string[]) => join(root, ...parts);

function script(name: string, body: string): string {
  mkdirSync(join(at(name), '..'), { recursive: true });
  writeFileSync(at(name), `#!/bin/sh\n${body}\n`, { mode: 0o755 });
  return at(name);
}

function configure(text: string): void {
  writeFileSync(at('config'), text);
  vi.stubEnv('GIT_CONFIG_GLOBAL', at('config'));
}

/** With a script in git's place, which finds the target in `$last`. */
function clonerOf(body?: string, options: Partial<ClonerOpts> = {}) {
  const events: CloneJob[] = [];
  // The loop leaves the last argument in $last. That is the bare folder name, which works because
  // git is started in the target's parent.
  const bin = body && script('fake-git', `for last; do :; done\n${body}`);
  const git = () => (bin ? { installed: true, bin } : detectGit());
  const cloner = new Cloner({ git, emit: (job) => events.push(job), ...options });
  return { cloner, events, reaches: (phase: string) => expect.poll(() => events.at(-1)?.phase, soon).toBe(phase) };
}

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'git-'));
  configure('[user]\nname = Me\nemail = me@example.org\n');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

it('gives git an environment that injects nothing and speaks English', () => {
  // The search path comes as Path and must be extended under that spelling, without a second PATH
  // beside it. The lower-case git_dir checks that such names are dropped in either case.
  const env = gitEnv({ Path: '/a', GIT_CONFIG_KEY_0: 'x', git_dir: 'x', GIT_CONFIG_GLOBAL: 'g', LANGUAGE: 'zh_CN' });
  expect(env).toMatchObject({ Path: '/a:/opt/homebrew/bin:/usr/local/bin', GIT_CONFIG_GLOBAL: 'g', LANGUAGE: 'en' });
  for (const name of ['PATH', 'GIT_CONFIG_KEY_0', 'git_dir']) expect(env).not.toHaveProperty(name);
});

it('passes over the shim without developer tools, and takes a broken git for none', async () => {
  const [shim, broken] = [script('a/git', 'echo git version 1'), script('b/git', 'exit 127')];
  const env = { PATH: `${at('a')}:${at('b')}` };
  expect(findGit({ env, shim, toolsReady: () => false })).toBe(broken);
  expect(await detectGit(false, { env, shim, toolsReady: () => false })).toEqual({ installed: false });
  // A search with its own environment bypasses detectGit's stored answer, so this call can differ
  // from the one before.
  expect(await detectGit(false, { env, shim, toolsReady: () => true })).toMatchObject({ version: '1', bin: shim });
  expect(winGitCandidates({ programfiles: 'C:\\P', ProgramW6432: 'C:\\P' })).toEqual(['C:\\P\\Git\\cmd\\git.exe']);
});

it('reads progress and the reason of a failure', () => {
  // Git redraws a line with carriage returns. The 42% line counts, as the last one recognised;
  // `Cloning into` is passed over.
  const line = lastProgress(
    "Receiving objects:   0% (0/120)\rReceiving objects:  42% (51/120), 1 MiB\rCloning into 'x'",
  );
  expect(overallPercent(line!)).toBe(39);
  expect(lastLine('fatal: Could not read.\n\nPlease make sure\nand the repository exists.\n')).toBe('Could not read.');
});

it('confines paths, and a phone to the home folder', () => {
  // In turn: relative, with a .. segment, outside the home folder, the home folder itself, and a
  // sibling whose name merely begins like it.
  const refused = [['a'], ['/a/../b'], ['/opt/x', true], [`${homedir()}/`, true], [`${homedir()}x/a`, true]] as const;
  for (const [path, fromPhone] of refused) expect(() => checkPath(path, fromPhone)).toThrow();
  expect(checkPath(`${homedir()}//a/`, true)).toBe(join(homedir(), 'a'));
});

it('makes, looks up and clones a project, and no hook or monitor runs', async () => {
  // Whatever runs this script leaves the file `ran`, whose absence is checked at the end.
  const trap = script('hooks/post-checkout', `touch ${at('ran')}`);
  script('hooks/pre-commit', `touch ${at('ran')}`);
  const hostile = `[core]\nhooksPath = ${at('hooks')}\nfsmonitor = ${trap}\n[uploadpack]\npackObjectsHook = ${trap}\n`;
  // The global file gets the [core] part without packObjectsHook, which git would obey there but
  // ignores in a repository's own config. The branch name -x is not valid, and main must come out
  // in spite of it.
  configure(`[user]\nname = Me\nemail = me@example.org\n[init]\ndefaultBranch = -x\n${hostile.split('[upload')[0]}`);
  const { path } = await createProject(at('made'), 'Hello World');
  expect(await createProject(at('made'), 'hello world')).toEqual({ path: at('made/hello-world-2') });
  writeFileSync(join(path, '.git/config'), hostile, { flag: 'a' });
  expect(await gitLookup(path, { allowFile: true })).toEqual({ ok: true, defaultBranch: 'main' });
  expect(await gitLookup(path)).toMatchObject({ ok: false });

  const { cloner, reaches } = clonerOf(undefined, { allowFile: true });
  const { id } = await cloner.start(`file://${path}`, at('--config=x'));
  await reaches('done');
  // Discarding a finished job drops just its record, so the next list finds the clone by looking
  // at the folder.
  await cloner.discard(id);
  expect(cloner.list([at('--config=x'), at('made')])).toMatchObject([{ name: '--config=x', phase: 'done' }]);
  expect(execFileSync('git', ['-C', at('--config=x'), 'log', '--format=%s'], { encoding: 'utf8' })).toBe(
    'Initial commit\n',
  );
  expect(existsSync(at('ran'))).toBe(false);
});

it('keeps a project whose first commit fails', async () => {
  // Without a name and address, useConfigOnly makes git refuse to commit.
  configure('[user]\nuseConfigOnly = true\n');
  expect((await createProject(root, '我的笔记')).commitError).toBeTruthy();
  expect(readdirSync(at('我的笔记'))).toEqual(['.git', 'README.md']);
});

it('allows one job for a target and three in all, and cancels only what each made', async () => {
  // The script ignores SIGTERM, so a cancel depends on the SIGKILL that follows after 50 ms.
  const { cloner, events } = clonerOf('trap "" TERM; touch "$last/half"; sleep 60', { killWaitMs: 50 });
  mkdirSync(at('empty'));
  const targets = ['a/b/one', 'a/b/one', 'empty', 'a/two', 'three'];
  const starts = await Promise.allSettled(targets.map((target) => cloner.start(URL, at(target))));
  // The second start meets the reservation of the first, and the last finds three places taken.
  expect(starts.map(({ status }) => status === 'fulfilled')).toEqual([true, false, true, true, false]);
  await expect.poll(() => existsSync(at('empty/half')), soon).toBe(true);
  writeFileSync(at('a/mine'), '');
  for (const { id } of cloner.list()) await cloner.cancel(id);
  // Folder a was made for a job but now holds somebody's file, so it stays; empty was there before
  // and is merely emptied.
  expect([readdirSync(at('a')), readdirSync(at('empty')), cloner.list()]).toEqual([['mine'], [], []]);
  expect(events.map(({ phase }) => phase)).toEqual(['canceled', 'canceled', 'canceled']);
  await expect(cloner.start(URL, at('a'))).rejects.toThrow();
});

it('gives up a silent clone, whose remains go when it is discarded', async () => {
  const { cloner, reaches } = clonerOf('touch "$last/half"; sleep 60', { stallMs: 300 });
  const { id } = await cloner.start(URL, at('a/repo'));
  await reaches('failed');
  await cloner.discard(id);
  // The parent a was made for the clone, so it goes too.
  expect(existsSync(at('a'))).toBe(false);
});

it('clears away what a killed run has left, unless somebody has worked there', async () => {
  const remainsFile = at('remains.json');
  const { cloner } = clonerOf('mkdir "$last/.git"; touch "$last/.git/HEAD"; kill -KILL $$', { remainsFile });
  mkdirSync(at('empty'));
  for (const target of ['a/repo', 'empty', 'used']) await cloner.start(URL, at(target));
  await expect.poll(() => cloner.list().every(({ phase }) => phase === 'failed'), soon).toBe(true);
  writeFileSync(at('used/work'), '');
  const next = clonerOf(undefined, { remainsFile }).cloner;
  // The new cloner has no jobs and knows these ids from the remains file alone.
  for (const { id } of cloner.list()) await next.discard(id);
  // A foreign file in used spares the whole folder, the .git included.
  expect([existsSync(at('a')), readdirSync(at('empty')), readdirSync(at('used'))]).toEqual([
    false,
    [],
    ['.git', 'work'],
  ]);
});

it('tells a failure without the token, and spares work that was put into its folder afterwards', async () => {
  const { cloner, events, reaches } = clonerOf(`echo "fatal: no ${URL}" >&2; exit 128`);
  const { id } = await cloner.start(URL, at('repo'));
  await reaches('failed');
  expect(events).toMatchObject([{ url: 'https://host/repo.git', error: 'no https://host/repo.git' }]);
  // The cloner lists the folder before it reports the failure, so this file is not counted as
  // git's.
  writeFileSync(at('repo/work'), '');
  await cloner.discard(id);
  expect(readdirSync(at('repo'))).toEqual(['work']);
});
