import { writeFileSync } from 'node:fs';
import type { OpenProject, ProjectSnapshot, TransportState } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it } from 'vitest';
import { askEngine, askForPort, soundFile, startMusic } from '../harness/index.ts';

const PPQ = 960;

type Place = { x: number; y: number };

let page: Page;
/** All that a drag may change: the song, its loop, its playhead, and what is recorded of it. */
let state: () => Promise<{ tables: ProjectSnapshot['tables'] }>;

beforeAll(async () => {
  const app = await startMusic();
  page = app.page;
  const path = app.sandbox.path('voice.wav');
  writeFileSync(
    path,
    soundFile(60, (second) => 0.3 * Math.sin(second * 2000)),
  );
  const other = await app.newWindow();
  await askForPort(other);
  await other.waitForFunction(() => window.enginePorts.length > 0);
  const [song] = await other.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<OpenProject>(other, 'project.open', { path: song.path });
  const notes = [0, 1, 2, 3].map((beat) => ({ onsetTickInBar: beat * PPQ, durationTicks: PPQ / 2, midiPitch: 60 }));
  const clip = (trackId: string) => ({
    cmd: 'writeBarClip',
    trackId,
    startBar: 2,
    endBar: 3,
    bars: [{ barNumber: 2, notes }],
  });
  const take = (id: string) => ({
    id,
    path,
    sampleRate: 8000,
    offsetSamples: 0,
    lengthSamples: 60 * 8000,
    startTick: 0,
  });
  const commands = [
    { cmd: 'setTotalBars', totalBars: 200 },
    { cmd: 'addTrack', track: { id: 'keys', name: 'Keys', kind: 'instrument' } },
    { cmd: 'addTrack', track: { id: 'voice', name: 'Voice', kind: 'vocal' } },
    { cmd: 'addTrack', track: { id: 'sound', name: 'Sound', kind: 'audio' } },
    {
      cmd: 'addAudioClip',
      trackId: 'sound',
      startTick: 0,
      path,
      takes: ['1', '2'].map(take),
      comp: [{ tick: 0, takeId: '1' }],
    },
    ...Array.from({ length: 10 }, (_, at) => ({ cmd: 'addTrack', track: { name: `${at}`, kind: 'audio' } })),
    clip('keys'),
    clip('voice'),
    { cmd: 'addSection', section: { type: 'verse', startBar: 2, endBar: 3 } },
  ];
  await askEngine(other, 'project.transact', { project, commands });
  state = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    const { loopTicks, position } = await askEngine<TransportState>(other, 'transport.state', { project });
    const punch = await page.locator('.mu-punch-strip').getAttribute('style');
    return { tables, loopTicks, tick: position.tick, punch };
  };
  await page.getByRole('button', { name: '各遍录音' }).click();
  await page.getByRole('button', { name: '录音设置' }).click();
  await page.getByLabel('补录').selectOption('只录一段');
  await page.keyboard.press('Escape');
});

/** The middle of what a place of the page shows, or a place within it. */
async function at(selector: string, across = 0.5, down = 0.5): Promise<Place> {
  const { x, y, width, height } = (await page.locator(selector).first().boundingBox())!;
  return { x: x + across * width, y: y + down * height };
}

async function drag(from: Place, ...way: Place[]) {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  for (const { x, y } of way) await page.mouse.move(x, y, { steps: 5 });
}

const pause = () => page.waitForTimeout(300);

/** How far the lanes are scrolled, to the side and down. */
const scrolled = () =>
  page.locator('.mu-arr').evaluate((root) => {
    const { transform } = getComputedStyle(root.querySelector('.mu-rl-in')!);
    return [-new DOMMatrix(transform).e, -Number.parseFloat(getComputedStyle(root).getPropertyValue('--mu-y'))];
  });

const keys = '.mu-th[data-track=keys]';
it.each<[string, () => Promise<Place>, axis?: 'y']>([
  ['a loop', () => at('.mu-rl-loop', 0.4)],
  ['the playhead', () => at('.mu-rl-time', 0.4)],
  ['a section', () => at('[data-kind=section]')],
  ['the end of a section', () => at('[data-kind=section] .end')],
  ['what is recorded anew', () => at('.mu-punch-strip')],
  ['a take', () => at('.mu-take', 0.1)],
  ['a clip', () => at('.mu-lanes', 0.15, 0.06)],
  ['a new clip', () => at('.mu-lanes', 0.5, 0.2)],
  ['a track', () => at(keys, 0.3, 0.3), 'y'],
])('drags %s until Escape, and beyond the edge', async (_, place, axis) => {
  const before = await state();
  const from = await place();
  await drag(from, { x: from.x + 160, y: from.y + 50 });
  await page.keyboard.press('Escape');
  await page.mouse.move(from.x + 170, from.y, { steps: 2 });
  await page.mouse.up();
  await pause();
  expect(await state()).toEqual(before);

  const lanes = (await page.locator('.mu-lanes').boundingBox())!;
  const edge = axis ? { x: from.x, y: lanes.y + lanes.height - 2 } : { x: lanes.x + lanes.width - 2, y: from.y };
  await drag(from, edge);
  const way = async () => (await scrolled())[axis ? 1 : 0];
  await expect.poll(way).toBeGreaterThan(150);
  await page.mouse.up();
  await expect.poll(state).not.toEqual(before);
  const reached = await way();
  await pause();
  expect(await way()).toBe(reached);
  await page.mouse.move(lanes.x + 20, lanes.y + 20);
  await page.mouse.wheel(-1e5, -1e5);
  if (JSON.stringify((await state()).tables) === JSON.stringify(before.tables)) return;
  await page.keyboard.press('Control+z');
  await expect.poll(async () => (await state()).tables).toEqual(before.tables);
});

it('moves one end of a section, and leaves the other', async () => {
  const from = await at('[data-kind=section] .end');
  const { width } = (await page.locator('[data-kind=section]').boundingBox())!;
  await drag(from, { x: from.x + width / 2, y: from.y });
  await page.mouse.up();
  const sections = async () => Object.values((await state()).tables.sections);
  await expect.poll(sections).toEqual([expect.objectContaining({ startBar: 2, endBar: 4 })]);
  await pause();
  expect(await sections()).toEqual([expect.objectContaining({ startBar: 2, endBar: 4 })]);
});

it('puts the playhead where the song can play on, and behind its end only to record', async () => {
  const shown = () => page.locator('.mu-place output').textContent();
  const click = async ({ x, y }: Place) => page.mouse.click(x, y);
  await click(await at('.mu-lanes', 0.3, 0.9));
  await page.mouse.wheel(1e6, 0);
  for (const place of [await at('.mu-rl-time', 0.9), await at('.mu-lanes', 0.9, 0.9)]) {
    await click(await at('.mu-rl-time', 0.1));
    await expect.poll(shown).toMatch(/^19/);
    await click(place);
    await expect.poll(shown).toBe('200.1');
  }
  await page.locator(`${keys} .mu-arm`).click();
  await page.locator(`${keys} .mu-arm.on`).waitFor();
  await click(await at('.mu-rl-time', 0.9));
  await expect.poll(shown).toMatch(/^20[1-9]/);
  await page.locator(`${keys} .mu-arm`).click();
});

it('renames a track by a double click on its name', async () => {
  await page.locator(`${keys} .mu-th-name`).dblclick();
  await page.keyboard.type('Organ');
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: /^Organ/ }).waitFor();
});
