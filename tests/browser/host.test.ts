/*
 * Tests the services behind the browser through the `window.kq` bridge: ad blocking, extensions,
 * cookies, downloads and the grabbing of videos. Pages load in guests without a tab, and a local
 * site records the requests and runs code in its open pages. Most effects arrive some time after
 * the call that causes them, so the tests poll with `soon` before they go on. Within a test the
 * steps build on each other, since counters, cookies and saved files carry over from one step to
 * the next.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { basename, dirname } from 'node:path';
import { FiltersEngine } from '@ghostery/adblocker';
import type { DownloadItem } from '@lumivane/core/channels';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { closedBy, createSandbox, needPeer, startApplication } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

const soon = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });

/** In a guest that no tab shows. */
const open = (page: Page, load: string) =>
  page.evaluate(async (load) => {
    // The id is returned so that a test can give the same guest further orders or ask what it has
    // found.
    const id = await window.kq.guests!.open();
    await window.kq.guests!.order(id, { load });
    return id;
  }, load);

const listed = (page: Page) => page.evaluate(() => window.kq.downloads.list());

/**
 * Builds the rules that the application finds at its start. Two block scripts and frames from
 * ads.test, two hide elements by class and by id, and the last runs a small script that sets
 * `window.marked`.
 */
function filterCache(): Uint8Array {
  const rules = [
    '||ads.test^$script',
    '||ads.test^$subdocument',
    '##.banner',
    'site.test###own',
    'site.test##+js(mark)',
  ];
  const engine = FiltersEngine.parse(rules.join('\n'));
  const mark = { name: 'mark.js', aliases: [], dependencies: [], body: 'function mark() { window.marked = true; }' };
  // The rule names the script without containing it, so its body must be in the engine before it
  // is serialized.
  engine.updateResources(JSON.stringify({ scriptlets: [mark], redirects: [] }), '1');
  return engine.serialize();
}

it('blocks ads before the network, runs extensions with their storage, and keeps a session’s cookie', async () => {
  // `early` is read by the first script of the page, so it is true just when the injected script
  // ran before it. The banner comes 50 ms later, to test hiding on elements that are added
  // afterwards.
  const site = await startSite({
    '/': `<script>early = window.marked; for (const host of ['ads', 'cdn']) for (const tag of ['script', 'iframe'])
      document.write('<' + tag + ' src=//' + host + '.test:' + location.port + '/' + tag + '></' + tag + '>')</script>
      <p id=own>a<p id=text>b<script>setTimeout(() => document.body.insertAdjacentHTML('beforeend', '<p class=banner>c'), 50)</script>`,
  });
  const sandbox = createSandbox();
  sandbox.write({
    'data/adblock-engine.bin': filterCache(),
    'data/extensions-dev/manifest.json': JSON.stringify({
      ...{ manifest_version: 3, name: '__MSG_Name__', version: '1', default_locale: 'en', permissions: ['storage'] },
      content_scripts: [{ matches: ['http://site.test/*'], js: ['count.js'] }],
    }),
    'data/extensions-dev/_locales/en/messages.json': '{"name":{"message":"Counter"}}',
    'data/extensions-dev/count.js': `chrome.storage.local.get({ n: 0 }).then(async ({ n }) => {
      await chrome.storage.local.set({ n: n + 1 }); document.title = n + 1; })`,
  });
  const folder = sandbox.path('data/extensions-dev');
  let application = await startApplication({ sandbox, env: SITE_HOSTS });
  // Each visit has its own query, so the poll can't take an earlier guest at the same path for the
  // new page.
  const visit = (query: string) =>
    open(application.page, site.url(`/?${query}`)).then(() =>
      soon(() => site.run('/', 'location.search')).toBe(`?${query}`),
    );
  const inPage = (code: string) => soon(() => site.run('/', code));

  const info = await application.page.evaluate((folder) => window.kq.extensions.loadUnpacked(folder), folder);
  // The manifest asks for `Name` and the messages have `name`, so the lookup must ignore case.
  expect(info).toMatchObject({ name: 'Counter', error: undefined });
  await visit('first');
  // Three paragraphs exist, but the visible text is just "b": "a" is hidden by its id and "c" by
  // its class. The title "1" is the extension's first count.
  await inPage('[early, document.title, document.querySelectorAll("p").length, document.body.innerText]').toEqual([
    true,
    '1',
    3,
    'b',
  ]);
  // Frames and scripts of both hosts were written into the page, but nothing for ads.test may
  // reach the server. Sorting removes the chance order of arrival.
  expect(site.requests.filter((request) => /^ads|^cdn/.test(request)).sort()).toEqual([
    'cdn.test/iframe',
    'cdn.test/script',
  ]);

  await expect(application.page.evaluate(() => window.kq.extensions.adblock.update())).rejects.toThrow(
    '下载广告规则失败',
  );
  // A failed update must leave the old rules ready. Then blocking goes off, and the extension goes
  // off and on again to show that its storage survives this.
  await application.page.evaluate(async (id) => {
    const { extensions } = window.kq;
    if (!(await extensions.adblock.get()).ready) throw new Error('The old rules are gone');
    await extensions.adblock.set(false);
    for (const on of [false, true]) await extensions.toggle(id, on);
  }, info!.id);
  await visit('second');
  // With blocking off the script is not injected, so `early` is undefined, which Boolean turns
  // into false. The count goes on from 1 to 2.
  await inPage('[Boolean(early), document.title]').toEqual([false, '2']);
  expect(site.requests).toContain('ads.test/script');

  // Without an age this cookie would normally end with the browser session, so finding it after
  // the restart shows that it was kept on purpose.
  await site.run('/', 'document.cookie = "session=1"');
  application = await application.restart();
  await visit('third');
  await inPage('[document.cookie, document.title]').toEqual(['session=1', '3']);
  // Removing the extension must not delete the user's folder that it was loaded from.
  await application.page.evaluate((id) => window.kq.extensions.remove(id), info!.id);
  expect(readFileSync(`${folder}/count.js`, 'utf8')).toMatch(/^chrome/);

  // Who no longer wants to stay signed in is signed out by the next restart, also of what was kept before.
  await application.page.evaluate(() => window.kq.extensions.settings({ keepSessions: false }));
  await site.run('/', 'document.cookie = "lasting=1; max-age=9999"');
  application = await application.restart();
  await visit('fourth');
  await inPage('document.cookie').toBe('lasting=1');
});

it('saves one name twice as two files, leaves nothing of a broken download, and copies into the library', async () => {
  const attachment = { 'Content-Disposition': 'attachment; filename=a.tar.gz' };
  // The body of `/file` is its own address, which later tells which request a saved file came
  // from. The other two announce a million bytes and send 9999; one then cuts the connection, the
  // other leaves it open.
  const site = await startSite({
    '/file': ({ url }, response) => response.writeHead(200, attachment).end(url),
    '/breaks': (_, response) =>
      response
        .writeHead(200, { ...attachment, 'Content-Length': 1e6 })
        .write('x'.repeat(9999), () => response.destroy()),
    '/endless': (_, response) =>
      response.writeHead(200, { ...attachment, 'Content-Length': 1e6 }).write('x'.repeat(9999)),
  });
  const files = { 'data/Library/读书/.set.json': '{"name":"读书"}' };
  const { page, sandbox } = await startApplication({ env: SITE_HOSTS, files });
  // Both start at once, so either may get the plain name. The checks below hold in both cases.
  await Promise.all([1, 2].map((n) => open(page, site.url(`/file?${n}`))));
  await soon(async () => (await listed(page)).map(({ state }) => state)).toEqual(['completed', 'completed']);
  const [{ id, path, url }] = (await listed(page)) as [Required<DownloadItem>];
  const saved = () => readdirSync(dirname(path)).sort();
  // The number goes before the last extension only. A space sorts before a dot, so the numbered
  // file comes first.
  expect(saved()).toEqual(['a.tar (1).gz', 'a.tar.gz']);

  await open(page, site.url('/endless'));
  await soon(async () => (await listed(page))[0]).toMatchObject({ filename: 'a.tar (2).gz', total: 1e6 });
  // The last window doesn't take it along without a question.
  const asked = page.context().waitForEvent('page');
  // `void` drops the promise, so that evaluate returns while the question is still open.
  await page.evaluate(() => void window.kq.closeWindow());
  const question = await asked;
  await question.getByText('1 个文件还在下载').waitFor();
  await closedBy(question, question.getByRole('button', { name: '取消' }).click());
  // Refusing to close must leave the download running.
  expect((await listed(page))[0]).toMatchObject({ state: 'progressing' });
  await page.evaluate((id) => window.kq.downloads.cancel(id), (await listed(page))[0]!.id);
  await soon(async () => (await listed(page))[0]).toMatchObject({ state: 'cancelled', path: undefined });
  // The two finished files remain, and no partial file of the cancelled one.
  expect(saved()).toHaveLength(2);

  const copyTo = (to: string) => page.evaluate(([id, to]) => window.kq.downloads.copyInto(id, to), [id, to] as const);
  await expect(copyTo('../outside')).rejects.toThrow('位置不对');
  await copyTo('读书/sources/a.gz');
  // The copied text is something like "/file?2", which must be part of the address in the same
  // record.
  expect(url).toContain(readFileSync(sandbox.path('data/Library/读书/sources/a.gz'), 'utf8'));

  // The record of a deleted file must not take a later download of that name to the trash.
  rmSync(path);
  await open(page, site.url('/file?3'));
  // The new file has to land on the very path that was freed, or the check after the trash call
  // would prove nothing.
  await soon(async () => (await listed(page))[0]).toMatchObject({ state: 'completed', path });
  await page.evaluate((id) => window.kq.downloads.trash(id), id);
  expect(existsSync(path)).toBe(true);

  // Without a record the failure still has to be reported to the user, and the earlier entries are
  // gone from the list as well.
  await page.evaluate(() => window.kq.downloads.setRecord(false));
  await open(page, site.url('/breaks'));
  await page.getByText('没下载完：连接断了').waitFor();
  expect(await listed(page)).toEqual([]);

  // An address that the user gives is no download that the page begins by itself.
  const guest = await open(page, site.url('/page'));
  await site.run('/page', '1');
  const load = { load: site.url('/file') };
  // Two files are there at this point: one of the first pair and the one that took the freed name.
  // Each load adds one, and waiting for it keeps the four downloads apart.
  for (const count of [3, 4, 5, 6]) {
    await page.evaluate(([guest, load]) => window.kq.guests!.order(guest, load), [guest, load] as const);
    await soon(() => saved().length).toBe(count);
  }
});

it('grabs two streams and a file behind a sign-in, whatever the page calls itself', async (context) => {
  const [ytdlp, ffmpeg] = [needPeer(context, 'yt-dlp'), needPeer(context, 'ffmpeg')];
  const sandbox = createSandbox();
  // The packaged version is older than two of the options.
  const wrapper = `#!/bin/sh\nurl=$1; shift 4; for a; do shift; [ "$a" = --no-quiet ] || set -- "$@" "$a"; done; exec ${ytdlp} "$url" "$@"`;
  // The wrapper keeps the address, drops the three arguments after it and passes the others on,
  // except `--no-quiet`. The film is plain filler, as just its size is checked.
  sandbox.write({ 'data/bin/yt-dlp': wrapper, 'media/film.mp4': Buffer.alloc(400_000, 7) });
  execFileSync('chmod', ['+x', sandbox.path('data/bin/yt-dlp')]);
  // Makes streams of one and three seconds, so that their sizes can tell them apart. ffmpeg
  // appends a counter to the playlist's name, which makes `s10.ts` the first piece of `s1`.
  for (const seconds of ['1', '3'])
    execFileSync(ffmpeg, [
      '-v',
      'error',
      '-f',
      'lavfi',
      '-i',
      'testsrc=s=64x48',
      '-t',
      seconds,
      sandbox.path(`media/s${seconds}.m3u8`),
    ]);
  // Without the cookie that the page sets, the answer is 403, so a download succeeds only if it
  // brings the guest's cookie along.
  const serve: RequestListener = ({ url, headers }, response) =>
    headers.cookie === 'in=1' ? response.end(readFileSync(sandbox.path(`media${url}`))) : response.writeHead(403).end();
  // The title holds a shell variable, a slash and a yt-dlp template field, each of which could
  // change a file name if it were interpreted.
  const site = await startSite({
    '/': `<title>$HOME/%(id)s</title><script>document.cookie = 'in=1';
      (async () => { for (const name of ['s1.m3u8', 's10.ts', 's3.m3u8', 'film.mp4']) await fetch(name); })()</script>`,
    ...Object.fromEntries(readdirSync(sandbox.path('media')).map((name) => [`/${name}`, serve])),
  });
  const { page } = await startApplication({ sandbox, env: SITE_HOSTS });
  const guest = await open(page, site.url('/', '127.0.0.1'));
  const found = () => page.evaluate((guest) => window.kq.grab.list(guest), guest);
  // The page fetches four files but three are offered: the piece `s10.ts` belongs to a stream and
  // gets no entry. The arrays must agree in length too.
  await soon(found).toMatchObject({
    title: '$HOME/%(id)s',
    items: [{ kind: 'hls' }, { kind: 'hls' }, { kind: 'file' }],
  });
  for (const { id: item } of (await found()).items)
    await page.evaluate(([guest, item]) => window.kq.grab.download(guest, { item }), [guest, item] as const);
  // A note takes the place of the state, so a failing run shows its reason.
  await soon(async () => (await listed(page)).map(({ state, note }) => note ?? state)).toEqual(
    Array(3).fill('completed'),
  );

  // The list begins with the newest, so reversing it gives the order in which the downloads were
  // started.
  const paths = (await listed(page)).map(({ path }) => path!).reverse();
  // The slash becomes a space and the rest stays literal. The same title three times gets the
  // numbers 1 and 2.
  expect(paths.map((path) => basename(path))).toEqual([
    '$HOME %(id)s.mp4',
    '$HOME %(id)s (1).mp4',
    '$HOME %(id)s (2).mp4',
  ]);
  const [short, long, film] = paths.map((path) => statSync(path).size);
  expect([long! > short!, film]).toEqual([true, 400_000]);
  // The working folder must be empty again once the files are in place.
  await soon(() => readdirSync(sandbox.path('data/grab'))).toEqual([]);
});
