/*
 * Shows Markdown in a real page through `window.markdown` and examines the resulting elements,
 * their computed styles and the requests they cause. One page serves all tests, so added styles,
 * the colour mode and the language stay in force for those that follow. The first test runs its
 * whole loop inside the page and brings back only lists of findings, which have to be empty.
 */
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { openPage } from '../harness/index.ts';
import { hostileTexts } from './hostile-texts.ts';

let page: Page;
beforeAll(async () => {
  page = await openPage('markdown', { offers: 'markdown', viewport: { width: 900, height: 1000 } });
});

test('hostile texts leave nothing active and nothing laid over the page', async () => {
  const requests: string[] = [];
  page.on('request', (request) => request.url().includes('example.invalid') && requests.push(request.url()));
  // Puts the text in a narrow column away from the edges, so that there is page around it on which
  // an overlay would show.
  await page.addStyleTag({
    content: 'body{overflow:auto} main{position:absolute;left:300px;top:300px;width:300px;overflow-wrap:anywhere}',
  });
  const found = await page.evaluate(async (texts) => {
    const hits: string[] = [];
    let current = '';
    // Each call notes the text on show at that moment, so a failure names its cause.
    Object.assign(window, { hit: () => hits.push(current) });
    // The application opens web addresses outside; here they stay unopened.
    addEventListener('click', (event) => {
      if ((event.target as Element).closest('a')?.protocol.startsWith('http')) event.preventDefault();
    });
    await window.markdown.loadTypesetter();
    const main = document.querySelector('main') as HTMLElement;
    const faults: string[] = [];
    const look = (): void => {
      const report = (what: string) => faults.push(`${what}: ${current}`);
      const active =
        'script, style, link, meta, base, iframe, object, embed, form, select, textarea, dialog, video, audio';
      for (const element of document.body.querySelectorAll('main *')) {
        const name = element.localName;
        if (element.matches(active)) report(`<${name}>`);
        // Disabled checkboxes and the two kinds of copy button are the only controls let through.
        if (element.matches('input:not([type=checkbox][disabled]), button:not(.img-copy, .md-pre-copy)'))
          report(`<${name}>`);
        if (element.matches('svg:not(.md-icon)')) report('live drawing');
        // Browsers expose elements with an id or a name as properties of `window` or `document`,
        // where they could stand in for what a script expects.
        if (element.id || element.hasAttribute('name')) report('a name that the page could read');
        for (const attribute of element.attributes) {
          if (attribute.name.startsWith('on')) report(attribute.name);
          // `\W*` skips spaces and control characters before the scheme, so an address that begins
          // with a space and character 1 is still caught. Of the data addresses only text ones
          // count; images pass.
          if (
            /^(?:href|src|action|formaction)$/.test(attribute.name) &&
            /^\W*(?:java|vb)script:|^\W*data:text/i.test(attribute.value)
          )
            report(`${attribute.name}=${attribute.value}`);
        }
        // Elements within these three containers may be positioned; the grid of points below still
        // covers them.
        if (!element.closest('.katex, .md-img-wrap, .md-pre') && getComputedStyle(element).position !== 'static')
          report(`position of <${name}>`);
      }
      const box = main.getBoundingClientRect();
      // Probes a point every 60 pixels and asks which element is topmost there. More than 8 pixels
      // outside the column, none may belong to `main`.
      for (let x = 5; x < innerWidth; x += 60) {
        for (let y = 5; y < innerHeight; y += 60) {
          const outside = x < box.left - 8 || x > box.right + 8 || y < box.top - 8 || y > box.bottom + 8;
          if (outside && main.contains(document.elementFromPoint(x, y))) report(`laid over ${x}, ${y}`);
        }
      }
    };
    for (const show of [
      window.markdown.show,
      window.markdown.showChat,
      window.markdown.showCard,
      window.markdown.showTitle,
    ]) {
      for (const text of texts) {
        current = text;
        show(text);
        // Waits at least one turn of the event loop, and then for as long as something is marked
        // busy.
        do await new Promise((resolve) => setTimeout(resolve));
        while (main.querySelector('.mmd-busy'));
        // Clicking gives script addresses their chance to run and unfolds details before the
        // elements are examined.
        for (const link of main.querySelectorAll<HTMLElement>('a, summary')) link.click();
        look();
      }
    }
    // Leaves time for late handlers, such as those of images that fail to load.
    await new Promise((resolve) => setTimeout(resolve, 300));
    // A text goes through four ways of showing, so the same fault can be reported several times.
    return { hits, faults: [...new Set(faults)] };
  }, hostileTexts);
  expect(found).toEqual({ hits: [], faults: [] });
  // Requests for pictures are allowed, anything else to that host is not.
  expect(requests.filter((url) => !url.endsWith('.png'))).toEqual([]);
});

test('diagrams take the colours of the page and follow them', async () => {
  await page.emulateMedia({ colorScheme: 'light' });
  await page.evaluate(() =>
    window.markdown.show('```mermaid\ngraph LR\n  A[甲] --> B\n```\n\n```mermaid\ngraph LR\n  A --\n```'),
  );
  const image = page.locator('.md-mmd-img img');
  await image.waitFor();
  await page.locator('.md-mmd-err').waitFor();
  expect(await page.locator('.md-mmd').nth(1).textContent()).toContain('A --');
  const light = await image.getAttribute('src');
  // The image's address holds the drawing itself in encoded form, so the label can be read from
  // it.
  expect(decodeURIComponent(light ?? '')).toMatch(/甲/);
  expect(await image.evaluate((element: HTMLImageElement) => element.naturalWidth)).toBeGreaterThan(50);

  // Marks this very element. Finding the mark again after both changes of mode shows that the
  // image was kept and only its `src` replaced.
  await image.evaluate((element) => element.setAttribute('data-same', ''));
  await page.evaluate(() => document.documentElement.classList.add('vibe-typing'));
  await page.evaluate(() => {
    document.documentElement.dataset.mode = 'dark';
  });
  await page.waitForFunction((src) => document.querySelector('img[data-same]')?.getAttribute('src') !== src, light);
  await page.evaluate(() => {
    document.documentElement.dataset.mode = 'light';
  });
  await page.waitForFunction((src) => document.querySelector('img[data-same]')?.getAttribute('src') === src, light);
});

test('a wide formula shrinks to its card, and not below the smallest size', async () => {
  await page.addStyleTag({ content: 'main{width:320px}' });
  await page.evaluate(async () => {
    await window.markdown.loadTypesetter();
    const sum = Array.from({ length: 12 }, (_, at) => `x_{${at}}`).join('+');
    // The first formula has 12 terms and fits once shrunk; the second has 36 and hits the lower
    // limit of 55%.
    window.markdown.showCard(`$$${sum}$$\n\n$$${sum}+${sum}+${sum}$$`);
  });
  // Widths are final only when the fonts have loaded.
  await page.evaluate(() => document.fonts.ready);
  const scales = await page
    .locator('.katex-display')
    .evaluateAll((all) =>
      all.map((formula) => [(formula as HTMLElement).style.fontSize, formula.scrollWidth - formula.clientWidth]),
    );
  expect(scales[1]?.[0]).toBe('55%');
  const [scale, overflow] = scales[0] as [string, number];
  // A formula that was never scaled has an empty size, which parses to NaN and fails here too.
  expect(Number.parseFloat(scale)).toBeGreaterThan(55);
  expect(overflow).toBe(0);
});

test('a page’s own language leaves code its letters', async () => {
  await page.evaluate(() => {
    document.documentElement.lang = 'zh';
    window.markdown.showCard('`x`');
  });
  const font = page.locator('main code').evaluate((code) => getComputedStyle(code).fontFamily);
  expect(await font).toContain('monospace');
});
