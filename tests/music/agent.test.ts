import { readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startFakeModel, textOf } from '../harness/fake-model.ts';
import { startMusic } from '../harness/index.ts';

const soon = { timeout: 15_000 };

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
  await using app = await startMusic({ env: model.env });
  const { page, sandbox } = app;
  const folder = join(sandbox.library, '.music', readdirSync(join(sandbox.library, '.music'))[0]!);
  const song = readdirSync(folder).find((name) => /\.tessik\.json$/.test(name))!;
  writeFileSync(sandbox.path('home/secret.wav'), 'secret');
  symlinkSync(sandbox.path('home/secret.wav'), join(folder, 'voice.wav'));

  await page.keyboard.press('Control+Shift+Backslash');
  const panel = page.locator('.mu-chat');
  const allow = panel.getByRole('button', { name: '允许', exact: true });
  const say = async (text: string) => {
    await panel.locator('textarea').fill(text);
    await panel.locator('textarea').press('Enter');
  };
  const finished = () => panel.locator('.composer-go.stop').waitFor({ state: 'detached', ...soon });

  // Nobody is asked about what can't be allowed, and the model reads why.
  const refused: [string, object, string][] = [
    ['tessik_analyze_audio', { audioPath: '/etc/passwd' }, 'audioPath 要在工程文件夹里'],
    ['tessik_analyze_audio', { audioPath: 'voice.wav' }, '通到外面的链接'],
    ['tessik_edit', { commands: [{ cmd: 'addAudioClip', trackId: 'a', startTick: 0, path: '../x.wav' }] }, '../x.wav'],
    ['tessik_audio_tool', { tool: 'change_pitch', inputs: ['a.wav'], out: song, semitones: 1 }, '换一个文件名'],
  ];
  for (const [name, args] of refused) model.reply({ tools: [{ name, args }] });
  model.reply({ text: 'All refused.' });
  await say('分析一下这些文件');
  await panel.getByText('All refused.').waitFor(soon);
  await finished();
  const answers = model.requests
    .at(-1)!
    .body.messages.filter(({ role }) => role === 'tool')
    .map(textOf);
  expect(answers).toEqual(refused.map(([, , why]) => expect.stringContaining(why)));
  expect(model.requests.at(-1)!.system).toContain(JSON.stringify(join(folder, song)));

  // One card, one track, one step of undo; what the user has done since stays.
  const track = (name: string) => page.locator('.mu-main').getByText(name, { exact: true });
  model.reply({ tools: [part('bass', '贝斯')] }, { text: 'Bass is in.' });
  await say('加一条贝斯');
  await allow.waitFor(soon);
  await panel.getByText('修改工程 · 贝斯').waitFor();
  await panel.getByText(`歌曲：${song.replace('.tessik.json', '')}`).waitFor();
  await allow.click();
  await panel.getByText('Bass is in.').waitFor(soon);
  await track('贝斯').first().waitFor(soon);
  await finished();
  await page.getByLabel('工程标题').fill('夜雨');
  await page.getByLabel('工程标题').press('Enter');

  model.reply({ tools: [part('pad', '铺底')] }, { tools: [part('bells', '铃')] }, { text: 'Two more.' });
  await say('再加两条');
  for (const name of ['铺底', '铃']) {
    await panel.getByText(`修改工程 · ${name}`).waitFor(soon);
    await allow.click();
  }
  await panel.getByText('Two more.').waitFor(soon);
  await track('铃').first().waitFor(soon);
  const undo = page.getByRole('button', { name: /^撤销/ });
  await undo.click();
  await track('铺底')
    .first()
    .waitFor({ state: 'detached', ...soon });
  expect(await track('铃').count()).toBe(0);
  expect(await track('贝斯').count()).toBeGreaterThan(0);
  expect(await page.getByLabel('工程标题').inputValue()).toBe('夜雨');
}, 120_000);
