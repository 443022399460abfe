import { setLang } from '@lumivane/core/i18n';
import { beforeEach, expect, it, vi } from 'vitest';
import { createPhoneRunner, type PhoneEl, type PhoneLevel, type PhoneNative, type PhoneToolOptions } from './index.ts';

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
  const native = {
    ensure: async () => ({ ok: true, display: 1 }),
    prepare: async () => ({ w: 1000, h: 1000 }),
    apps: async () => [{ pkg: 'a.shop', name: 'Shop' }],
    launch: async () => reading(),
    observe: async () => reading(),
    act: acted,
  } as unknown as PhoneNative;
  const denied = vi.fn<PhoneToolOptions['denied']>();
  const ask = vi.fn<PhoneToolOptions['ask']>(async () => 'allow');
  const tools = createPhoneRunner(native).tools({
    ...{ sid: 'chat', denied, level: () => level, bypass: () => level === 'pay', canSee: () => false },
    ...{ ask, choose: async () => null },
  });
  const run = async (name: string, args: object) => {
    const { content } = await tools.find((tool) => tool.name === name)!.execute('call', args);
    return content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
  };
  await run('phone_launch', { app: 'Shop' });
  return { acted, ask, denied, act: (...steps: object[]) => run('phone_act', { snapshot_id: 1, steps }) };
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

it('shows whom a message goes to, all of it, and what a payment costs', async () => {
  const message = `${'We meet at noon. '.repeat(20)}Bring the keys`;
  const chat = await setUp('all', [heading('Ada'), ...messages, field, send]);
  await chat.act({ action: 'type', target: 'Message', text: message }, { action: 'tap', target: 'Send' });
  expect(chat.ask.mock.lastCall![0].detail).toMatch(/^At the top of the screen: Ada\n[\s\S]*Bring the keys/);

  const shop = await setUp('all', [heading('Your order'), total, pay]);
  await shop.act({ action: 'tap', target: 'Pay now' });
  expect(shop.ask.mock.lastCall![0].detail).toContain('Your order\nAmounts on the screen: Total $39.00');

  // The screen that is open now says nothing of the one that a step leads to.
  const list = await setUp('all', [heading('Ada'), next, send], [heading('Details'), send]);
  await list.act({ action: 'tap', target: 'Details' }, { action: 'tap', target: 'Send' });
  for (const [{ detail }] of list.ask.mock.calls) expect(detail).not.toContain('screen: Ada');
});
