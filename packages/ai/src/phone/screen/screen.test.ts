/*
 * Pins down how a phone screen's elements become lines for the model, how an element is found by
 * its text, how risky a step is judged to be, and how the text of several screens is joined. Small
 * builders make elements and snapshots by hand, so no phone is needed and a case names just the
 * fields that matter to it. Most groups are tables in which a row holds the input and the result
 * it must give. The risk tables squeeze the verdict into one word first, so that a row stays
 * readable.
 */
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, describe, expect, it } from 'vitest';
import type { PhoneEl, PhoneSnap, PhoneStep } from '../native.ts';
import {
  describePhoneStep,
  findElementByText,
  isBlindScreen,
  joinScrolledLines,
  mostlyEmptyBand,
  NO_REFS,
  phoneElementLines,
  phoneSnapDiff,
  phoneStepRisk,
  phoneTextLines,
  phoneUiText,
  renumberRefs,
  sameLine,
  sameScreenLines,
  typeTargetOf,
} from './index.ts';

/**
 * The pixel size behind the scaled positions: a top edge of 240 on a height of 2400 comes out as
 * 100 on the scale that ends at 999.
 */
const screen = { width: 1080, height: 2400 };
/**
 * Boxes are left, top, right, bottom in pixels. This one spans the full width, so `at(1000)` is
 * `[0, 1000, 1080, 1100]`.
 */
const at = (y: number, height = 100): PhoneEl['b'] => [0, y, 1080, y + height];
/**
 * Without a `b` of their own, elements all lie on the same strip at the top and overlap. Cases
 * about neighbours or children therefore have to place them.
 */
const element = (fields: Partial<PhoneEl>): PhoneEl => ({ i: 0, b: at(0), ...fields });
const button = (text: string, fields: Partial<PhoneEl> = {}) => element({ text, f: 'c', ...fields });
const snap = (elements: PhoneEl[], app: string | null = 'a.b'): PhoneSnap => ({ app, gen: 7, elements });
/**
 * Rows of 100 pixels, of which the first `changed` ones read "new" instead of "line":
 * `numbered(30, 1)` differs from `numbered(30)` in row 0 alone.
 */
const numbered = (count: number, changed = 0) =>
  snap(
    Array.from({ length: count }, (_, i) => element({ text: `${i < changed ? 'new' : 'line'} ${i}`, b: at(i * 100) })),
  );

// The expected wording below is English, so the language is set before each test instead of being
// left to a default.
beforeEach(() => setLang('en'));

describe('a reading', () => {
  it.each<[PhoneEl, string[]]>([
    [
      element({ i: 12, cls: 'android.widget.Button', text: '发送', f: 'c' }),
      ['e12 android.widget.Button 「发送」 [tap]'],
    ],
    [element({ text: 'a\n b' }), ['· a b']],
    [element({}), []],
    [element({ i: 1, id: 'x:id/pin', f: 'p' }), ['e1 #x:id/pin [password]']],
    [element({ i: 3, cls: 'List', f: 's', b: [0, 240, 1080, 2160] }), ['e3 List [scroll] @0,100,999,899']],
    [button('Buy', { i: 2, desc: 'Buy it now' }), ['e2 「Buy」 [tap] (Buy it now)']],
  ])('shows %j as %j', (one, lines) => expect(phoneElementLines([one], screen)).toEqual(lines));

  // 300 elements give 301 lines, one more than there are elements. With 301, the list ends at
  // index 299, the 300th element, and a line counts the rest.
  it('lists 300 elements, and says how many more there are', () => {
    expect(phoneUiText(numbered(300)).split('\n')).toHaveLength(301);
    expect(phoneUiText(numbered(301))).toMatch(/line 299\n…1 more not listed/);
  });

  // One new row out of 30 is worth a diff. Eight out of 30, or another app in front, give null, on
  // which a caller has to fall back to the whole screen.
  it('tells only what has changed while that is little, and of the same app', () => {
    const before = numbered(30);
    expect(phoneSnapDiff(before, numbered(30, 1))).toMatch(/29 lines.*\nNew or changed:\n· new 0\nGone:\n· line 0$/);
    expect(phoneSnapDiff(before, numbered(30, 8))).toBeNull();
    expect(phoneSnapDiff(before, { ...numbered(30), app: 'c.d' })).toBeNull();
  });

  // The phone's own numbers 5, 6, 7 become 0, 1, 2. In the next reading the A in its old place
  // keeps 0, while B has moved down by 50 pixels and gets 3: neither 1 nor 2 is handed out again,
  // so an old ref can't end up on another element.
  it('keeps the ref of what stays, and gives no ref twice', () => {
    const first = renumberRefs(NO_REFS, snap([button('A', { i: 5 }), button('A', { i: 6 }), button('B', { i: 7 })]));
    expect(first.snap.elements.map(({ i }) => i)).toEqual([0, 1, 2]);
    const second = renumberRefs(first.table, snap([button('B', { i: 1, b: at(50) }), button('A', { i: 2 })]));
    expect(second.snap.elements.map(({ i }) => i)).toEqual([3, 0]);
    // The table leads from a ref back to the phone's number in the latest reading, where A came as
    // 2.
    expect(second.table.indexes.get(0)).toBe(2);
  });

  // Three texts are too few to work with and four are enough, unless a view without any text of
  // its own covers most of the screen, here 1900 of 2400 pixels.
  it('knows one that can only be looked at', () => {
    const texts = ['a', 'b', 'c', 'd'].map((text) => element({ text }));
    const painted = element({ cls: 'FlutterView', b: at(500, 1900) });
    expect(
      [texts.slice(1), texts, [...texts, painted]].map((elements) => isBlindScreen(snap(elements), screen)),
    ).toEqual([true, false, true]);
  });
});

// The columns are the elements, the text sought, whether it is for typing, and the index of the
// element expected. Case and blanks don't count, so "搜 索" finds "搜索", but two equal matches give
// null rather than the first.
it.each<[string, PhoneEl[], string, boolean, number | null]>([
  ['never guesses between two', [button('发送'), button('发送')], '发送', false, null],
  ['prefers what can be pressed', [element({ text: 'Mail' }), button('Mail')], 'mail', false, 1],
  ['finds by the beginning', [button('Send now'), element({ text: 'Resend' })], 'Send', false, 0],
  ['types into the field, not the button', [button('搜索'), element({ label: '搜索', f: 'ce' })], '搜 索', true, 1],
  ['finds nothing for nothing', [button('a')], ' ', false, null],
])('%s', (_, elements, text, typing, found) =>
  expect(findElementByText(elements, text, typing)).toBe(found === null ? null : elements[found]),
);

// `price` and `heading` together make a screen that asks for money; the heading alone does not.
// Several rows below repeat one button with and without them, which shows that the verdict comes
// from the surroundings and not from the word.
describe('what a step would do', () => {
  const price = element({ text: '合计 ¥39.00', b: at(1000) });
  const heading = element({ text: '确认订单', b: at(1200) });
  const icon = element({ f: 'c', b: [0, 0, 100, 100] });
  const tap: PhoneStep = { action: 'tap' };
  type Kind = 'pay' | 'security' | 'risky' | 'normal';
  // Payment outranks security, and both outrank the plain risk, so a row that expects "risky" also
  // proves that neither of the other two was set.
  const kindOf = ({ risk, pay, security }: ReturnType<typeof phoneStepRisk>): Kind =>
    pay ? 'pay' : security ? 'security' : risk;

  // The columns are the step, the element it hits or null, the other elements on the screen, and
  // the verdict. A gesture counts by what it amounts to: a swipe from `[5, 5]` to `[5, 9]` hardly
  // moves and is judged as a tap, and typing at a point presses whatever lies there.
  it.each<[string, PhoneStep, PhoneEl | null, PhoneEl[], Kind]>([
    ['a button that sends', tap, button('发送'), [], 'risky'],
    ['a button that pays', tap, button('立即支付'), [], 'pay'],
    ['one of a security setting', tap, button('修改密码'), [], 'security'],
    ['one that only leads back from there', tap, button('返回'), [price, heading], 'normal'],
    ['a word in no list beside a sum', tap, button('就这样'), [price, heading], 'pay'],
    ['the same word elsewhere, though something is sold', tap, button('就这样'), [heading], 'normal'],
    ['a target of which nothing is known', { action: 'tap', target: '付 款' }, null, [], 'pay'],
    ['a description that the text hides', tap, button('取消', { desc: 'Pay now' }), [], 'pay'],
    ['an invisible character', tap, button('付\u200b款'), [], 'pay'],
    ['blanks between the letters', tap, button('付 款'), [], 'pay'],
    [
      'a label in a child',
      tap,
      element({ f: 'c' }),
      [element({ f: 'c' }), element({ text: '付款', b: at(20, 40) })],
      'pay',
    ],
    ['a label beside an icon', tap, icon, [icon, element({ text: '转账', b: [120, 20, 300, 80] })], 'pay'],
    [
      'a text on a button that says more',
      tap,
      element({ text: '39', b: at(20, 20) }),
      [button('', { desc: '付款' })],
      'pay',
    ],
    ['a harmless word where money is asked for', tap, button('继续'), [price, heading], 'pay'],
    ['a nameless button there', tap, icon, [price, heading], 'pay'],
    ['the same word elsewhere', tap, button('继续'), [], 'normal'],
    ['a price as a button', tap, button('$4.99'), [], 'pay'],
    [
      'somebody\'s "好" in a list of chats',
      tap,
      element({ f: 'c' }),
      [
        element({ f: 'c' }),
        element({ text: '李雷', b: at(10, 20) }),
        element({ text: '好', b: at(50, 20) }),
        element({ b: [0, 0, 1080, 2400] }),
      ],
      'normal',
    ],
    [
      'a recognised sentence about paying',
      tap,
      element({ text: '昨天我已经帮你把饭钱付款了，记得还我', f: 'o' }),
      [],
      'normal',
    ],
    ['the same as a button', tap, button('昨天我已经帮你把饭钱付款了，记得还我'), [], 'pay'],
    ['a slider that pays', { action: 'swipe' }, element({ text: '滑动付款' }), [], 'pay'],
    [
      'a swipe that goes nowhere',
      { action: 'swipe', from: [5, 5], to: [5, 9] },
      button('继续'),
      [price, heading],
      'pay',
    ],
    ['a slider that is scrolled', { action: 'scroll', ref: 'e0' }, element({ text: '滑动付款', f: 's' }), [], 'pay'],
    ['text that is typed at a button', { action: 'type', at: [5, 5], text: 'x' }, button('付款'), [], 'pay'],
    ['text for a field', { action: 'type', text: 'x' }, element({ label: '付款说明', f: 'ce' }), [], 'normal'],
    ['a password', { action: 'type', text: 'x' }, element({ f: 'ep' }), [], 'security'],
    ['Enter beside a button that orders', { action: 'enter' }, null, [button('提交订单')], 'pay'],
    ['Enter where nothing is sent', { action: 'enter' }, null, [button('茶杯')], 'normal'],
    ['Enter in a message', { action: 'enter' }, null, [element({ label: 'Message Anna', f: 'ef' })], 'risky'],
    [
      'a nameless button beside one',
      tap,
      icon,
      [element({ label: 'Message', text: 'Hi', f: 'e', b: at(900) })],
      'risky',
    ],
    ['the same beside an empty one', tap, icon, [element({ label: 'Message', f: 'e', b: at(900) })], 'normal'],
  ])('knows %s', (_, step, target, elements, kind) => {
    // A box without text that covers the whole screen is part of every case, as real pages have
    // one. It must not pass for the target's label or its parent button.
    const page = element({ b: [0, 0, 1080, 2400] });
    expect(kindOf(phoneStepRisk(step, target, 'a.b', 'App', null, { elements: [page, ...elements] }))).toBe(kind);
  });

  // Enter on its own names no field, so the verdict hangs on the field that the step before typed
  // into. What the field holds doesn't make it a search box: "search for flights" is still a
  // message, whereas the id `search_box` settles it.
  it.each<[string, PhoneEl | null, Kind]>([
    ['a message', element({ id: 'x:id/message', f: 'e' }), 'risky'],
    ['a message about searching', element({ text: 'search for flights', f: 'ef' }), 'risky'],
    ['an unknown field', null, 'risky'],
    ['words to look for', element({ id: 'x:id/search_box', f: 'e' }), 'normal'],
  ])('asks for Enter in a chat app after %s as %s', (_, field, kind) => {
    const steps: PhoneStep[] = [{ action: 'type', text: 'x' }, { action: 'enter' }];
    // Asks for the target of step 1, the Enter, which has no element itself; the field at index 0
    // is what should be found.
    const target = typeTargetOf(steps, [field, null], 1, []);
    expect(kindOf(phoneStepRisk(steps[1]!, null, 'com.whatsapp', '', target))).toBe(kind);
  });

  // A wait without a time reads as 1000 ms, and a wait with `expect` names the text instead of a
  // time.
  it.each<[PhoneStep, string]>([
    [{ action: 'wait' }, 'Wait 1000 ms'],
    [{ action: 'wait', expect: 'Done' }, 'Wait until "Done" appears'],
    [{ action: 'tap', target: 'Mail' }, 'Tap 「Mail」 (by text)'],
    [{ action: 'scroll' }, 'Scroll the screen (to see what is down)'],
  ])('describes %j as %j', (step, text) => expect(describePhoneStep(step)).toBe(text));
});

// `joined` tells whether an overlap was found. In the second case there is none, yet the lines are
// kept, and scrolling up puts the new ones in front. In the third, a misread "tomorow" still
// counts as overlap and the earlier spelling stays.
describe('texts of several screens', () => {
  it.each([
    ['down', ['a', 'b', 'c'], ['b', 'c', 'd'], ['a', 'b', 'c', 'd'], true],
    ['up', ['c', 'd'], ['a', 'b'], ['a', 'b', 'c', 'd'], false],
    [
      'down',
      ['x', 'We meet tomorrow at noon', 'Fine'],
      ['We meet tomorow at noon', 'Fine', 'y'],
      ['x', 'We meet tomorrow at noon', 'Fine', 'y'],
      true,
    ],
  ] as const)('are joined scrolling %s: %j and %j', (direction, soFar, next, lines, joined) =>
    expect(joinScrolledLines(soFar, next, direction)).toEqual({ lines, joined }),
  );

  // The two messages differ in one digit, less than many a misreading, but a changed number means
  // another line. The screens from 1 to 9 and from 2 to 10 share eight lines and still aren't the
  // same.
  it('never takes another number for a misread one', () => {
    expect(sameLine('Message number 11 of 40', 'Message number 12 of 40')).toBe(false);
    const screenOf = (from: number) => Array.from({ length: 9 }, (_, i) => `Message ${from + i}`);
    expect([sameScreenLines(screenOf(1), screenOf(1)), sameScreenLines(screenOf(1), screenOf(2))]).toEqual([
      true,
      false,
    ]);
  });

  // Rows go by height on the screen and then from left to right, so "Ada" comes before "12:30"
  // although it is listed later.
  it('are read by rows, each once, and from the picture where controls say nothing', () => {
    const recognised = new Set<string>();
    const elements = [
      element({ text: '12:30', b: [600, 13, 700, 40] }),
      element({ text: 'Ada', b: [0, 10, 100, 40] }),
      element({ text: 'Ada 12:30', b: [0, 0, 1080, 60] }),
      element({ text: 'painted', f: 'o', b: at(100) }),
      element({ text: 'typed', f: 'e', b: at(200) }),
    ];
    // The container repeats its children's text and adds nothing. The text in the input field
    // (`e`) is left out, and the recognised one (`o`) is kept and also noted in the set passed in.
    expect(phoneTextLines(elements, { top: 0, bot: 2400 }, recognised)).toEqual(['Ada 12:30', 'painted']);
    expect([...recognised]).toEqual(['painted']);
    // The controls' text ends at 60, a fifth of a band of 300 but more than half of one of 100.
    // The recognised and the typed line further down don't keep the taller band from counting as
    // mostly empty.
    expect(mostlyEmptyBand(elements, { top: 0, bot: 300 })).toBe(true);
    expect(mostlyEmptyBand(elements, { top: 0, bot: 100 })).toBe(false);
  });
});
