/*
 * Tries a bot's file tools, commands, background jobs and downloads on real folders and processes.
 * Each test gets a new temporary folder with the bot `b_one` bound to `work`, next to `elsewhere`,
 * whose `key` the file tools must never reach. Two tests let a shell command swap links while the
 * tools are working, to catch a gap between checking a path and using it.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setLang } from '@lumivane/core/i18n';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { transport } from '../web/index.ts';

let folder = '';
const at = (...names: string[]) => join(folder, ...names);

vi.mock('@lumivane/runtime', async (original) => ({
  ...(await original<object>()),
  // Joined at each call, because `folder` changes with every test and is still empty when the mock
  // is set up.
  getFolder: () => join(folder, 'data'),
  moveToTrash: vi.fn(async (path: string) => rmSync(path, { recursive: true })),
}));
vi.mock('../../library/index.ts', async (original) => ({
  ...(await original<object>()),
  resolvedVaultRoot: () => join(folder, 'library'),
}));
const {
  bindBot,
  botJobs,
  clearHomes,
  defaultWorkspace,
  extraReadOk,
  localComputer,
  onBotJobs,
  unbindBot,
  workspaceOk,
} = await import('./index.ts');

beforeEach(async () => {
  setLang('en');
  // Resolved at once, since the temporary folder lies behind a link on macOS and paths are
  // compared as text below.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'lumivane-computer-')));
  vi.stubEnv('KQ_USER_DATA', at('data'));
  for (const name of ['library/.bots', 'data/bots', 'elsewhere']) mkdirSync(at(name), { recursive: true });
  writeFileSync(at('elsewhere/key'), 'secret');
  // `work` is not among the folders made above. Tests write into it directly, so binding has to
  // create it.
  await bindBot('b_one', { workspace: at('work') });
});
afterEach(() => {
  unbindBot('b_one');
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

const { fs, exec, jobs, download } = localComputer;
const bot = 'b_one';
const outside = "outside the Bot's folders";

it.each(['a/b:c', 'a/b:c', '...', '共享', 'x'.repeat(70)])('names a new work folder for "%s"', (name) => {
  const made = defaultWorkspace(name);
  mkdirSync(made, { recursive: true });
  // `共享` gets a 2 although this test has made nothing yet, so that name counts as taken from the
  // start. Names are cut to 60 characters.
  const expected: Record<string, string> = { 'a/b:c': 'a_b_c', '...': 'Bot', 共享: '共享 2' };
  expect(made).toBe(at('data/Lumivane Bots', expected[name] ?? 'x'.repeat(60)));
  // The folder exists by now, so the next name must differ: `a_b_c 2`, or `共享 3` after `共享 2`.
  expect(defaultWorkspace(name)).toMatch(/ [23]$/);
});

it('lets no folder be a bot’s that holds more than the bot’s work', () => {
  // Includes folders that contain the library or the data folder, such as `at()`, and not just
  // those inside them.
  const refused = [
    '/',
    homedir(),
    at(),
    at('library'),
    at('library/set'),
    at('data'),
    at('data/x'),
    at('data/Lumivane Bots'),
    join(homedir(), '.ssh/x'),
    join(homedir(), '.config'),
    'relative',
  ];
  expect(refused.filter((path) => workspaceOk(path))).toEqual([]);
  expect([at('projects'), at('data/Lumivane Bots/Ada')].filter((path) => workspaceOk(path))).toHaveLength(2);
  // Reading is allowed more widely than working: `library/set` was refused above but may be read.
  // Its ancestor `at()` is refused for both.
  expect([at('library/set'), at(), join(homedir(), '.claude-old')].map((path) => extraReadOk(path))).toEqual([
    true,
    false,
    false,
  ]);
});

it('keeps a bot’s files to its own folders, through whatever links', async () => {
  await fs.write('notes/a.txt', 'one\ntwo', bot);
  expect((await fs.read('notes/a.txt', {}, bot)).text).toContain('two');
  expect(await fs.edit('notes/a.txt', { before: 'two', after: 'three' }, bot)).toContain('Edited');
  // The file now holds `one` and `three`, so `o` occurs once and `all: false` is not ambiguous.
  await expect(fs.edit('notes/a.txt', { before: 'o', after: 'x', all: false }, bot)).resolves.toBeDefined();
  const latin1 = (text: string) => Buffer.from(text, 'latin1');
  // Neither UTF-8 nor with plain newlines. The edit is given with plain ones and must still match,
  // and the result must keep the encoding and the line ends, even for the new `ö`.
  writeFileSync(at('work/old.txt'), latin1('Größe der Straße\r\nalt\r\n'));
  await fs.edit('old.txt', { before: 'Straße\nalt', after: 'Straße\nschön' }, bot);
  expect(readFileSync(at('work/old.txt'))).toEqual(latin1('Größe der Straße\r\nschön\r\n'));
  symlinkSync(at('elsewhere'), at('work/link'));
  symlinkSync(at('elsewhere/key'), at('work/key'));
  // Four ways out: through a linked folder, a linked file, `..` and an absolute path.
  for (const path of ['link/key', 'key', '../elsewhere/key', at('elsewhere/key')]) {
    await expect(fs.read(path, {}, bot)).rejects.toThrow(outside);
    await expect(fs.write(path, 'x', bot)).rejects.toThrow(outside);
  }
  expect(await fs.glob('**/*', '.', bot)).not.toContain('key');
  await expect(fs.glob('../*', '.', bot)).rejects.toThrow('must be relative');
  await expect(fs.trash('.', bot)).rejects.toThrow('whole working folder');
  await expect(fs.read('x', {}, 'b_two')).rejects.toThrow('not registered');
  // A refusal alone would not show that nothing was written first.
  expect(readFileSync(at('elsewhere/key'), 'utf8')).toBe('secret');
});

it('never reads what a command swaps in meanwhile', async () => {
  writeFileSync(at('work/own'), 'mine');
  // `f` is by turns a link to the secret and a plain file, so a path checked a moment ago may lead
  // elsewhere when it is opened.
  const swap = `while :; do ln -sfn ${at('elsewhere/key')} f; cp own g && mv -f g f; done`;
  // Not awaited, and given 3 seconds, so that it outlasts the 2.5 seconds of reading below.
  void exec({ botId: bot, confine: 'none', network: true, command: swap, timeoutMs: 3000 });
  const end = Date.now() + 2500;
  let [read, refused] = [0, 0];
  while (Date.now() < end) {
    const text = await fs.read('f', {}, bot).then(
      (found) => found.text,
      () => null,
    );
    if (text === null) refused++;
    else read++;
    expect(text ?? '').not.toContain('secret');
  }
  // Both outcomes have to come up repeatedly, or the reads never met both states and the test
  // shows nothing.
  expect([read, refused].every((count) => count > 5)).toBe(true);
});

it('neither lists, searches nor writes where a command leads a folder meanwhile', async () => {
  mkdirSync(at('work/own'));
  writeFileSync(at('work/own/mine'), 'mine');
  // `d` is by turns the bot's own folder, missing, and a link to `elsewhere`.
  const swap = `while :; do mv own d; rm d 2>&1; mv d own; ln -s ${at('elsewhere')} d; rm d; done 2>/dev/null`;
  const swapping = exec({ botId: bot, confine: 'none', network: true, command: swap, timeoutMs: 3000 });
  const end = Date.now() + 2500;
  let listed = 0;
  while (Date.now() < end) {
    const names = await fs.list('d', bot).catch(() => []);
    expect(names.map(({ name }) => name)).not.toContain('key');
    if (names.length > 0) listed++;
    const found = [await fs.glob('d/*', '.', bot), await fs.grep({ pattern: 'secret|mine' }, bot)].join();
    expect(found).not.toMatch(/key|secret/);
    // Whether a write succeeds depends on the moment, so failures are ignored; what counts is that
    // `elsewhere` has gained nothing at the end. The second path also has a parent folder that
    // must be created first.
    for (const path of ['d/new', `d/made${Date.now()}/new`]) await fs.write(path, 'x', bot).catch(() => {});
  }
  // Nothing may move any more while the final checks run.
  await swapping;
  writeFileSync(at('work/a.txt'), 'one\nmine: 潮\n');
  expect(await fs.grep({ pattern: 'mine: 潮' }, bot)).toBe('./a.txt:2:mine: 潮');
  // Guards against a run in which listing always failed and so could not reveal anything.
  expect(listed).toBeGreaterThan(0);
  expect(readdirSync(at('elsewhere'))).toEqual(['key']);
});

it('replaces files whole, with their permissions, and leaves nothing behind that failed', async () => {
  writeFileSync(at('work/run.sh'), 'old');
  chmodSync(at('work/run.sh'), 0o755);
  await fs.write('run.sh', 'new', bot);
  expect(statSync(at('work/run.sh')).mode & 0o777).toBe(0o755);
  mkdirSync(at('work/folder'));
  await expect(fs.write('folder', 'x', bot)).rejects.toThrow();
  // The failed write over a folder must not leave a temporary file next to it.
  expect(readdirSync(at('work')).sort()).toEqual(['folder', 'run.sh']);
  // From offset 1, `new` has two bytes left, `e` and `w`, however many are asked for. `size` is
  // that of the whole file.
  expect(await fs.bytes('run.sh', { offset: 1, length: 99 }, bot)).toMatchObject({
    size: 3,
    bytes: new Uint8Array([101, 119]),
  });
});

it('runs commands in the bot’s folders, without the application’s own variables', async () => {
  vi.stubEnv('SOME_API_KEY', 'sk-secret');
  vi.stubEnv('LC_TEST', 'kept');
  const run = (command: string, more = {}) =>
    exec({ botId: bot, confine: 'none', network: true, command, env: { EXTRA: '1', HOME: '/' }, ...more });
  const { code, out } = await run('env; exit 3');
  expect(code).toBe(3);
  expect(out).not.toContain('sk-secret');
  expect(out).toMatch(/^LC_TEST=kept$/m);
  expect(out).toMatch(/^EXTRA=1$/m);
  // `HOME` from the request must not win, while `EXTRA` from the same request gets through.
  expect(out).toMatch(/^HOME=.*empty-home/m);
  // The runner's remark that there was no output must not reach the bot as if the command had
  // printed it.
  expect(await run('true')).toEqual({ code: 0, out: '' });
  expect(await run('sleep 9', { timeoutMs: 1000 })).toMatchObject({ code: null, killed: true });
  await expect(run('ls', { cwd: at('elsewhere') })).rejects.toThrow(outside);
  // A confined run has to fail here instead of going ahead without a sandbox.
  if (process.platform !== 'darwin')
    await expect(run('ls', { confine: 'workspace' })).rejects.toThrow('no command sandbox');
});

it('removes with the next start only what programs have downloaded into their empty homes', async () => {
  const run = (command: string) => exec({ botId: bot, confine: 'none', network: true, command });
  // Two hard cases for clearing: a read-only tree, whose entries can't be deleted as they are, and
  // a link, which must go without what it leads to.
  await run(`mkdir -p ~/go/mod ~/.m2; echo x > ~/go/mod/x; ln -s '${at('elsewhere')}' ~/.cache; chmod -R 555 ~/go`);
  await run('mkdir ~/.m2 ~/.local; echo x > ~/.local/python');
  // Not awaited yet: the next command makes `.new` while clearing may be under way, and that must
  // survive.
  const cleared = clearHomes();
  await run('mkdir ~/.new');
  await cleared;
  const homes = at('data/bots/empty-home');
  expect(readdirSync(homes).flatMap((name) => readdirSync(join(homes, name)))).toEqual(['.local', '.new']);
  expect(readdirSync(at('elsewhere'))).toEqual(['key']);
});

it('tells the run that started a background command how it ended', async () => {
  const notify = vi.fn();
  onBotJobs({ notify, changed() {} });
  const request = { botId: bot, confine: 'none', network: true, command: 'echo done' } as const;
  expect(await jobs.start('bot:b_one:c#r1', request)).toContain('bg1');
  await vi.waitFor(() => expect(notify).toHaveBeenCalled());
  expect(notify).toHaveBeenCalledWith('bot:b_one:c#r1', expect.any(String), expect.stringContaining('done'), true);
  // Another run, `r2`, reads what `r1` started, because output belongs to the part of the key
  // before `#`.
  expect(await jobs.output('bot:b_one:c#r2', 'bg1')).toContain('done');
  botJobs.forget('bot:b_one:c');
});

it('downloads into the bot’s folders only, and never from this computer', async () => {
  // `/jump` redirects to this computer, `/cut` promises 99 bytes but breaks off after 4, and any
  // other path sends the 7 bytes of `content`.
  const server = createServer((request, response) => {
    if (request.url === '/jump') response.writeHead(302, { location: 'http://127.0.0.1/x' }).end();
    else if (request.url === '/cut')
      response.writeHead(200, { 'content-length': '99' }).write('half', () => response.destroy());
    else response.end('content');
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await new Promise((ready) => server.once('listening', ready));
  const { port } = server.address() as AddressInfo;
  await expect(download(bot, { url: `http://127.0.0.1:${port}/a`, path: 'a' })).rejects.toMatchObject({
    blocked: 'private',
  });
  const usual = transport.fetch;
  onTestFinished(() => void Object.assign(transport, { fetch: usual }));
  // Lets `site.example` pass for a public host while the local server answers. Only that name is
  // replaced, so the target of `/jump` keeps its private address and has to be refused.
  transport.fetch = (url, init) => fetch(url.replace('http://site.example', `http://127.0.0.1:${port}`), init);
  const get = (name: string, path: string) => download(bot, { url: `http://site.example/${name}`, path });
  // Given a folder, the download takes its name from the URL, with the percent signs decoded.
  expect(await get('r%C3%A9sum%C3%A9.txt', './')).toMatchObject({ path: at('work/résumé.txt'), size: 7 });
  await expect(get('jump', 'b')).rejects.toMatchObject({ blocked: 'private' });
  await expect(get('cut', 'c')).rejects.toThrow();
  await expect(get('a', '../elsewhere/a')).rejects.toThrow(outside);
  // `-A` lists hidden files too, so the remains of the broken download would show up.
  expect(execFileSync('ls', ['-A', at('work')], { encoding: 'utf8' })).toBe('résumé.txt\n');
});
