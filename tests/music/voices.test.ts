/*
 * Generates a recording of five slightly sharp notes and takes it through note detection, editing,
 * automatic correction and alignment with a sung track. The test acts on the page but checks most
 * results in the project snapshot from the engine, so a change has to reach the project and not
 * just the screen. The steps share one project and depend on their order. Those that tune the
 * recording take their changes back, because the next one counts on five untouched notes, and the
 * alignment needs the choir track made just before it.
 */
import { writeFileSync } from 'node:fs';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { askEngine, dragFilesTo, openBeside, soundFile, startMusic, step } from '../harness/index.ts';

const soon = { timeout: 30_000 };
const RATE = 44_100;
/** Five notes, each a third of a semitone sharp and with a little vibrato. */
const SUNG = [60, 62, 64, 62, 60];

function voice(): Uint8Array {
  // The phase is summed from sample to sample, so the pitch can waver without jumps in the wave.
  // This needs one call per sample, in order of time, at the same RATE that soundFile gets.
  let phase = 0;
  return soundFile(
    3,
    (second) => {
      // A note takes 0.6 seconds, so three seconds hold five. Second 1.3 lies 0.1 into the note at
      // index 2, which is pitch 64.
      const inNote = second % 0.6;
      const pitch = SUNG[Math.floor(second / 0.6)] + 0.3 + 0.2 * Math.sin(2 * Math.PI * 5.5 * inNote);
      // Pitch 69 is 440 Hz and twelve steps double it, so 60.3 gives about 266 Hz.
      phase += (2 * Math.PI * 440 * 2 ** ((pitch - 69) / 12)) / RATE;
      // The note sounds for 0.5 seconds, with ramps of 1/40 second at both ends. The 0.1 seconds
      // of silence after it part it from the next.
      const level = inNote < 0.5 ? Math.min(1, inNote * 40, (0.5 - inNote) * 40) : 0;
      return 0.3 * level * (Math.sin(phase) + 0.5 * Math.sin(2 * phase) + 0.3 * Math.sin(3 * phase));
    },
    RATE,
  );
}

it('puts a recorded voice right, and shapes a sung one', async () => {
  await using app = await startMusic();
  const { page, sandbox } = app;
  const { other, project } = await openBeside(app);
  // Values are rounded to tens of cents, since the measured centre of a wavering note is not
  // exact. A clip without tuning gives an empty list, which is how the steps recognise untouched
  // notes.
  const tuning = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    return Object.values(tables.audioClips)[0].tuning?.map(({ cents }) => Math.round((cents ?? 0) / 10) * 10) ?? [];
  };
  const notes = page.getByRole('region', { name: '录音的音' });
  // The region reports its own notes: centres in cents, boxes in the coordinates that the mouse
  // takes.
  type Drawn = HTMLElement & { describe(): { center: number; x: number; y: number; w: number; h: number }[] };
  const drawn = () => notes.evaluate((element) => (element as Drawn).describe());
  const clip = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    return Object.values(tables.audioClips)[0];
  };
  const dialog = page.getByRole('dialog');

  await step('finds the notes of the recording', async () => {
    writeFileSync(sandbox.path('voice.wav'), voice());
    const lanes = (await page.locator('.mu-lanes').boundingBox())!;
    await dragFilesTo(page, lanes.x + 10, lanes.y + 20, [sandbox.path('voice.wav')]);
    await page.getByRole('button', { name: '修音', exact: true }).click();
    // Detection may take long, hence the wider limit.
    await expect.poll(async () => (await drawn()).length, { timeout: 60_000 }).toBe(5);
  });

  await step('moves notes by key and by hand', async () => {
    await notes.focus();
    await page.keyboard.press('ArrowRight');
    await page.keyboard.press('ArrowUp');
    // One entry for five notes: ArrowRight picked the first, and the untouched ones have no entry.
    await expect.poll(tuning, soon).toEqual([100]);
    // The first note is dragged back by two semitones.
    const [first] = await drawn();
    const x = first.x + first.w / 2;
    const y = first.y + first.h / 2;
    await page.mouse.move(x, y);
    await page.mouse.down();
    // A box is one semitone high, so twice its height makes two.
    await page.mouse.move(x, y + 2 * first.h, { steps: 5 });
    await page.mouse.up();
    // The note lands on a whole semitone. Sung at 60.3 and raised to 61.3, it is dragged to 59.3
    // and settles at 59, which is 130 cents below the sung pitch.
    await expect.poll(tuning, soon).toEqual([-130]);
    // This takes the change off the note but leaves the note, which the next step cuts.
    await page.keyboard.press('Delete');
    await expect.poll(tuning, soon).toEqual([]);
  });

  await step('cuts, sets and joins notes', async () => {
    const [whole] = await drawn();
    const cut = page.getByRole('button', { name: '切分块' });
    await cut.click();
    await page.mouse.click(whole.x + whole.w / 2, whole.y + whole.h / 2);
    await expect.poll(async () => (await drawn()).length, soon).toBe(6);
    // A second click puts the tool away, so that the next click on a note selects it instead of
    // cutting.
    await cut.click();
    const [, half] = await drawn();
    // A precision of -1 allows 5 pixels either way.
    expect(half.x).toBeCloseTo(whole.x + whole.w / 2, -1);
    await page.mouse.click(half.x + half.w / 2, half.y + half.h / 2);
    await page.getByRole('button', { name: '块参数' }).click();
    const settings = page.getByRole('group', { name: '块参数' });
    await settings.getByLabel('中心音高').fill('D4');
    await page.keyboard.press('Enter');
    // D4 is pitch 62, and 62 - 60.3 makes 170 cents.
    await expect.poll(tuning, soon).toEqual([170]);
    await settings.getByLabel('变调方式').selectOption('resynth');
    await expect.poll(async () => (await clip()).noteMarks?.resynth, soon).toHaveLength(1);
    // The keys go to whatever has the focus, which the select box had until now.
    await notes.focus();
    await page.keyboard.press('Control+a');
    await page.getByRole('button', { name: '还原', exact: true }).click();
    await expect.poll(tuning, soon).toEqual([]);
    await notes.focus();
    // The selection of all notes has to go first, so that the two clicks pick just the halves to
    // be joined.
    await page.keyboard.press('Escape');
    const [one, two] = await drawn();
    await page.mouse.click(one.x + one.w / 2, one.y + one.h / 2);
    await page.keyboard.down('Shift');
    await page.mouse.click(two.x + two.w / 2, two.y + two.h / 2);
    await page.keyboard.up('Shift');
    await page.getByRole('button', { name: '合并块' }).click();
    await expect.poll(async () => (await drawn()).length, soon).toBe(5);
    // With its last mark gone the field itself disappears and is not left behind empty.
    expect(await clip()).not.toHaveProperty('noteMarks');
  });

  await step('corrects all notes at once', async () => {
    await page.getByRole('button', { name: '自动修音…' }).click();
    await dialog.getByRole('button', { name: '应用' }).click();
    await dialog.getByText('改了 5 个音').waitFor(soon);
    await dialog.getByText('这次按识别结果修').waitFor();
    // The message has already come, so no polling is needed. The notes were sung 30 cents sharp,
    // and their vibrato nearly cancels out.
    expect(await tuning()).toEqual([-30, -30, -30, -30, -30]);
    await dialog.getByRole('button', { name: '撤销这一批' }).click();
    await expect.poll(tuning, soon).toEqual([]);
    await page.keyboard.press('Escape');
  });

  await step('shapes a sung voice', async () => {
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
    // A precision of -1.3 allows 10 ** 1.3 / 2, about 10 cents either way.
    const near = (...cents: number[]) => cents.map((value) => expect.closeTo(value, -1.3));
    await expect.poll(sung, soon).toEqual(near(6000, 6400));
    await notes.focus();
    await page.keyboard.press('ArrowRight');
    await page.keyboard.press('ArrowUp');
    await expect.poll(sung, soon).toEqual(near(6100, 6400));
  });

  await step('aligns the recording with the choir', async () => {
    // The recording follows the choir, whose second note comes a fifth of a second earlier.
    await page.getByRole('option', { name: /^voice/ }).click();
    await page.getByRole('button', { name: '和声对齐…' }).click();
    await dialog.getByRole('button', { name: '对齐', exact: true }).click();
    await dialog.getByText('对齐了 2 个音').waitFor(soon);
    // Each pair holds a time in seconds before and after. One of them has to move between 0.15 and
    // 0.25 seconds earlier.
    expect((await clip()).timing?.some(([from, to]) => Math.abs(from - to - 0.2) < 0.05)).toBe(true);
    await dialog.getByRole('button', { name: '恢复原来的时间' }).click();
    await expect.poll(async () => (await clip()).timing, soon).toBeUndefined();
    await page.keyboard.press('Escape');
  });

  await step('judges the voices', async () => {
    await page.getByRole('button', { name: '工程菜单' }).click();
    await page.getByRole('menuitem', { name: '歌曲方案' }).click();
    await page.getByRole('button', { name: '我的听诊' }).click();
    await page.getByText('2 个长音').waitFor(soon);
    await page.getByText('过平长音 0% · 音高偏离').waitFor();
  });
}, 240_000);
