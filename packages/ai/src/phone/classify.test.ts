import { expect, it } from 'vitest';
import { callDetail } from '../bots/cards/index.ts';
import { classifyPhoneAction, type PhoneFacts } from './classify.ts';
import type { PhoneEl } from './native.ts';

const button = (i: number, text: string, f = 'c'): PhoneEl => ({ i, text, b: [0, i * 50, 300, i * 50 + 40], f });

function phoneWith(elements: PhoneEl[], app = 'test.shop', appName = 'Shop'): PhoneFacts {
  const snap = { app, appName, gen: 4, elements, screen: { width: 360, height: 760 } };
  return { name: 'Pixel', snap: (gen) => (gen === 4 ? snap : null), appName: () => appName };
}

const ELEMENTS = [
  button(0, '茶杯'),
  button(1, '发送'),
  button(2, '立即付款'),
  button(3, '密码', 'ep'),
  button(4, '备注', 'e'),
];
const act = (steps: object[], facts = phoneWith(ELEMENTS), snapshot_id: unknown = 4) =>
  classifyPhoneAction('phone_act', { snapshot_id, steps }, facts);

it.each([
  ['a plain tap', [{ action: 'tap', ref: 'e0' }], 'desktop_interact', 'medium'],
  [
    'sending',
    [
      { action: 'tap', ref: 'e0' },
      { action: 'tap', target: '发送' },
    ],
    'desktop_commit',
    'high',
  ],
  [
    'paying',
    [
      { action: 'tap', ref: 'e1' },
      { action: 'tap', ref: 'e2' },
    ],
    'payment',
    'floor',
  ],
  [
    'a password, whatever else',
    [
      { action: 'tap', ref: 'e2' },
      { action: 'type', ref: 'e3', text: 'x' },
    ],
    'secret',
    'floor',
  ],
  ['a point that nothing tells of', [{ action: 'tap', at: [500, 900] }], 'desktop_commit', 'high'],
])('judges %s', (_, steps, effect, risk) => expect(act(steps)).toMatchObject({ effect, risk }));

it('tells the owner to whom a message goes, and what it says', () => {
  const heading: PhoneEl = { i: 8, text: '妈妈', b: [0, 10, 300, 50] };
  const screen = [heading, { ...button(12, '晚安', 'e') }, button(14, '发送')];
  const action = act([{ action: 'tap', target: '发送' }], phoneWith(screen));
  expect(callDetail(action, { steps: [{}] })).toBe(
    'Shop\n1. 点 「发送」（按字找）\n这会把内容发出去。\n屏幕最上面：妈妈\n写着：「晚安」',
  );
  expect(act([{ action: 'tap', target: '妈妈' }], phoneWith(screen)).about).toBeUndefined();
});

it('lets a chat allow an app, but nothing that it could not know', () => {
  expect(act([{ action: 'tap', ref: 'e0' }])).toMatchObject({
    grantKey: 'phone:shop',
    leavesComputer: false,
    target: { app: 'Shop', appId: 'test.shop', element: 'Shop · 点 「茶杯」' },
  });
  expect(act([{ action: 'type', ref: 'e4', text: 'x' }])).toMatchObject({ leavesComputer: true, taintSensitive: true });
  expect(act([{ action: 'tap', ref: 'e0' }], undefined, 3)).toMatchObject({ risk: 'high', target: { app: 'phone' } });
  expect(act([], undefined, 'x').refusal).toBeTruthy();
  expect(
    act([{ action: 'tap', ref: 'e0' }], phoneWith(ELEMENTS, 'com.x8bit.bitwarden', 'Bitwarden')).refusal,
  ).toBeTruthy();
});

it('is allowed on one phone only', () => {
  const keys = ['remote:a', 'remote:b'].flatMap((device) => {
    const facts = { ...phoneWith(ELEMENTS), device };
    const launch = classifyPhoneAction('phone_launch', { app: 'Shop' }, facts);
    return [act([{ action: 'tap', ref: 'e0' }], facts), launch, classifyPhoneAction('phone_observe', {}, facts)];
  });
  expect(new Set(keys.map(({ grantKey }) => grantKey)).size).toBe(4);
});

it('no longer holds once the button has become another one', () => {
  const step = [{ action: 'tap', ref: 'e0' }];
  const changed = phoneWith([button(0, '订单'), ...ELEMENTS.slice(1)]);
  expect(act(step).key).toBe(act(step).key);
  expect(act(step, changed).key).not.toBe(act(step).key);
});

it.each([
  ['phone_share', { app: '信使', text: 'hi' }, { risk: 'medium', leavesComputer: true, grantKey: 'phone:信使' }],
  [
    'phone_clock',
    { kind: 'timer', seconds: 'soon' },
    { family: 'phone:clock', target: { element: '时钟 · 计时器 0s' } },
  ],
  ['phone_clock', { kind: 'party' }, { risk: 'floor' }],
  ['phone_apps', {}, { effect: 'desktop_view', risk: 'low' }],
])('judges %s with %o', (tool, input, expected) =>
  expect(classifyPhoneAction(tool, input, phoneWith([]))).toMatchObject(expected),
);
