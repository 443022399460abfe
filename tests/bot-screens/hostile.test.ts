/*
 * Puts a bot's screen in front of pages that misbehave and checks that it stays usable and keeps
 * within its bounds. Two sites run on this computer: `site` is declared a public address, while
 * `inside` is not and merely records the requests that arrive. The first test expects that record
 * to stay empty; the second goes through endless dialogs, windows and downloads on one screen, in
 * an order its last checks rely on.
 */
import { readdirSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { getFolder, setSwitches } from '@lumivane/runtime';
import { beforeAll, expect, it } from 'vitest';
import { createBotScreens } from '../../src/main/bots/screens/index.ts';
import { startSmallApplication } from '../harness/runtime.ts';
import { SITE_HOSTS, type Site, startSite } from '../harness/site.ts';

/**
 * Every bot gets the same folder here, which is why the downloads are counted directly under
 * `userData`.
 */
const screens = createBotScreens({ ownFolder: () => getFolder('userData') });
const patiently = { timeout: 30_000 };
let site: Site;
let inside: Site;

beforeAll(async () => {
  inside = await startSite({ '/': 'inside', '/frame': 'inside' });
  // Builds a handler that answers with a redirect, so that a permitted address can lead to a
  // forbidden one.
  const to = (url: string) => (_: unknown, response: ServerResponse) =>
    response.writeHead(302, { Location: url }).end();
  site = await startSite({
    '/': '<title>Outside</title><button onclick="act()">Act</button>',
    '/frame': 'x',
    '/away': to(inside.url('/redirected', 'inner.test')),
    '/alerts': '<title>Alerts</title><script>setTimeout(() => { for (;;) alert("again") }, 500)</script>',
    '/popups':
      "<title>Popups</title><button onclick=\"for (let n = 0; n < 50; n++) open('/frame?' + n, 'w' + n, 'width=300')\">Go</button>",
    '/stay':
      '<title>Stay</title><button onclick="addEventListener(`beforeunload`, (event) => event.preventDefault())">Go</button>',
    '/files':
      '<title>Files</title><script>setInterval(() => { const a = document.createElement("a"); a.href = "data:,x" + Math.random(); a.download = "x"; a.click() }, 5)</script>',
  });
  // Needs the port of `site`, so it follows both starts. `inside` has another port and stays
  // outside the exception.
  setSwitches({ hostRules: SITE_HOSTS.KQ_TEST_HOST_RULES, publicAddresses: `127.0.0.1:${site.port}` });
  await startSmallApplication('');
}, 60_000);

it('reaches no port of this computer', async () => {
  const screen = await screens.open('bot');
  await screen.browser.open(site.url());
  // Different spellings of this same computer: hexadecimal and shortened, IPv4 inside IPv6, and
  // names.
  const hosts = ['127.0.0.1', '0x7f.1', '[::ffff:127.0.0.1]', 'localhost', 'a.localhost', 'inner.test'];
  for (const host of hosts) {
    const at = `//${host}:${inside.port}`;
    const socket = `new WebSocket('ws:${at}/socket')`;
    // Replaces the page's `act`, so that the click below sets off every attempt at once. The move
    // to another address waits 300 ms, since leaving earlier would cut the others short.
    await site.run(
      '/',
      `act = () => {
        open('http:${at}/popup', 'x', 'width=300');
        open('http:${at}/blank', '_blank', 'noopener');
        const frame = document.createElement('iframe');
        frame.src = 'http:${at}/frame';
        document.body.append(frame);
        new Image().src = 'http:${at}/image';
        navigator.sendBeacon('http:${at}/beacon', 'x');
        const ask = "fetch('http:${at}/fetch', { mode: 'no-cors' }).catch(() => {}); ${socket}";
        eval(ask);
        new Worker(URL.createObjectURL(new Blob([ask])));
        setTimeout(() => location.href = 'http:${at}/moved', 300);
      }`,
    );
    await screen.browser.click(1);
    // Two addresses, each in the same tab and in a new one, make four refusals per host.
    for (const url of [`http:${at}/opened`, site.url('/away')])
      for (const inNewTab of [false, true]) await expect(screen.browser.open(url, inNewTab)).rejects.toThrow('打不开');
    // Loads the page afresh, as the next round needs its button under number 1 again.
    await screen.browser.open(site.url());
  }
  expect(inside.requests).toEqual([]);
}, 180_000);

it('goes on after pages that ask, open or save without end, or won’t be left', async () => {
  const screen = await screens.open('patient');
  const { browser } = screen;
  const heard: string[] = [];
  // Keeps the text of each page opened, so `heard.at(-1)` is the latest and `heard[0]` belongs to
  // `/stay`.
  const open = async (path: string) => heard.push((await browser.open(site.url(path))).text);
  const go = () => browser.click(Number(/\[(\d+)\] button/.exec(heard.at(-1)!)![1]));
  await browser.open(site.url('/alerts')).catch(() => {});
  // Both outcomes become strings, so a rejected read can be polled for its message instead of
  // ending the test.
  await expect.poll(() => browser.read().then(String, String), patiently).toContain('崩溃');
  await open('/stay');
  await go();
  await open('/popups');
  await go();
  // The page asks for 50 windows, yet one tab beside the first is all that comes of it.
  await expect.poll(() => screen.state().tabs.length, patiently).toBe(2);
  await open('/files');
  const downloads = () => readdirSync(join(getFolder('userData'), 'downloads'));
  // One that is cut off counts as well.
  await expect.poll(() => downloads().length, patiently).toBeGreaterThan(14);
  for (let n = 0; n < 3; n++) await browser.read();
  // The page starts a download every 5 ms, so without a limit the count would run far past 20
  // during these reads.
  expect(downloads().length).toBeLessThan(21);
  await open('/');
  expect(heard.at(-1)).toContain('「Act」');
  // The notice about endless dialogs arrives with the first page opened after the one that caused
  // them.
  expect(heard[0]).toContain('不停地弹对话框');
  expect(screen.state().tabs.length).toBe(2);
}, 120_000);
