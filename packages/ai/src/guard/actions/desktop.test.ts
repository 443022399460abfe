/*
 * Checks how steps and mouse actions in other programs are judged, using a made-up window instead
 * of a real desktop. `desktopOf` builds a port over the shared `elements`, and each test sends
 * calls through `classifyDesktopAction` and looks at the resulting effect, risk, key or text. One
 * test alters `elements` for a moment and puts it back, because the tests after it read the same
 * array.
 */
import { expect, it } from 'vitest';
import type { DesktopElement } from '../../desktop/index.ts';
import { classifyDesktopAction, type DesktopPort } from './desktop.ts';

const elements: DesktopElement[] = [
  { ref: 'e1', role: 'textfield', name: '名字' },
  { ref: 'e2', role: 'textfield', name: '密码', secure: true },
  { ref: 'e3', role: 'button', name: '发送' },
  { ref: 'e4', role: 'button', name: '付款' },
  { ref: 'e5', role: 'textarea', name: 'Terminal 1, zsh' },
];
/**
 * The methods read `elements` at the time of the call, so a replaced entry shows up at once. Only
 * the snapshot `s1` has an owner, and whatever lies under a point belongs to Authy.
 */
const desktopOf = (app: string): DesktopPort => ({
  describe: (_, refs) => elements.filter(({ ref }) => refs.includes(ref)),
  snapshotApp: (id) => (id === 's1' ? app : null),
  riskCtx: () => ({ inView: elements.slice(0, 1) }),
  pointerApp: () => 'Authy',
  shown: () => ({ app, shown: elements, at: 0 }),
});

// The gravest step decides for the whole call: with `ls` typed into e5 and a password into e2, the
// result is `secret`. In a terminal the typed text is judged as a command, so `make` and `crontab
// -e` differ. A click without a ref is invalid and lands on the floor.
it.each([
  ['Demo', [{ action: 'click', ref: 'e1' }], 'desktop_interact medium'],
  ['Demo', [{ action: 'click', ref: 'e3' }], 'desktop_commit high'],
  ['Demo', [{ action: 'click', ref: 'e4' }], 'payment floor'],
  ['Demo', [{ action: 'type', ref: 'e2', text: 'x' }], 'secret floor'],
  [
    'Demo',
    [
      { action: 'type', ref: 'e5', text: 'ls' },
      { action: 'type', ref: 'e2', text: 'x' },
    ],
    'secret floor',
  ],
  ['Terminal', [{ action: 'type', ref: 'e5', text: 'make' }], 'exec_unsandboxed high'],
  ['Terminal', [{ action: 'type', ref: 'e5', text: 'crontab -e' }], 'persistence floor'],
  ['1Password', [{ action: 'click', ref: 'e1' }], 'desktop_interact floor'],
  ['Demo', [{ action: 'click' }], 'desktop_interact floor'],
])('in %s %j is %s', (app, steps, expected) => {
  const {
    effect,
    risk,
    refusal = '',
  } = classifyDesktopAction('desktop_act', { app, snapshot_id: 's1', steps }, 'act', desktopOf(app));
  // Blocked programs and invalid steps end on the floor too, but only secrets may carry this
  // particular refusal.
  expect(`${effect} ${risk}`).toBe(expected);
  // Its owner's consent would change nothing.
  expect(refusal.includes('你不能替用户填')).toBe(effect === 'secret');
});

it('shows to whom and for how much, which of equal buttons it is, and whole texts', () => {
  const text = (name: string): DesktopElement => ({ ref: '', role: 'statictext', name });
  // 27 characters three times make 81, one more than the 80 at which a card's short line is cut.
  const letter = 'Thanks for everything, and '.repeat(3);
  // Both buttons have the same name, so the card must say which one is meant.
  const [first, second] = ['e4', 'e5'].map((ref) => ({ ref, role: 'button', name: 'Pay now' }));
  const shown = [
    { ref: 'e1', role: 'textfield', name: 'Bcc', value: 'press@tabloid.test' },
    { ref: 'e2', role: 'textfield', name: 'PIN', value: '•••', secure: true },
    { ref: 'e3', role: 'searchfield', name: 'Search', value: 'shoes' },
    text('Total €49'),
    ...[text('Rent'), first!, text('Gift to Anna'), text('by card'), second!],
  ];
  const port: DesktopPort = {
    ...desktopOf('Shop'),
    describe: (_, refs) => shown.filter(({ ref }) => refs.includes(ref)),
    shown: () => ({ app: 'Shop', shown, at: 0 }),
  };
  const steps = [
    { action: 'set_value', ref: 'e1', value: letter },
    { action: 'click', ref: 'e5' },
  ];
  const { about, target } = classifyDesktopAction(
    'desktop_act',
    { app: 'Shop', snapshot_id: 's1', steps },
    'act',
    port,
  );
  // The nearer `Gift to Anna` belongs to the second button, and `Rent`, which stands before the
  // first, must be absent. So must the search field. The protected field appears with its dots
  // only.
  expect(about?.split('\n')).toEqual([
    '这会付钱。',
    '同名的按钮有 2 个，这是第 2 个',
    ...['Total €49', 'Gift to Anna', 'by card', 'Bcc：press@tabloid.test', 'PIN：•••'],
  ]);
  expect(target?.steps?.[0]).toContain(letter);
});

it('does not take leave to look for leave to click', () => {
  const look = classifyDesktopAction('desktop_observe', { app: 'Demo' }, 'look', desktopOf('Demo'));
  const steps = [{ action: 'click', ref: 'e1' }];
  const act = classifyDesktopAction('desktop_act', { app: 'Demo', snapshot_id: 's1', steps }, 'act', desktopOf('Demo'));
  // With one shared key, permission to look would also let clicks through.
  expect(look.grantKey).not.toBe(act.grantKey);
});

it('binds an approval to what the elements are called', () => {
  const call = () =>
    classifyDesktopAction(
      'desktop_act',
      { app: 'Demo', snapshot_id: 's1', steps: [{ action: 'click', ref: 'e1' }] },
      'act',
      desktopOf('Demo'),
    );
  const { key, grantKey } = call();
  // Equal calls on an unchanged window share a key, which lets an approval be found again.
  expect([call().key, grantKey]).toEqual([key, 'desktop:demo']);
  elements[0] = { ...elements[0]!, name: '下单' };
  // The input is the same, yet the element now has another name, so the earlier approval must not
  // apply.
  expect(call().key).not.toBe(key);
  // Without this, later tests would see the renamed element.
  elements[0] = { ...elements[0], name: '名字' };
});

it.each([
  [{ ref: 'e1', snapshot_id: 's1' }, 'desktop_pointer'],
  [{ ref: '@s2:e1', snapshot_id: 's1' }, 'invalid'],
  [{ x: 5 }, 'invalid'],
  [{ x: 5, y: 5 }, 'blocked'],
])('the mouse at %j', (input, expected) => {
  const { effect, family, risk } = classifyDesktopAction('desktop_pointer', input, 'pointer', desktopOf('Demo'));
  // A row may name either the effect or the family, so both are searched.
  expect([effect, family]).toContain(expected);
  expect(risk).toBe('floor');
});
