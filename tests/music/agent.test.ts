/*
 * Lets a fake model act as an agent in the music workshop, through the chat panel beside the open
 * song. Replies are queued before a message is sent, and each request of the application takes the
 * next one, so the queue sets the course of a turn. The first test checks the limits of what the
 * agent may touch, its cards for approval and undo; the second checks the stages of a song and the
 * loss of the engine. Both judge by the page and by the requests that the model received.
 */
import { readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { musicEngineOf, startMusic, step } from '../harness/index.ts';

const soon = { timeout: 15_000 };

/**
 * Builds one tool call with two commands. The track has to come first, because the clip refers to
 * it by its id. The name appears on the card for approval and in the track list, where the tests
 * look for it.
 */
const part = (id: string, name: string) => ({
  name: 'tessik_edit',
  args: {
    commands: [
      { cmd: 'addTrack', track: { id, name, kind: 'instrument', instrument: { engine: 'synth', program: 33 } } },
      {
        cmd: 'writeBarClip',
        trackId: id,
        startBar: 1,
        endBar: 1,
        bars: [{ barNumber: 1, notes: [{ onsetTickInBar: 0, durationTicks: 960, midiPitch: 40 }] }],
      },
    ],
  },
});

it('lets an agent write into the open song, and take only its files', async () => {
  const model = await startFakeModel('Done.');
  onTestFinished(model.close);
  // Disposes of the application at the end of the test, also when an expectation fails.
  await using app = await startMusic({ env: model.env });
  const { page, sandbox } = app;
  const folder = join(sandbox.library, '.music', readdirSync(join(sandbox.library, '.music'))[0]!);
  const song = readdirSync(folder).find((name) => /\.tessik\.json$/.test(name))!;
  writeFileSync(sandbox.path('home/secret.wav'), 'secret');
  // The link has a harmless name inside the song's folder but leads out of it, so comparing paths
  // as text would not be enough to refuse it.
  symlinkSync(sandbox.path('home/secret.wav'), join(folder, 'voice.wav'));

  await page.keyboard.press('Control+Shift+Backslash');
  const panel = page.locator('.mu-chat');
  const allow = panel.getByRole('button', { name: '允许', exact: true });
  const say = async (text: string) => {
    await panel.locator('textarea').fill(text);
    await panel.locator('textarea').press('Enter');
  };
  // A turn is over when the button to stop it disappears. The text of the answer can be on the
  // page before that.
  const finished = () => panel.locator('.composer-go.stop').waitFor({ state: 'detached', ...soon });

  await step('asks for files that are not the song’s', async () => {
    // Nobody is asked about what can't be allowed, and the model reads why.
    const refused: [string, object, string][] = [
      ['tessik_analyze_audio', { audioPath: '/etc/passwd' }, 'audioPath 要在工程文件夹里'],
      ['tessik_analyze_audio', { audioPath: 'voice.wav' }, '通到外面的链接'],
      [
        'tessik_edit',
        { commands: [{ cmd: 'addAudioClip', trackId: 'a', startTick: 0, path: '../x.wav' }] },
        '../x.wav',
      ],
      ['tessik_audio_tool', { tool: 'change_pitch', inputs: ['a.wav'], out: song, semitones: 1 }, '换一个文件名'],
    ];
    // One call for each reply, so the model hears of one refusal before it makes the next attempt.
    // The test clicks no approval on the way, and a card waiting for one would keep the last text
    // from appearing.
    for (const [name, args] of refused) model.reply({ tools: [{ name, args }] });
    model.reply({ text: 'All refused.' });
    await say('分析一下这些文件');
    await panel.getByText('All refused.').waitFor(soon);
    await finished();
    // The last request carries the whole conversation, so the answers of all the tools are found
    // in it, in the order of the calls.
    const answers = model.requests
      .at(-1)!
      .body.messages.filter(({ role }) => role === 'tool')
      .map(textOf);
    expect(answers).toEqual(refused.map(([, , why]) => expect.stringContaining(why)));
    expect(model.requests.at(-1)!.system).toContain(JSON.stringify(join(folder, song)));
  });

  // One card, one track, one step of undo; what the user has done since stays.
  const track = (name: string) => page.locator('.mu-main').getByText(name, { exact: true });
  await step('has a track added', async () => {
    model.reply({ tools: [part('bass', '贝斯')] }, { text: 'Bass is in.' });
    await say('加一条贝斯');
    // The edit waits for this click, and the card names both the track and the song that it would
    // change.
    await allow.waitFor(soon);
    await panel.getByText('修改工程 · 贝斯').waitFor();
    await panel.getByText(`歌曲：${song.replace('.tessik.json', '')}`).waitFor();
    await allow.click();
    await panel.getByText('Bass is in.').waitFor(soon);
    await track('贝斯').first().waitFor(soon);
    await finished();
  });

  await step('undoes one of two more', async () => {
    // Two edits in two replies, but within one turn of the conversation.
    model.reply({ tools: [part('pad', '铺底')] }, { tools: [part('bells', '铃')] }, { text: 'Two more.' });
    await say('再加两条');
    await panel.getByText('修改工程 · 铺底').waitFor(soon);
    await allow.click();
    await panel.getByText('修改工程 · 铃').waitFor(soon);
    // The user renames the song while the second edit still waits for approval, so this change
    // lies between the two edits of the agent.
    await page.getByLabel('工程标题').fill('夜雨');
    await page.getByLabel('工程标题').press('Enter');
    await allow.click();
    await panel.getByText('Two more.').waitFor(soon);
    await track('铃').first().waitFor(soon);
    const undo = page.getByRole('button', { name: /^撤销/ });
    // A single undo takes back both edits of the turn. The new title came between them and stays,
    // as does the bass from the turn before.
    await undo.click();
    await track('铺底')
      .first()
      .waitFor({ state: 'detached', ...soon });
    // Counted without waiting, since this track has to go in the same step as the other.
    expect(await track('铃').count()).toBe(0);
    expect(await track('贝斯').count()).toBeGreaterThan(0);
    expect(await page.getByLabel('工程标题').inputValue()).toBe('夜雨');
  });
}, 120_000);

it('works through the stages of a song, and goes on when the engine dies in mid-turn', async () => {
  const model = await startFakeModel('Done.');
  onTestFinished(model.close);
  await using app = await startMusic({ env: model.env });
  const { page } = app;
  await page.keyboard.press('Control+Shift+Backslash');
  const panel = page.locator('.mu-chat');
  const say = async (text: string) => {
    await panel.locator('textarea').fill(text);
    await panel.locator('textarea').press('Enter');
  };
  const allow = panel.getByRole('button', { name: '允许', exact: true });
  const stage = (action: string) => ({ name: 'tessik_stage', args: { action } });
  const outline = { name: 'tessik_set_blueprint', args: { sections: [{ type: 'verse', startBar: 1, endBar: 8 }] } };

  // With the next line this makes five replies for one message: start a stage, then three calls at
  // once, then a view of the song, then a text that ends too early, and the closing words.
  model.reply({ tools: [stage('start')] }, { tools: [outline, part('bass', '贝斯'), stage('advance')] });
  model.reply({ tools: [{ name: 'tessik_get_ir_view' }] }, 'Enough?', 'Over to you.');
  await say('做一首歌');
  // Start, outline, part and advance each ask for approval, which makes four. Viewing the song
  // does not ask.
  for (let card = 0; card < 4; card++) await allow.click(soon);
  await panel.getByText('Over to you.', { exact: true }).waitFor(soon);
  await panel.locator('.composer-go.stop').waitFor({ state: 'detached', ...soon });
  // A request is made before its reply, so each shows the state left by the reply before it: the
  // second comes after the start and the third after the advance.
  const [begun, outlined, composing, later, reminded] = model.requests.slice(-5);
  expect(begun!.system).not.toContain('当前阶段');
  expect(outlined!.system).toContain('当前阶段：蓝图');
  expect(composing!.system).toContain('当前阶段：作曲');
  const sizeOf = ({ body }: typeof begun & object, name: string) =>
    JSON.stringify(body.tools!.find((tool) => tool.function.name === name)).length;
  // In the composing stage the description of the export tool shrinks to less than half, as it is
  // not needed yet.
  expect(sizeOf(composing!, 'tessik_export_master')).toBeLessThan(sizeOf(begun!, 'tessik_export_master') / 2);
  expect(later!.last).toMatch(/紧凑 L0.*贝斯/s);
  // The text without a tool call did not end the work. The application answered it with a message
  // of its own, which the model sees but the panel does not show.
  expect(reminded!.last).toContain('【宿主】');
  expect(await panel.getByText('【宿主】').count()).toBe(0);
  expect(await panel.getByText('Enough?', { exact: true }).count()).toBe(1);

  // A function as a reply runs when the request arrives, so the engine dies in the middle of the
  // turn. The tool call returned right after it then needs an engine again.
  model.reply(
    () => {
      process.kill(musicEngineOf(app.process.pid!), 'SIGKILL');
      return { tools: [{ name: 'tessik_get_ir_view' }] };
    },
    { text: 'It was gone for a moment.' },
  );
  await say('现在呢');
  // Has a longer limit than the other waits, to leave time for recovering from the loss.
  await panel.getByText('It was gone for a moment.').waitFor({ timeout: 30_000 });
}, 120_000);
