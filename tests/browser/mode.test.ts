/*
 * Uses browser mode as a person would, with the address field, tabs, shortcuts and clicks on the
 * page's picture. Web pages appear in a canvas where Playwright finds no elements, so the test
 * pages pin their controls at known heights, `clickAt` hits them by position, and `site.run` reads
 * what happened inside. Each test starts an application of its own. After a restart the old page
 * handle is of no use, and the tests go on with the one of the new application.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { FiltersEngine } from '@ghostery/adblocker';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { closedBy, createSandbox, startApplication, step } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

/**
 * The set gives the dialogs something to add to, and the filter engine has no rules, so it blocks
 * nothing on the test pages.
 */
const FILES = {
  'data/Library/读书/.set.json': '{"name":"读书"}',
  'data/adblock-engine.bin': FiltersEngine.empty().serialize(),
};

const soon = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
/**
 * Each control is 40 pixels high, so a click 20 below its `y` hits the middle: `at(50)` belongs to
 * `clickAt(page, 70)`.
 */
const at = (y: number) => `style="position:fixed;left:0;top:${y}px;width:200px;height:40px"`;

const address = (page: Page) => page.getByLabel('网址', { exact: true });
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * Returns a polling expectation on the labels in their order; the caller adds the matcher and
 * awaits it.
 */
const tabs = (page: Page) => soon(() => page.locator('.web-tab-label').allInnerTexts());

/**
 * Enters browser mode first if the address field is not in sight. It returns right after Enter,
 * without waiting for the load, so callers check the tabs or a message next.
 */
async function visit(page: Page, url: string): Promise<void> {
  page.setDefaultTimeout(30_000);
  if (!(await address(page).isVisible())) await button(page, '浏览器').click();
  await address(page).fill(url);
  await address(page).press('Enter');
}

/**
 * Clicks the last screen, which is the popup's when one is open above the tab. Waiting for the
 * canvas to get a width keeps the click from coming before there is a picture.
 */
async function clickAt(page: Page, y: number): Promise<void> {
  await soon(() => page.locator('.guest-screen canvas').last().getAttribute('width')).toBeTruthy();
  await page
    .locator('.guest-screen')
    .last()
    .click({ position: { x: 20, y } });
}

it('browses with tabs, find, zoom, bookmarks and history, and has them all after a restart', async () => {
  // Made for the search for "needle": the first match runs across a bold tag, the second has a
  // capital and lies 3000 pixels down, and the third is in the textarea. The hidden paragraph, the
  // word split over two paragraphs and the password must not count.
  const site = await startSite({
    '/': `<title>首页</title><a href=/second target=_blank ${at(0)}>new</a><a href=/third ${at(50)}>on</a>
      <p style="margin-top:200px">a nee<b>dle</b> (1)<p hidden>needle<p>nee<p>dle<p id=found style="margin-top:3000px">Needle
      <textarea>needle</textarea><input type=password value=needle>`,
    '/second': '<title>第二页</title>',
    '/third': '<title>第三页</title>',
  });
  // A bookmarks file in Chromium's format, placed in the sandbox's home folder for the import
  // further down.
  const chrome = { roots: { other: { children: [{ type: 'url', name: '导入的', url: site.url('/second') }] } } };
  let application = await startApplication({
    env: SITE_HOSTS,
    files: { ...FILES, 'home/.config/chromium/Default/Bookmarks': JSON.stringify(chrome) },
  });
  let { page } = application;
  // Reads `application` at each call, so it also works after the variable has been given the
  // restarted one.
  const inLibrary = (path: string) => application.sandbox.path(`data/Library/${path}`);
  await step('opens a page', async () => {
    // Another scheme is refused with a message, while an address without a scheme is opened.
    await visit(page, 'file:///etc/passwd');
    await page.getByText('只能打开 http 和 https 的网址').waitFor();
    await visit(page, `site.test:${site.port}`);
    await tabs(page).toEqual(['首页']);
  });

  await step('finds words and zooms', async () => {
    await page.keyboard.press('Control+f');
    await page.getByLabel('在网页里查找').fill('needle');
    await page.getByText('1 / 3').waitFor();
    await page.keyboard.press('Enter');
    // False until the page has scrolled down to the second match, then the text of the highlighted
    // range.
    await soon(() => site.run('/', 'scrollY > 2000 && String([...CSS.highlights.get("found-now")][0])')).toBe('Needle');
    await page.keyboard.press('Escape');
    await soon(() => site.run('/', 'CSS.highlights.size')).toBe(0);
    await page.keyboard.press('Control+=');
    // The click on the percentage is expected to bring the zoom back to normal.
    await page.getByText('110%').click();
    await soon(() => site.run('/', 'devicePixelRatio')).toBe(1);
  });

  await step('keeps the page', async () => {
    await page.keyboard.press('Control+d');
    // Typing goes to whatever has the focus, so the dialog must be there first. The name typed
    // here is looked for in the saved files later.
    await page.getByRole('dialog', { name: '已加入书签' }).waitFor();
    await page.keyboard.type('Home');
    await page.keyboard.press('Enter');
    await button(page, '加入集合').click();
    await page.getByRole('dialog').getByRole('button', { name: '读书' }).click();
    await soon(() => existsSync(inLibrary('读书/sources/首页.weblink'))).toBe(true);
  });

  await step('goes back, and opens and closes tabs', async () => {
    // This link has no target, so the page changes within its tab and the list keeps one entry.
    await clickAt(page, 70);
    await tabs(page).toEqual(['第三页']);
    await page.locator('.tb-history button').first().click();
    await tabs(page).toEqual(['首页']);
    await page.keyboard.press('Control+]');
    await tabs(page).toEqual(['第三页']);
    await button(page, /^网页后退/).click();
    await tabs(page).toEqual(['首页']);
    // This link opens a tab of its own, which is then closed and brought back by shortcuts.
    await clickAt(page, 20);
    await tabs(page).toEqual(['首页', '第二页']);
    await page.keyboard.press('Control+w');
    await tabs(page).toEqual(['首页']);
    await page.keyboard.press('Control+Shift+T');
    await tabs(page).toEqual(['首页', '第二页']);
  });

  await step('groups tabs and imports bookmarks', async () => {
    await page.getByRole('tab', { name: '首页' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: '放进新的组' }).click();
    await page.keyboard.type('Work');
    await page.keyboard.press('Enter');
    await button(page, 'Work').click({ button: 'right' });
    await page.getByRole('menuitemcheckbox').click();
    // The import is offered on the new tab page. This tab stays open and is the one in front at
    // the restart.
    await page.keyboard.press('Control+t');
    await button(page, '导入书签').click();
    await button(page, 'Chromium').click();
    await page.getByText('从 Chromium 导入了 1 个书签').waitFor();
    // The files are joined, and the s flag lets the dots cross line breaks. The imported bookmark,
    // the renamed one, the visited page and the group must follow in this order.
    await soon(() =>
      readdirSync(inLibrary('.browser'))
        .map((name) => readFileSync(inLibrary(`.browser/${name}`)))
        .join(),
    ).toMatch(/导入的.*Home.*第三页.*Work/s);
  });

  await step('restarts', async () => {
    const before = site.requests.length;
    application = await application.restart();
    page = application.page;
    await tabs(page).toEqual(['首页', '第二页', '新标签页']);
    // The tabs are back by name, but no request went out: with the new tab in front, the other two
    // have not loaded their pages.
    expect(site.requests.length).toBe(before);
    // Two characters of a title are enough to pick the visited page from the suggestions, without
    // its address.
    await address(page).fill('第三');
    await address(page).press('ArrowDown');
    await address(page).press('Enter');
    await tabs(page).toEqual(['首页', '第二页', '第三页']);
  });
  await step('clears the history', async () => {
    // Chromium's own history database. Reading it as latin1 turns each byte into one character, so
    // a binary file can be searched for text.
    const record = application.sandbox.path('data/partitions/browser/Default/History');
    const isRecorded = () => readFileSync(record, 'latin1').includes('site.test');
    // The visit must first be on the disk, or its absence after the clearing would mean nothing.
    await soon(isRecorded).toBe(true);
    await page.keyboard.press('Control+h');
    await button(page, '清除浏览记录').click();
    await button(page, '清除').click();
    await page.getByText('还没有浏览记录').waitFor();
    await soon(isRecorded).toBe(false);
  });
});

it('brings into a new tab what no address could: a sent form, a page made by script, and a file in answer', async () => {
  // The answers reveal how they were requested: the title repeats method and body, and the file is
  // named after the method. A form that was sent again as a plain GET would therefore show up.
  const site = await startSite({
    '/': `<title>首页</title><form method=post action=/answer target=_blank><input name=q value=1><button ${at(0)}></button></form>
      <form method=post action=/file target=_blank><button ${at(50)}></button></form><a id=made target=_blank ${at(100)}>made</a>
      <button onclick="const tab = window.open(''); tab.document.write('<title>写的</title>')" ${at(150)}></button>
      <button onclick="const tab = window.open(''); setTimeout(() => (tab.location = '/file'), 100)" ${at(200)}></button>
      <script>made.href = URL.createObjectURL(new Blob(['<title>做的</title>'], { type: 'text/html;charset=utf-8' }))</script>`,
    '/answer': async (request, response) => response.end(`<title>${request.method} ${await text(request)}</title>`),
    '/file': ({ method }, response) =>
      response.writeHead(200, { 'Content-Disposition': `attachment; filename=${method}.csv` }).end('1'),
  });
  let application = await startApplication({ env: SITE_HOSTS, files: FILES });
  const { page } = application;
  await visit(page, site.url());
  const expected = ['首页'];
  // Each height is the middle of a control, from 20 for the form up to 170 for the window that a
  // script writes into.
  for (const [y, title] of [
    [20, 'POST q=1'],
    [120, '做的'],
    [170, '写的'],
  ] as const) {
    // The tab opened in the round before is in front, so the first one has to be chosen again.
    await page.getByRole('tab', { name: '首页' }).click();
    await site.run('/', '1');
    await clickAt(page, y);
    expected.push(title);
    await tabs(page).toEqual(expected);
  }
  // A file in answer must not leave an empty tab behind, so the expected list stays as it was. The
  // names show that the form arrived as POST and the script's address as GET.
  for (const [y, method] of [
    [70, 'POST'],
    [220, 'GET'],
  ] as const) {
    await page.getByRole('tab', { name: '首页' }).click();
    await clickAt(page, y);
    await page.getByText(`「${method}.csv」下载好了`).waitFor();
    await tabs(page).toEqual(expected);
  }
  application = await application.restart();
  await button(application.page, '浏览器').click();
  // The answer to the form comes back, while the two pages that existed in memory alone, from a
  // blob and from written markup, do not.
  await tabs(application.page).toEqual(['首页', 'POST q=1']);
});

it('asks before a page downloads on and on, and prints as a PDF without a display', async () => {
  // The frame prints as soon as it is loaded and clears its handler, so it prints once. The PDF
  // still gets the title of the outer page.
  const site = await startSite({
    '/': `<title>首页</title><iframe srcdoc="<p>1" onload="this.onload = null; contentWindow.print()"></iframe>
      <script>const take = (name) => Object.assign(document.createElement('a'), { href: '/file', download: name }).click()</script>`,
    '/file': (_, response) => response.end('1'),
  });
  const { page, sandbox } = await startApplication({ env: SITE_HOSTS, files: FILES });
  const files = () => soon(() => readdirSync(sandbox.path('data/Downloads')).sort().join());
  await visit(page, site.url());
  await page.getByText('「首页.pdf」下载好了').waitFor();
  // Both files are saved without a question; the third, `c.txt`, brings up the dialog.
  for (const name of ['a.txt', 'b.txt']) await site.run('/', `take('${name}')`);
  await files().toBe('a.txt,b.txt,首页.pdf');
  await site.run('/', `take('c.txt')`);
  await page.getByRole('dialog').getByRole('button', { name: '取消' }).click();
  // After the refusal `d.txt` is dropped as well, and it is missing from the list below. The click
  // on the page then counts as the user's own act, so `e.txt` is saved again.
  await site.run('/', `take('d.txt')`);
  await clickAt(page, 300);
  await site.run('/', `take('e.txt')`);
  await files().toBe('a.txt,b.txt,e.txt,首页.pdf');
  await page.keyboard.press('Control+p');
  // Needs at least one character between title and extension, so the PDF from before does not
  // match, but a numbered second one does.
  await files().toMatch(/首页.+\.pdf/);
});

it('shows popups, extensions, downloads and videos', async () => {
  // The popup reports back through its opener, and the page turns the message into its title. The
  // clip comes from another host than the page, so videos must be noticed there too.
  const site = await startSite({
    '/': `<title>Shop</title><button onclick="window.open('/login', 'login', 'width=400,height=450')" ${at(0)}></button>
      <a href=/file target=_blank ${at(50)}></a><script>onmessage = ({ data }) => document.title = data; fetch('//127.0.0.1:' + location.port + '/clip.mp4', { mode: 'no-cors' })</script>`,
    '/login': `<button onclick="opener.postMessage('Signed in', '*'); window.close()" ${at(0)}></button>`,
    '/file': (_, response) =>
      response.writeHead(200, { 'Content-Disposition': 'attachment; filename=notes.md' }).end('# Notes'),
    '/clip.mp4': (_, response) => response.writeHead(200, { 'Content-Type': 'video/mp4' }).end(Buffer.alloc(400_000)),
  });
  const sandbox = createSandbox();
  sandbox.write({
    ...FILES,
    'extension/manifest.json': JSON.stringify({
      manifest_version: 3,
      name: 'Helper',
      version: '1',
      action: { default_popup: 'p.html' },
      permissions: ['tabs'],
      host_permissions: ['http://*/*'],
    }),
    'extension/p.html': 'Hello<script src="p.js"></script>',
    'extension/p.js': `chrome.tabs.query({ active: true, currentWindow: true }, ([{ url }]) => fetch(new URL('/seen', url)))`,
  });
  // The prepared answer is the extension's folder, for the choice that loading an unpacked
  // extension asks for below.
  const { page } = await startApplication({ sandbox, env: SITE_HOSTS, answers: [[sandbox.path('extension')]] });
  await visit(page, site.url());
  await tabs(page).toEqual(['Shop']);

  await clickAt(page, 20);
  const login = page.getByRole('dialog', { name: '登录' });
  await login.getByText(`http://site.test:${site.port}`).waitFor();
  await site.run('/login', '1');
  // The same height as before, but the popup's screen is now the last one, so this presses the
  // button in the login page.
  await clickAt(page, 20);
  await login.waitFor({ state: 'detached' });
  await tabs(page).toEqual(['Signed in']);

  await clickAt(page, 70);
  await page.getByText('「notes.md」下载好了').waitFor();
  // The link asked for a new tab, but its answer was a file, so no tab may remain.
  await tabs(page).toEqual(['Signed in']);
  await button(page, '下载内容').click();
  await page.locator('.web-panel').getByLabel('更多').click();
  await page.getByRole('menuitem', { name: '加入集合' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '读书' }).click();
  await page.getByText('已加入「读书」').waitFor();
  expect(readFileSync(sandbox.path('data/Library/读书/sources/notes.md'), 'utf8')).toBe('# Notes');
  await button(page, '下载视频').click();
  await button(page, /^clip\.mp4/).click();
  // The list shows the clip under its file name, while the saved file is named after the page's
  // current title.
  await page.getByText('「Signed in.mp4」下载好了').waitFor();

  await button(page, '插件').click();
  await page.getByRole('switch', { name: '广告拦截' }).uncheck();
  // Asks the bridge, because the switch alone would not show that the setting arrived.
  await soon(() => page.evaluate(() => window.kq.extensions.adblock.get())).toMatchObject({ on: false });
  await button(page, '安装和管理插件…').click();
  await button(page, '加载解压好的插件…').click();
  await button(page, /^Helper/).click();
  const popup = page.getByRole('dialog', { name: 'Helper' });
  await popup.locator('canvas[width]').waitFor();
  // The extension's popup builds this address from the active tab, so the request shows that the
  // extension sees the tab in front and not its own page.
  await soon(() => site.requests).toContain('site.test/seen');
  await page.keyboard.press('Escape');
  await popup.waitFor({ state: 'detached' });
  await tabs(page).toEqual(['Signed in']);

  // Waits for the offer to sign in through Chrome and not for the page's title.
  await visit(page, 'https://x.com/');
  await button(page, '用 Chrome 登录').waitFor();
});

it('asks before a half-filled form goes with its tab or its window', async () => {
  // An empty field returns undefined, which lets the page go without a question; any text in it
  // makes the browser ask. The other page has a field but no such handler.
  const site = await startSite({
    '/': `<title>表单</title><input ${at(0)}><script>onbeforeunload = () => document.querySelector('input').value || undefined</script>`,
    '/other': `<title>别的</title><input ${at(0)}>`,
  });
  let application = await startApplication({ env: SITE_HOSTS, files: FILES });
  let { page } = application;
  await visit(page, site.url());
  await tabs(page).toEqual(['表单']);
  // A real click and real keys are needed, since Chromium ignores `onbeforeunload` on a page that
  // the user has not touched.
  await clickAt(page, 20);
  await page.keyboard.type('half');
  // Keys reach the page with a delay, so closing the tab before the text is there could pass
  // without the question.
  await soon(() => site.run('/', 'document.querySelector("input").value')).toBe('half');

  const question = page.getByRole('dialog', { name: '要离开这个网页吗？' });
  await page.keyboard.press('Control+w');
  await question.getByRole('button', { name: '取消' }).click();
  await page.keyboard.press('Control+t');
  await visit(page, site.url('/other'));
  await tabs(page).toEqual(['表单', '别的']);
  await clickAt(page, 20);
  await page.keyboard.type('free');
  await soon(() => site.run('/other', 'document.querySelector("input").value')).toBe('free');

  // Leaves browser mode first, so that the window has to ask about a form that is out of sight.
  await button(page, '阅读').click();
  await page.evaluate(() => window.kq.closeWindow());
  await question.getByRole('button', { name: '取消' }).click();
  await page.getByRole('tab', { name: '别的' }).click();
  // This field is filled too, but its page has no objection, so the tab closes without a dialog.
  await page.keyboard.press('Control+w');
  await tabs(page).toEqual(['表单']);
  // Refusing twice, once for the tab and once for the window, must have kept the page with its
  // text and not loaded it anew.
  expect(await site.run('/', 'document.querySelector("input").value')).toBe('half');

  await page.evaluate(() => window.kq.closeWindow());
  await closedBy(page, question.getByRole('button', { name: '离开' }).click());
  // The restart has to wait until the application has ended by itself after its window closed.
  await application.ended();
  application = await application.restart();
  page = application.page;
  await tabs(page).toEqual(['表单']);
});
