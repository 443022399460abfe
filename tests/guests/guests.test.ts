/*
 * Checks the browser inside the application with a small site served by the test. start brings up
 * the site, the application and, for the docked way, a desktop, then visits the form page and
 * waits until its red mark is seen. After that, actions go in through the application's window as
 * mouse and keys, and results are read in two ways: by running code in the web page through the
 * site, and by looking at colours. The shared tests run once in each way, and the last test checks
 * what a guest page and other windows cannot reach.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { describe, expect, it, type TestContext } from 'vitest';
import { startDesktop } from '../harness/desktop.ts';
import { type Application, type ApplicationOptions, startApplication } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

/**
 * Fixed positions stay put when the page scrolls, so clicks can be given as plain numbers: at(0,
 * 50) covers 50 to 90 downwards, and a click at 20, 70 meets it.
 */
const at = (x: number, y: number) => `style="position:fixed;left:${x}px;top:${y}px;width:200px;height:40px;border:0"`;
/**
 * The frame loads empty first and then takes an address on another host, with the port that only
 * the running page knows. Clearing onload first keeps that from repeating. The red square covers
 * 299 to 305 both ways, so 302, 302 is its middle on a blue ground.
 */
const FORM = `<title>表单</title><link rel=icon href=/icon.svg><body style="margin:0;height:5000px;background:#00f">
<input id=field ${at(0, 0)}><select id=list ${at(0, 50)}><option>甲<optgroup label=别的><option>乙</select>
<button onclick="answer = prompt('名字？')" ${at(0, 100)}></button><input id=file type=file ${at(0, 150)}>
<iframe ${at(0, 200)} onload="this.onload = null; this.src = '//other.test:' + location.port + '/frame'"></iframe>
<input id=day type=date ${at(0, 400)}><a href=/other ${at(0, 450)}>link</a>
<div style="position:fixed;inset:299px auto auto 299px;width:6px;height:6px;background:#f00"></div>`;
const FRAME = `<select id=list ${at(0, 0)}><option>一<option>二</select>`;
/** Milliseconds. On a busy machine a browser alone may take half a minute to start, and a test starts up to four. */
const patiently = { timeout: 60_000 };
const wholeTest = { timeout: 300_000 };

/**
 * The address field exists on screen only in the browser view, so that view is opened first when
 * needed. Callers have to wait for the result themselves, as this returns once Enter is pressed.
 */
async function visit(page: Page, url: string): Promise<void> {
  const address = page.getByLabel('网址', { exact: true });
  if (!(await address.isVisible())) await page.getByRole('button', { name: '浏览器' }).first().click();
  await address.fill(url);
  await address.press('Enter');
}

/** The processes of the browser that shows web pages. */
const guestProcesses = ({ sandbox }: Application, kind = '') =>
  String(execFileSync('ps', ['-eo', 'pid,args', '-ww']))
    .split('\n')
    .filter((line) => line.includes(sandbox.path('data/partitions')) && line.includes(kind))
    .map((line) => Number.parseInt(line, 10));

async function start(context: TestContext, way: string, options: ApplicationOptions = {}) {
  // The docked way needs a real desktop, because there the web page is drawn outside the
  // application's own picture. In the other way desktop stays undefined, and the tests skip what
  // depends on it.
  const desktop = way === 'docked' ? await startDesktop(context) : undefined;
  // The stuck page waits 100 milliseconds, sends a request and then loops for good; the request is
  // how a test knows that the loop is beginning. The flood page asks its next question as soon as
  // one is answered.
  const site = await startSite({
    '/': FORM,
    '/frame': FRAME,
    '/other': '<title>别处</title>',
    '/stuck': '<title>卡住</title><script>setTimeout(() => { fetch("/now"); for (;;); }, 100)</script>',
    '/flood': '<script>for (;;) alert("又来")</script>',
    '/icon.svg': (_, response) =>
      response
        .writeHead(200, { 'Content-Type': 'image/svg+xml' })
        .end('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><path d="M0 0h1v1H0" fill="#0f0"/></svg>'),
    '/private': ({ headers }, response) => {
      if (headers.authorization !== `Basic ${btoa('me:pass')}`)
        response.writeHead(401, { 'WWW-Authenticate': 'Basic' });
      response.end(`${headers.authorization}`);
      // The status is noted next to the requests, so a test can wait for "status 200" and need not
      // look into the page.
      site.requests.push(`status ${response.statusCode}`);
    },
  });
  const application = await startApplication({ ...options, env: { ...SITE_HOSTS, ...desktop?.env } });
  const { page } = application;
  // The browser for web pages starts with the first visit, not with the application.
  expect(guestProcesses(application)).toEqual([]);
  await visit(page, site.url());
  const box = (await page.locator('.guest-screen').boundingBox())!;
  const inGuest = (code: string, path = '/') => expect.poll(() => site.run(path, code), patiently);
  // The distance between the guest's size and that of its place on screen: below 1, width and
  // height both fit to within a pixel. Later clicks rely on this, as they use the page's own
  // coordinates.
  await inGuest(`Math.hypot(innerWidth - ${box.width}, innerHeight - ${box.height})`).toBeLessThan(1);

  /** As the user sees it: on the desktop, or else in the window's own picture. */
  async function colourAt(x: number, y: number): Promise<string> {
    let rgb: number[];
    if (desktop) {
      // The border below is taken to be as wide as those at the sides, and what is left of the
      // height lies above the page. With 1010 by 750 outside and 1000 by 700 inside, the side is 5
      // and the top 750 - 700 - 5 = 45.
      const [left, top] = await page.evaluate(() => {
        const side = (outerWidth - innerWidth) / 2;
        return [screenX + side, screenY + outerHeight - innerHeight - side] as const;
      });
      // The desktop gives blue, green, red; reversed, the result compares with the other way's.
      rgb = [...(await desktop.pixels(left + box.x + x, top + box.y + y)).subarray(0, 3)].reverse();
    } else {
      const { default: sharp } = await import('sharp');
      const clip = { x: box.x + x, y: box.y + y, width: 1, height: 1 };
      rgb = [
        ...(await sharp(await page.screenshot({ clip }))
          .removeAlpha()
          .raw()
          .toBuffer()),
      ];
    }
    // Each channel becomes f above 127 and 0 otherwise, so slight differences in drawing do not
    // matter: 250, 10, 3 gives f00.
    return rgb.map((value) => (value > 127 ? 'f' : '0')).join('');
  }
  const click = (x: number, y: number, button: 'left' | 'middle' | 'right' = 'left') =>
    page.mouse.click(box.x + x, box.y + y, { button });
  const sees = (x: number, y: number) => expect.poll(() => colourAt(x, y), patiently);
  // Seeing the red mark proves that the page is drawn and in its place, so no test clicks too
  // early.
  await sees(302, 302).toBe('f00');
  return { application, page, site, desktop, inGuest, click, sees };
}

describe.for(['picture', 'docked'])('a web page, %s', wholeTest, (way) => {
  it('takes keys, compositions, the clipboard, lists, dialogs and files, below the application’s menus', async (context) => {
    const options = { files: { 'home/表.txt': 'x' } };
    const { application, page, site, desktop, inGuest, click, sees } = await start(context, way, options);
    // Names the file that the click on the file field further down will yield, so it has to be
    // written before that click.
    application.sandbox.write({ 'answers.json': JSON.stringify([[application.sandbox.path('home/表.txt')]]) });
    await inGuest('[top === self, navigator.webdriver, /Headless/.test(navigator.userAgent)]').toEqual([
      true,
      false,
      false,
    ]);
    const worker = 'new Worker("data:text/javascript,postMessage(7)")';
    await inGuest(`new Promise((done) => { ${worker}.onmessage = ({ data }) => done(data) })`).toBe(7);
    // The guest's own window must not count as a second one on the desktop.
    if (desktop) expect(await desktop.windowCount()).toBe(1);

    // The click gives the field the focus, which all the typing below depends on. The composition
    // shows in the field while it is still open, and the committed text then takes its place.
    await click(20, 20);
    await page.keyboard.type('a;');
    const cdp = await page.context().newCDPSession(page);
    await cdp.send('Input.imeSetComposition', { text: 'ni hao', selectionStart: 6, selectionEnd: 6 });
    await inGuest('field.value').toBe('a;ni hao');
    await cdp.send('Input.insertText', { text: '你好' });
    await inGuest('field.value').toBe('a;你好');
    await page.keyboard.press('Control+a');
    await page.keyboard.press('Control+x');
    // Cut in the web page and read in the application, then written in the application and pasted
    // in the web page: the clipboard has to work in both directions.
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText()), patiently).toBe('a;你好');
    await page.evaluate(() => navigator.clipboard.writeText('贴'));
    await page.keyboard.press('Control+v');
    await inGuest('field.value').toBe('贴');

    // The list opens as a menu of the application, so it is looked for in the application's page
    // and not in the guest.
    await click(20, 70);
    await page.getByRole('menuitemradio', { name: '乙' }).click();
    await inGuest('list.value').toBe('乙');
    // Both documents have a list with the same id. The frame's must not have changed with the
    // outer one.
    await inGuest('list.value', '/frame').toBe('一');
    // The frame begins at 200, so this is 20 pixels down inside it, on its list.
    await click(20, 220);
    await page.getByRole('menuitemradio', { name: '二' }).click();
    await inGuest('list.value', '/frame').toBe('二');

    await click(20, 120);
    await page.getByLabel('名字？').fill('小明');
    await page.keyboard.press('Enter');
    await inGuest('answer').toBe('小明');
    // The dialog covers the page until it is gone, and the next click would land on it.
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await click(20, 160);
    await inGuest('file.files[0]?.name').toBe('表.txt');

    // The application's menu must lie over the web page. It shows white at 640, 320, while the red
    // mark beside it shows that the page was not hidden to make room.
    await click(500, 300, 'right');
    await sees(640, 320).toBe('fff');
    await sees(302, 302).toBe('f00');
    await page.keyboard.press('Escape');
    await sees(640, 320).toBe('00f');
    await page.mouse.wheel(0, 300);
    await inGuest('scrollY').toBe(300);

    // Another view covers the browser, and the page is told that it is hidden. Coming back must
    // show it again without a new visit.
    await page.keyboard.press('Alt+1');
    await sees(640, 320).toBe('fff');
    await inGuest('document.hidden').toBe(true);
    await page.keyboard.press('Alt+3');
    await sees(302, 302).toBe('f00');

    await visit(page, site.url('/private'));
    await page.getByLabel('账号').fill('me');
    await page.getByLabel('密码').fill('pass');
    await page.keyboard.press('Enter');
    await expect.poll(() => site.requests, patiently).toContain('status 200');

    // A password that was typed into the address signs in, and shows no more.
    await visit(page, `me:pass@other.test:${site.port}/private`);
    const address = page.getByLabel('网址', { exact: true });
    // The address has to lose its me:pass part once the page has loaded.
    await expect.poll(() => address.inputValue(), patiently).toBe(site.url('/private', 'other.test'));
  });

  it('takes dropped files and pasted pictures, shows its icon, and opens a middle click behind', async (context) => {
    const { application, page, site, desktop, inGuest, click } = await start(context, way, {
      files: { 'home/a.txt': '甲' },
    });
    // The closing 0 makes the result a plain number, since the handler itself could not be sent
    // back.
    await site.run('/', 'field.onpaste = ({ clipboardData }) => (pasted = clipboardData.files[0].type), 0');
    await click(20, 20);
    await page.evaluate(async () => {
      const canvas = new OffscreenCanvas(2, 2);
      // Chromium makes a picture only of a canvas that has a context, so one is asked for even
      // though nothing is drawn.
      canvas.getContext('2d');
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })]);
    });
    await page.keyboard.press('Control+v');
    await inGuest('pasted').toBe('image/png');

    const box = (await page.locator('.guest-screen').boundingBox())!;
    const cdp = await page.context().newCDPSession(page);
    // The list of files stands for what a desktop would hand over. At 160 downwards the drop lands
    // on the file field, which covers 150 to 190.
    const data = { items: [], files: [application.sandbox.path('home/a.txt')], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await cdp.send('Input.dispatchDragEvent', { type, x: box.x + 20, y: box.y + 160, data });
    await inGuest('file.files[0]?.text()').toBe('甲');

    // Drawing the icon onto a single pixel gives its colour as red, green, blue and opacity; the
    // site's #0f0 makes 0, 255, 0, 255. The selector takes data addresses only, so the icon must
    // have been passed on as data.
    const iconColour = () =>
      page.locator('.web-tab img[src^="data:"]').evaluate((icon: HTMLImageElement) => {
        const canvas = new OffscreenCanvas(1, 1).getContext('2d')!;
        canvas.drawImage(icon, 0, 0, 1, 1);
        return [...canvas.getImageData(0, 0, 1, 1).data];
      });
    await expect.poll(iconColour, patiently).toEqual([0, 255, 0, 255]);

    // Not being selected is what shows that the new tab opened behind the current one.
    await click(20, 460, 'middle');
    await page.getByRole('tab', { name: '别处', selected: false }).waitFor();
    // The date field below is tried in the picture way only.
    if (desktop) return;
    // Near the right end of the field, which is 200 wide, where Chromium puts the button for its
    // calendar. An open date input then appears in the application's page over the guest.
    await click(195, 420);
    await page.locator('.guest-screen input:open').fill('2030-02-01');
    await inGuest('day.value').toBe('2030-02-01');
  });

  it('leaves a page that loops or asks without end, and gets no question that nobody can answer', async (context) => {
    const { page, site, inGuest } = await start(context, way);
    const leave = async () => {
      await visit(page, site.url('/other'));
      await page.getByRole('tab', { name: '别处' }).waitFor();
    };
    await visit(page, site.url('/flood'));
    // One answer is given, and the page asks again at once, so the visit that follows starts with
    // a question open.
    await page.getByRole('button', { name: '确定' }).click();
    await leave();
    await visit(page, site.url('/stuck'));
    // Leaving before this request has come would only test a page that is not yet stuck.
    await expect.poll(() => site.requests, patiently).toContain('site.test/now');
    await leave();
    // Browsers treat this address as a secure context even without encryption. Elsewhere the
    // expression could stop at false and never reach the question about notifications.
    await visit(page, site.url('/frame', '127.0.0.1'));
    await inGuest('isSecureContext && Notification.requestPermission()', '/frame').toBe('denied');
  });

  it('comes back after crashes, and leaves no process but its sign-ins', async (context) => {
    const { application, page, site, inGuest, sees } = await start(context, way);
    const reload = async () => {
      await page.getByRole('alert').getByRole('button', { name: '重新加载' }).click();
      await sees(302, 302).toBe('f00');
    };
    // The first round ends the processes that draw pages, the second the browser process itself.
    // Either way the user must see the same message and get the page back with one button.
    for (const kind of ['--type=renderer --', '--remote-debugging-pipe']) {
      const pages = guestProcesses(application, kind);
      const extensions = guestProcesses(application, '--extension-process');
      // Extension processes carry the renderer mark as well, so they are taken out and only those
      // of web pages are killed.
      const killed = pages.filter((pid) => !extensions.includes(pid));
      for (const pid of killed) process.kill(pid, 'SIGKILL');
      // Until the browser has noticed, it would load the page into its spare process, which is dying too.
      await expect.poll(() => killed.filter((pid) => existsSync(`/proc/${pid}`)), patiently).toEqual([]);
      await page.getByText('这个网页崩溃了').waitFor();
      await reload();
    }
    // Names ending in .invalid never resolve, so the error is certain. A good address afterwards
    // shows that the failed visit blocks nothing.
    await visit(page, 'http://nowhere.invalid/');
    await page.getByText('ERR_NAME_NOT_RESOLVED').waitFor();
    await visit(page, site.url());
    // An age in seconds makes the cookie outlast the browser's end, which the check after the
    // restart needs.
    await inGuest('document.cookie = "in=1; max-age=999"; document.cookie').toBe('in=1');

    await application.quit();
    // The restart waits until all guest processes are gone, so the cookie read later must come
    // from disk.
    await expect.poll(() => guestProcesses(application), patiently).toEqual([]);
    await visit((await application.restart()).page, site.url('/frame'));
    await inGuest('location.host + document.cookie', '/frame').toBe(`site.test:${site.port}in=1`);
  });
});

it('keeps a guest from files, the browser’s own pages, the application and other windows', async (context) => {
  const { application, page, site, inGuest } = await start(context, 'picture');
  const id = await page.evaluate(() => window.kq.guests!.open());
  // The order is sent by the page given as from, so the same guest can be addressed by its owner
  // and by another window.
  const load = (from: Page, load: string) =>
    from.evaluate(([id, load]) => window.kq.guests!.order(id, { load }), [id, load] as const);
  for (const address of ['file:///etc/passwd', 'chrome://settings', 'view-source:file:///', 'javascript:1'])
    await expect(load(page, address)).rejects.toThrow('Not a web address');
  // The call itself does not fail for the other window, but the address must never be asked for.
  // The list of requests shows that below.
  await load(await application.newWindow(), site.url('/stranger'));
  // The application's own address has to end in an error in the guest. Waiting for that error also
  // gives the stranger's order time to show itself, if it had been carried out.
  await load(page, page.url());
  const status = () => page.evaluate((id) => window.kq.guests!.status(id), id);
  await expect.poll(status, patiently).toMatchObject({ error: expect.stringContaining('ERR_') });
  expect(site.requests.join()).not.toContain('stranger');
  // None of these names may exist in the web page, or it could speak to the application through
  // them.
  await inGuest('[typeof kq, typeof post, typeof choose]').toEqual(['undefined', 'undefined', 'undefined']);
});
