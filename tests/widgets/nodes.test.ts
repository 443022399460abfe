/*
 * Shows widgets on a bare page without the application around them and checks controls, charts,
 * drawings, limits and damaged specifications. `show` hands over a specification and returns the
 * page with readers for the last saved state and the prompts sent, which most tests compare with
 * what the user did. The last test calls the page's own functions thousands of times to look for
 * input that breaks the drawing.
 */
import { expect, it } from 'vitest';
import { openPage } from '../harness/index.ts';
import { charts, controls, drawings } from './specs.ts';

const soon = { timeout: 15_000 };

async function show(spec: object, width = 760) {
  const page = await openPage('widgets', { offers: 'widgets', viewport: { width, height: 1200 } });
  await page.evaluate((given) => window.widgets.show({ spec: given }), spec);
  // A specification that is refused counts as shown too, so tests of failures can use the same
  // function.
  await page.locator('.gw-body, .gw-failure').waitFor();
  return {
    page,
    saved: () => page.evaluate(() => window.widgets.states.at(-1)),
    prompts: () => page.evaluate(() => window.widgets.prompts),
  };
}

it('controls change the values, and a double click sends once', async () => {
  const { page, saved, prompts } = await show(controls, 420);
  const box = page.getByRole('spinbutton');
  await box.fill('99');
  // Typing alone leaves the output as it was. Enter takes the number and brings 99 down to 10.
  expect(await page.locator('output').textContent()).toBe('3 pcs');
  await box.press('Enter');
  expect(await box.inputValue()).toBe('10');
  await page.locator('.gw-stat [data-tone=good]').getByText('▼ 10').waitFor();

  expect(await page.getByRole('button', { name: 'Plan' }).isDisabled()).toBe(true);
  // Roses is chosen, dropped and chosen again around Herbs, which leaves Herbs and Roses, in the
  // order that the prompt and the state show.
  for (const name of ['Roses', 'Herbs', 'Roses', 'Roses']) await page.getByRole('checkbox', { name }).click();
  await page.getByRole('radio', { name: 'Level 2' }).click();
  await page.getByRole('switch').click();
  await page.locator('.gw-callout').waitFor({ state: 'detached' });
  // At a width of 420 the tabs are a list to choose from. Index 1 is the second, and after
  // widening the same choice has to appear as the selected tab.
  await page.getByRole('combobox').selectOption({ index: 1 });
  await page.locator('.gw-math .katex').waitFor();
  // Both clicks happen inside one call in the page, closer together than two clicks sent from the
  // test could be.
  await page.getByRole('button', { name: 'Plan' }).evaluate((button: HTMLElement) => [button.click(), button.click()]);
  expect(await prompts()).toEqual(['Plan Herbs, Roses']);
  // The open tab is part of the state as well, under a key made of its place in the layout.
  expect(await saved()).toEqual({ n: 9, level: 2, picks: ['Herbs', 'Roses'], on: false, '@tab:layout.children[5]': 1 });

  await page.setViewportSize({ width: 760, height: 1200 });
  await page.getByRole('tab', { name: 'The formula', selected: true }).waitFor();
});

it('a chart tells its values, hides a series and switches views', async () => {
  const { page } = await show(charts);
  const chart = page.locator('.gw-chart').first();
  const drawn = () => chart.locator('.gw-series').evaluateAll((all) => all.map(({ dataset }) => dataset.name));
  await chart.locator('.gw-pointing').hover({ position: { x: 230, y: 40 } });
  // The text of the readout runs together: Feb, then Day with 42 and Usual with 38.
  expect(await chart.locator('.gw-readout').textContent()).toBe('FebDay42Usual38');
  await chart.getByRole('button', { name: 'Day' }).click();
  expect(await drawn()).toEqual(['Night', 'Usual']);
  await chart.getByRole('tab', { name: 'Nights' }).click();
  expect(await drawn()).toEqual(['Night']);
  await chart.locator('svg').getByText('100').waitFor();
});

it('a stepper moves its shapes, and a diagram turns where it does not fit', async () => {
  const { page, saved, prompts } = await show(drawings);
  await page.clock.install();
  // The clock is stopped so that the animation can be caught halfway. After 100 milliseconds the
  // coin has to be between 30 and 50, which a jump straight to the end would fail.
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.getByRole('button', { name: 'Step 3' }).click();
  await page.clock.runFor(100);
  const coin = async () => Number(await page.locator('circle').getAttribute('cx'));
  await expect.poll(coin, soon).toSatisfy((x: number) => x > 30 && x < 50);
  await page.clock.resume();
  await expect.poll(coin, soon).toBe(50);
  // The state counts steps from 0 and the buttons from 1. "Step 3" is thus step 2 with the coin at
  // 50, and the arrow leads back to step 1 at 40.
  await page.keyboard.press('ArrowLeft');
  await page.getByText('Step 1 at 40').waitFor();
  await page.getByRole('button', { name: 'Play' }).click();
  // Playing runs on to the last step, 3 at 60, and then stops, which is why the button reads Play
  // again.
  await expect.poll(saved, soon).toEqual({ left: 60, tilt: 15, step: 3 });
  await page.getByRole('button', { name: 'Play' }).waitFor();

  await page.locator('.gw-node[role=button]').press('Enter');
  expect(await prompts()).toEqual(['Explain the store']);
  // Compares the drawn sizes: a diagram running across is wider than high, and turned it is higher
  // than wide.
  const isUpright = () => page.locator('.gw-diagram > svg').evaluate((svg) => svg.clientHeight > svg.clientWidth);
  expect(await isUpright()).toBe(false);
  await page.setViewportSize({ width: 420, height: 1200 });
  await expect.poll(isUpright, soon).toBe(true);
});

it('an endless expression ends in the fallback, from which a reset leads back', async () => {
  const children = [
    { type: 'number', bind: 'n' },
    { type: 'text', md: 'Sum {sum(1, n, k)}' },
  ];
  const { page, saved } = await show({ v: 1, state: { n: 4 }, layout: { type: 'stack', children } });
  await page.getByRole('spinbutton').fill('1000000000');
  // The message, the fallback and the label of the button, run together by `textContent`.
  expect(await page.locator('.gw-failure').textContent()).toBe('Too much dataIn wordsReset');
  await page.getByRole('button', { name: 'Reset' }).click();
  // The reset returns to the state given at the start, where 1 + 2 + 3 + 4 makes 10.
  await page.getByText('Sum 10').waitFor();
  expect(await saved()).toEqual({ n: 4 });
});

it('a picture of the web, whose address can carry a value out, loads only when the user says so', async () => {
  const children = [
    { type: 'number', bind: 'n' },
    { type: 'text', md: 'Sum {n} ![Map](http://pictures.test/{n}.svg)' },
  ];
  const { page } = await show({ v: 1, state: { n: 4 }, layout: { type: 'stack', children } });
  const asked: string[] = [];
  // Answers for the host in place of the network and notes each address asked for.
  await page.route('http://pictures.test/**', (route) => {
    asked.push(route.request().url());
    return route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' });
  });
  const load = page.getByRole('button', { name: 'Load picture from pictures.test' });
  await load.click();
  await page.getByRole('img', { name: 'Map' }).waitFor();
  await expect.poll(() => asked, soon).toEqual(['http://pictures.test/4.svg']);
  await page.getByRole('spinbutton').fill('5');
  await page.getByRole('spinbutton').press('Enter');
  await page.getByText('Sum 5').waitFor();
  // The new number changes the address to `/5.svg`, so the button is back and nothing more was
  // fetched. Consent holds for one address, not for the host.
  await load.waitFor();
  expect(asked).toHaveLength(1);
});

it('a swipe turns the step', async () => {
  const { page } = await show(drawings, 420);
  const touch = await page.context().newCDPSession(page);
  const { x, y } = (await page.locator('.gw-canvas').first().boundingBox())!;
  // The finger goes from 250 to 120, 130 pixels to the left, which leads from step 0 to step 1.
  // The last entry has no position, since a touch that ends has no points left.
  for (const [type, across] of [['touchStart', 250], ['touchMove', 200], ['touchMove', 120], ['touchEnd']] as const) {
    await touch.send('Input.dispatchTouchEvent', { type, touchPoints: across ? [{ x: x + across, y: y + 30 }] : [] });
  }
  await page.getByText('Step 1 at 40').waitFor();
});

const many = <T>(length: number, make: (at: number) => T) => Array.from({ length }, (_, at) => make(at));
/**
 * Each series has 2000 values, so a chart of eight has 16,000, and the 60 charts below would have
 * 960,000 bars.
 */
const bars = many(8, () => ({ name: 'a', kind: 'bar', expr: 'x', domain: { from: 0, to: 1999, step: 1 } }));
/**
 * The first 59 edges join all the nodes in a chain. The other 61 run between nodes 0 to 8 and 50
 * to 56, for example from 5 to 53 at 59, so that many of them cross.
 */
const tangle = {
  type: 'diagram',
  nodes: many(60, (at) => ({ id: `${at}`, label: 'a' })),
  edges: many(120, (at) =>
    at < 59 ? { from: `${at}`, to: `${at + 1}` } : { from: `${at % 9}`, to: `${(at % 7) + 50}` },
  ),
};

// No single part is hard to compute: it is the amount to draw that has to be refused, as with 30
// texts of 3000 formulas each.
it.each([
  ['charts', many(60, () => ({ type: 'chart', series: bars }))],
  ['formulas', many(30, () => ({ type: 'text', md: '{long}' }))],
  ['diagrams', many(8, () => tangle)],
])('%s that are cheap to compute but would stall the page are too much data', async (_, children) => {
  const { page } = await show({ v: 1, state: { long: '$x$ '.repeat(3000) }, layout: { type: 'stack', children } });
  await page.getByText('Too much data').waitFor();
});

it('draws or waits for every beginning of a specification, and draws whatever passes the check', async () => {
  const { page } = await show(drawings);
  await page.locator('.gw-node').first().waitFor();
  const complaints: string[] = [];
  page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()));

  const outcome = await page.evaluate(
    (specs) => {
      const failed = () => document.querySelector('.gw-failure')?.textContent;
      /** The value as it stands after each entry has been written. */
      function* beginnings(value: unknown): Generator<unknown> {
        // A string is cut once, in the middle, and then given whole by the next line. `slice`
        // drops the fraction of an odd length.
        if (typeof value === 'string') yield value.slice(0, value.length / 2);
        if (typeof value !== 'object' || value === null) return yield value;
        const entries = Object.entries(value);
        const built = (list: typeof entries) =>
          Array.isArray(value) ? list.map(([, one]) => one) : Object.fromEntries(list);
        // Starts with the empty list or object. For `{a: 1, b: 'xy'}` the values are `{}`, `{a:
        // 1}`, `{a: 1, b: 'x'}` and the whole.
        yield built([]);
        for (const [at, [key, member]] of entries.entries()) {
          for (const begun of beginnings(member)) yield built([...entries.slice(0, at), [key, begun]]);
        }
      }
      const counts = { cut: 0, cutFailed: 0, odd: 0 };
      for (const spec of specs) {
        for (const args of beginnings({ title: 'Cut', spec })) {
          window.widgets.stream(args);
          // Read straight after the call without waiting. A beginning that shows neither a body
          // nor a failure is still waiting for more, which is allowed.
          if (document.querySelector('.gw-body')) counts.cut++;
          if (failed()) counts.cutFailed++;
        }
      }

      let seed = 1;
      const below = (count: number) => {
        // A fixed start gives the same numbers in every run, so a failure can be repeated. The
        // product stays below 2 to the power of 53 and is therefore exact. The first value is
        // 48271, so the first `below(3)` gives 1.
        seed = (seed * 48271) % 2147483647;
        return seed % count;
      };
      // Takes the place of numbers: values at the limits of what a number can hold, and
      // expressions that yield no usable number or would count too far.
      const numbers = [0, -1, 0.5, 1e308, -1e308, 1e-320, 5000, '=1/0', '=0/0', "='a'", '=-1e300', '=sum(1,1e9,k)'];
      // Takes the place of everything else. `constructor` and `__proto__` are names that ordinary
      // objects already have, so a lookup by name alone would find something.
      const others = ['', 'constructor', '{1/0}', '__proto__', true, null, [], {}, [[]], undefined];
      for (let round = 0; round < 1200; round++) {
        const spec = structuredClone(specs[round % specs.length]!);
        const places: [Record<string, unknown>, string][] = [];
        // Used only to walk the copy. The replacer gets the holder of each value as `this`, which
        // an arrow function would not, and the holders are the copy's own objects, so writing to
        // them changes `spec`. The root comes with an empty key and is skipped.
        JSON.stringify(spec, function (key, value) {
          if (key) places.push([this, key]);
          return value;
        });
        // Makes one to three changes. A later one may fall inside a part that an earlier one has
        // already replaced, and then has no effect.
        for (let change = below(3); change >= 0; change--) {
          const [holder, key] = places[below(places.length)]!;
          const values = typeof holder[key] === 'number' ? numbers : others;
          holder[key] = values[below(values.length)];
        }
        // The state is damaged too: `picks` is a number here, whereas the controls keep a list in
        // it.
        const state = { n: others[below(others.length)], step: numbers[below(numbers.length)], picks: 3, a: -1 };
        // The trip through JSON drops undefined members and turns undefined entries of lists into
        // null, as in data that was written and read back.
        window.widgets.draw(
          JSON.parse(JSON.stringify({ v: 1, id: `w_${round}`, title: '', fallback: '', spec, state })),
        );
        if (document.querySelector('.gw-body')) counts.odd++;
      }
      return counts;
    },
    [controls, charts, drawings],
  );
  // The lower bounds keep the test from passing when hardly anything is drawn. A failure is never
  // right for a mere beginning, but a damaged specification may be refused and is then just not
  // counted.
  expect(outcome).toEqual({
    cut: expect.toSatisfy((count) => count > 300),
    cutFailed: 0,
    odd: expect.toSatisfy((count) => count > 80),
  });
  // Reaching a limit may be reported on the console. Any other error means that something passed
  // the check and then broke while being drawn.
  expect([...new Set(complaints)].filter((text) => !text.includes('WidgetLimitError'))).toEqual([]);
});
