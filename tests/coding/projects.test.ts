import { execFileSync, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { createSandbox, type Sandbox, startApplication } from '../harness/index.ts';
import { openZarize } from '../zarize/steps.ts';
import { processesWith, soon } from './steps.ts';

/** Git's own HTTP server on loopback. While `stalls`, it sends only half of the repository. */
async function serveRepository(sandbox: Sandbox) {
  for (let file = 0; file < 200; file++) sandbox.write({ [`served/seeds/${file}`]: randomBytes(5000) });
  const steps = 'git init -qb trunk && git add . && git -c user.name=A -c user.email=a@b commit -qm Seeds';
  execFileSync('sh', ['-c', steps], { cwd: sandbox.path('served/seeds'), env: sandbox.env });
  const server = createServer(async (request, response) => {
    const [PATH_INFO, QUERY_STRING = ''] = request.url!.split('?');
    const asked = {
      PATH_INFO,
      QUERY_STRING,
      REQUEST_METHOD: request.method,
      CONTENT_TYPE: request.headers['content-type'],
    };
    const env = { ...sandbox.env, ...asked, GIT_PROJECT_ROOT: sandbox.path('served'), GIT_HTTP_EXPORT_ALL: '1' };
    const backend = spawn('git', ['http-backend'], { env });
    request.pipe(backend.stdin.on('error', () => {}));
    const answer = await buffer(backend.stdout);
    const head = answer.subarray(0, answer.indexOf('\r\n\r\n')).toString();
    const body = answer.subarray(head.length + 4);
    response.writeHead(Number(/Status: (\d+)/.exec(head)?.[1] ?? 200), {
      'Content-Type': /Content-Type: (.*)/.exec(head)?.[1] ?? 'text/plain',
    });
    if (served.stalls && body.length > 100_000) response.write(body.subarray(0, body.length / 2));
    else response.end(body);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const served = { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, stalls: true };
  return served;
}

async function openPalette(page: Page, action: string, query: string): Promise<void> {
  await page.getByRole('button', { name: 'Add a project' }).click();
  await page.getByRole('option', { name: action }).click();
  await page.getByRole('dialog').getByRole('combobox').fill(query);
}

async function clone(page: Page, url: string): Promise<void> {
  await openPalette(page, 'Git URL', `git clone ${url}`);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Clone', exact: true }).click();
}

it('ends a cancelled, a wrong and a killed clone clearly, and finishes at the retry', async () => {
  const sandbox = createSandbox();
  const served = await serveRepository(sandbox);
  let app = await startApplication({ sandbox, language: 'en' });
  const projects = sandbox.path('home/Lumivane Projects');
  const banner = () => app.page.locator('.clone-banner');
  const halfway = () =>
    banner()
      .getByText(/· [1-7]\d%/)
      .waitFor();
  const nothingLeft = async () => {
    await expect.poll(() => [existsSync(projects), processesWith(served.origin)], soon).toEqual([false, []]);
    await app.page.locator('.chat-group').waitFor({ state: 'detached' });
  };
  await openZarize(app.page);

  await clone(app.page, `${served.origin}/seeds`);
  await halfway();
  await banner().getByRole('button', { name: 'Cancel' }).click();
  await nothingLeft();

  await clone(app.page, `${served.origin}/weeds`);
  await banner().getByText('not found').waitFor();
  await banner().getByRole('button', { name: 'Remove project' }).click();
  await nothingLeft();

  await clone(app.page, `${served.origin.replace('//', '//me:secret@')}/seeds`);
  await halfway();
  const listed = () => readFileSync(`${sandbox.library}/.vibe/projects.json`, 'utf8');
  expect(listed()).toContain(`"${served.origin}/seeds"`);
  // As in a power cut, git gets no time to clear up.
  for (const pid of processesWith(`${served.origin.slice(7)}/seeds seeds`)) process.kill(-pid, 'SIGKILL');
  await app.kill();
  await expect.poll(() => processesWith(served.origin.slice(7)), soon).toEqual([]);
  app = await app.restart();
  await openZarize(app.page);
  await app.page.getByRole('button', { name: 'New chat', exact: true }).first().click();
  served.stalls = false;
  await banner().getByRole('button', { name: 'Retry' }).click();
  await app.page.locator('.branch-label', { hasText: 'trunk' }).waitFor();
  expect(readdirSync(`${projects}/seeds`)).toHaveLength(201);
  await expect.poll(listed, soon).not.toContain('cloning');
});

it('creates a project, adds a folder by its path, and then asks where a new chat belongs', async () => {
  const { page, sandbox } = await startApplication({ language: 'en', files: { 'home/code/garden/a.txt': '' } });
  const where = (name: string) => page.locator('.vibe-where .dial', { hasText: name }).waitFor();
  await openZarize(page);
  await openPalette(page, 'New project', 'My Shed');
  await page.keyboard.press('Enter');
  await where('my-shed');
  await page.locator('.branch-label', { hasText: 'main' }).waitFor();
  await page.locator('.chat-branch', { hasText: 'main' }).waitFor();
  await openPalette(page, 'New project', 'my shed');
  await page.locator('.palette-note', { hasText: /my-shed-2$/ }).waitFor();
  await page.keyboard.press('Escape');

  await openPalette(page, 'Local folder', '~/cod');
  await page.getByRole('option', { name: 'code' }).waitFor();
  await page.keyboard.press('Tab');
  await page.getByRole('option', { name: 'garden' }).waitFor();
  await page.keyboard.type('pond');
  await page.getByRole('button', { name: 'Create and add' }).click();
  await where('pond');
  expect(existsSync(sandbox.path('home/code/pond'))).toBe(true);

  await page.getByRole('button', { name: 'New chat', exact: true }).first().click();
  await page.getByRole('option', { name: 'my-shed' }).waitFor();
  await page.keyboard.press('Control+2');
  await where('my-shed');
  await page.getByRole('button', { name: 'New chat', exact: true }).first().click();
  await page.getByRole('option', { name: 'my-shed', selected: true }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await where('my-shed');

  await page.getByRole('button', { name: 'Filter by project' }).click();
  await page.getByRole('menuitemradio', { name: 'pond' }).click();
  await page.locator('.chat-group', { hasText: 'my-shed' }).waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'New chat', exact: true }).first().click();
  await where('pond');
  await page.getByRole('button', { name: 'Only “pond”' }).click();
  await page.locator('.chat-group', { hasText: 'my-shed' }).waitFor();

  await page.keyboard.press('Control+Comma');
  await page.getByRole('button', { name: 'Workspace & tools' }).click();
  await page.getByTitle(sandbox.path('home/Lumivane Projects'), { exact: true }).waitFor();
  await page.getByText('Installed (').waitFor();
});
