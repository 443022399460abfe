/*
 * Drives the hub's Claude Code entry through checking, waiting, failing, cancelling and finishing
 * an update, with the real npm talking to a registry served from the test process.
 * startWithOldShell lays out a sandbox with 2.1.330 installed and 2.1.331 on offer, starts the
 * application on it and hands back the settings entry together with the URLs the registry was
 * asked for. While the application runs, the tests steer it through files in the sandbox: `busy`
 * holds the number of chats an update waits for, and `stalled` leaves a download unanswered. The
 * last test updates nothing and looks at what is typed into the terminal.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, type TestContext } from 'vitest';
import { prompted, screenOf, soon } from '../coding/steps.ts';
import { createSandbox, needPeer, startApplication } from '../harness/index.ts';
import { openHubSettings } from './steps.ts';

/**
 * The scope matters: the package's parent folder is the scope's own, which the first test can lock
 * without touching the rest of the prefix.
 */
const NAME = '@anthropic-ai/claude-code';
const INSTALLED = `home/prefix/lib/node_modules/${NAME}`;

/**
 * The program answers `--version` with the bare version and any other arguments with a signed-out
 * status as JSON. The keys are paths for sandbox.write, so one function serves the installed copy
 * and the one packed for the registry.
 */
const packageAt = (folder: string, version: string) => ({
  [`${folder}/package.json`]: JSON.stringify({ name: NAME, version, bin: { claude: 'cli' } }),
  [`${folder}/cli`]: `#!/bin/sh\n[ "$1" = --version ] && echo ${version} || echo '{"loggedIn":false}'`,
});

/** A small package under the shell's name, in a prefix of the sandbox, and its next version in a registry for the real npm. */
async function startWithOldShell(test: TestContext, language: string) {
  const npm = needPeer(test, 'npm');
  // Root may write anywhere until it gives that up.
  const asUser = process.getuid?.() === 0 ? `${needPeer(test, 'setpriv')} --bounding-set=-dac_override` : '';
  const sandbox = createSandbox();
  const asked: string[] = [];
  // The handler uses `address`, which is declared further down. That works because nothing asks
  // the registry before the application runs, and by then the port is known.
  const registry = createServer(({ url = '' }, response) => {
    asked.push(url);
    // Returning without ending the response keeps npm waiting. The file is looked for at each
    // request, so a test can begin to stall after the start.
    if (url.endsWith('.tgz') && existsSync(sandbox.path('stalled'))) return;
    const version = {
      name: NAME,
      version: '2.1.331',
      bin: { claude: 'cli' },
      dist: { tarball: `${address}/next.tgz` },
    };
    // Any URL that is not a tarball gets this same listing, whatever its path.
    const listing = { name: NAME, 'dist-tags': { latest: '2.1.331' }, versions: { '2.1.331': version } };
    // The tarball is packed anew from the sandbox's `package` folder, the top folder that npm's
    // own tarballs have too.
    response.end(
      url.endsWith('.tgz') ? execFileSync('tar', ['cz', '-C', sandbox.root, 'package']) : JSON.stringify(listing),
    );
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, and address() has no port to give until the server listens.
  await once(registry, 'listening');
  // close() alone would wait for a stalled download to end, so its connection is cut as well.
  test.onTestFinished(() => void registry.close().closeAllConnections());
  const address = `http://127.0.0.1:${(registry.address() as AddressInfo).port}`;
  // This has to follow the listening, since .npmrc holds the registry's address. Its prefix is a
  // folder other than the one with the old package, so the update lands on the old one only if the
  // command names that prefix itself.
  sandbox.write({
    ...packageAt(INSTALLED, '2.1.330'),
    ...packageAt('package', '2.1.331'),
    'home/.npmrc': `registry=${address}\nprefix=${sandbox.path('unused')}\nglobalconfig=${sandbox.path('none')}\naudit=false`,
    'home/.profile': `PATH=${sandbox.env.PATH}`,
  });
  // npm marks a package's programs as executable when it installs them; this one was merely
  // written.
  chmodSync(sandbox.path(INSTALLED, 'cli'), 0o755);
  // The wrapper passes its arguments on unchanged. Under root it drops the right to ignore file
  // modes, without which the locked folder in the first test would stop nothing.
  const programs = { claude: sandbox.path(INSTALLED, 'cli'), npm: `#!/bin/sh\nexec ${asUser} "${npm}" "$@"` };
  // The key stands in its own variable and inside a folder of PATH, so the diagnostics, which list
  // PATH, have to mask it in the middle of a path too.
  const key = `sk-${randomBytes(20).toString('hex')}`;
  const PATH = `${sandbox.env.PATH}:/opt/${key}:/home/jane@example.org/bin`;
  const env = { PATH, SHELL: '/bin/bash', ANTHROPIC_API_KEY: key, KQ_KVR_UPDATE_BUSY: sandbox.path('busy') };
  const app = await startApplication({ sandbox, language, programs, env });
  const { page } = app;
  const claude = (await openHubSettings(page))('Claude Code');
  const press = (name: string) => claude.getByRole('button', { name, exact: true }).click();
  return { app, page, sandbox, claude, press, asked, key };
}

/**
 * Names given to `press` must be a button's whole name, as it matches exactly. Those looked up
 * with getByText, such as `waits` and `cancelled`, may be a part of a sentence.
 */
const TEXTS = {
  zh: {
    ...{ check: '检查更新', update: '更新到 2.1.331', waits: '对话（2 个）', cancel: '取消', cancelled: '更新已取消' },
    ...{ now: '不等了，现在更新', refused: '权限不够，没能更新', output: '查看输出', done: '已更新到 2.1.331' },
    ...{ close: '关闭', newest: '已是最新版本', log: '诊断日志', copy: '复制', copied: '已复制', detect: '重新检测' },
  },
  en: {
    ...{ check: 'Check for updates', update: 'Update to 2.1.331', waits: 'chats (2)', cancel: 'Cancel' },
    ...{ cancelled: 'was cancelled', now: 'Update now', refused: 'Not permitted to update', output: 'Show output' },
    ...{ done: 'Updated to 2.1.331', close: 'Close', newest: 'Up to date', log: 'Diagnostics log' },
    ...{ copy: 'Copy', copied: 'Copied', detect: 'Detect again' },
  },
};

it.for(['zh', 'en'] as const)(
  'waits, fails with its reason, updates, and copies clean diagnostics (%s)',
  async (language, test) => {
    const says = TEXTS[language];
    const { page, sandbox, claude, press, asked, key } = await startWithOldShell(test, language);
    sandbox.write({ busy: '2' });
    await claude.getByRole('button', { name: says.check }).waitFor();
    // Opening the settings must not ask the registry for anything; that begins with the press on
    // the check button.
    expect(asked).toEqual([]);
    await press(says.check);
    await press(says.update);
    await claude.getByText(says.waits).waitFor();
    await press(says.cancel);
    await claude.getByText(says.cancelled).waitFor();

    // npm renames the old package's folder inside its parent before it puts the new one there.
    // Without write permission on the parent that rename fails, which gives the EACCES expected
    // below.
    const scope = sandbox.path(INSTALLED, '..');
    chmodSync(scope, 0o555);
    await press(says.update);
    // `busy` still says 2, so the update would go on waiting without this press.
    await press(says.now);
    const failure = await claude.getByRole('alert').innerText();
    // Writable again for the second attempt below.
    chmodSync(scope, 0o755);
    expect(failure).toMatch(new RegExp(`^${says.refused}.*EACCES: permission denied, rename`));
    await press(says.output);
    expect(await claude.getByRole('log').innerText()).toMatch(/^\$ npm install -g .* --prefix .*code EACCES/s);

    await press(says.update);
    await claude.getByText(says.waits).waitFor();
    // Nothing is pressed after this: the waiting update has to notice by itself that no chat is
    // left.
    sandbox.write({ busy: '0' });
    await claude.getByText(says.done).waitFor();
    await claude.locator('.hub-version', { hasText: '2.1.331' }).waitFor();
    await press(says.check);
    await claude.getByText(says.newest).waitFor();
    expect(await claude.getByRole('button', { name: says.close }).count()).toBe(0);

    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    await page.getByRole('button', { name: says.copy, exact: true }).click();
    await page.getByText(says.copied, { exact: true }).waitFor();
    const report = await page.evaluate(() => navigator.clipboard.readText());
    // PATH is listed with one folder to a line: the key becomes ***, the address <email>, and the
    // home folder ~. The s flag lets the dots run across the lines between.
    expect(report).toMatch(
      /state: ok\nversion: 2\.1\.331\n.*\/opt\/\*\*\*\n\/home\/<email>\/bin\n.*~\/\.local\/bin\n/s,
    );
    for (const personal of [key, 'jane', sandbox.home]) expect(report).not.toContain(personal);

    const logs = sandbox.path('data/corvash/diag');
    // Nothing is logged until the switch is turned on, and detecting again afterwards gives the
    // log its first entry to look for.
    expect(existsSync(logs)).toBe(false);
    await page.getByRole('switch', { name: says.log }).click();
    await page.getByRole('button', { name: says.detect }).first().click();
    const logged = () => readdirSync(logs).map((name) => readFileSync(`${logs}/${name}`, 'utf8'));
    // Until the folder exists the poll gets false, which does not match, so it asks again instead
    // of listing a missing folder.
    await expect.poll(() => existsSync(logs) && logged().join(), soon).toMatch(/"kind":"detect".*"2\.1\.331"/);
  },
);

it('keeps the old shell when its download is cancelled, or the application quits or is killed', async (test) => {
  // A restart replaces `app` and `claude`. `press` is defined anew below because the returned one
  // stays bound to the first window.
  let { app, sandbox, claude, asked } = await startWithOldShell(test, 'en');
  // existsSync follows links, so this one tells whether the old package is in its place: it
  // dangles while npm has the package moved away.
  const link = sandbox.path('home/prefix/bin/claude');
  mkdirSync(sandbox.path('home/prefix/bin'));
  symlinkSync(`../lib/node_modules/${NAME}/cli`, link);
  sandbox.write({ stalled: '' });
  const press = (name: string) => claude.getByRole('button', { name, exact: true }).click();
  async function download() {
    // Emptied so that the tarball waited for is this round's and not one from an earlier download.
    asked.length = 0;
    await press('Update to 2.1.331');
    await expect.poll(() => asked, soon).toContain('/next.tgz');
    expect(existsSync(link)).toBe(false);
  }
  async function restart() {
    app = await app.restart();
    claude = (await openHubSettings(app.page))('Claude Code');
    await press('Check for updates');
  }

  await press('Check for updates');
  await download();
  await press('Cancel');
  await expect.poll(() => existsSync(link), soon).toBe(true);
  await app.page.getByRole('button', { name: 'Detect again' }).first().click();
  // The button is enabled again once detection has ended, and the next download starts from that
  // state.
  await app.page.locator('[aria-disabled=false]', { hasText: 'Detect again' }).first().waitFor();

  await download();
  await app.quit();
  // There is no polling here: the old shell must be back by the time quit() resolves.
  expect(existsSync(link)).toBe(true);

  await restart();
  await download();
  // A killed application cannot put anything back, so the link is looked at only after the next
  // start.
  await app.kill();
  await restart();
  // Running the program through the link shows more than that a file is there: it still works and
  // is the old version.
  expect(execFileSync(link, ['--version'], { encoding: 'utf8' })).toBe('2.1.330\n');
});

it('types the commands for signing in and for updating by hand into the terminal, and runs neither', async (test) => {
  const { page, sandbox, press } = await startWithOldShell(test, 'en');
  // bash reads this file instead of .profile. The `read` swallows up to three characters that
  // arrive within 0.2 seconds, so a command typed before the prompt shows would lose its
  // beginning.
  sandbox.write({ 'home/.bash_profile': 'echo starting; read -t 0.2 -n 3; PS1="ready$ "' });
  await press('Type into terminal');
  await prompted(page);
  await screenOf(page).getByText('ready$ claude auth login').waitFor();
  // Had the command been run, this text would stand after a later prompt and not on the same line.
  await page.keyboard.type(' --typed');
  await screenOf(page).getByText('ready$ claude auth login --typed').waitFor();

  // Installed while the application runs, so it takes a new detection to find it.
  sandbox.install({ codex: '#!/bin/sh\necho 0.171.0' });
  await page.locator('.toolbar').click({ position: { x: 1, y: 1 } });
  const codex = (await openHubSettings(page))('Codex');
  await page.getByRole('button', { name: 'Detect again' }).first().click();
  await codex.getByRole('button', { name: 'Update…' }).click();
  await codex.getByRole('button', { name: 'Type into terminal' }).click();
  const screen = () => screenOf(page).innerText();
  // The pattern covers the whole screen: nothing may follow the command, so it was not run. `\s`
  // also accepts a line break where the terminal wraps.
  await expect.poll(screen, soon).toMatch(/^starting\s+ready\$\snpm\sinstall\s-g\s@openai\/codex@latest\s*$/);
});
