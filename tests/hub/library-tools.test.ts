/*
 * Lets a scripted model call the application's own tools from a chat, and checks which calls ask
 * the user, what they change and what the model hears back. Each test starts its own application
 * on a fresh sandbox, with a project whose one text file contains a key. The replies have to be
 * functions, since the full tool names are known just from the request. While a turn runs, its
 * files hold a token for the tool server; the tests take it then and try it again after the turn
 * has ended.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { OpenProject, ProjectSnapshot } from '@lumivane/core/music';
import { expect, it, onTestFinished, type TestContext } from 'vitest';
import { type ModelRequest, startFakeModel } from '../harness/fake-model.ts';
import { askEngine, askForPort, createSandbox, needShells, realShells, startApplication } from '../harness/index.ts';
import { openHubSettings } from './steps.ts';
import { gitProject, listenTo, processesIn } from './through-bridge.ts';

const LONG = { timeout: 240_000 };
const PATIENT = { timeout: 20_000 };
const KEY = `ghp_${'a1B2c3D4e5F6'.repeat(3)}`;

/** Our server has another name at every start. */
const call =
  (tool: string, args = {}) =>
  ({ system }: ModelRequest) => ({ tools: [{ name: /(mcp__\w+__)app_state/.exec(system)?.[1] + tool, args }] });

async function start(test: TestContext) {
  const shells = needShells(test);
  const model = await startFakeModel();
  onTestFinished(model.close);
  const sandbox = createSandbox();
  const root = gitProject(sandbox, { 'tides.md': `Ebb and flood.\n\n${KEY}\n` });
  const app = await startApplication({ sandbox, env: { ...shells, ...model.claudeEnv, KQ_MUSIC_NULL_AUDIO: '1' } });
  await app.page.locator('.mode-switch').waitFor();
  const run = sandbox.path('data/corvash/run');
  // What lies here besides the .cjs files belongs to a running turn, so an empty list means that
  // the turn has tidied up.
  const turnFiles = () => readdirSync(run).filter((name) => !name.endsWith('.cjs'));

  /** Takes the running turn's token, and gives a way to try it. */
  function takeToken() {
    // Works just while a turn is running, since the file is gone afterwards. The returned function
    // keeps the address and headers, so the token can be tried later: 200 while it holds, 403 once
    // it is withdrawn, and a rejection when the application is gone.
    const file = turnFiles().find((name) => name.startsWith('claude-mcp-'))!;
    const servers = Object.values<{ url: string; headers: Record<string, string> }>(
      JSON.parse(readFileSync(join(run, file), 'utf8')).mcpServers,
    );
    const { url, headers } = servers.find((server) => server.url)!;
    return () => fetch(url, { method: 'POST', headers, body: '{"id":1,"method":"ping"}' }).then(({ status }) => status);
  }
  const heard = () => JSON.stringify(model.requests.at(-1)!.body.messages);
  return { app, model, root, heard, turnFiles, takeToken, chat: await listenTo(app.page, '.vibe::hub', root) };
}

it('writes into a song after one approval, and is told of the song once', LONG, async (test) => {
  const { app, model, chat } = await start(test);
  const { page } = app;
  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  const { path } = await page.evaluate(() => window.kq.music.reserve('Rain'));
  const settings = { title: 'Rain', bpm: 120, timeSignature: [4, 4], bars: 4 };
  const { project } = await askEngine<OpenProject>(page, 'project.create', { path, new: settings });
  // Ties the following messages to the song, whose path the model is then told.
  chat.music = path;

  const commands = [{ cmd: 'addTrack', track: { name: 'Bass', kind: 'instrument' } }];
  model.reply(call('tessik_get_ir_view'), call('tessik_edit', { commands }), 'Added.');
  const adding = chat.send('Add a bass line');
  const card = await chat.openCard();
  expect(card.title).toContain('Bass');
  await chat.answer(card.id, 'allow');
  await adding;
  // Looking at the song asked for nothing; the edit alone opened a card.
  expect(await chat.cards()).toHaveLength(1);
  const { tables } = await askEngine<ProjectSnapshot>(page, 'project.snapshot', { project });
  expect(Object.values(tables.tracks ?? {}).map(({ name }) => name)).toEqual(['Bass']);

  model.reply(call('tessik_edit', { commands: [{ cmd: 'addAudioClip', path: '/etc/passwd' }] }), 'No.');
  await chat.send('And that file');
  // Still the one card from before: a file outside is refused outright, and the user is not asked
  // about it.
  expect(await chat.cards()).toHaveLength(1);
  const { last, body } = model.requests.at(-1)!;
  expect(last).toContain('/etc/passwd');
  // Splitting into two parts means the path occurs once over both turns. It sits in a JSON string
  // inside the serialized messages, so it is quoted twice and the outer quotes are cut off: /a
  // becomes \"/a\".
  expect(JSON.stringify(body.messages).split(JSON.stringify(JSON.stringify(path)).slice(1, -1))).toHaveLength(2);
});

it('adds a card after one approval, shows a widget, and is withheld a key', LONG, async (test) => {
  const { app, model, chat, heard, turnFiles, takeToken } = await start(test);
  model.reply(
    call('app_create_set', { name: 'Sea' }),
    call('app_import_source', { set: 'Sea', paths: ['tides.md'] }),
    'Made.',
  );
  await chat.send('Make a collection', 'bypass');
  expect(model.requests.at(-1)!.last).toMatch(/导入.*tides/s);

  const widget = { title: 'Tides', fallback: 'Two a day.', html: '<p>Two a day</p>' };
  model.reply(
    call('app_state'),
    call('app_add_cards', { set: 'Sea', cards: [{ title: 'Neap' }] }),
    call('show_widget', widget),
    'Added.',
  );
  const adding = chat.send('Add a card');
  const card = await chat.openCard();
  // The open card keeps the turn alive, so the token must answer 200 here and 403 after the turn.
  const tryToken = takeToken();
  expect([card.detail, await tryToken()]).toEqual([expect.stringContaining('Neap'), 200]);
  await chat.answer(card.id, 'allow');
  const events = await adding;
  // Of the three calls just the one that adds cards had to be approved; reading the state and
  // showing a widget did not.
  expect(await chat.cards()).toHaveLength(1);
  expect(events.filter((event) => event.type === 'tool_start').at(-1)).toMatchObject({
    name: expect.stringMatching(/show_widget$/),
    args: widget,
  });
  expect(heard()).toContain('已显示组件「Tides」');
  expect([await tryToken(), turnFiles()]).toEqual([403, []]);

  await chat.hub.privacySet({ block: true });
  model.reply(
    call('app_read_source', { set: 'Sea', source: 'tides.md' }),
    call('app_screenshot'),
    call('app_undo'),
    'No.',
  );
  await chat.send('Read it', 'plan');
  // The last call of the turn was the undo, which does not exist for the model at the level
  // 'plan'. The source was read, but its text is withheld because of the key.
  expect(model.requests.at(-1)!.last).toContain('No such tool');
  expect(await chat.event('privacy_hit')).toMatchObject({ source: 'mcp_result' });
  expect(heard()).toContain('已开启「命中即拦截」');
  expect(JSON.stringify(model.requests)).not.toContain(KEY);

  await app.page.locator('.tile-open', { hasText: 'Sea' }).click();
  await app.page.locator('.map-node', { hasText: 'Neap' }).waitFor();
  await openHubSettings(app.page);
  const recent = app.page.locator('.section', { hasText: '最近调用' }).locator('code');
  // Eight tools were asked for over the three turns and seven are listed. The newest stand first,
  // so the last row is the very first call.
  await expect.poll(() => recent.allInnerTexts(), PATIENT).toHaveLength(7);
  expect(await recent.last().innerText()).toBe('app_create_set');
});

it('asks before a deletion at any level, and no token outlives a Stop or a kill', LONG, async (test) => {
  const { app, model, chat, root, turnFiles, takeToken } = await start(test);
  model.reply(
    call('app_create_set', { name: 'Sea' }),
    call('app_import_source', { set: 'Sea', paths: ['tides.md'] }),
    'Made.',
  );
  await chat.send('Make a collection', 'bypass');
  const killShell = () => process.kill(processesIn(root).find(({ program }) => program === realShells.claude)!.pid, 9);

  async function deleteUntilCard() {
    model.reply(call('app_delete_sources', { set: 'Sea', sources: ['tides.md'] }));
    const turn = chat.send('Delete it', 'bypass').catch(() => {});
    // The turn is returned inside an object, because an async function that returned the bare
    // promise would wait for it, and the turn cannot end while its card is open.
    return { turn, card: await chat.openCard(), tryToken: takeToken() };
  }
  for (const end of [chat.stop, killShell]) {
    const { turn, card, tryToken } = await deleteUntilCard();
    expect(card.tool).toMatch(/__app_delete_sources$/);
    await end();
    await turn;
    expect([await tryToken(), turnFiles()]).toEqual([403, []]);
    expect((await chat.cards()).at(-1)).toMatchObject({ closed: 'deny' });
    // An answer that comes after the card was closed must delete nothing; the next round and the
    // final listing both need the source to be there.
    await chat.answer(card.id, 'allow');
  }
  const { tryToken } = await deleteUntilCard();
  await app.kill();
  // The server went away with the application, so the request fails to connect instead of getting
  // a 403.
  await expect(tryToken()).rejects.toThrow();

  const { page } = await app.restart();
  model.reply(call('app_list_sources', { set: 'Sea' }), 'It is still there.');
  await (await listenTo(page, '.vibe::hub', root)).send('What is left?');
  expect([model.requests.at(-1)!.last, turnFiles()]).toEqual([expect.stringContaining('tides.md'), []]);
});
