/*
 * Checks the parts of a bot's screen that work without a browser: who may use it, the input queue,
 * stored screens, download limits, addresses, quoted text and the blacking out of boxes. Ports,
 * clock and bitmap are made by hand, and the cases on access and input rely on promises settling
 * in a certain order.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { type AccessPorts, createAccess } from './access.ts';
import { createQuota, safeName } from './downloads.ts';
import { createInputQueue, mouseOnPage, type ScreenInput } from './input.ts';
import { clean, isLocalAddress, mayPopUp } from './page-text.ts';
import { blackOut } from './picture.ts';
import { createSecrets } from './secrets.ts';
import { parseScreens, writeScreens } from './stored.ts';

function access(isAwake = true) {
  const ports: AccessPorts = {
    isClosed: () => false,
    isAwake: () => isAwake,
    async wake() {
      isAwake = true;
    },
    handedBack: async () => {},
    used() {},
    changed() {},
  };
  return createAccess(ports);
}
const ADA = { device: 'here', client: 'window' };

it('gives the screen to one run after the other, with all that each has asked for', async () => {
  const { lease, leasedBy, close } = access();
  const [first, again] = [await lease('a', 0), await lease('a', 0)];
  // Run b asks twice, with c in between. Both of its requests are granted together, ahead of c.
  const waiting = [lease('b', 999), lease('c', 999), lease('b', 999)];
  await expect(lease('d', 0)).rejects.toThrow('屏幕忙');
  first();
  // A second call of the same release counts for nothing: run a still has its other lease.
  first();
  expect(leasedBy()).toBe('a');
  again();
  const [one, , other] = [await waiting[0]!, 0, await waiting[2]!];
  one();
  expect(leasedBy()).toBe('b');
  other();
  expect(leasedBy()).toBe('c');
  // Run c never lets go, so this request is still waiting when the screen closes.
  const late = lease('e', 999);
  close(true);
  await expect(late).rejects.toThrow('已经关了');
});

it('lets a person in after the bot’s step, and the bot on after the person', async () => {
  const { act, take, release, holder } = access();
  const order: string[] = [];
  const step = act(() => sleep(50).then(() => order.push('step')));
  // Lets the step begin before the person asks, so that the take has something to wait for.
  await sleep(1);
  const taken = take(ADA).then(() => order.push('taken'));
  const next = act(async () => order.push('next'));
  // With true as its second argument, act rejects at once where the call above waits for the
  // person to finish.
  await expect(act(async () => {}, true)).rejects.toThrow('有人接管');
  await Promise.all([step, taken]);
  expect(holder()).toEqual(ADA);
  await sleep(10);
  await release();
  await next;
  expect(order).toEqual(['step', 'taken', 'next']);
  await expect(access(false).act(async () => {}, true)).rejects.toThrow('睡着了');
});

it('sends a slow page only where the pointer is now, and all turns of the wheel at once', async () => {
  const sent: unknown[] = [];
  // Stays open while the events are added, so the first text is under way and the others pile up
  // in the queue.
  const answer = Promise.withResolvers<void>();
  const keep = async (event: unknown) => {
    sent.push(event);
    await answer.promise;
  };
  const queue = createInputQueue<string>({
    pageOf: (_, client) => (client === 'ada' ? { mouse: keep, keyEvent: keep, text: keep } : undefined),
    log() {},
  });
  const add = (event: ScreenInput, client = 'ada') => queue.add('tab', client, event);
  add({ t: 'text', text: 'a' });
  // There is no page for this client, so the text is dropped when its turn comes.
  add({ t: 'text', text: 'other' }, 'bob');
  for (const x of [0.1, 0.2, 0.33333]) add({ t: 'mouse', kind: 'move', x, y: -0.2 });
  for (const dy of [100, 50, -30]) add({ t: 'mouse', kind: 'wheel', x: 1.5, y: 0, dy });
  answer.resolve();
  await sleep(1);
  // The last move wins: 0.33333 of 1280 is 426.66, and -0.2 is held to 0. The turns add up to 100
  // + 50 - 30 = 120, and dx is 0 because merging counts a missing value as 0.
  expect(sent).toEqual(['a', { kind: 'move', x: 426.66, y: 0 }, { kind: 'wheel', x: 1280, y: 0, dx: 0, dy: 120 }]);
  expect(mouseOnPage({ kind: 'down', x: 0, y: 0, clicks: 7, dy: 9000 })).toMatchObject({ clicks: 3, dy: 5000 });
});

it('takes back from its file only what it could have written', () => {
  const tab = (id: string, url = 'https://a.com/') => ({ id, url, title: 'A\u200bB' });
  const tabs = [tab('t7'), tab('x1'), tab('t2', 'file:///etc/passwd'), tab('t3', `https://a.com/${'x'.repeat(8000)}`)];
  const text = JSON.stringify({ screens: { bot: { tabs, next: 3, active: 't3', holder: ADA }, odd: 5, none: {} } });
  // Of the tabs only t7 passes: x1 is no tab name, t2 is no web address and t3 is longer than 8000
  // characters. So next rises from 3 to 7, and active falls back from t3 to t7.
  const screens = parseScreens(text);
  expect([...screens.keys()]).toEqual(['bot', 'none']);
  const bot = { tabs: [{ id: 't7', url: 'https://a.com/', title: 'A B' }], next: 7, active: 't7', holder: ADA };
  expect(screens.get('bot')).toEqual(bot);
  expect(parseScreens(writeScreens(screens)).get('bot')).toEqual(bot);
  expect(parseScreens('{"screens":[').size).toBe(0);
});

it('stops pages that download without end, and says so once', () => {
  let now = 0;
  const quota = createQuota(() => now);
  const running = [quota.begin(), quota.begin()];
  expect([quota.refusal(), quota.refusal()]).toEqual([
    { limit: 'busy', isNews: true },
    { limit: 'busy', isNews: false },
  ]);
  // One download of just over half a gibibyte may go on, but the second brings the total to 2 **
  // 30 + 2 bytes and is stopped.
  expect(running.map((one) => one.received(2 ** 29 + 1))).toEqual([true, false]);
  for (const one of running) one.end();
  expect(quota.refusal()?.limit).toBe('day');
  now += 25 * 3_600_000;
  expect(quota.refusal()).toBeUndefined();
  for (let n = 0; n < 20; n++) quota.begin().end();
  expect(quota.refusal()?.limit).toBe('hour');
});

it.each([
  ['..\\a:b', '_a_b'],
  ['../../x', '_.._x'],
  ['. .', 'download'],
])('saves %j as %s', (suggested, name) => expect(safeName(suggested)).toBe(name));

it('lets pages lead to the public network only', () => {
  const open = ['', 'about:blank', 'https://a.com/'];
  // Names such as router are refused without a lookup, and 127.1 is a short form of 127.0.0.1.
  const shut = ['http://127.1/', 'https://[::1]/', 'http://router/', 'file:///a', 'http://10.0.0.1.nip.io/', 'odd'];
  expect([...open, ...shut].filter(mayPopUp)).toEqual(open);
  expect(['wss://192.168.0.1/', 'data:,x', 'wss://a.com/'].map(isLocalAddress)).toEqual([true, false, false]);
});

it('quotes pages in one line that can’t pass for ours, and never a secret', () => {
  expect(clean(' ⟦a⟧\u200b\n\u202eb ')).toBe('[a] b');
  expect(clean('x'.repeat(301), 300)).toBe(`${'x'.repeat(300)}…`);
  const { add, hide } = createSecrets();
  add('pä ss&');
  add('it');
  // Longer forms are replaced first, or the HTML form would leave 'amp;' behind. 'it' is too short
  // to be kept, and p&auml; is not among the forms.
  expect(hide('it is pä ss& or ?p=p%C3%A4%20ss%26 or p=p%C3%A4+ss%26 or p&auml; or pä ss&amp;')).toBe(
    'it is ••• or ?p=••• or p=••• or p&auml; or •••',
  );
  // Three characters long, so it is kept, but its trimmed form 'a' is too short and must not blot
  // out ordinary text.
  add('a  ');
  expect(hide('a cat')).toBe('a cat');
});

it('paints exactly the boxes black, with a margin', () => {
  const bitmap = { data: new Uint8Array(80_000).fill(255), width: 200, height: 100 };
  blackOut(bitmap, {
    w: 100,
    h: 50,
    rects: [
      [10, 10, 20, 5],
      [95, 45, 50, 50],
      [-30, -30, 10, 10],
    ],
  });
  // Two bitmap pixels make one CSS pixel. With its margin of 3 the first box covers columns 14 to
  // 65 and rows 14 to 35, the second is cut off at the edge, and the third lies wholly outside.
  const isBlack = (x: number, y: number) => bitmap.data[(y * 200 + x) * 4] === 0;
  expect(
    [
      [14, 14],
      [65, 35],
      [199, 99],
    ].every(([x, y]) => isBlack(x!, y!)),
  ).toBe(true);
  expect(
    [
      [13, 14],
      [66, 20],
      [30, 36],
      [0, 0],
    ].some(([x, y]) => isBlack(x!, y!)),
  ).toBe(false);
  expect(() => blackOut(bitmap, { w: 0, h: 0, rects: [[0, 0, 1, 1]] })).toThrow('no viewport');
});
