/*
 * Checks the editing of a voice: its pitch curve, words, phonemes, rap rhythm, and the messages of
 * a singing engine. One app with a vocal track of four notes is shared, so each test has to leave
 * the tool, the view and the notes fit for the next. Actions go through the page, while notes and
 * control points are read from a snapshot over a second connection. The last test puts scripted
 * answers in place of three engine tools, to reach states that a real singer would not give on
 * demand.
 */
import type { ControlPointRow, NoteRow, ProjectSnapshot } from '@lumivane/core/music';
import { beforeAll, expect, it } from 'vitest';
import { type Application, askEngine, openBeside, scriptTools, startMusic } from '../harness/index.ts';

let app: Application;
/**
 * Set once the project is open; asks for a new snapshot at each call, so the helpers below never
 * see old rows.
 */
let tables: () => Promise<ProjectSnapshot['tables']>;
/**
 * The values of the control points in order of time, without regard to what they control. That
 * suffices as long as the pitch bend is the one thing here that has any.
 */
const values = async () => {
  const points: ControlPointRow[] = Object.values((await tables()).controlPoints);
  return points.sort((a, b) => a.tick - b.tick).map(({ value }) => value);
};
const notes = async (): Promise<NoteRow[]> =>
  Object.values((await tables()).notes).sort((a, b) => a.onsetTickInBar - b.onsetTickInBar);

beforeAll(async () => {
  app = await startMusic();
  const { other, project } = await openBeside(app);
  tables = async () => (await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project })).tables;
  // The string is indexed by note, which gives each of the four notes one character.
  const melody = [60, 62, 64, 65].map((midiPitch, at) => ({
    onsetTickInBar: at * 960,
    durationTicks: 960,
    midiPitch,
    lyric: { text: '月亮代表'[at], lang: 'zh' },
  }));
  const commands = [
    { cmd: 'addTrack', track: { id: 'vox', name: '人声', kind: 'vocal' } },
    {
      cmd: 'writeBarClip',
      trackId: 'vox',
      startBar: 1,
      endBar: 1,
      bars: [{ barNumber: 1, notes: melody }],
    },
  ];
  await askEngine(other, 'project.transact', { project, commands });
});

/**
 * Selects the vocal track and clicks near the upper right corner of the roll, which gives it the
 * keyboard. The area comes back because the tests work out their mouse positions from it.
 */
async function showVoice() {
  const { page } = app;
  await page.getByRole('option', { name: /^人声/ }).click();
  const area = (await page.locator('.mu-roll-notes').boundingBox())!;
  await page.mouse.click(area.x + area.width - 20, area.y + 5);
  return { page, area };
}

it('shows how a voice will sing, and bends its pitch', async () => {
  const { page, area } = await showVoice();
  await page.getByRole('button', { name: '声库：简单歌声' }).first().waitFor();
  await page.keyboard.press('p');
  // The distance between the highest and lowest point of the curve in cents, or 0 while there are
  // 20 samples or fewer, so the poll goes on until the curve is there. From key 60 to 65 is 500
  // cents; the limit is passed when the curve also swings beyond the notes.
  const swing = () =>
    page.locator('.mu-pitch-cv').evaluate((canvas) => {
      const { debug } = canvas as unknown as { debug(): { model: { cents: number }[] } };
      const cents = debug().model.map((sample) => sample.cents);
      return cents.length > 20 ? Math.max(...cents) - Math.min(...cents) : 0;
    });
  // From the first note to the last, with the vibrato of that.
  await expect.poll(swing).toBeGreaterThan(500);
  // Used again below for the pencil, so both tools work at the same place.
  const place = { x: area.x + 100, y: area.y + area.height / 2 };
  await page.mouse.dblclick(place.x, place.y);
  const selected = () =>
    page.locator('.mu-pitch-cv').evaluate((canvas) => {
      const { debug } = canvas as unknown as { debug(): { selected: string[] } };
      return debug().selected.length;
    });
  await expect.poll(selected).toBe(1);
  // It bends its note, and no other.
  const [before, drawn, after] = (await values()) as [number, number, number];
  // A double click makes three points. The outer two are 0 and hold the neighbouring notes in
  // place; the middle one carries the bend.
  expect([before, after]).toEqual([0, 0]);

  // A held key repeats faster than the engine answers.
  for (let press = 0; press < 30; press++) await page.keyboard.down('ArrowDown');
  await page.keyboard.up('ArrowDown');
  // Thirty presses lower the point by 300, so 10 for each. If one were worked out from a value the
  // engine had not yet confirmed, some would be lost and the sum too small.
  await expect.poll(async () => (await values())[1]).toBeCloseTo(drawn - 300);
  // The user's own edit must not be marked as one by the AI.
  expect(await page.getByText('AI 刚改了这里').count()).toBe(0);
  // Deleting the one selected point removes the whole bend, the two zeros included, but not the
  // note beneath.
  await page.keyboard.press('Delete');
  await expect.poll(values).toEqual([]);
  expect(await notes()).toHaveLength(4);

  await page.getByRole('button', { name: '铅笔' }).click();
  await page.mouse.move(place.x, place.y);
  await page.mouse.down();
  // Moves in small steps, so that the page sees a stroke up and down again rather than two jumps.
  await page.mouse.move(place.x + 60, place.y - 40, { steps: 8 });
  await page.mouse.move(place.x + 120, place.y, { steps: 8 });
  await page.mouse.up();
  await expect.poll(async () => (await values()).length).toBeGreaterThan(2);
  // The stroke is one edit, however many points it wrote.
  await page.keyboard.press('Control+z');
  await expect.poll(values).toEqual([]);
  // Puts back the pointer and closes the pitch view, which would otherwise still be on in the next
  // test.
  await page.getByRole('button', { name: '指针' }).click();
  await page.keyboard.press('p');
});

it('takes words after a double click with either tool, and the arrow keys right behind them', async () => {
  const { page, area } = await showVoice();
  type Roll = HTMLElement & { describe(): { rect: { x: number; y: number } }[] };
  // The roll draws its notes itself, so their places come from its `describe` method. They are
  // relative to the roll, hence the area's corner is added for the mouse.
  const [{ rect }] = await page.locator('.mu-roll-body').evaluate((body) => (body as Roll).describe());
  const [{ midiPitch }] = await notes();
  await page.mouse.dblclick(area.x + rect.x + 20, area.y + rect.y + 5);
  // The digits count as words and the comma does not: the lyrics joined together are “520月”.
  await page.getByLabel('歌词', { exact: true }).fill('520，月');
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await notes()).map(({ lyric }) => lyric?.text).join('')).toBe('520月');
  // Pressed straight after Enter, without a click between: the roll must have the keyboard again
  // and raise the note by a semitone.
  await page.keyboard.press('ArrowUp');
  await expect.poll(async () => (await notes())[0]?.midiPitch).toBe(midiPitch! + 1);
  // One undo for the pitch and one for the words, which brings back the first “月”.
  for (let step = 0; step < 2; step++) await page.keyboard.press('Control+z');
  await expect.poll(async () => (await notes())[0]?.lyric?.text).toBe('月');
  await page.getByRole('button', { name: '铅笔' }).click();
  await page.mouse.dblclick(area.x + rect.x + 20, area.y + rect.y + 5);
  await page.getByLabel('歌词', { exact: true }).waitFor();
});

it('writes phonemes, and rap as a line of slots', async () => {
  const { page } = await showVoice();
  await page.keyboard.press('o');
  await page.getByRole('button', { name: '月', exact: true }).click();
  // Phonemes are typed with a space between them and stored as a list.
  await page.keyboard.type('y ve');
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await notes())[0]?.phonemes).toEqual(['y', 've']);

  await page.locator('.mu-roll-body').press('Control+a');
  await page.getByRole('button', { name: '算子' }).click();
  await page.getByRole('menuitemradio', { name: '说唱' }).click();
  await expect.poll(async () => (await notes()).every(({ vocalMode }) => vocalMode === 'rap')).toBe(true);
  await page.getByRole('button', { name: '算子' }).click();
  await page.getByText('说唱工具…').click();
  const slots = page.getByLabel(/槽位串/);
  // Sixteen slots to the bar, so 240 ticks each; the four quarter notes fall on slots 0, 4, 8 and
  // 12.
  expect(await slots.inputValue()).toBe('x...x...x...x...');
  // The slots 0 and 2 start at 0 and 480. The `r` in slot 4 splits it in two, at 960 and 1080, so
  // five slots hold four notes and use up the four words. The capital gives stress 2, the others
  // 0.
  await slots.fill('X.x.r');
  await slots.press('Enter');
  const rap = async () =>
    (await notes()).map(({ onsetTickInBar, lyric, flow }) => [onsetTickInBar, lyric?.text, flow?.stress]);
  await expect.poll(rap).toEqual([
    [0, '月', 2],
    [480, '亮', 0],
    [960, '代', 0],
    [1080, '表', 0],
  ]);
  await page.keyboard.press('Escape');
});

it('shows what an engine that sings says, and that it refuses or is stopped', async () => {
  // Pitches in semitones: 60, 62 and 64.
  const model = [6, 6.2, 6.4].map((tone) => tone * 10);
  const asked: string[] = [];
  // The names of the calls are kept for the count at the end. One tool refuses with a message, one
  // is left without an answer so that its progress stays on the screen, and one returns a curve
  // along with a complaint about the range.
  await scriptTools(app.page, ['tessik_pitch_curve', 'tessik_bake_pitch', 'tessik_sculpt_vocal'], (name) => {
    asked.push(name);
    if (name === 'tessik_sculpt_vocal') return { error: { code: 'vocal.busy', message: '歌手正忙' } };
    if (name === 'tessik_bake_pitch') return 'never';
    const segments = [{ startTick: 0, ticks: [0, 1920, 3840], model, sung: model }];
    return { result: { source: 'predicted', segments, issues: [{ message: '高过了音域' }] } };
  });
  const { page } = await showVoice();
  await page.keyboard.press('p');
  await page.getByText('高过了音域').waitFor();
  const drawn = await page.locator('.mu-pitch-cv').evaluate((canvas) => {
    const { debug } = canvas as unknown as { debug(): { model: { cents: number }[] } };
    return debug().model.map(({ cents }) => cents);
  });
  // The first sample is 60 semitones in cents. Three points were given and more than 20 are drawn,
  // so the curve is filled in between them.
  expect([drawn[0], drawn.length > 20]).toEqual([6000, true]);

  // The key `p` leaves the pitch view opened above; then the notes are selected anew for the
  // operator.
  await page.keyboard.press('Control+a');
  await page.locator('.mu-roll-body').press('p');
  await page.locator('.mu-roll-body').press('Control+a');
  await page.getByRole('button', { name: '算子' }).click();
  await page.getByRole('menuitemradio', { name: '耳语' }).click();
  await page.getByText('歌手正忙').waitFor();

  await page.keyboard.press('p');
  await page.getByRole('button', { name: '音高点' }).click();
  await page.getByText('模型曲线转控制点').click();
  // The text stays while the call is unanswered, so it can go away by the cancel button alone.
  await page.getByText('正在写音高…').waitFor();
  await page.getByRole('button', { name: '取消' }).click();
  await page.getByText('正在写音高…').waitFor({ state: 'detached' });
  // Cancelling must not lead to a second attempt.
  expect(asked.filter((name) => name === 'tessik_bake_pitch')).toHaveLength(1);
});
