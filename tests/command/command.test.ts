/*
 * Runs the lumivane command in shells, in a terminal and as an MCP server against a running
 * application, and checks both ends: status and output of the command, dialogs and content in the
 * page. A command that needs consent is started without awaiting it, the dialog is answered in the
 * page, and only then is its result read. The steps of a test depend on their order, since
 * pairings, cards and sessions made in one are used in later ones. In the second test the indexes
 * into model.requests also count on across the steps.
 */
import { existsSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { gate, startFakeModel, textOf } from '../harness/fake-model.ts';
import { startApplication, step } from '../harness/index.ts';
import { answered, openZarize } from '../zarize/steps.ts';
import { allow, mcpClient, shell, terminal } from './steps.ts';

const patiently = { timeout: 30_000 };

it('is installed from the settings, paired, and changes the library from a shell and an MCP client', async () => {
  const app = await startApplication({ language: 'en', files: { 'home/tides.md': '# Tides\n' } });
  const { page, sandbox } = app;
  const run = (line: string) => shell(sandbox, line);
  const showSettings = async () => {
    await page.keyboard.press('Control+,');
    await page.getByText('External agents', { exact: true }).first().click();
  };
  await page.locator('.mode-switch').waitFor();
  await step('is installed', async () => {
    await showSettings();
    await page.getByRole('button', { name: 'Install', exact: true }).click();
    // The button changes its name once the script is in place, so this wait ends the installation.
    await page.getByRole('button', { name: 'Reinstall' }).waitFor();
    await page.keyboard.press('Escape');
  });

  await step('is paired', async () => {
    // The command stays pending until its question is answered. Awaiting it here would block the
    // test before it could press Allow.
    const made = run('lumivane new-set 概率');
    const second = await app.newWindow();
    await second.getByRole('dialog', { name: '"lumivane-cli" wants to connect' }).waitFor();
    await allow(page, 'wants to connect');
    expect(await made).toMatchObject({
      status: 0,
      out: expect.stringContaining('概率'),
      err: 'Allow this connection in Lumivane…\n',
    });
    // The answer given in the first window also takes the dialog out of the second.
    await second.getByRole('dialog').waitFor({ state: 'detached' });
    const tile = page.locator('.tile-open', { hasText: '概率' });
    await tile.waitFor();
    expect(await run('lumivane undo')).toMatchObject({ status: 0 });
    await tile.waitFor({ state: 'detached' });
    // The timer lets evaluate return before the page it runs in closes.
    await second.evaluate(() => void setTimeout(() => window.close()));
    await app.windows(1);
  });

  await step('changes the library', async () => {
    const filled = await run(`lumivane new-set Sea --open && lumivane import Sea tides.md &&
      printf '%s' '{"cards":[{"title":"Ebb\\u001b[2J"}]}' | lumivane call app_add_cards - &&
      lumivane call app_screenshot --out shot.png`);
    expect(filled).toMatchObject({ status: 0, err: '' });
    // In latin1 each byte becomes one character, so the dot takes the first byte of the PNG
    // signature, which is not a letter.
    expect(readFileSync(sandbox.path('home/shot.png'), 'latin1')).toMatch(/^.PNG/);
    expect((await run('lumivane outline')).out).toContain('Ebb[2J');
    expect(await run('lumivane outline --set Nowhere')).toMatchObject({
      status: 1,
      out: '',
      err: expect.stringContaining('Nowhere'),
    });
  });

  const client = await mcpClient(sandbox, 'claude-code');
  // Listing the tools needs no consent: no dialog has been answered for this client yet. The same
  // count is expected again after the application has quit.
  expect((await client.listTools()).tools).toHaveLength(26);
  const addCard = (title: string) => client.callTool({ name: 'app_add_cards', arguments: { cards: [{ title }] } });
  await step('lends its tools', async () => {
    // Both calls go out before the client is paired, and a single Allow must release both. A
    // successful result carries no isError at all.
    const added = Promise.all([addCard('Flood'), addCard('Neap')]);
    await allow(page, '"claude-code" wants to connect');
    expect((await added).map(({ isError }) => isError)).toEqual([undefined, undefined]);
    await page.locator('.map-node', { hasText: 'Neap' }).waitFor();
  });

  const deleteSource = (signal?: AbortSignal) =>
    client.callTool({ name: 'app_delete_sources', arguments: { sources: ['tides.md'] } }, undefined, { signal });
  const card = page.getByRole('dialog', { name: 'claude-code wants to' });
  await step('takes a question back', async () => {
    const stop = new AbortController();
    // The catch is attached at once, so the rejection that the abort causes becomes a plain value
    // instead of an unhandled error.
    const stopped = deleteSource(stop.signal).catch(() => 'stopped');
    await card.waitFor();
    stop.abort();
    expect(await stopped).toBe('stopped');
    // Cancelling on the client's side must also remove the card, or the user could still answer a
    // call nobody waits for.
    await card.waitFor({ state: 'detached' });
  });

  await step('counts a question as declined that went with its page', async () => {
    const deletion = deleteSource();
    await card.waitFor();
    await page.reload();
    // An enabled Allow button shows that the page is back and takes answers; Escape then leaves
    // without allowing. The pending call does not throw but resolves to an error result.
    await page.getByRole('button', { name: 'Allow', disabled: false }).waitFor();
    await page.keyboard.press('Escape');
    expect(await deletion).toMatchObject({ isError: true, content: [{ text: expect.stringContaining('declined') }] });
  });

  // A program may have read the card before the page was loaded; a command in a script remembers nothing.
  await step('has a program read first what it replaces', async () => {
    // The same change is sent twice. The MCP client is told to use app_read_cards first, while the
    // one-off shell command is let through.
    const change = { set: 'Sea', card: 'Flood', title: 'High tide' };
    expect(await client.callTool({ name: 'app_update_card', arguments: change })).toMatchObject({
      isError: true,
      content: [{ text: expect.stringContaining('app_read_cards') }],
    });
    expect(await run(`lumivane call app_update_card '${JSON.stringify(change)}'`)).toMatchObject({ status: 0 });
  });

  await step('revokes a program', async () => {
    await showSettings();
    await page.locator('.row', { hasText: 'Claude Code' }).getByRole('button', { name: 'Revoke' }).click();
    await expect.poll(() => page.locator('.row', { hasText: 'Claude Code' }).count()).toBe(0);
    // The first call after revoking fails with a message that says so. The next one asks for
    // consent again, so a revoked program can be paired anew.
    expect(await addCard('No')).toMatchObject({
      isError: true,
      content: [{ text: expect.stringContaining('revoked') }],
    });
    const again = addCard('Yes');
    await allow(page, '"claude-code" wants to connect');
    expect((await again).isError).toBeUndefined();
  });

  await step('says that it is closed', async () => {
    await app.quit();
    // Quitting removes the socket. What needs no application still works without it: the connected
    // client lists its tools, and so does the tools command. Only state, which asks the
    // application, ends with status 1.
    expect(existsSync(sandbox.path('data/agent.sock'))).toBe(false);
    expect((await client.listTools()).tools).toHaveLength(26);
    expect(await run('lumivane tools')).toMatchObject({
      status: 0,
      out: expect.stringContaining('app_delete_sources *'),
    });
    expect(await run('lumivane state')).toEqual({
      status: 1,
      out: '',
      err: 'Lumivane is not running: open the app and try again\n',
    });
    // shell closes the standard input right away, so the MCP server sees the end of its input and
    // exits with 0.
    expect(await run('lumivane mcp')).toEqual({ status: 0, out: '', err: '' });
  });
});

it('runs, steers, stops and resumes tasks of a project from a terminal', async () => {
  const model = await startFakeModel();
  const files = { 'home/garden/plan.txt': 'roses\n', 'home/other/a.txt': '' };
  const { page, sandbox } = await startApplication({ language: 'en', env: model.env, files });
  const [garden, other] = [sandbox.path('home/garden'), sandbox.path('home/other')];
  // The stored value is JSON, hence the inner quotes, and the reload makes the page start with it.
  // The chat begun from the terminal is later expected to have perm auto, so it does not inherit
  // this bypass.
  await page.evaluate(() => localStorage.setItem('kq:vibe-perm', '"bypass"'));
  await page.reload();
  await page.evaluate(() => window.kq.extAgents.installCli());
  expect((await shell(sandbox, 'lumivane -p hi', garden)).err).toContain('Run lumivane interactively');

  const rest = gate();
  // Replies are used up in order: request 0 calls the tool, 1 is held at the gate, 2 answers the
  // queued message and 3 never finishes. Later steps continue with 4 and 5 for resuming, 6 for the
  // engine and 7 for the reload.
  model.reply(
    { text: 'Reading.', tools: [{ name: 'read_file', args: { path: 'plan.txt' } }] },
    { text: ['Only roses\nso', rest, ' far.'] },
    'Tulips noted.',
    { text: 'Thinking of\n', end: 'stall' },
  );
  const prompt = terminal(sandbox, 'lumivane', garden);
  const shows = (text: string | RegExp) => expect.poll(prompt.screen, patiently).toMatch(text);
  await step('talks at the prompt', async () => {
    await shows('❯');
    prompt.type('What grows here?\r');
    await allow(page, '"lumivane-session-cli" wants to connect');
    // Two consents are needed, one for the program to connect and one for tasks in this project.
    await allow(page, 'Allow the CLI to run AI tasks in this project');
    await shows(/Reading\.\n.*· .*plan\.txt\n.*Only roses\n/);
    await openZarize(page);
    await page.locator('.chat-thread').getByText('Only roses').waitFor();
    prompt.type('/queue Add tulips\r');
    // The queued message must have arrived before the gate opens. Otherwise the turn could end
    // first, and nothing would have been queued behind it.
    await page.getByText('Add tulips').waitFor();
    rest.open();
    await shows(/so far\.\n› Add tulips\n.*Tulips noted\.\nSession \w{8}/);
    await answered(page, 'Tulips noted.');
  });
  const [, id] = /Session (\w{8})/.exec(prompt.screen())!;
  const chat = JSON.parse(readFileSync(`${sandbox.library}/.vibe/.ai/chats/${id}.json`, 'utf8'));
  expect(chat).toMatchObject({ project: garden, perm: 'auto' });

  await step('steers, stops and leaves', async () => {
    prompt.type('And then?\r');
    await shows('Thinking of');
    prompt.type('Mind the frost\r');
    await page.getByText('Mind the frost').first().waitFor();
    // Ctrl+C cancels the turn, and the message that was not yet taken up returns to the input
    // line. Ctrl+U then empties that line, so that /exit is not appended to it.
    prompt.type('\x03');
    await shows(/Cancelled\n.*❯ Mind the frost$/s);
    prompt.type('\x15');
    await expect.poll(() => model.requests[3]!.aborted, patiently).toBe(true);
    await answered(page, 'Thinking of');
    prompt.type('/exit\r');
    expect((await prompt.ended).status).toBe(0);
  });

  await step('resumes', async () => {
    model.reply('Water them.', { error: { status: 400, message: 'No such model' } });
    // Without an id, --resume takes up the session from before, as the id in the output shows. The
    // piped file follows the question after an empty line.
    const resumed = await shell(sandbox, 'cat plan.txt | lumivane --resume -p "What now?" --format json', garden);
    expect(resumed).toEqual({ status: 0, out: `{"id":"${id}","text":"Water them."}\n`, err: '' });
    expect(model.requests[4]!.body.messages.map(textOf).join()).toMatch(/What grows here\?.*What now\?\n\nroses/s);
    const failed = await shell(sandbox, 'lumivane -p Again', garden);
    expect(failed).toMatchObject({ status: 1, out: '', err: expect.stringContaining('No such model') });
  });

  await step('chooses an engine', async () => {
    const preferences = () => page.evaluate(() => localStorage.getItem('kq:vibe-engine') ?? '"flash"');
    model.reply('From Pi.');
    expect(await shell(sandbox, 'lumivane --engine storm -p Hi', garden)).toMatchObject({
      status: 0,
      out: 'From Pi.\n',
    });
    // The edit tool in the request shows that the other engine ran, while the preference kept in
    // the window stays as it was.
    expect([model.requests[6]!.tools.includes('edit'), await preferences()]).toEqual([true, '"flash"']);
  });

  await step('asks from another folder', async () => {
    expect((await shell(sandbox, 'lumivane -p hi', other)).err).toContain('to authorize CLI tasks first');
    // In a terminal the command can ask for the folder even with -p, where the plain shell above
    // was turned away. The session belongs to garden, so it is not found from here.
    const elsewhere = terminal(sandbox, `lumivane --resume ${id} -p hi`, other);
    await allow(page, 'Allow the CLI');
    expect(await elsewhere.ended).toMatchObject({ status: 1, out: expect.stringContaining('There is no session') });
  });

  await step('reloads the window', async () => {
    model.reply({ text: 'Half', end: 'stall' });
    const cut = shell(sandbox, 'lumivane -p Long', garden);
    // The eighth request has to reach the model first, so that the reload cuts a task that is
    // under way.
    await model.request(7);
    await page.reload();
    expect(await cut).toMatchObject({ status: 1, err: 'Lumivane window disconnected\n' });
  });
});
