import type { OpenProject, ProjectSnapshot, TransportState } from '@lumivane/core/music';
import type { Page } from 'playwright-core';
import { beforeAll, expect, it } from 'vitest';
import { type Application, askEngine, askForPort, startMusic } from '../harness/index.ts';

const PPQ = 960;

type Place = { x: number; y: number };

let app: Application;
let page: Page;
/** All that a drag may change of the song, its loop and its playhead. */
let state: () => Promise<object>;

beforeAll(async () => {
  app = await startMusic();
  page = app.page;
  const other = await app.newWindow();
  await askForPort(other);
  await other.waitForFunction(() => window.enginePorts.length > 0);
  const [{ path }] = await other.evaluate(() => window.kq.music.list());
  const { project } = await askEngine<OpenProject>(other, 'project.open', { path });
  const notes = [0, 1, 2, 3].map((beat) => ({ onsetTickInBar: beat * PPQ, durationTicks: PPQ / 2, midiPitch: 60 }));
  const clip = (trackId: string) => ({
    cmd: 'writeBarClip',
    trackId,
    startBar: 2,
    endBar: 3,
    bars: [{ barNumber: 2, notes }],
  });
  const commands = [
    { cmd: 'setTotalBars', totalBars: 200 },
    { cmd: 'addTrack', track: { id: 'keys', name: 'Keys', kind: 'instrument' } },
    { cmd: 'addTrack', track: { id: 'voice', name: 'Voice', kind: 'vocal' } },
    ...Array.from({ length: 10 }, (_, at) => ({ cmd: 'addTrack', track: { name: `${at}`, kind: 'audio' } })),
    clip('keys'),
    clip('voice'),
    { cmd: 'addSection', section: { type: 'verse', startBar: 2, endBar: 3 } },
  ];
  await askEngine(other, 'project.transact', { project, commands });
  state = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    const { loopTicks, position } = await askEngine<TransportState>(other, 'transport.state', { project });
    return { tables, loopTicks, tick: position.tick };
  };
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
