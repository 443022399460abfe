/*
 * Checks what typing does to the notes and fields of the music page: steps from letter keys,
 * lyrics in a box over the notes, and values in the toolbar. The tests share one app and one
 * project, set up once with an empty instrument track and a vocal track of four notes without
 * words. They therefore depend on their order: the test with the input method undoes its lyrics,
 * and the next one expects notes without words. Results are read from the engine through a second
 * connection.
 */
import type { NoteRow, ProjectSnapshot } from '@lumivane/core/music';
import { beforeAll, expect, it } from 'vitest';
import { type Application, askEngine, openBeside, startMusic } from '../harness/index.ts';

let app: Application;
let notesOf: (track: string) => Promise<NoteRow[]>;

beforeAll(async () => {
  app = await startMusic();
  const { other, project } = await openBeside(app);
  // Makes a bar of quarter notes, the first at tick 0, the next at 960 and so on; four of them
  // fill it.
  const clip = (trackId: string, midiPitches: number[]) => ({
    cmd: 'writeBarClip',
    trackId,
    startBar: 1,
    endBar: 1,
    bars: [
      {
        barNumber: 1,
        notes: midiPitches.map((midiPitch, at) => ({ onsetTickInBar: at * 960, durationTicks: 960, midiPitch })),
      },
    ],
  });
  // The piano track gets no clip, so the notes found on it later are those the step test wrote.
  const commands = [
    { cmd: 'addTrack', track: { id: 'keys', name: '钢琴', kind: 'instrument' } },
    { cmd: 'addTrack', track: { id: 'vox', name: '人声', kind: 'vocal' } },
    clip('vox', [60, 62, 64, 65]),
  ];
  await askEngine(other, 'project.transact', { project, commands });
  notesOf = async (track) => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    const notes: NoteRow[] = Object.values(tables.notes);
    // A note knows its clip but not its track, so the track is looked up through the clip.
    const mine = notes.filter(({ clipId }) => tables.clips[clipId]!.trackId === track);
    // Sorted by place in the bar and then by pitch, so a chord comes out lowest key first whatever
    // order the table has.
    return mine.sort((a, b) => a.onsetTickInBar - b.onsetTickInBar || (a.midiPitch ?? 0) - (b.midiPitch ?? 0));
  };
});

it('writes steps with the letter keys, which rest while a name is typed', async () => {
  const { page } = app;
  await page.getByRole('option', { name: /^钢琴/ }).click();
  await page.getByRole('button', { name: /^步进输入/ }).click();
  // Both keys are held down until two keys light up, and then released, so that they make one
  // chord and not two steps.
  for (const key of ['a', 'd']) await page.keyboard.down(key);
  await page.locator('.mu-km-key.on').nth(1).waitFor();
  for (const key of ['a', 'd']) await page.keyboard.up(key);
  await page.keyboard.press('.');
  await page.keyboard.press('k');
  const written = async () => (await notesOf('keys')).map((note) => [note.midiPitch, note.onsetTickInBar]);
  await expect.poll(written).toHaveLength(3);
  const [[, first], [, second], [, third]] = (await written()) as [number, number][];
  // The chord's two notes start together, a difference of 0. The third must merely come later, so
  // the check does not depend on the length of a step.
  expect([(await written()).map(([pitch]) => pitch), second! - first!, third! > first!]).toEqual([
    [60, 64, 72],
    0,
    true,
  ]);

  const title = page.getByLabel('工程标题');
  // While the title has the focus, the letters that wrote notes a moment ago must go into it: no
  // key lights up, and there are still three notes.
  await title.fill('');
  await page.keyboard.type('dad');
  expect([await title.inputValue(), await page.locator('.mu-km-key.on').count()]).toEqual(['dad', 0]);
  await title.press('Enter');
  expect(await written()).toHaveLength(3);
});

it('takes lyrics from an input method, from note to note', async () => {
  const { page } = app;
  await page.getByRole('option', { name: /^人声/ }).click();
  // The browser's own protocol can open a composition, the unfinished text of an input method,
  // which the keyboard of Playwright has no call for.
  const keyboard = await page.context().newCDPSession(page);
  // Goes through the stages of an input method: the letters stand unfinished in the box, Enter is
  // pressed, and the chosen characters replace them. If the page took that Enter for its own, the
  // box would close too early.
  const compose = async (letters: string, result: string) => {
    const end = letters.length;
    await keyboard.send('Input.imeSetComposition', { text: letters, selectionStart: end, selectionEnd: end });
    // The key that confirms belongs to the input method.
    await page.keyboard.press('Enter');
    await keyboard.send('Input.insertText', { text: result });
  };
  const area = (await page.locator('.mu-roll-notes').boundingBox())!;
  // Clicks into the roll so that the next keys go there and select its notes.
  await page.mouse.click(area.x + area.width - 30, area.y + 20);
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Enter');
  const box = page.getByRole('textbox', { name: '歌词' });
  await box.waitFor();
  await compose('yue', '月');
  await page.keyboard.press('Tab');
  await expect.poll(() => box.inputValue()).toBe('');
  // Begins at the second note. The first three characters fill the three notes that are left, and
  // the fourth finds none, so it stays in the box.
  await compose('liangdaibiaowo', '亮代表我');
  await page.keyboard.press('Tab');
  await expect.poll(() => box.inputValue()).toBe('我');
  await page.keyboard.press('Enter');
  const words = async () => (await notesOf('vox')).map(({ lyric }) => lyric?.text);
  await expect.poll(words).toEqual(['月', '亮', '代', '表']);
  // A single undo takes back the words of all four notes.
  await page.keyboard.press('Control+z');
  await expect.poll(words).toEqual([undefined, undefined, undefined, undefined]);
});

it('takes the lyrics in the box when the notes or another track are pressed', async () => {
  const { page } = app;
  const words = async () => (await notesOf('vox')).map(({ lyric }) => lyric?.text);
  // Opens the box over the notes and puts the text in without confirming it; what the caller
  // presses next has to do that. Returns the roll's area for such a click.
  const type = async (text: string) => {
    await page.getByRole('option', { name: /^人声/ }).click();
    const area = (await page.locator('.mu-roll-notes').boundingBox())!;
    await page.mouse.click(area.x + area.width - 30, area.y + 20);
    await page.keyboard.press('Control+a');
    await page.keyboard.press('Enter');
    await page.getByRole('textbox', { name: '歌词' }).waitFor();
    await page.keyboard.insertText(text);
    return area;
  };
  const { x, y, width } = await type('月亮');
  await page.mouse.click(x + width - 30, y + 20);
  await expect.poll(words).toEqual(['月', '亮', undefined, undefined]);
  // Writes over the first two words and leaves the other notes without any, as before.
  await type('代表');
  await page.getByRole('option', { name: /^钢琴/ }).click();
  await expect.poll(words).toEqual(['代', '表', undefined, undefined]);
});

it('keeps the title and the length that are being typed when a key changes the mode', async () => {
  const { page } = app;
  for (const [label, text] of [
    ['工程标题', 'A song that stays'],
    ['总小节数', '40'],
  ] as const) {
    const field = page.getByRole('textbox', { name: label });
    // Fills the field without pressing Enter, so the change of mode comes while the text is
    // unconfirmed.
    await field.fill(text);
    await page.keyboard.press('Alt+2');
    // Waits until the field is gone, so that the value read at the end comes from a newly made
    // field and not from the old one.
    await field.waitFor({ state: 'detached' });
    await page.keyboard.press('Alt+5');
    await expect.poll(() => field.inputValue()).toBe(text);
  }
});
