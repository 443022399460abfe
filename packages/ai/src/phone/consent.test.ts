import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it, vi } from 'vitest';
import {
  createPhoneRunner,
  type PhoneEl,
  type PhoneLevel,
  type PhoneNative,
  type PhoneRoute,
  type PhoneToolOptions,
} from './index.ts';

beforeEach(() => setLang('en'));

const user: PhoneEl = { i: 1, text: 'User', b: [0, 0, 100, 20], f: 'ec' };
const password: PhoneEl = { i: 2, b: [0, 30, 100, 50], f: 'ecp' };
const next: PhoneEl = { i: 3, text: 'Details', b: [0, 60, 100, 80], f: 'c' };

/** A phone whose screen shows `screens` one after another, a step each. */
async function setUp(level: PhoneLevel, ...screens: PhoneEl[][]) {
  let at = 0;
  const reading = () => ({ app: 'a.shop', gen: at + 1, elements: screens[Math.min(at, screens.length - 1)]! });
  const acted = vi.fn(async () => {
    at++;
    return { ...reading(), steps: [{ ok: true, effect: 'big' }] };
  });
  const cancel = vi.fn(async () => {});
  const native = {
    ensure: async () => ({ ok: true, display: 1 }),
    prepare: async () => ({ w: 1000, h: 1000 }),
    apps: async () => [{ pkg: 'a.shop', name: 'Shop' }],
    launch: async () => reading(),
    observe: async () => reading(),
    act: acted,
    interrupt: async () => {},
    cancel,
  } as unknown as PhoneNative;
  const denied = vi.fn<PhoneToolOptions['denied']>();
  const ask = vi.fn<PhoneToolOptions['ask']>(async () => 'allow');
  const routes: PhoneRoute[] = [];
  const store = { load: async () => ({ on: true, routes }), save: vi.fn(), remove: vi.fn() };
  const runner = createPhoneRunner(native, { routes: store });
  const tools = runner.tools({
    ...{ sid: 'chat', denied, level: () => level, bypass: () => level === 'pay', canSee: () => false },
    ...{ ask, choose: async () => null },
  });
  const run = async (name: string, args: object) => {
    const { content } = await tools.find((tool) => tool.name === name)!.execute('call', args);
    return content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
  };
  await run('phone_launch', { app: 'Shop' });
  return {
    ...{ acted, ask, denied, cancel, runner, routes, store },
    show: (elements: PhoneEl[]) => void screens.splice(at, 1, elements),
    act: (...steps: object[]) => run('phone_act', { snapshot_id: 1, steps }),
  };
}

const type = { action: 'type', text: 'hunter2' };
const focused = { ...password, f: 'ecpf' };

it.each<[string, PhoneEl[], object[]]>([
  ['has the focus', [user, focused], [type]],
  ['has no name and lies at the point', [user, password], [{ ...type, at: [50, 40] }]],
  ['is tapped first', [user, password], [{ action: 'tap', ref: 'e1' }, type]],
])('types nothing into a password field that %s', async (_, screen, steps) => {
  const { acted, act } = await setUp('pay', screen);
  await expect(act(...steps)).rejects.toThrow('Passwords are for the user');
  expect(acted).not.toHaveBeenCalled();
});

it('types nothing into a password field that an earlier step has led to', async () => {
  const { acted, act } = await setUp('pay', [next], [user, focused]);
  expect(await act({ action: 'tap', target: 'Details' }, type)).toContain('Passwords are for the user');
  expect(acted).toHaveBeenCalledTimes(1);
});

it('tells nothing of a program for passwords and codes that a step has led into', async () => {
  const { acted, act } = await setUp('pay', [next]);
  const codes = { app: 'com.x8bit.bitwarden', gen: 2, elements: [{ ...next, text: '482 913' }], jpeg: 'PICTURE' };
  acted.mockImplementationOnce(async () => ({ ...codes, steps: [{ ok: true, effect: 'big' }] }));
  const shown = await act({ action: 'tap', target: 'Details' });
  expect(shown).toContain('Details');
  expect(shown).not.toMatch(/482|screenshot was taken/);
});

it('goes no further than the step during which a rule or plan mode came to forbid it', async () => {
  const { acted, denied, act } = await setUp('pay', [next, user]);
  acted.mockImplementationOnce(async () => {
    denied.mockImplementation(() => {
      throw new Error('plan mode');
    });
    return { app: 'a.shop', gen: 2, elements: [next, user], steps: [{ ok: true, effect: 'big' }] };
  });
  expect(await act({ action: 'tap', target: 'Details' }, { action: 'tap', target: 'Details' })).toContain('plan mode');
  expect(acted).toHaveBeenCalledTimes(1);
});

const heading = (text: string): PhoneEl => ({ i: 4, text, b: [0, 10, 900, 60] });
const messages: PhoneEl[] = [
  { i: 9, b: [0, 60, 900, 900], f: 's' },
  { i: 10, text: 'Hello', b: [0, 60, 900, 90] },
];
const field: PhoneEl = { i: 5, label: 'Message', b: [0, 900, 800, 950], f: 'ce' };
const send: PhoneEl = { i: 6, text: 'Send', b: [800, 900, 900, 950], f: 'c' };
const total: PhoneEl = { i: 7, text: 'Total $39.00', b: [0, 500, 900, 550] };
const pay: PhoneEl = { i: 8, text: 'Pay now', b: [0, 900, 900, 950], f: 'c' };

it('tells the reason of a refusal with the refusal', async () => {
  const { acted, act, ask } = await setUp('all', [total, pay]);
  ask.mockResolvedValue({ reason: 'Too dear' });
  await expect(act({ action: 'tap', target: 'Pay now' })).rejects.toThrow(/denied this operation\n.*"Too dear"/);
  expect(acted).not.toHaveBeenCalled();
});

it('shows whom a message goes to, all of it, and what a payment costs', async () => {
  const message = `${'We meet at noon. '.repeat(20)}Bring the keys`;
  const chat = await setUp('all', [heading('Ada'), ...messages, field, send]);
  await chat.act({ action: 'type', target: 'Message', text: message }, { action: 'tap', target: 'Send' });
  expect(chat.ask.mock.lastCall![0].detail).toMatch(
    /^This sends something off\.\nAt the top of the screen: Ada\n[\s\S]*Bring the keys/,
  );

  const shop = await setUp('all', [heading('Your order'), total, pay]);
  await shop.act({ action: 'tap', target: 'Pay now' });
  expect(shop.ask.mock.lastCall![0].detail).toContain('Your order\nAmounts on the screen: Total $39.00');

  // The screen that is open now says nothing of the one that a step leads to.
  const list = await setUp('all', [heading('Ada'), next, send], [heading('Details'), send]);
  await list.act({ action: 'tap', target: 'Details' }, { action: 'tap', target: 'Send' });
  for (const [{ detail }] of list.ask.mock.calls) expect(detail).not.toContain('screen: Ada');
});

const bar = (text: string): PhoneEl => ({ i: 11, text, b: [0, 10, 900, 60] });
const message = (i: number, text: string): PhoneEl => ({ i, text, b: [0, 800 + i, 900, 850 + i] });
const chat = [{ i: 20, b: [0, 60, 900, 890], f: 's' } as PhoneEl, field, send];
const remove: PhoneEl = { i: 12, text: 'Delete', b: [700, 300, 900, 350], f: 'c' };
const row = (text: string): PhoneEl => ({ i: 13, text, b: [0, 300, 600, 350] });
const left = (text: string): PhoneEl => ({ i: 14, text, b: [0, 200, 900, 250] });

it.each<[string, boolean, PhoneEl[], PhoneEl[], string]>([
  ['another price', false, [total, pay], [{ ...total, text: 'Total $390.00' }, pay], 'Pay now'],
  ['somebody else to pay', false, [left('To Ada'), total, pay], [left('To Bob'), total, pay], 'Pay now'],
  ['less time to pay', true, [left('1:00 left'), total, pay], [left('0:59 left'), total, pay], 'Pay now'],
  ['fewer seconds to pay', true, [left('59 s left'), total, pay], [left('57 s left'), total, pay], 'Pay now'],
  ['fewer minutes to pay', true, [left('还剩 15 分钟'), total, pay], [left('还剩 14 分钟'), total, pay], 'Pay now'],
  ['more hours to pay for', false, [left('Parking: 1 h'), total, pay], [left('Parking: 2 h'), total, pay], 'Pay now'],
  ['another time', false, [left('Train at 14:30'), total, pay], [left('Train at 15:30'), total, pay], 'Pay now'],
  ['a later time', false, [{ ...remove, text: 'Delete 14:30' }], [{ ...remove, text: 'Delete 14:31' }], 'Delete'],
  ['another chat', false, [bar('Ada'), ...chat], [bar('Bob'), ...chat], 'Send'],
  ['another text', false, [...chat, { ...field, text: 'Yes' }], [...chat, { ...field, text: 'No' }], 'Send'],
  ['a new message', true, [...chat, message(1, 'Hi')], [...chat, message(0, 'Hi'), message(2, 'There?')], 'Send'],
  ['another row', false, [row('Old notes'), remove], [row('Diary'), remove], 'Delete'],
])('presses what was allowed: %s beside it by then: %s', async (_, isPressed, before, after, target) => {
  const { acted, ask, show, act } = await setUp('all', before);
  ask.mockImplementation(async ({ allLabel }) => {
    if (allLabel === null) show(after);
    return 'allow';
  });
  const told = await act({ action: 'tap', target }).catch((error: Error) => error.message);
  expect(acted).toHaveBeenCalledTimes(isPressed ? 1 : 0);
  if (!isPressed) expect(told).toContain('nothing was done');
});

it.each([
  ['Skip 4', 'Skip 3', 'Skip', 1],
  ['Ada', 'Ada Lovelace', 'Ada', 0],
  ['Room 4', 'Room 42', 'Room 4', 0],
  ['Send again (29s)', 'Send again (27s)', 'Send again', 1],
])('taps by a text what the model saw: "%s" is called "%s" by then', async (before, after, target, times) => {
  const { acted, show, act } = await setUp('pay', [row(before)]);
  show([row(after)]);
  await act({ action: 'tap', target }).catch(() => {});
  expect(acted).toHaveBeenCalledTimes(times);
});

it('tells which of several equal buttons would be pressed, and all amounts', async () => {
  const prices = [1, 2, 3, 4, 5].map((price): PhoneEl => ({ i: 20 + price, text: `$${price}`, b: [0, 300, 90, 320] }));
  const twin: PhoneEl = { ...remove, i: 30, b: [0, 600, 100, 620] };
  const deletes = await setUp('all', [remove, twin]);
  await deletes.act({ action: 'tap', ref: 'e1' });
  expect(deletes.ask.mock.lastCall![0].detail).toContain('There are 2 buttons with this name, and this is number 2');
  const buys = await setUp('all', [...prices, pay]);
  await buys.act({ action: 'tap', target: 'Pay now' });
  expect(buys.ask.mock.lastCall![0].detail).toContain('$5 · $4 · $3 · $2 · $1');
});

it('asks again for a price that an earlier step has changed', async () => {
  const { acted, ask, act } = await setUp(
    'pay',
    [field, total, pay],
    [field, { ...total, text: 'Total $390.00' }, pay],
  );
  await act({ action: 'type', target: 'Message', text: 'x' }, { action: 'tap', target: 'Pay now' });
  expect(ask.mock.calls.map(([{ detail }]) => /\$[\d.]+/.exec(detail)?.[0])).toEqual(['$39.00', '$390.00']);
  expect(acted).toHaveBeenCalledTimes(2);
});

it('leaves a learned road as soon as the user speaks, and does not blame the road', async () => {
  const { acted, runner, routes, store } = await setUp('pay', [next]);
  const steps = [1, 2, 3].map(() => ({ action: 'tap' as const, target: 'Details' }));
  routes.push({ id: 'r', app: 'a.shop', asks: ['show it'], steps, hits: 1, fails: 1, used: 0, at: 0 });
  acted.mockImplementationOnce(async () => {
    runner.poke('chat');
    return { app: 'a.shop', gen: 1, elements: [next], steps: [{ ok: true, effect: 'big' }] };
  });
  const replayed = await runner.replay('chat', 'show it');
  expect(acted).toHaveBeenCalledTimes(1);
  expect(replayed).toMatchObject({ mode: 'handback', done: 1 });
  expect(replayed?.note).toContain('The user has said something new');
  await runner.learn('chat', 'show it', { ok: false, answer: '', first: false });
  expect(store.remove).not.toHaveBeenCalled();
});

const road = (ask: string, target: string): PhoneRoute => ({
  ...{ id: 'r', app: 'a.shop', asks: [ask], hits: 1, fails: 0, used: 0, at: 0 },
  steps: [{ action: 'tap', target }],
});

it('goes no learned road to somebody whose name only begins like the one in the request', async () => {
  const { acted, runner, routes } = await setUp('pay', [row('Ada Lovelace')]);
  routes.push(road('write to {v0}', '{v0}'));
  expect(await runner.replay('chat', 'write to Ada')).toMatchObject({ mode: 'handback', done: 0 });
  expect(acted).not.toHaveBeenCalled();
  expect(await runner.replay('chat', 'write to Ada Lovelace')).toMatchObject({ mode: 'done' });
});

it('names the button that a shorter text has found, and goes no learned road over it', async () => {
  const { acted, ask, runner, routes, act } = await setUp('all', [{ ...remove, text: 'Delete all' }]);
  routes.push(road('clean up', 'Delete'));
  await runner.replay('chat', 'clean up');
  expect(acted).not.toHaveBeenCalled();
  await act({ action: 'tap', target: 'Delete' });
  expect(ask.mock.lastCall![0].detail).toContain('「Delete」 (by text): 「Delete all」');
});

it('tells what may have been done on a learned road that the user has stopped', async () => {
  const { acted, runner, routes } = await setUp('pay', [next]);
  routes.push(road('show it', 'Details'));
  const stop = new AbortController();
  acted.mockImplementationOnce(() => {
    stop.abort();
    return new Promise(() => {});
  });
  const replayed = await runner.replay('chat', 'show it', { signal: stop.signal });
  expect(replayed?.note).toContain('may or may not have been done');
});

it('calls off what a phone has not answered in time, before it wakes and does it', async () => {
  const { acted, cancel, act } = await setUp('pay', [next]);
  acted.mockRejectedValueOnce(new Error('device timeout'));
  await expect(act({ action: 'tap', target: 'Details' })).rejects.toThrow('may or may not have been done');
  expect(cancel).toHaveBeenCalledTimes(1);
});
