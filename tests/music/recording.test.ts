/*
 * Tests recording in three situations: takes on an audio track, one recording seen from two
 * windows, and notes played without recording. The first test feeds a steady tone into a sound
 * card of its own, records twice from the start of the song, and leaves for another song during
 * the second take; the engine's tables then show whether both takes were kept. The other two use
 * an instrument track. Many waits look for a state before the next click, because recording starts
 * and stops some time after the button is pressed.
 */
import type { OpenProject, ProjectSnapshot } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { askEngine, askForPort, showMusic, startMusic, step } from '../harness/index.ts';
import { SOUND_RATE, startSoundCard } from '../harness/sound-card.ts';

const soon = { timeout: 60_000 };

it('keeps a take that runs while another song is opened, and lets each take sound where it is chosen', async (context) => {
  // Gives the sound card a disposer so that it closes even when the test fails. Resources are
  // released in reverse order, so the application goes first and its sound card after it.
  await using card = Object.assign(await startSoundCard(context), {
    [Symbol.asyncDispose]: () => card.close(),
  });
  await using app = await startMusic({ env: { ...card.environment, KQ_MUSIC_NULL_AUDIO: '' } });
  const { page } = app;
  page.setDefaultTimeout(soon.timeout);
  // Not awaited, because the tone has to go on while the test records. i >> 1 gives each pair of
  // neighbouring values the same sample (0, 0, 1, 1, and so on), so both channels carry the same
  // sine.
  void card.play(Float32Array.from({ length: 400 * SOUND_RATE }, (_, i) => 0.4 * Math.sin((i >> 1) / 20)));
  const title = '第一首';
  const record = page.locator('.mu-rec-btn');
  await step('arms a track', async () => {
    await page.locator('.mu-title').fill(title);
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: '加轨道' }).click();
    await page.getByRole('menuitem', { name: '音频轨', exact: true }).click();
    // No track is armed yet, so this press must only bring up the hint.
    await record.click();
    await page.getByText('先在轨道头按 R 预备一条轨').waitFor();
    const arm = page.getByRole('button', { name: '录音预备', exact: true });
    await arm.click({ button: 'right' });
    await page.getByRole('menuitemradio', { name: 'mic', exact: true }).click();
    await arm.click();
    await expect.poll(() => arm.getAttribute('aria-pressed'), soon).toBe('true');
    await page.getByRole('button', { name: '录音设置' }).click();
    // Without a count-in the place moves on from 1.1 as soon as recording runs, which is what
    // recordUntil watches.
    await page.getByLabel('预备拍').selectOption('没有');
    await page.keyboard.press('Escape');
  });

  const place = page.locator('.mu-place output');
  // Goes back to the start first, so that the takes lie over each other, and waits for 1.1 so that
  // a place left from the last run can't match the pattern.
  const recordUntil = async (beat: RegExp) => {
    await page.getByRole('button', { name: '回到开头' }).click();
    await expect.poll(() => place.textContent(), soon).toBe('1.1');
    await record.click();
    await page.getByText('录音中', { exact: true }).waitFor();
    await expect.poll(() => place.textContent(), soon).toMatch(beat);
  };
  await step('records', async () => {
    // Accepts a range because polling can miss a single beat: 1.2 is too early, while 1.3, 1.4 and
    // 2.1 all do. The take is then long enough to be kept and dragged over.
    await recordUntil(/^1\.[34]|^[2-9]/);
    await record.click();
    await expect.poll(() => record.getAttribute('data-rec'), soon).toBe('off');
    await page.getByRole('option', { name: /，1 个片段/ }).waitFor();
  });

  await step('opens another song while it records', async () => {
    // Still recording when the menu is opened: nothing here presses the button to stop.
    await recordUntil(/^[2-9]/);
    const menu = page.getByRole('button', { name: '工程菜单' });
    await menu.click();
    await page.getByRole('menuitem', { name: '新建工程' }).click();
    await page.getByRole('option', { name: /个片段/ }).waitFor({ state: 'detached' });
    await menu.click();
    await page.getByRole('menuitem', { name: title, exact: true }).click();
    await page.getByRole('option', { name: /，[12] 个片段/ }).waitFor();
  });

  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  const path = (await page.evaluate(() => window.kq.music.list())).find((song) => song.title === title)!.path;
  const { project } = await askEngine<OpenProject>(page, 'project.open', { path });
  // Takes the earliest audio clip from a new snapshot each time, so a choice made in the page can
  // be seen by polling.
  const clip = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(page, 'project.snapshot', { project });
    return Object.values(tables.audioClips).sort((a, b) => a.startTick - b.startTick)[0];
  };
  const { takes = [], comp = [] } = await clip();
  // Two different files mean that the second take was kept and didn't overwrite the first.
  expect(new Set(takes.map((take) => take.path)).size).toBe(2);
  const [first] = takes;
  // The first take isn't used anywhere in the clip yet, so the drag below has something to change.
  expect(comp.some(({ takeId }) => takeId === first.id)).toBe(false);

  await step('chooses a take', async () => {
    await page.getByRole('button', { name: '各遍录音' }).click();
    const take = page.getByRole('button', { name: `选用第 ${first.name} 遍` }).first();
    const { x, y, width, height } = (await take.boundingBox())!;
    // Drags from the left edge to the middle, which chooses the first take for that stretch only.
    // Some parts must then use it, but not every part.
    await page.mouse.move(x + 2, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(x + width / 2, y + height / 2, { steps: 4 });
    await page.mouse.up();
    await expect.poll(async () => (await clip()).comp?.some(({ takeId }) => takeId === first.id), soon).toBe(true);
    expect((await clip()).comp?.every(({ takeId }) => takeId === first.id)).toBe(false);
  });
}, 240_000);

it('goes on recording while another window leaves the song', async () => {
  await using app = await startMusic();
  const { page } = app;
  await page.getByRole('button', { name: '加轨道' }).click();
  await page.getByRole('menuitem', { name: '钢琴', exact: true }).click();
  await page.getByRole('button', { name: '录音预备', exact: true }).click();
  const other = await app.newWindow();
  await showMusic(other);
  await other.getByRole('button', { name: '录音预备', pressed: true }).waitFor();
  const recording = (window: Page) => window.locator('.mu-rec-btn[data-rec=recording]').waitFor(soon);
  // What the other window has recorded before makes no difference.
  await other.locator('.mu-rec-btn').click();
  // Both windows have to show the recording, whichever of them started it.
  await Promise.all([page, other].map(recording));
  await other.locator('.mu-rec-btn').click();
  await page.locator('.mu-rec-btn[data-rec=off]').waitFor(soon);
  await page.locator('.mu-rec-btn').click();
  await Promise.all([page, other].map(recording));
  await other.getByRole('button', { name: '工程菜单' }).click();
  await other.getByRole('menuitem', { name: '新建工程' }).click();
  // The new song has no track to arm, so the button's disappearance shows that this window has
  // really left.
  await other.getByRole('button', { name: '录音预备', exact: true }).waitFor({ state: 'detached' });
  // The state was already there before the other window left, so this passes only if the recording
  // is still running.
  await recording(page);
}, 120_000);

it('writes down what was played without recording, and leaves no key down when the window changes', async () => {
  await using app = await startMusic();
  const { page } = app;
  await page.getByRole('button', { name: '加轨道' }).click();
  await page.getByRole('menuitem', { name: '钢琴', exact: true }).click();
  // A key that is up again before the sound runs is never heard.
  await page.getByRole('button', { name: /^播放/ }).click();
  await page.getByRole('button', { name: /^停止/ }).click();
  await page.getByRole('button', { name: /^音乐打字/ }).click();
  // Holds each key for 120 ms, so that it sounds as a note of some length.
  for (const key of ['a', 's', 'd']) await page.keyboard.press(key, { delay: 120 });
  await page.keyboard.down('f');
  const held = page.locator('.mu-km-key.on');
  await expect.poll(() => held.count(), soon).toBe(1);
  // Losing the window must let go of F by itself: the real key comes up only afterwards, when no
  // key may be shown as held.
  await page.evaluate(() => window.dispatchEvent(new Event('blur')));
  await expect.poll(() => held.count(), soon).toBe(0);
  await page.keyboard.up('f');
  await page.getByRole('button', { name: '回溯录音' }).click();
  await page.getByRole('option', { name: '钢琴，1 个片段' }).waitFor();

  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  const [{ path }] = await page.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<OpenProject>(page, 'project.open', { path });
  const { tables } = await askEngine<ProjectSnapshot>(page, 'project.snapshot', { project });
  const pitches = Object.values(tables.notes).map(({ midiPitch }) => midiPitch!);
  // A, S, D and F play 60, 62, 64 and 65. The last one was ended by the blur and still has to be
  // written down. Sorting is needed because the table's order says nothing about the order of
  // playing.
  expect(pitches.sort((a, b) => a - b)).toEqual([60, 62, 64, 65]);
}, 120_000);
