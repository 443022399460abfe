/*
 * Checks translation in three places: a web page, the subtitles of a video in a frame of another
 * site, and a document in its reader. The model from `startTranslator` answers each text with 译
 * and the text plus an image tag, so a translation is easy to find and its markup can be seen to
 * stay text. `asked` lists what was sent to the model, which lets the tests show both what is
 * translated and what is left alone. Later checks in a test count on the requests made by the
 * earlier ones.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { excerpt } from '../documents/steps.ts';
import { bookWith, openBook } from '../harness/book.ts';
import { startSite } from '../harness/site.ts';
import { boxIn, button, soon, startTranslator } from './steps.ts';

/**
 * Mixes text to translate with text to leave: Chinese, code, an editable draft, hidden words and a
 * paragraph far below. The script keeps sending requests and Shift movements of its own, none of
 * which may reach the model. The id on the `i` element also makes that element a property of the
 * window under the same name.
 */
const ARTICLE = `<title>Ferry</title><body style="font:18px/1.5 serif;margin:20px 40px">
  <nav><a href=/next>Next crossing</a> | <a href=/>Home</a></nav><h1>The ferry at dawn</h1>
  <p id=first>The mist had <b>not</b> lifted, so call <code>row()</code> and <a href=/next>wait</a>.
  <p>这一段已经是中文了。<pre>let code = stays</pre><div contenteditable>My private draft</div><p hidden>Hidden words
  <ul><li>Outer item with a longer text in it<ul><li>Inner item</ul></ul>
  <form><label>Your name <input value=Ann></label> <label>Cabin <select><option>None</select></label></form>
  <p id=far style="margin-top:4000px">Far below the fold</p><i id=__jxTr></i>
  <script>
    const forged = { items: [{ id: '1', text: 'Forged request' }], hover: true, sub: true };
    setInterval(() => {
      window.post?.(JSON.stringify(forged));
      postMessage({ __jxTrF: forged }, '*');
      document.querySelector('h1').dispatchEvent(new MouseEvent('mousemove', { shiftKey: true, bubbles: true }));
    }, 400);
  </script>`;

async function visit(page: Page, url: string): Promise<void> {
  page.setDefaultTimeout(30_000);
  const address = page.getByLabel('网址', { exact: true });
  // Only opens the browser when the address field is not showing, so `visit` can be called again
  // later in a test.
  if (!(await address.isVisible())) await button(page, '浏览器').click();
  await address.fill(url);
  await address.press('Enter');
}

/**
 * Turns a switch over, so a second call with the same name undoes the first.
 */
async function flip(page: Page, name: string): Promise<void> {
  await button(page, '翻译选项').click();
  await page.getByRole('switch', { name, exact: true }).click();
  await page.keyboard.press('Escape');
}

it('translates what is in sight when the user asks, and nothing that a page asks for', async () => {
  const { page, model, asked } = await startTranslator();
  const site = await startSite({
    '/': ARTICLE,
    '/next': '<p>Second page',
    '/other': '<p id=one>Another site<p>Untouched',
  });
  // `find` searches onwards from the selection. Without emptying that first, a second poll would
  // start behind the only match and miss it. It also finds the translations, which sit in closed
  // shadow roots where the page's own queries cannot read them.
  const shows = (text: string, path = '/') => site.run(path, `getSelection().empty(), find('${text}')`);
  const count = (path = '/') => site.run(path, 'document.querySelectorAll("jx-tr").length');
  await visit(page, site.url());
  await flip(page, '按住 Shift 悬停翻译一段');
  // These names must mean nothing to scripts of the page. `__jxTr` is there only as the article's
  // own element, which has no `fill`.
  expect(await site.run('/', '[typeof post, typeof kq, typeof __jxTr.fill]')).toEqual(Array(3).fill('undefined'));

  const first = await boxIn(page, site, '/', '#first');
  await page.keyboard.down('Shift');
  await page.mouse.move(first.left + 20, first.top + 10);
  await soon(() => shows('译 The mist had not lifted, so call row() and wait. <img src=/injected>')).toBe(true);
  await page.keyboard.up('Shift');
  // Inline elements become numbered tags with one count for all: `b` is g0, `code` is the empty
  // x1, whose content is not sent, and the link is g2. The translation shown above has `row()`
  // back in its place.
  const paragraph = 'The mist had <g0>not</g0> lifted, so call <x1/> and <g2>wait</g2>.';
  // Only the paragraph under the real pointer was sent, neither the forged request nor the heading
  // that gets made-up Shift movements.
  expect(asked()).toEqual([paragraph]);

  await button(page, /^翻译网页/).click();
  await soon(() => shows('译 Inner item')).toBe(true);
  const inSight = ['Next crossing', 'Home', 'The ferry at dawn', 'Outer item with a longer text in it', 'Inner item'];
  inSight.push('Your name', 'Cabin');
  // Sorted, because the order of the requests does not matter. The hovered paragraph appears once,
  // so its translation was used again, and the far paragraph is missing because it is not yet in
  // sight.
  await soon(() => asked().sort()).toEqual([paragraph, ...inSight].sort());
  expect(await site.run('/', 'document.querySelector("jx-tr").shadowRoot')).toBe(null);
  // The first child of each label is the translation, so it stands before the field and not after
  // it.
  const beforeFields = '[...document.querySelectorAll("label")].map((label) => label.children[0].localName)';
  expect(await site.run('/', beforeFields)).toEqual(['jx-tr', 'jx-tr']);
  await site.run('/', 'far.scrollIntoView()');
  await soon(() => shows('译 Far below')).toBe(true);
  await site.run('/', 'far.firstChild.data = "Written anew"');
  await soon(() => shows('译 Written anew')).toBe(true);
  // The translation of the old text must go when the new one comes, not stay beside it.
  expect(await shows('译 Far below')).toBe(false);
  await site.run('/', 'scrollTo(0, 0)');

  await flip(page, '只显示译文');
  await soon(() => site.run('/', 'first.checkVisibility()')).toBe(false);
  // Counted before translation is turned off and on again. An equal number afterwards shows that
  // the translations were kept and not asked for anew.
  const requests = model.requests.length;
  await page.locator('.guest-keys').focus();
  await page.keyboard.press('Control+Shift+L');
  await soon(count).toBe(0);
  // Yields the number of headings if the paragraph is visible and false if not, so 1 confirms both
  // at once.
  expect(await site.run('/', 'first.checkVisibility() && document.querySelectorAll("h1").length')).toBe(1);
  await page.keyboard.press('Control+Shift+L');
  await soon(() => shows('译 Inner item')).toBe(true);
  expect(model.requests.length).toBe(requests);

  await visit(page, site.url('/next'));
  // Another page of the same site is translated without a new click, whereas the other host below
  // starts untranslated.
  await soon(() => shows('译 Second page', '/next')).toBe(true);
  await visit(page, site.url('/other', 'other.test'));
  await soon(() => button(page, /^翻译网页/).getAttribute('aria-pressed')).toBe('false');
  expect(await count('/other')).toBe(0);
  // After a refusal by the model, the message has to appear and the button must not stay pressed.
  model.always({ error: { status: 400, message: 'Out of words' } });
  await button(page, /^翻译网页/).click();
  await page.getByText(/^翻译失败：.*Out of words/).waitFor();
  await soon(() => button(page, /^翻译网页/).getAttribute('aria-pressed')).toBe('false');
  expect(site.requests.join()).not.toContain('injected');

  await button(page, '插件').click();
  await page.getByRole('switch', { name: '翻译', exact: true }).click();
  await button(page, /^翻译网页/).waitFor({ state: 'hidden' });
});

it('translates the subtitles of a video in a frame of another site', async () => {
  const { page, model, asked } = await startTranslator();
  // A canvas that is painted again and again serves as the video, so no media file is needed. The
  // second cue begins at 600 seconds, which the test never reaches, so its request shows that
  // subtitles are translated ahead.
  const pages: Record<string, string> = {
    '/frame': `<body style=margin:0><video muted width=640 height=360></video><p>Words of the frame</p><script>
      const [video, canvas] = [document.querySelector('video'), document.createElement('canvas')];
      setInterval(() => canvas.getContext('2d').fillRect(0, 0, 300, 150), 100);
      video.srcObject = canvas.captureStream();
      const track = Object.assign(video.addTextTrack('subtitles'), { mode: 'showing' });
      track.addCue(new VTTCue(0, 600, '<i>Mind</i> the gap'));
      track.addCue(new VTTCue(600, 700, 'We have arrived'));
      onclick = () => video.play();
    </script>`,
  };
  const site = await startSite(pages);
  // Added after the start, because the address of the frame is known only once the site runs.
  pages['/'] = `<iframe src="${site.url('/frame', 'player.test')}" width=700 height=450></iframe>`;
  await visit(page, site.url());
  await flip(page, '视频双语字幕');
  await site.run('/frame', '0');
  const frame = await boxIn(page, site, '/', 'iframe');
  await soon(async () => {
    // Clicks at each try, since the frame may not have set its handler yet. Playing a video that
    // already plays changes nothing.
    await page.mouse.click(frame.left + 50, frame.top + 50);
    return site.run('/frame', 'document.querySelector("jx-tr:popover-open")?.offsetHeight > 0');
  }).toBe(true);
  // The cue's italics are gone, and the paragraph of the frame was not sent.
  expect(asked()).toEqual(['Mind the gap', 'We have arrived']);
  expect(model.requests[0]!.system).toContain('subtitle');
  await flip(page, '视频双语字幕');
  await soon(() => site.run('/frame', 'document.querySelectorAll("jx-tr").length')).toBe(0);
});

it('translates a document in its reader, where excerpts keep their places', async () => {
  const files = bookWith({ 'sources/a.md': '# Ferry\n\nThe area is $x^2$ in **all**.\n\nA second paragraph.' });
  const { page } = await startTranslator(files);
  await openBook(page, 'a.md');
  await button(page, '翻译').click();
  await page.locator('jx-tr .t', { hasText: '译 The area is' }).locator('.katex').waitFor();
  // Made while translations stand between the paragraphs. After they are removed, the mark must
  // still cover the same words, and the card must hold nothing of the translation.
  await excerpt(page, 'p', 'A second paragraph.');
  await button(page, '翻译').click();
  await soon(() => page.locator('jx-tr').count()).toBe(0);
  const marked = () => page.evaluate(() => [...(CSS.highlights.get('kq-mark-green') ?? [])].map(String));
  await soon(marked).toEqual(['A second paragraph.']);
  expect(await page.locator('.map-card', { hasText: 'A second' }).innerText()).not.toContain('译');
});
