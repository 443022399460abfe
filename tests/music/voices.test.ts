import { writeFileSync } from 'node:fs';
import type { OpenProject, ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { askEngine, askForPort, dragFilesTo, soundFile, startMusic } from '../harness/index.ts';

const soon = { timeout: 30_000 };
const RATE = 44_100;
/** Five notes, each a third of a semitone sharp and with a little vibrato. */
const SUNG = [60, 62, 64, 62, 60];

function voice(): Uint8Array {
  let phase = 0;
  return soundFile(
    3,
    (second) => {
      const inNote = second % 0.6;
      const pitch = SUNG[Math.floor(second / 0.6)] + 0.3 + 0.2 * Math.sin(2 * Math.PI * 5.5 * inNote);
      phase += (2 * Math.PI * 440 * 2 ** ((pitch - 69) / 12)) / RATE;
      const level = inNote < 0.5 ? Math.min(1, inNote * 40, (0.5 - inNote) * 40) : 0;
      return 0.3 * level * (Math.sin(phase) + 0.5 * Math.sin(2 * phase) + 0.3 * Math.sin(3 * phase));
    },
    RATE,
  );
}

it('puts a recorded voice right, shapes a sung one, and says what can’t be done with voices', async () => {
  await using app = await startMusic();
  const { page, sandbox } = app;
  const other = await app.newWindow();
  await askForPort(other);
  await other.waitForFunction(() => window.enginePorts.length > 0);
  const [{ path }] = await other.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<OpenProject>(other, 'project.open', { path });
  const tuning = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    return Object.values(tables.audioClips)[0].tuning?.map(({ cents }) => Math.round((cents ?? 0) / 10) * 10) ?? [];
  };

  writeFileSync(sandbox.path('voice.wav'), voice());
  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  await dragFilesTo(page, lanes.x + 10, lanes.y + 20, [sandbox.path('voice.wav')]);
  await page.getByRole('button', { name: '修音', exact: true }).click();
  const notes = page.getByRole('region', { name: '录音的音' });
  type Drawn = HTMLElement & { describe(): { center: number; x: number; y: number; w: number; h: number }[] };
  const drawn = () => notes.evaluate((element) => (element as Drawn).describe());
  await expect.poll(async () => (await drawn()).length, { timeout: 60_000 }).toBe(5);

  await notes.focus();
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowUp');
  await expect.poll(tuning, soon).toEqual([100]);
  // The first note is dragged back by two semitones.
  const [first] = await drawn();
  const x = first.x + first.w / 2;
  const y = first.y + first.h / 2;
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x, y + 2 * first.h, { steps: 5 });
  await page.mouse.up();
  await expect.poll(tuning, soon).toEqual([-130]);
  await page.keyboard.press('Delete');
  await expect.poll(tuning, soon).toEqual([]);

  await page.getByRole('button', { name: '自动修音…' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: '应用' }).click();
  await dialog.getByText('改了 5 个音').waitFor(soon);
  await dialog.getByText('这次按识别结果修').waitFor();
  expect(await tuning()).toEqual([-30, -30, -30, -30, -30]);
  await dialog.getByRole('button', { name: '撤销这一批' }).click();
  await expect.poll(tuning, soon).toEqual([]);
  await page.keyboard.press('Escape');

  const singing = [60, 64].map((midiPitch, half) => ({
    onsetTickInBar: half * 1920,
    durationTicks: 1920,
    midiPitch,
    lyric: { text: '啊' },
  }));
  const commands = [
    { cmd: 'addTrack', track: { id: 'choir', name: 'Choir', kind: 'vocal' } },
    { cmd: 'writeBarClip', trackId: 'choir', startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes: singing }] },
  ];
  await askEngine(other, 'project.transact', { project, commands, actor: 'human' });
  const choir = page.getByRole('option', { name: /^Choir/ });
  await choir.click();
  const sung = () => notes.evaluate((element) => (element as Drawn).describe().map(({ center }) => center));
  const near = (...cents: number[]) => cents.map((value) => expect.closeTo(value, -1.3));
  await expect.poll(sung, soon).toEqual(near(6000, 6400));
  await notes.focus();
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowUp');
  await expect.poll(sung, soon).toEqual(near(6100, 6400));

  // What takes a model of a voice says why it can't be had here.
  await choir.click({ button: 'right' });
  await page.getByRole('menuitem', { name: '换声…' }).click();
  await dialog.getByText('这台电脑上的引擎不能换声线').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '工程菜单' }).click();
  await page.getByRole('menuitem', { name: '歌曲方案' }).click();
  await page.getByRole('button', { name: '我的听诊' }).click();
  await page.getByText('2 个长音').waitFor(soon);
  await page.getByText('过平长音 0% · 音高偏离').waitFor();
}, 240_000);
