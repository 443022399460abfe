/*
 * Follows an update from the place where a shell is installed to its end: which installer put it
 * there, which program and arguments renew it, which version is the latest, and how the service
 * acts on all this. The planner looks for executables on disk, so programs writes small scripts
 * into a folder for it to find. planFor wraps one such script as a plan for the query functions,
 * while updatesWith builds the whole service around a single shell path with stubbed surroundings.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { metaOf } from '../catalog/index.ts';
import { dshBundle, dshFeed, dshLatest, dshStatus } from './bundle.ts';
import { updateInfoOf } from './methods.ts';
import { isNewer, latestVersion, type Plan, planUpdate, verifyPlan } from './plan.ts';
import { createUpdates } from './service.ts';

/**
 * Keys are paths below the new folder and values are script bodies. The mode matters: a file that
 * isn't executable would be passed over in the search for a tool.
 */
function programs(scripts: Record<string, string>): string {
  const root = folderWith(Object.fromEntries(Object.entries(scripts).map(([at, text]) => [at, `#!/bin/sh\n${text}`])));
  for (const name of Object.keys(scripts)) chmodSync(join(root, name), 0o755);
  return root;
}

const CODEX = 'install -g @openai/codex@latest';

// The order of the marks decides the .bun row, whose path also contains node_modules and would
// otherwise count as npm. The Windows rows rely on backslashes and capitals being evened out
// before the match.
it.each([
  ['codex', '/opt/homebrew/lib/node_modules/@openai/codex/bin/codex.js', 'npm', `npm ${CODEX}`],
  ['codex', String.raw`C:\Users\j\AppData\Roaming\npm\codex.cmd`, 'npm', `npm ${CODEX}`],
  ['codex', '/j/.bun/install/global/node_modules/codex.js', 'bun', 'bun add -g @openai/codex@latest'],
  ['codex', '/j/.local/bin/codex', 'native', `npm ${CODEX}`],
  ['claude', '/usr/local/Cellar/claude-code/2/claude', 'brew', 'brew upgrade claude-code'],
  ['claude', String.raw`C:\Microsoft\WinGet\Links\claude.exe`, 'winget', 'winget upgrade Anthropic.ClaudeCode'],
  ['claude', '/usr/local/bin/claude', 'unknown', 'claude update'],
])('knows how %s at %s was installed', (id, path, method, command) =>
  expect(updateInfoOf(metaOf(id)!, path)).toEqual({ id, method, command }),
);

// An npm beside the copy's own lib/node_modules is preferred; without one, as for "other", the npm
// from the search folders gets --prefix to reach the same copy. A node_modules outside lib belongs
// to another package manager, so no tool is offered. The cask row matches only the end, because a
// brew installed on the machine is found before the one in the test folder.
it.each([
  ['codex', 'nvm/lib/node_modules/c', `nvm/bin/npm ${CODEX}`],
  ['codex', 'other/lib/node_modules/c', `path/npm ${CODEX} --prefix other`],
  ['codex', '.volta/image/lib/node_modules/c', `path/npm ${CODEX}`],
  ['codex', 'pnpm/global/5/node_modules/c', 'tool'],
  ['codex', '.bun/install/global/node_modules/c', '.bun/bin/bun add -g @openai/codex@latest'],
  ['codex', 'Caskroom/codex/1/codex', expect.stringMatching(/brew upgrade --cask codex$/)],
  ['codex', '.local/bin/codex', 'method'],
  ['antigravity', '.local/bin/agy', '.local/bin/agy update'],
  ['antigravity', 'nvm/lib/node_modules/c', 'method'],
  ['nobody', '.local/bin/agy', 'method'],
  ['codex', 'npm/codex.exe', `path/node.exe path/node_modules/npm/bin/npm-cli.js ${CODEX}`, 'win32'],
])('plans the update of %s at %s', (id, path, expected, platform = 'linux') => {
  const tools =
    'nvm/bin/npm path/npm path/brew .bun/bin/bun .local/bin/agy path/node.exe path/node_modules/npm/bin/npm-cli.js';
  // Empty scripts are enough, as planning starts no process.
  const home = programs(Object.fromEntries(tools.split(' ').map((name) => [name, ''])));
  const planned = planUpdate(metaOf(id), join(home, path), { dirs: [join(home, 'path')], home, platform });
  // Puts a plan and a refusal into one string, so that one table covers both: 'method' means no
  // one-click update for this kind of install, 'tool' that its program wasn't found.
  const line = planned.ok ? [planned.plan.bin, ...planned.plan.args].join(' ') : planned.reason;
  expect(line.replaceAll(`${home}/`, '')).toEqual(expected);
});

const planFor = (script: string, plan: Partial<Plan>) =>
  ({ bin: join(programs({ tool: script }), 'tool'), args: [], pathAdd: [], ...plan }) as Plan;

// Help counts on stderr and with a failing exit code too. The word must be indented and stand
// alone: "update it by hand" starts its line, and "update-models" goes on with a hyphen.
it.each([
  ['echo "  update   Updates it" >&2; exit 2', true],
  ['echo "update it by hand"; echo "  update-models"', false],
])('looks for the subcommand in the help of: %s', async (script, passes) =>
  expect(await verifyPlan(planFor(`[ "$*" = --help ] || exit; ${script}`, { needsSub: 'update' }), { env: {} })).toBe(
    passes,
  ),
);

it('reads only its own side of a formula and a cask of one name', async () => {
  const both = `echo '{"casks":[{"version":"2.0.0,7"}],"formulae":[{"versions":{"stable":"1.0.0"}}]}'`;
  // The brew name is the same in each call, so only --cask among the plan's arguments decides
  // which half of the answer is read.
  const ask = (script: string, args: string[]) =>
    latestVersion(planFor(script, { tool: 'brew', latest: { brew: 'codex' }, args }), { dirs: [], env: {} });
  const versions = await Promise.all([
    ask(both, ['--cask']),
    ask(both, []),
    ask(`${both}; exit 1`, []),
    ask('echo 1.2.3', []),
  ]);
  // The cask's "2.0.0,7" loses what follows the comma. A failing exit code discards even a
  // well-formed answer, and a bare version that isn't the expected JSON is not taken either.
  expect(versions).toEqual(['2.0.0', '1.0.0', undefined, undefined]);
  // Parts compare as numbers, since as text 2.1.10 would sort before 2.1.9. An unreadable version
  // gives undefined, which callers must not take for "not newer".
  expect([isNewer('2.1.10', '2.1.9'), isNewer('2.1.9', '2.1.9'), isNewer('x', '1.0.0')]).toEqual([
    true,
    false,
    undefined,
  ]);
});

// Numbers count as numbers in the pre-release part too, so rc.10 follows rc.5, and a release
// outranks its own candidates. The \r\n shows that a feed with Windows line ends is read as well.
it.each([
  ['0.2.9', '0.2.10-rc.1', false],
  ['0.2.2-rc.5', '0.2.2-rc.10', false],
  ['0.2.2-rc.5', '0.2.2', false],
  ['0.2.2', '0.2.2-rc.5', true],
  ['0.2.2', '0.2.2', true],
  ['0.2.2', 'soon', undefined],
])('compares the bundle at %s with %s', (own, latest, upToDate) =>
  expect(dshStatus(own, `version: ${latest}\r\n`).upToDate).toBe(upToDate),
);

it('asks no feed but that of the vendor', async () => {
  const folder = 'https://vendor.test/dsh-desk/feeds/mac-x64/';
  const config = `url: ${folder}\nchannel: nightly\n`;
  expect([dshFeed(config, 'vendor.test'), dshFeed(config, 'other.test')]).toEqual([
    `${folder}nightly-mac.yml`,
    undefined,
  ]);
  const bundle = folderWith({ 'Contents/Resources/app-update.yml': config });
  const run = async () => ({ ok: true, stdout: '0.2.1\n', stderr: '' });
  const get = vi.fn(async () => new Response('version: 0.2.2'));
  expect(await dshLatest(bundle, get, { run })).toEqual({});
  // Has to stand before the next call, which uses the same mock and does fetch.
  expect(get).not.toHaveBeenCalled();
  expect(await dshLatest(bundle, get, { run, host: 'vendor.test' })).toMatchObject({
    latest: '0.2.2',
    upToDate: false,
  });
  expect(dshBundle('/usr/local/bin/dsh')).toBeUndefined();
});

function updatesWith(path: string, dirs = '') {
  // The version stays 1.0.0 even after an update, so a test can't tell success by a changed
  // number.
  const shell = async (id: string) => ({ id, name: id, state: 'ok' as const, path, version: '1.0.0' });
  const openPath = vi.fn(async () => '');
  const updates = createUpdates({
    ...{ shell, openPath, detectMissing: async () => [], runningChats: () => 0, log() {} },
    adapter: (id) => metaOf(id) && { meta: metaOf(id)! },
    // The marker shows whether variables meant for the shell leak into a package manager.
    envFor: () => ({ ...process.env, ONLY_FOR_SHELL: '1' }),
    runPath: async () => dirs,
  });
  const reaches = (id: string, state: string) =>
    expect.poll(() => updates.updater.get(id)?.state, { timeout: 20_000 }).toBe(state);
  return { ...updates, openPath, reaches };
}

it('lets an update wait for an operation, refuses the next meanwhile, and then counts as up to date', async () => {
  // Answers --help at once, so the subcommand check passes, but holds the update itself open until
  // a file named after the script with .go appears. That keeps the job running for as long as the
  // test needs.
  const agy = 'if [ $1 = --help ]; then echo " update"; else until [ -e "$0.go" ]; do sleep 0.05; done; fi';
  const path = join(programs({ '.local/bin/agy': agy }), '.local/bin/agy');
  const { guardOp, run, latest, reaches } = updatesWith(path);
  const request = { harness: { shell: 'antigravity' } };
  const fork = Promise.withResolvers<void>();
  const forked = guardOp(request, () => fork.promise);
  expect(await latest('antigravity')).toEqual({ current: '1.0.0' });
  // No chat runs here, so the 1 is the pending operation. A waiting update doesn't block others
  // yet, which is why the next operation still goes through.
  expect(await run('antigravity')).toMatchObject({ state: 'waiting', busy: 1 });
  expect(await guardOp(request, () => 'ran')).toBe('ran');
  // An operation that fails must give up its place in the count too, or the update would wait
  // forever.
  fork.reject(new Error('no fork'));
  await expect(forked).rejects.toThrow('no fork');
  await reaches('antigravity', 'running');
  expect(await guardOp(request, () => 'ran')).toEqual({ ok: false, error: 'Antigravity 正在更新，更新完再试' });
  writeFileSync(`${path}.go`, '');
  await reaches('antigravity', 'done');
  // Detection still says 1.0.0 and no latest version is known, so only the finished update can
  // account for upToDate.
  expect(await latest('antigravity')).toEqual({ current: '1.0.0', upToDate: true });
  expect(await run('nobody')).toEqual({ state: 'fallback', reason: 'method' });
});

it('gives npm neither the variables of the shell nor the prefix of the npm that started us', async () => {
  // Imitates an app started through npm, which hands its own settings down in the environment; an
  // inherited prefix would send the install to the wrong place.
  vi.stubEnv('npm_lifecycle_event', 'start').stubEnv('npm_config_prefix', '/elsewhere');
  const root = programs({ 'bin/npm': 'env > "$0.env"' });
  const { run, reaches } = updatesWith(join(root, 'lib/node_modules/codex'));
  await run('codex');
  vi.unstubAllEnvs();
  await reaches('codex', 'done');
  const env = readFileSync(join(root, 'bin/npm.env'), 'utf8');
  // The folder of the chosen npm comes first, so that it runs with the Node beside it.
  expect(env).toContain(`PATH=${root}/bin:`);
  expect(env).not.toMatch(/ONLY_FOR_SHELL|elsewhere/);
});

it('only opens the desktop application that holds a shell', async () => {
  const bundle = '/Applications/DeepSeek Harness.app';
  const { run, openPath } = updatesWith(`${bundle}/Contents/Resources/runtime/cli/bin/dsh`);
  expect(await run('deepseek')).toEqual({ state: 'external' });
  // The path is cut back to the .app folder, as that is what the system can open.
  expect(openPath).toHaveBeenCalledWith(bundle);
});
