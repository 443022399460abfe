/*
 * Exercises the desktop step pipeline on small tables: key chords and raw steps go in, and checked
 * steps, batch entries, command-line text or Chinese wording come out. Refusals are matched by a
 * fragment of their message, which includes the step number where that matters. The later tests
 * feed checked-looking steps straight to the formatters, so those run without `validateSteps`.
 * Several names carry line breaks, quotes or invisible characters, because the resulting text has
 * to keep one line per step.
 */
import { describe, expect, it } from 'vitest';
import {
  formatActResult,
  parseCombo,
  pointerInWords,
  stepLine,
  stepsInWords,
  termCommand,
  toBatchEntries,
  validateSteps,
} from './index.ts';

// Modifiers keep the order they were given in and repeats collapse. A lone `A` stays upper case,
// while `shift+A` becomes `shift+a`. The last row is 41 characters long and is refused.
it.each([
  ['Cmd + Shift + Z', 'cmd+shift+z'],
  ['shift+cmd+z', 'shift+cmd+z'],
  ['cmd+cmd+s', 'cmd+s'],
  ['A', 'A'],
  ['shift+A', 'shift+a'],
  ['ctrl+[', 'ctrl+['],
  ['Enter', 'return'],
  ['cmd+', undefined],
  ['+', undefined],
  ['hyper+a', undefined],
  ['a'.repeat(41), undefined],
])('reads the keys %s as %s', (given, combo) => {
  expect(parseCombo(given)?.combo).toBe(combo);
});

// The two `type` steps of 600 characters pass singly, but their sum of 1200 exceeds the 1000
// allowed per call, so the second is blamed.
describe('steps from a model', () => {
  it.each([
    [[], '至少有一步'],
    [Array(21).fill({ action: 'press', keys: 'a' }), '一次最多 20 步'],
    [[{ action: 'click' }], '第 1 步：click 要 ref'],
    [[{ action: 'click', ref: '@sother:e5' }], '另一个快照（sother）'],
    [[{ action: 'shake', ref: 'e1' }], '不认识的 action「shake」'],
    [[{ action: 'type', ref: 'e1', text: '' }], 'type 要 text'],
    [Array(2).fill({ action: 'type', ref: 'e1', text: 'a'.repeat(600) }), '第 2 步：type 的字太长'],
    [[{ action: 'wait', ms: -1 }], 'wait 要 ms'],
    [[{ action: 'wait' }], 'wait 要 ms'],
    [[{ action: 'scroll', ref: 'e1', amount: 1.5 }], 'amount 要是'],
  ])('%j is refused', (steps, error) => {
    expect(validateSteps(steps, 's1')).toEqual({ ok: false, error: expect.stringContaining(error) });
  });

  it('takes what can only be meant in one way', () => {
    const given = [
      { action: 'Double-Click', ref: '@s1:e5', extra: 1 },
      { action: 'type', ref: 'e2', text: 42 },
      { action: 'set_value', ref: 'e2', value: '' },
      { action: 'wait', ref: 'e9', ms: 120.6 },
      { action: 'press', keys: 'Escape' },
    ];
    const checked = validateSteps(given, 's1');
    expect(checked).toMatchObject({ ok: true });
    const { steps } = checked as Extract<typeof checked, { ok: true }>;
    // The unknown `extra` and the `ref` on `wait` are gone, the number 42 has become text, the
    // empty `set_value` survives, and 120.6 ms is rounded to 121.
    expect(toBatchEntries(steps, 's1', '计算器')).toEqual([
      { command: 'double-click', args: { ref_id: '@s1:e5' } },
      { command: 'type', args: { ref_id: '@s1:e2', text: '42' } },
      { command: 'set-value', args: { ref_id: '@s1:e2', value: '' } },
      { command: 'wait', args: { ms: 121 } },
      { command: 'press', args: { combo: 'escape', app: '计算器' } },
    ]);
    expect(steps.map((step) => stepLine(step))[1]).toBe('type e2 ← 「42」');
    // A line break in a name could pass for a further step, and U+202E could reverse the text
    // after it; the first is shown as ⏎ and the second dropped.
    const hostile = { ref: 'e1', role: 'button', name: '取消」\n2. wait \u202e1ms' };
    expect(stepLine(steps[0]!, hostile)).toContain('button 「取消」⏎2. wait 1ms」');
    // At 110 characters this is well over the usual 40, where the cut would hide "Delete all".
    // Three pieces after the split mean that it stands whole twice, as name and as option.
    const long = `${'Safe '.repeat(20)}Delete all`;
    const choice = { action: 'select', ref: 'e1', option: long } as const;
    expect(stepLine(choice, { ref: 'e1', role: 'combobox', name: long }, { full: true }).split(long)).toHaveLength(3);
  });
});

// A newline leaves the command readable, but a tab, a replaced value or a chord that types no
// character makes it opaque.
it.each([
  [
    [
      { action: 'press', keys: 'l' },
      { action: 'press', keys: 's' },
      { action: 'press', keys: 'return' },
    ],
    'ls\n',
    false,
  ],
  [[{ action: 'type', text: 'rm\tx' }], 'rm\tx', true],
  [[{ action: 'set_value', value: 'ls' }], 'ls', true],
  [[{ action: 'press', keys: 'ctrl+r' }], '', true],
] as const)('%j types %j into a command line', (steps, command, opaque) => {
  expect(termCommand(steps)).toEqual({ command, opaque });
});

it('tells what became of each step', () => {
  const steps = ['e5', 'e6'].map((ref) => ({ action: 'click', ref }) as const);
  const names: Record<string, string> = { e5: '7', e6: '8' };
  // Wraps `data` in a successful envelope, so that a failure here comes from the entries within
  // and not from the call itself.
  const report = (data: object) =>
    formatActResult(steps, { ok: true, command: 'batch', data }, (ref) => ({ ref, role: 'button', name: names[ref] }));
  const disposition = { delivery: 'delivered_unverified', retry: 'unsafe' };
  const done = report({ results: [0, 1].map((index) => ({ index, ok: true, data: { disposition } })) });
  expect(done.ok).toBe(true);
  expect(done.text).toMatch(/^1\. click e5 button 「7」 → 已送达，效果没有确认\n2\. .*\n「已送达」只说明/);

  const error = { code: 'STALE_REF', message: 'gone', disposition: { delivery: 'not_delivered', retry: 'safe' } };
  expect(report({ results: [{ index: 0, ok: false, error }], stopped: { reason: 'error' } })).toEqual({
    ok: false,
    text: '1. click e5 button 「7」 → 失败 STALE_REF：gone（没送达，可以重来）\n2. click e6 button 「8」 → 没执行（前面那步失败就停了）',
  });
  // Without any results only `retry` tells how far it got: `safe` means that no step ran,
  // `unknown` that nobody can say.
  const failed = (retry: 'safe' | 'unknown') =>
    formatActResult(
      steps,
      { ok: false, command: 'batch', error: { code: 'ABORTED', message: '', disposition: { delivery: '', retry } } },
      () => undefined,
    ).text;
  expect([failed('safe'), failed('unknown')]).toEqual([
    expect.stringMatching(/^这一串一步也没有执行：ABORTED/),
    expect.stringMatching(/^这一串不知道做到了哪一步/),
  ]);
});

describe('what people are asked to allow', () => {
  const elements = [
    { ref: 'e1', role: 'textfield', name: '收件人' },
    { ref: 'e2', role: 'group' },
    { ref: 'e3', role: 'button', name: '取消」（按钮）\n2. 等｢\u202e\u200b' },
  ];
  const elementOf = (ref: string) => elements.find((one) => one.ref === ref);

  it('names things as their window does, and by their number where it has no name', () => {
    const steps = [
      { action: 'type', ref: 'e1', text: 'anna@example.org\n' },
      { action: 'click', ref: 'e2' },
      { action: 'press', keys: 'return' },
    ] as const;
    // The unnamed group falls back to its `stepLine` because its neighbours can be put into words;
    // alone, as below, it yields an empty text.
    expect(stepsInWords(steps, elementOf, '写信').split('\n')).toEqual([
      '1. 在 「收件人」（输入框） 里填「anna@example.org⏎」',
      ...['2. click e2 group', '3. 按 return', '窗口「写信」'],
    ]);
    expect(stepsInWords([steps[1]], elementOf, '写信')).toBe('');
    const field = { ref: 'e4', role: 'textarea' };
    expect(stepsInWords([{ action: 'type', ref: 'e4', text: '你好' }], () => field)).toBe('在 输入框 里填「你好」');
    // A drag needs both ends named, so one target without an element empties the whole sentence.
    expect(pointerInWords({ action: 'drag' }, [{ element: elements[0] }, {}])).toBe('');
    expect(pointerInWords({ action: 'scroll', dy: 3 }, [{ element: elements[0] }])).toContain('上面');
  });

  it('lets no name leave its quotes', () => {
    const text = stepsInWords([{ action: 'click', ref: 'e3' }], elementOf, `${'长'.repeat(300)}`);
    // Both kinds of corner bracket inside the name turn into `'`, leaving the outer 「」 as the only
    // real pair. The title is cut to 40 characters plus the ellipsis.
    expect(text).toBe(`点击 「取消'（按钮）⏎2. 等'」（按钮）\n窗口「${'长'.repeat(40)}…」`);
  });
});
