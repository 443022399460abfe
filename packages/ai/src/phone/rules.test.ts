/*
 * Exercises the rules by which phone work is judged, with no phone behind them: the guards against
 * fruitless steps, the reading of waits, learned routes and the guides by package. Small builders
 * make elements, snapshots and routes with neutral defaults, and each case sets only what it is
 * about. Many tests are tables of input and expected result. The language is set to English before
 * each test, because notes and errors are compared with English wording.
 */
import { setLang } from '@lumivane/core/i18n';
import { beforeEach, describe, expect, it } from 'vitest';
import {
  bestRoute,
  buildRoute,
  guardNotes,
  matchAsk,
  mergeRoute,
  newGuardState,
  noteActed,
  noteRead,
  noteScreen,
  type PhoneEl,
  type PhoneRecord,
  type PhoneRoute,
  type PhoneStep,
  type PhoneStepResult,
  parseWaitOptions,
  phoneGuide,
  resolveExpectApp,
  routeId,
  routeStepToAct,
  staleTextNote,
  stepTookEffect,
  turnFailedByAnswer,
} from './index.ts';

beforeEach(() => setLang('en'));

/**
 * The index and bounds are the same for all elements made here, so only text and flags tell them
 * apart.
 */
const element = (text: string, f = 'c'): PhoneEl => ({ i: 0, text, b: [0, 0, 9, 9], f });
const snap = (...elements: PhoneEl[]) => ({ app: 'a.chat', gen: 1, elements });
const route = (fields: Partial<PhoneRoute>): PhoneRoute => ({
  id: 'r',
  app: 'a',
  asks: [],
  steps: [],
  hits: 0,
  fails: 0,
  used: 0,
  at: 0,
  ...fields,
});

describe('guards', () => {
  const tap: PhoneStep = { action: 'tap' };
  const idle: PhoneStepResult = { ok: true, effect: 'none' };

  it('warn of fruitless steps, then stop the lane, and start anew after progress', () => {
    const state = newGuardState();
    const act = (result: PhoneStepResult) => {
      // noteActed changes the state in place, so the copy is what lets guardNotes see which
      // counter has moved.
      const before = { ...state };
      noteActed(state, tap, result, false);
      return guardNotes(before, state);
    };
    const notes = Array.from({ length: 9 }, () => act(idle));
    // A note comes at the third, sixth and ninth idle step in a row; the third announces 6 more,
    // and the ninth stops the lane.
    expect(notes.map(({ length }) => length)).toEqual([0, 0, 1, 0, 0, 1, 0, 0, 1]);
    expect(notes[2]![0]).toMatch(/3 steps in a row had no effect.*6 more/);
    expect(state.stopped).toBe('9 steps in a row had no effect');
    // One step that changed something sets the count back to 0.
    act({ ok: true, changed: true });
    expect(state.none).toBe(0);
  });

  it('count readings of the same screen, wherever its texts stand, and not one that only waits', () => {
    const state = newGuardState();
    const [a, b] = [element('a'), element('b')];
    // Swapping a and b is the same screen and gives false, while a changed flag on b, 'cK' for
    // 'c', makes it a new one.
    expect([snap(a, b), snap(b, a), snap(a, element('b', 'cK'))].map((one) => noteRead(state, one))).toEqual([
      true,
      false,
      true,
    ]);
    noteScreen(state, snap());
    // Set by hand to show that neither a wait without effect nor the same screen again moves the
    // count; a screen of another app clears it.
    state.none = 4;
    noteActed(state, { action: 'wait' }, idle, false);
    noteScreen(state, snap());
    expect(state.none).toBe(4);
    noteScreen(state, { ...snap(), app: 'b' });
    expect(state.none).toBe(0);
  });

  it('tell who goes round in circles that nothing new comes', () => {
    const state = newGuardState();
    // The same four lines come five times, and only the fifth time brings a note.
    const notes = Array.from({ length: 5 }, () => staleTextNote(state, 'a', ['one line', 'another', 'third', 'last']));
    expect(notes.map(Boolean)).toEqual([false, false, false, false, true]);
  });
});

describe('waits', () => {
  // A timeout of 30 comes out as 20 and 0 as 1, and what isn't a number is dropped. An expectation
  // is trimmed and must be a string, and the string 'true' doesn't switch wait_stable on.
  it.each([
    [
      { timeout_s: '30', expect: ' Done ' },
      { timeout_s: 20, expect: 'Done' },
    ],
    [{ timeout_s: 0, wait_stable: 'true' }, { timeout_s: 1 }],
    [{ timeout_s: 'abc', expect: 4 }, {}],
  ])('are read from %j as %j', (step, options) => expect(parseWaitOptions(step)).toEqual(options));

  it('name an app as the user or the system does', () => {
    const apps = [{ pkg: 'com.x.chat', name: '信使' }];
    // A listed name gives its package, while 'org.other' and 'CHAT' come back unchanged although
    // the list has neither name.
    expect(['信使', 'org.other', 'CHAT'].map((name) => resolveExpectApp(name, apps))).toEqual([
      'com.x.chat',
      'org.other',
      'CHAT',
    ]);
    expect(() => resolveExpectApp('nothing', apps)).toThrow('there is no "nothing" on this phone');
  });

  // A switched screen or failed typing outweighs a visible effect. A met wait counts even with no
  // effect, unless it is marked pre.
  it.each<[PhoneStepResult | undefined, boolean]>([
    [undefined, false],
    [{ ok: true, effect: 'small' }, true],
    [{ ok: true, effect: 'none' }, false],
    [{ ok: true, changed: true }, true],
    [{ ok: true, effect: 'big', switched: true }, false],
    [{ ok: true, effect: 'small', typed: false }, false],
    [{ ok: true, effect: 'none', wait: { met: true } }, true],
    [{ ok: true, effect: 'none', wait: { met: true, pre: true } }, false],
  ])('tell progress from %j: %s', (result, expected) =>
    expect(stepTookEffect({ action: 'tap', expect: 'x' }, result)).toBe(expected),
  );
});

describe('learned routes', () => {
  // A doubled 发 can be split in two ways, so it gives null; 1501 characters are one more than
  // allowed; and '{v0}' alone has no fixed words to recognise.
  it.each([
    ['给妈妈发晚安。', '给{v0}发{v1}', ['妈妈', '晚安']],
    ['给妈妈发发晚安', '给{v0}发{v1}', null],
    ['Wake  me at 7:30!', 'wake me at {v0}', ['7:30']],
    ['a b a', '{v0} b {v0}', ['a']],
    ['a b c', '{v0} b {v0}', null],
    ['x', '{v1}', null],
    ['x'.repeat(1501), '{v0}', null],
    ['', '{v0}', null],
    ['whatever the user says next', '{v0}', null],
  ])('match %j with %j', (task, ask, values) =>
    expect(matchAsk(task, { asks: [ask] })?.values ?? null).toEqual(values),
  );

  it('take no long search for an ask of many slots', () => {
    // The ask ends in a and the task in b, so nothing fits, the case in which a backtracking
    // pattern would try the splits over and over. At 1401 characters the task isn't refused for
    // its length.
    const ask = Array.from({ length: 30 }, (_, i) => `{v${i}}a`).join('');
    const start = performance.now();
    matchAsk(`${'a'.repeat(1400)}b`, { asks: [ask] });
    expect(performance.now() - start).toBeLessThan(2000);
  });

  it('prefer the closest ask, then the more successful route, and leave out what fails', () => {
    // The failing route has the closest wording but 2 fails against 1 hit, so it drops out. Close
    // and proven tie on wording, and 2 hits against 0 decide. Proven itself stays in, as its fails
    // don't exceed its hits.
    const [vague, close] = [route({ id: 'vague', asks: ['给{v0}'] }), route({ id: 'close', asks: ['给{v0}发晚安'] })];
    const proven = route({ id: 'proven', asks: ['给{v0}发晚安'], hits: 2, fails: 2 });
    const failing = route({ id: 'failing', asks: ['给妈妈发晚安'], hits: 1, fails: 2 });
    expect(bestRoute('给妈妈发晚安', [vague, close, proven, failing])?.route.id).toBe('proven');
    // Six new asks fill the limit, so the stored one falls off, while its hits remain.
    expect(mergeRoute(proven, route({ asks: ['a', 'b', 'c', 'd', 'e', 'f'], used: 5 }))).toMatchObject({
      asks: ['a', 'b', 'c', 'd', 'e', 'f'],
      hits: 2,
      used: 5,
    });
  });

  it.each([
    ['没找到这个联系人', true],
    ['已经发送，另一条失败了', false],
    ['I couldn’t open it', true],
    ['The message has been sent', false],
  ])('hear from %j whether the turn failed: %s', (answer, failed) => expect(turnFailedByAnswer(answer)).toBe(failed));

  const launch: PhoneRecord = { kind: 'launch', pkg: 'a.chat', resumed: false };
  // No element is resolved here, so a tap becomes a route step only through the target that it
  // names.
  const act = (...steps: PhoneStep[]): PhoneRecord => ({
    kind: 'act',
    steps,
    results: steps.map(({ text }) => ({ ok: true, effect: 'small', ...(text && { typed: true }) })),
    resolved: steps.map(() => null),
    risks: steps.map(() => ({ risk: 'normal' })),
    before: snap(),
  });
  const say = (text: string) =>
    act(
      { action: 'tap', target: '妈妈' },
      { action: 'type', target: '说点什么', text },
      { action: 'tap', target: '发送' },
    );

  it('put the words of the task into slots, and serve another task with them', () => {
    // The last snapshot is of a.chat, the launched package; another app there would give null.
    const built = buildRoute([launch, say('晚安')], '给妈妈发晚安', snap(), 7)!;
    expect([built.asks, built.steps.map(({ target, text }) => [target, text])]).toEqual([
      ['给{v0}发{v1}'],
      [
        ['{v0}', undefined],
        ['说点什么', '{v1}'],
        ['发送', undefined],
      ],
    ]);
    expect(built.id).toBe(routeId('a.chat', built.steps));
    // 李雷 takes the place of 妈妈 and 到了吗 that of 晚安, while the field's name isn't part of the task
    // and stays as learned.
    const { values } = bestRoute('给李雷发到了吗', [built])!;
    expect(routeStepToAct(built.steps[1]!, values)).toMatchObject({ target: '说点什么', text: '到了吗' });
  });

  // The task is the same in each case, so the records alone are the reason for the null.
  it.each<[string, PhoneRecord[]]>([
    ['what was typed is not in the task', [launch, say('今天 20 度')]],
    ['another app had a part in it', [launch, say('晚安'), { kind: 'cross', tool: 'phone_share' }]],
    ['it began somewhere inside the app', [{ ...launch, resumed: true }, say('晚安')]],
    ['a place was tapped', [launch, act({ action: 'tap', at: [1, 1] })]],
    ['text was typed at a place', [launch, act({ action: 'type', at: [1, 1], text: '晚安' })]],
    ['nothing was done', [launch]],
  ])('are not made when %s', (_, records) => expect(buildRoute(records, '给妈妈发晚安', snap(), 7)).toBeNull());
});

it('has guides by package', () => {
  // Two packages share one guide, and an unknown package or null gives null.
  const [one, other, none] = ['com.android.deskclock', 'com.sec.android.app.clockpackage', 'test.shop'].map(phoneGuide);
  expect(one).toMatch(/^- /);
  expect([other, none, phoneGuide(null)]).toEqual([one, null, null]);
});
