/*
 * Edits volume automation with pointer and keys in one window and reads the outcome from the
 * engine through another. In the first test the steps work on one curve in turn: a freehand stroke
 * is reshaped, replaced by a line of two points, moved, given a typed value and cut down to one
 * point, so their order matters. The second test goes the other way: commands come from the second
 * window, and the faders on the page have to follow the curve, the playhead and the automation
 * mode.
 */
import type { HistoryItem, ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { askEngine, openBeside, startMusic, step } from '../harness/index.ts';

const soon = { timeout: 20_000 };

it('draws a volume curve, and each press of a held arrow key moves a point on', async () => {
  await using app = await startMusic();
  const { page } = app;
  await page.getByRole('button', { name: '加轨道' }).click();
  await page.getByRole('menuitem', { name: '贝斯', exact: true }).click();
  const { other, project } = await openBeside(app);
  const ask = <T>(method: string, params: object = {}) => askEngine<T>(other, method, { project, ...params });
  // Sorted by tick, so [0] is the leftmost point wherever the steps below use it.
  const points = async () =>
    Object.values((await ask<ProjectSnapshot>('project.snapshot')).tables.controlPoints).sort(
      (a, b) => a.tick - b.tick,
    );

  await page.getByRole('button', { name: '自动化', exact: true }).click();
  const band = page.getByRole('group', { name: '音量' });
  const { x, y, width, height } = (await band.boundingBox())!;
  // Positions are fractions of the band, counted from its top left corner. The button stays down
  // over the whole way, so several targets make one stroke.
  const drawn = async (tool: string, from: [number, number], ...way: [number, number][]) => {
    await page.getByRole('button', { name: /^车道工具/ }).click();
    await page.getByRole('menuitemradio', { name: tool }).click();
    await page.mouse.move(x + from[0] * width, y + from[1] * height);
    await page.mouse.down();
    for (const [across, down] of way) await page.mouse.move(x + across * width, y + down * height, { steps: 8 });
    await page.mouse.up();
  };
  await drawn('铅笔', [0.002, 0.8], [0.3, 0.2], [0.5, 0.6]);
  await expect.poll(async () => (await points()).length, soon).toBeGreaterThan(10);
  // The stroke starts at 0.002 of the width, just inside the edge, and its first point still has
  // to sit on tick 0.
  expect((await points())[0].tick).toBe(0);

  // Under the pointer only a part of the curve is painted, which must look as all of it does afterwards.
  await step('paints the part under the pointer as all of it', async () => {
    const pixels = () =>
      band
        .locator('canvas')
        .first()
        .evaluate((canvas: HTMLCanvasElement) => {
          const { width, height } = canvas;
          const { data } = canvas.getContext('2d')!.getImageData(0, 0, width, height);
          // The colour of what can hardly be seen says nothing.
          return Array.from(data, (value, at) => (value * data[at | 3]) / 255);
        });
    const drawnBefore = await points();
    await page.getByRole('button', { name: /^车道工具/ }).click();
    await page.getByRole('menuitemradio', { name: '指针' }).click();
    // The drag takes hold of the corner that the pencil left at 0.3 across and 0.2 down.
    await page.mouse.move(x + 0.3 * width, y + 0.2 * height);
    await page.mouse.down();
    await page.mouse.move(x + 0.32 * width, y + 0.7 * height, { steps: 9 });
    // A frame callback runs before its frame is painted. The second one, a frame later, makes sure
    // that the first has reached the canvas and the screen.
    await page.evaluate(() => new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted))));
    const under = await pixels();
    await page.mouse.up();
    // The curve as the engine has it must have changed before the second picture is taken, or the
    // drag may not have been stored yet.
    await expect.poll(points, soon).not.toEqual(drawnBefore);
    await page.evaluate(() => new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted))));
    const after = await pixels();
    // Softened edges differ a little where a line was drawn in parts.
    const wrong = after.flatMap((value, at) => (Math.abs(value - under[at]) > 100 ? [[at, under[at], value]] : []));
    // An entry holds the byte's index, its value during the drag and its value afterwards, so a
    // failure shows where the two pictures part and by how much.
    expect(wrong).toEqual([]);
  });

  await step('draws a line', async () => {
    // The line runs from 0 to 0.6 and so covers the old curve, which ended at 0.5. It replaces
    // what lies under it, and just its two ends remain.
    await drawn('直线', [0, 0.5], [0.6, 0.5]);
    await expect.poll(async () => (await points()).length, soon).toBe(2);
  });

  await step('moves a point by held keys', async () => {
    await page.getByRole('button', { name: /^车道工具/ }).click();
    await page.getByRole('menuitemradio', { name: '指针' }).click();
    const [first] = await points();
    // One pixel from the left edge at half the height lies the line's first point, on tick 0. The
    // click chooses it for the keys that follow.
    await page.mouse.click(x + 1, y + height / 2);
    // A second press without a release is what a held key sends.
    for (let press = 0; press < 20; press++) await page.keyboard.down('ArrowUp');
    await page.keyboard.up('ArrowUp');
    // Twenty presses add 10, so each counts for 0.5. A single press lost on the way would leave
    // the value short.
    await expect.poll(async () => (await points())[0].value, soon).toBeCloseTo(first.value + 10, 5);
    await page.keyboard.down('Shift');
    for (let press = 0; press < 3; press++) await page.keyboard.down('ArrowRight');
    await page.keyboard.up('ArrowRight');
    await page.keyboard.up('Shift');
    await expect.poll(async () => (await points())[0].tick, soon).toBeGreaterThan(0);
    // What the user does by hand must not be announced as the work of an agent.
    await expect(page.getByText('AI 刚改了这里').count()).resolves.toBe(0);
  });

  await step('types a value, and deletes', async () => {
    await page.locator('button.mu-au-value').click();
    await page.keyboard.type('-6');
    await page.keyboard.press('Enter');
    await expect.poll(async () => (await points())[0].value, soon).toBe(-6);
    // Typing took the focus away from the band. Back there, Delete removes the chosen point and
    // leaves the other end of the line.
    await band.focus();
    await page.keyboard.press('Delete');
    await expect.poll(async () => (await points()).length, soon).toBe(1);
    const { items } = await ask<{ items: HistoryItem[] }>('project.history');
    // Other labels may stand beside these, and in a different order, since arrayContaining checks
    // only that they are present.
    expect(items.map(({ label }) => label)).toEqual(
      expect.arrayContaining(['画自动化', '上下拉', '改自动化点', '删除自动化点']),
    );
  });

  // The master has no track: its lanes open from the mixer.
  await step('opens the lanes of the master', async () => {
    await page.getByText('混音台', { exact: true }).click();
    await page.locator('[data-strip=master] .mu-mx-name').click({ button: 'right' });
    await page.getByRole('menuitem', { name: '自动化车道' }).click();
    await page.locator('.mu-au-band[data-track=master]').dblclick({ position: { x: 200, y: 20 } });
    const lanes = async () => Object.values((await ask<ProjectSnapshot>('project.snapshot')).tables.lanes);
    const target = { kind: 'strip', stripId: 'master', param: 'fader_db' };
    // The double click has to leave a lane aimed at the master's fader; its other fields don't
    // matter here.
    await expect.poll(lanes, soon).toContainEqual(expect.objectContaining({ target }));
  });
});

it('moves faders with their automation, and says what was set by hand', async () => {
  await using app = await startMusic();
  const { page } = app;
  const { other, project } = await openBeside(app);
  const target = { kind: 'strip', stripId: 'low', param: 'fader_db' };
  // A step holds its value until the next point: −20 from tick 0, then −6 from tick 3840 without a
  // slope between them. Tick 5000 therefore falls under −6.
  const points = [
    { tick: 0, value: -20, interp: 'step' },
    { tick: 3840, value: -6, interp: 'step' },
  ];
  const commands = [
    { cmd: 'addTrack', track: { id: 'low', name: '低音', kind: 'instrument' } },
    { cmd: 'addPoints', target, points },
  ];
  await askEngine(other, 'project.transact', { project, commands });
  await page.getByText('混音台', { exact: true }).click();
  const fader = page.locator('[data-strip=low]').getByRole('slider', { name: '低音 音量' });
  const head = page.locator('.mu-th[data-track=low]').getByRole('slider');
  const said = () => fader.getAttribute('aria-valuetext');
  // The spoken text has a true minus sign, while the value of the input below has a plain hyphen,
  // so the two can't be compared with one string.
  await expect.poll(said, soon).toBe('−20.0 dB，跟着自动化（手动设的是 0.0 dB）');
  await expect.poll(() => head.inputValue(), soon).toBe('-20');
  await askEngine(other, 'transport.seekTick', { project, tick: 5000 });
  await expect.poll(said, soon).toMatch(/^−6.0 dB/);
  await expect.poll(() => head.inputValue(), soon).toBe('-6');
  // With the automation off the fader returns to the value set by hand, 0.0 dB, and the text no
  // longer mentions the automation.
  const op = { op: 'setAutomationMode', stripId: 'low', mode: 'off' };
  await askEngine(other, 'project.transact', { project, commands: [{ cmd: 'mixer', op }] });
  await expect.poll(said, soon).toBe('0.0 dB');
  await expect.poll(() => head.inputValue(), soon).toBe('0');
});
