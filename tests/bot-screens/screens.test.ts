import { setSwitches } from '@lumivane/runtime';
import { beforeAll, expect, it } from 'vitest';
import { createBotScreens } from '../../src/main/bots/screens/index.ts';
import { startSmallApplication } from '../harness/runtime.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

const screens = createBotScreens();

beforeAll(async () => {
  setSwitches({ hostRules: SITE_HOSTS.KQ_TEST_HOST_RULES });
  await startSmallApplication('');
}, 60_000);

it('lets a bot read and use pages, and shows them to who watches', async () => {
  const site = await startSite({
    '/': '<title>Home</title><h1>Hello</h1><input id=city aria-label=City><a href=/next target=_blank>Next</a>',
    '/next': '<title>Next</title>',
  });
  const screen = await screens.open('bot');
  const { text, title } = await screen.browser.open(site.url());
  expect([title, text]).toEqual(['Home', expect.stringContaining('Hello')]);

  const frames = screen.frames({ fps: 10, maxWidth: 640, quality: 60 })[Symbol.asyncIterator]();
  expect((await frames.next()).value).toMatchObject({ w: 640, h: 400 });
  await screen.browser.type(1, 'Bern', {});
  expect(await site.run('/', 'city.value')).toBe('Bern');
  expect((await frames.next()).done).toBe(false);
  expect(await screen.browser.screenshot()).toMatchObject({ w: 1280, h: 800 });

  await screen.browser.click(2);
  await expect.poll(() => screen.state().tabs.map((tab) => tab.title), { timeout: 20_000 }).toEqual(['Home', 'Next']);
  expect(screen.state().active).toBe('t2');
}, 120_000);
