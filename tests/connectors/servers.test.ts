/*
 * Connects the application to MCP servers, some started as commands and one reached over HTTP
 * behind a sign-in. The first test adds them in the settings, lets the fake model call their
 * tools, reads back the requests the model received, and restarts to see that the sign-in lasts.
 * The second declares a server in a project's own file and follows its processes through
 * permission, a changed declaration and a crash.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, startApplication, step } from '../harness/index.ts';
import { everything, startMcpServer } from '../harness/mcp-servers.ts';
import { answered, chooseFolder, openZarize, say } from '../zarize/steps.ts';

const PATIENCE = { timeout: 30_000 };
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

async function openServers(page: Page): Promise<void> {
  await say(page, '/permissions');
  await press(page, 'Workspace & tools');
}

it('adds servers, calls their tools behind a card, and stays signed in', async () => {
  const [model, web] = [
    await startFakeModel(),
    await startMcpServer({ 'fs.read': { run: () => 'Text' } }, { guarded: true }),
  ];
  const app = await startApplication({ language: 'en', env: { ...model.env, KQ_MCP_AUTH_FETCH: '1' } });
  const { page } = app;
  await openZarize(page);
  await step('adds servers', async () => {
    await openServers(page);
    await press(page, 'Paste a configuration…');
    // Three entries with three outcomes: `everything` starts, `absent` is taken in but its command
    // isn't found, and `two words` is left out because of its name.
    await page
      .getByRole('textbox', { name: 'Paste an MCP' })
      .fill(JSON.stringify({ everything, absent: { command: 'nope' }, 'two words': everything }));
    await press(page, 'Add');
    await page.getByText('Left out: two words').waitFor();
    await page
      .getByRole('group', { name: 'everything' })
      .getByText(/\d+ tool/)
      .waitFor();
    await page.getByText('Command not found: nope').waitFor();
    await press(page, 'Add a server…');
    await page.getByLabel('Name', { exact: true }).fill('web');
    await press(page, 'HTTP');
    await page.getByLabel('Address').fill(web.url);
    await press(page, 'Save');
    await page.getByRole('group', { name: 'web' }).getByRole('button', { name: 'Sign in' }).click();
    await page.getByRole('group', { name: 'web' }).getByText('1 tool').waitFor();
    await page.keyboard.press('Escape');
  });

  await step('answers what their tools ask', async () => {
    // Four replies for one turn, each used up by one request. The third looks its name up among
    // the tools offered, since `fs.read` reaches the model in another spelling, with an
    // underscore.
    model.reply(
      { tools: [{ name: 'mcp__everything__get-tiny-image' }] },
      { tools: [{ name: 'mcp__everything__trigger-elicitation-request' }] },
      ({ tools }) => ({ tools: [{ name: tools.find((name) => name.includes('fs_read')) ?? '' }] }),
      'Seen.',
    );
    await say(page, 'Show me');
    const allow = async (title: string) => {
      await page.locator('.approval-title').getByText(title).waitFor();
      await press(page, 'Allow');
    };
    await allow('everything · get-tiny-image');
    await allow('everything · trigger-elicitation-request');
    const form = page.getByRole('region', { name: 'everything has a question' });
    const field = (name: string) => form.getByRole('group', { name }).getByRole('textbox');
    // It is taller than the window.
    await expect.poll(() => form.evaluate((card) => card.getBoundingClientRect().top)).toBeGreaterThan(0);
    await field('Your full, legal name').fill('Ada');
    // Deliberately not an address: the form must name the field and stay open, so that the value
    // can be corrected.
    await field('String with email format').fill('ada');
    await press(page, 'Submit');
    await form.getByText('“String with email format” must be: an e-mail address').waitFor();
    await field('String with email format').fill('ada@example.org');
    await press(page, 'Submit');
    await allow('web · fs.read');
    await answered(page, 'Seen.');
  });
  await step('sees what the model was given', async () => {
    // The server shows what it was given: the answer, and the defaults of what was left alone.
    expect((await model.request(2)).last).toMatch(/ada@example.org[\s\S]*"integer": 42/);
    await page
      .getByRole('button', { name: /overview/i })
      .first()
      .click();
    await page.locator('.connector-line', { hasText: 'absent' }).getByRole('button').waitFor();
    const { body, last, system } = await model.request(3);
    expect([JSON.stringify(body).includes('data:image/png'), system.includes('mcp__'), last]).toEqual([
      true,
      true,
      'Text',
    ]);
    // Read as latin1, one character for each byte, so that the token would be found in the binary
    // file too if it stood there as plain text.
    for (const file of ['config.json', 'mcp-auth.bin']) {
      expect(readFileSync(app.sandbox.path('data', file), 'latin1')).not.toContain([...web.accessTokens][0]);
    }
  });

  await step('restarts', async () => {
    const again = await app.restart();
    const rows = await again.page.evaluate(() => window.kq.agent.mcp.list(true));
    // The server added last is at the end of the list. Its grants are still the first registration
    // and code, so the restart signed in with what was stored.
    expect([rows.at(-1), web.grants]).toMatchObject([{ loggedIn: true, tools: ['fs.read'] }, ['register', 'code']]);
  });
});

it("asks before a project's server starts, again when it has changed, and takes it along in a crash", async () => {
  const [model, sandbox] = [await startFakeModel('Done.'), createSandbox()];
  // Writes the project's declaration with a mark in it. A new mark changes the declaration, and
  // also names the file that shows whether the server was started.
  const declare = (MARK: string) => {
    // The shell leaves a `sleep` in the background, writes its pid to the mark and then becomes
    // the real server, whose command and argument arrive as `$0` and `$1`. The `sleep` is thus a
    // child of the server and shows whether such children are ended too.
    const args = ['-c', 'sleep 600 & echo $! > "$MARK"; exec "$0" "$1"', everything.command, ...everything.args];
    sandbox.write({
      'project/.mcp.json': JSON.stringify({ mcpServers: { own: { command: 'sh', args, env: { MARK } } } }),
    });
  };
  declare('first');
  const app = await startApplication({ language: 'en', env: model.env, sandbox, answers: [[sandbox.path('project')]] });
  const { page } = app;
  await openZarize(page);
  await chooseFolder(page);
  await say(page, 'One');
  await page.getByText('env: MARK=first').waitFor();
  // The card is up and the mark doesn't exist, so the command hasn't run yet.
  expect(existsSync(sandbox.path('project/first'))).toBe(false);
  await press(page, 'Allow');
  await answered(page, 'Done.');
  expect((await model.request(0)).tools).toContain('mcp__own__echo');

  declare('second');
  await say(page, 'Two');
  await page.getByText('env: MARK=second').waitFor();
  await press(page, 'Deny');
  expect((await model.request(1)).tools).not.toContain('mcp__own__echo');
  // After the refusal the changed command left no mark, and its tools were missing from the
  // request above.
  expect(existsSync(sandbox.path('project/second'))).toBe(false);

  const stat = `/proc/${readFileSync(sandbox.path('project/first'), 'utf8').trim()}/stat`;
  // A process that has ended but hasn't been collected by its parent still has a stat file, with
  // the state Z after the name in brackets. It counts as gone here.
  const runs = () => existsSync(stat) && !readFileSync(stat, 'utf8').includes(') Z ');
  expect(runs()).toBe(true);
  // SIGKILL leaves the application no moment to stop its servers itself, and still the `sleep` has
  // to end well before its 600 seconds are up.
  app.process.kill('SIGKILL');
  await expect.poll(runs, PATIENCE).toBe(false);
});
