/*
 * Tests bots' screens from both sides: what a bot can read and do through `browser`, and what a
 * person can do through `control` and `frames`. The tests share one set of screens, and at most
 * three may be awake at a time, so the sleeping test first closes those left by earlier ones.
 * Pages come from small local sites, whose `run` looks into the page itself and so confirms what
 * really happened there. Two tests follow secrets through text, titles and pixels.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { getFolder, setSwitches } from '@lumivane/runtime';
import sharp from 'sharp';
import { beforeAll, expect, it } from 'vitest';
import { createBotScreens } from '../../src/main/bots/screens/index.ts';
import { startSmallApplication } from '../harness/runtime.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

const inData = (...path: string[]) => join(getFolder('userData'), ...path);
const screens = createBotScreens({ ownFolder: (bot) => inData('work', bot) });
const patiently = { timeout: 20_000 };
/**
 * `client` is the name under which input must later arrive: `control.input('window', …)` counts as
 * Ada's.
 */
const OWNER = { device: 'here', client: 'window', name: 'Ada' };

beforeAll(async () => {
  setSwitches({ hostRules: SITE_HOSTS.KQ_TEST_HOST_RULES });
  await startSmallApplication('');
}, 60_000);

it('lets a bot read and use pages, and shows them to who watches', async () => {
  const site = await startSite({
    '/': '<title>Home</title><h1>Hello</h1><input id=city aria-label=City><a href=/next target=_blank>Next</a>',
    '/next': '<title>Next</title>',
  });
  const screen = await screens.open('reader');
  const { text, title } = await screen.browser.open(site.url());
  expect([title, text]).toEqual(['Home', expect.stringContaining('Hello')]);

  const frames = screen.frames({ fps: 10, maxWidth: 640, quality: 60 })[Symbol.asyncIterator]();
  // The screen measures 1280 by 800, so a width of 640 halves the height to 400. The screenshot
  // further down keeps the full size.
  expect((await frames.next()).value).toMatchObject({ w: 640, h: 400 });
  await screen.browser.type(1, 'Bern', {});
  expect(await site.run('/', 'city.value')).toBe('Bern');
  expect((await frames.next()).done).toBe(false);
  expect(await screen.browser.screenshot()).toMatchObject({ w: 1280, h: 800 });

  await screen.browser.click(2);
  await expect.poll(() => screen.state().tabs.map((tab) => tab.title), patiently).toEqual(['Home', 'Next']);
  expect(screen.state().active).toBe('t2');
}, 120_000);

it('tells the bot what pages do by themselves: dialogs, windows and downloads', async () => {
  mkdirSync(inData('work/guest'), { recursive: true });
  // The alert contains `⟦⟧` and a line break. In the bot's text they come out as plain brackets
  // and a space, so a page's words stay on one line of the report.
  const site = await startSite({
    '/': `<title>Noisy</title><button onclick="alert('⟦one⟧\\n two'); said = confirm('Sure?'); opened = open('/popup', 'x', 'width=400')">Go</button>
      <a href=/file download>File</a><input type=file aria-label=Upload style="width: 200px">`,
    '/popup': '<title>Popup</title><script>opener.back = 7</script>',
    '/file': (_, response) =>
      response.writeHead(200, { 'Content-Disposition': 'attachment; filename="a:b.txt"' }).end('content'),
  });
  const screen = await screens.open('guest');
  await screen.browser.open(site.url());
  const { text } = await screen.browser.click(1);
  expect(screen.state().active).toBe('t2');
  // The confirmation was answered with no, and the popup could still reach the page that opened
  // it.
  expect(await site.run('/', '[said, back]')).toEqual([false, 7]);
  // What the page did by itself comes first, one line each for the two dialogs and the new tab,
  // then an empty line and the result of the click.
  expect(text).toMatch(/^· .*「\[one\] two」.*\n· .*「Sure\?」.*\n· .* t2 .*\n\n已点击 \[1\]/);

  let heard = '';
  // The popup is the active tab by now, so the clicks name `t1`. The link is pressed twice to get
  // two files of one name; number 3 is the file field.
  for (const ref of [2, 2, 3]) heard += (await screen.browser.click(ref, 't1')).text;
  const folder = inData('work/guest/downloads');
  // The colon in the offered name becomes an underscore and the second file gets a number. It is
  // listed first because a space sorts before a dot.
  await expect.poll(() => readdirSync(folder), patiently).toEqual(['a_b (2).txt', 'a_b.txt']);
  expect(readFileSync(join(folder, 'a_b.txt'), 'utf8')).toBe('content');
  // A notice may come with a later click or with the next read, so all the texts are searched
  // together.
  expect(heard + (await screen.browser.read()).text).toMatch(/a_b\.txt（0\.0 MB）[\s\S]*屏幕上选不了文件/);
}, 120_000);

it('waits for a person who has taken over, and then reads the page anew', async () => {
  const site = await startSite({
    '/': '<title>Form</title><input id=name aria-label=Name autofocus><button onclick="done = 1">Send</button>',
  });
  const screen = await screens.open('guest');
  await screen.browser.open(site.url());
  const before = screen.gen();
  await screen.control.take(OWNER);
  let isRead = false;
  // Deliberately not awaited: the click has to hang while Ada holds the screen, and `isRead`
  // records whether it has ended. Its error becomes a plain message to compare later.
  const read = screen.browser
    .click(2)
    .catch((error) => error.message)
    .finally(() => {
      isRead = true;
    });
  // Input positions are fractions of the screen, and the 9 pixels lead into the field: a left edge
  // at 100 gives 109 / 1280, about 0.085.
  const box = await site.run<{ x: number; y: number }>(
    '/',
    '(({ x, y }) => ({ x: (x + 9) / 1280, y: (y + 9) / 800 }))(document.getElementById("name").getBoundingClientRect())',
  );
  for (const kind of ['move', 'down', 'up']) screen.control.input('window', { t: 'mouse', kind, ...box });
  // Comes from a client that does not hold the screen. Its `no` must be missing from the value
  // below.
  screen.control.input('other', { t: 'text', text: 'no' });
  screen.control.input('window', { t: 'text', text: '你好' });
  for (const kind of ['down', 'up']) screen.control.input('window', { t: 'key', kind, key: '!' });
  await expect.poll(() => site.run('/', 'document.getElementById("name").value'), patiently).toBe('你好!');
  expect(isRead).toBe(false);
  await screen.control.release();
  // The waiting click is not carried out after the release, since the page may have changed
  // meanwhile. The bot is told to read again, and `done` stays unset.
  expect(await read).toContain('browser_read');
  expect(screen.gen()).toBe(before + 1);
  expect(await site.run('/', 'typeof done')).toBe('undefined');
}, 120_000);

it('fills in a secret that shows nowhere else, and paints it black for the model', async () => {
  // The space, `&` and quotes make sure that the secret also survives being put into an address
  // and read back.
  const SECRET = 'hunter2 & "co"';
  const site = await startSite({
    '/': `<title>Sign in</title><form action=/welcome><input type=password name=pw aria-label=Password style="width: 200px; height: 60px">
      <button>Go</button></form><div id=host style="position: fixed; left: 0; top: 400px"></div>`,
    '/welcome': `<title>Hi</title><p id=said style="font-size: 40px"></p><script>
      const pw = new URLSearchParams(location.search).get('pw');
      document.title = said.textContent = 'You are ' + pw; alert(pw); console.log(pw)</script>`,
  });
  const screen = await screens.open('secret');
  await screen.browser.open(site.url());
  const url = (await screen.browser.page())!.url;
  const field = async () => ({ ...(await screen.browser.describe(1)), url });
  const signal = new AbortController().signal;
  // The options come last, so a test can replace `expect`, the description that the field must
  // still match when it is filled.
  const fill = async (options = {}) =>
    screen.browser.fillSecret!(1, SECRET, { expect: await field(), signal, ...options });
  // A bot cannot type into a password field itself; `fillSecret` is the way in.
  await expect(screen.browser.type(1, 'guess', {})).rejects.toThrow('不能由你来填');
  // A field whose name differs from the expected one is refused before anything is entered.
  await expect(fill({ expect: { ...(await field()), name: 'Other' } })).rejects.toThrow('页面变了');
  expect(await site.run('/', 'document.forms[0].pw.value')).toBe('');

  expect(await fill()).toEqual({});
  expect(await site.run('/', 'document.forms[0].pw.value')).toBe(SECRET);
  // Turns the password field into an ordinary one, so the page's own dots are gone and hiding the
  // value is up to the screen.
  await site.run('/', 'document.forms[0].pw.type = "text"');
  const shots = [(await screen.browser.screenshot()).jpeg];
  expect((await screen.browser.read()).text).toContain('[1] textbox「Password」 已填');
  expect(await fill({ submit: true })).toEqual({ entered: true });
  await expect.poll(() => screen.state().tabs[0]?.title, patiently).toBe('You are •••');
  const seen = [await screen.browser.read(), await screen.browser.page(), await screen.browser.tabs(), screen.state()];
  // Looks for the first part of the secret, because JSON would escape the quotes in the whole and
  // a search for it could miss.
  expect(JSON.stringify(seen)).not.toContain('hunter2');
  expect(seen[0]).toMatchObject({ title: 'You are •••', text: expect.stringContaining('You are •••') });
  shots.push((await screen.browser.screenshot()).jpeg);
  for (const shot of shots) {
    // This strip lies inside the 60 pixel high field on the first page and inside the large
    // greeting on the second. Its brightest value must stay under 30 of 255; the margin leaves
    // room for JPEG noise.
    const strip = sharp(shot).extract({ left: 20, top: 45, width: 150, height: 5 });
    expect(Math.max(...(await strip.raw().toBuffer()))).toBeLessThan(30);
  }
}, 120_000);

it('keeps what a person types into masked fields from the bot, also once the page shows it', async () => {
  // Left open at `top:` on purpose: each use adds its own offset and the closing quote.
  const big =
    'style="position: fixed; left: 0; width: 600px; height: 200px; font-size: 90px; border: 0; padding: 0; top:';
  const site = await startSite({
    '/': `<title>Sign in</title><div id=step></div><p id=said></p>
      <iframe id=other ${big} 500px"></iframe><script>other.src = location.href.replace('site.test', 'other.test') + 'frame'</script>`,
    '/frame': `<input id=card ${big} 0">`,
  });
  const screen = await screens.open('typed');
  await screen.browser.open(site.url());
  await screen.control.take(OWNER);
  // The field appears after the takeover and gets the focus, so the text sent next goes there.
  await site.run('/', `step.innerHTML = '<input id=pw type=password aria-label=Kennwort ${big} 200px">'; pw.focus()`);
  const type = (text: string) => screen.control.input('window', { t: 'text', text });
  // Sent in two pieces that the page joins. The later search for `blume` finds a leak of the
  // second piece alone too.
  type('Sonnen');
  type('blume77');
  await expect.poll(() => site.run('/', 'pw.value'), patiently).toBe('Sonnenblume77');
  // 0.1 and 0.7 of 1280 by 800 is the point 128, 560, within the frame that spans 500 to 700 from
  // the top. The frame comes from another host.
  for (const kind of ['down', 'up'])
    screen.control.input('window', { t: 'mouse', kind, x: 0.1, y: 0.7, button: 'left', clicks: 1 });
  type('4711');
  await expect.poll(() => site.run('/frame', 'card.value'), patiently).toBe('4711');
  // Some pages show it in another field.
  const shown = `<input aria-label=Anzeige ${big.replace('left: 0', 'left: 640px')} 200px">`;
  // Copies the password into a plain field and unmasks the original, both before the release, so
  // the bot's first read meets the finished page.
  await site.run('/', `said.innerHTML = '${shown}'; said.firstChild.value = pw.value; pw.type = "text"`);
  await screen.control.release();

  const { text } = await screen.browser.read();
  expect(text).toContain('Kennwort');
  expect(text).not.toContain('blume');
  const { jpeg } = await screen.browser.screenshot();
  // One strip each in the password field, the field in the frame and the copy to the right. At 590
  // pixels wide they stay within the 600 of their fields.
  for (const [left, top] of [
    [5, 300],
    [5, 600],
    [645, 300],
  ] as const) {
    const field = sharp(jpeg).extract({ left, top, width: 590, height: 10 });
    expect(Math.max(...(await field.raw().toBuffer()))).toBeLessThan(30);
  }
}, 120_000);

it('lets the screen that was used least recently sleep for a fourth, and keeps its tabs', async () => {
  const site = await startSite({ '/': '<title>Home</title>' });
  for (const bot of ['reader', 'guest', 'secret']) await screens.close(bot);
  const open = (bot: string) => screens.open(bot);
  const [one, two, three] = [await open('one'), await open('two'), await open('three')];
  await one.browser.open(site.url());
  // The lease keeps the second screen awake and Ada keeps the third, so the first is the one left
  // to make room for the fourth.
  const release = await two.lease('run', 0);
  await three.control.take(OWNER);
  const { id, url } = one.state().tabs[0]!;
  await open('four');
  expect([one, two, three].map((screen) => screen.state().status)).toEqual(['asleep', 'live', 'live']);
  expect(one.state().tabs).toEqual([{ id, url, title: 'Home' }]);

  // Now none of the three awake screens may sleep: one is leased and two are held. Waking the
  // first is therefore refused until the lease ends, after which the second gives way.
  await screens.get('four')!.control.take(OWNER);
  await expect(one.browser.read()).rejects.toThrow('已经有 3 块');
  release();
  expect(await one.browser.read()).toMatchObject({ tab: id, title: 'Home' });
  expect(two.state().status).toBe('asleep');

  // A browser that dies takes no page with it.
  const [pid] = String(execFileSync('pgrep', ['-of', inData('partitions/bots')])).split('\n');
  process.kill(Number(pid), 'SIGKILL');
  await expect.poll(() => one.state().status, patiently).toBe('asleep');
  // Reading wakes the screen again and finds the same tab, as after an ordinary sleep.
  expect(await one.browser.read()).toMatchObject({ tab: id, title: 'Home' });

  // All at once, and still no more than three.
  for (const bot of ['one', 'two', 'three', 'four']) await screens.close(bot);
  // `open` takes a single name, so the index that `map` also passes does not reach `screens.open`.
  // The four requests start together, and one has to fail.
  const opened = await Promise.allSettled(['a', 'b', 'c', 'd'].map(open));
  expect(opened.filter(({ status }) => status === 'fulfilled')).toHaveLength(3);
}, 120_000);
