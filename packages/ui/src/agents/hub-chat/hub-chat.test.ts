/*
 * Checks the parts of the hub chat that work without rendering: command history, model and goal
 * parsing, usage windows, error remedies, hand-over texts and the choice of files to restore. Each
 * case calls a function with plain data and compares what it returns. Functions that depend on
 * time get `NOW` as an argument, so the results don't change with the clock. Labels are compared
 * with their Chinese texts.
 */
import type { CatalogShell, KvErrorInfo, PlanOk, TransferCard } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { composerHistoryStep, rankHubCommands } from './aids.ts';
import { modelChoice, resolveShellModel } from './choice.ts';
import { parseGoalCommand } from './operations.ts';
import { confirmed } from './rewinding.ts';
import { quotaReminderTask, quotaWindows, statusPillOf, usageRingModel } from './status.ts';
import { cardWarnings, handoverLabel, handoverLosses, transferRecord } from './transfer/handover.ts';

const NOW = 1_000_000;
const HOUR = 3_600_000;
/**
 * The display name differs from the id, so a match by id can't pass as a match by name.
 */
const models = (...ids: string[]) => ids.map((id) => ({ id, name: `The ${id}` }));

it('finds a model by a word of its id, the newest of a family, or says which there are', () => {
  // The spaces and the capitals are ignored. Two ids hold the word, and 5.1 beats 5.0;
  // `gpt-6-luna` is newer but of another family.
  expect(resolveShellModel(' SOL', models('default', 'gpt-5-sol', 'gpt-5.1-sol', 'gpt-6-luna'))).toBe('gpt-5.1-sol');
  // `gpt-6-sol-mini` holds the word without being a plain version, so no newest is picked, and the
  // message lists the two candidates without `x`.
  expect(() => resolveShellModel('sol', models('gpt-5-sol', 'gpt-6-sol-mini', 'x'))).toThrow(
    /：gpt-5-sol, gpt-6-sol-mini$/,
  );
  // Both ids read as version 5.0, and a tie is an error.
  expect(() => resolveShellModel('sol', models('gpt-5-sol', 'gpt-5.0-sol'))).toThrow('无法确定模型 sol');
  // The entry `default` is never a match. As nothing else matches either, the message offers each
  // remaining model.
  expect(() => resolveShellModel('default', models('default', 'a'))).toThrow(/：a$/);
});

it('drops with a model what belonged to it', () => {
  // One option for each rule: `ultra` goes with any change of model, `fallback` because it equals
  // the new model `b`, and `style` stays.
  const opts = [{ key: 'ultra', resetOnModel: true }, { key: 'fallback', choices: 'otherModels' }, { key: 'style' }];
  const harness = { shell: 'any', model: 'a', effort: 'max', ultra: true, fallback: 'b', style: 'Learning' };
  const choice = modelChoice({ opts } as CatalogShell, harness, { models: models('a', 'b') }, 'b');
  // `toEqual` treats a key that is undefined like a missing one, so the cleared options need not
  // be listed. `effort` goes too, as model `b` lists no efforts.
  expect({ ...harness, ...choice }).toEqual({ shell: 'any', model: 'b', style: 'Learning' });
});

// The rows cover the edges: typed text is not overwritten, the oldest entry stays put on another
// step up, an edited entry counts as typed text, and a step down from the latest entry empties the
// composer.
it.each([
  ['ArrowUp', '', -1, { idx: 0, text: 'new' }],
  ['ArrowUp', 'typed', -1, null],
  ['ArrowUp', 'old', 1, { idx: 1, text: 'old' }],
  ['ArrowUp', 'new, edited', 0, null],
  ['ArrowDown', 'new', 0, { idx: -1, text: '' }],
  ['ArrowDown', '', -1, null],
])('browses with %s from "%s"', (key, text, idx, step) => {
  const hist = ['new', 'old'];
  expect(composerHistoryStep({ key, text, idx, hist, shown: hist[idx] ?? '', mods: false })).toEqual(step);
});

it('ranks commands', () => {
  const commands = [
    ['about', 'ship it'],
    ['unship', ''],
    ['Ship', ''],
    ['none', ''],
  ] as const;
  const ranked = rankHubCommands(
    commands.map(([name, desc]) => ({ name, desc, kind: 'cmd' })),
    'SHIP',
  );
  // The start of a name comes first, then the inside of a name, then the description. `none`
  // matches nowhere and is left out.
  expect(ranked.map(({ name }) => name)).toEqual(['Ship', 'unship', 'about']);
});

// `/goals` is another word and gives null. A budget without an objective sets nothing, so it reads
// the goal instead.
it.each([
  ['/goal', { op: 'get' }],
  ['/goal  清空 ', { op: 'clear' }],
  ['/goal PAUSE', { op: 'pause' }],
  ['/goals', null],
  ['/goal Pass\nall --budget 1.5k', { op: 'set', objective: 'Pass\nall', tokenBudget: 1500 }],
  ['/goal --budget 5', { op: 'get' }],
])('reads %j', (text, op) => expect(parseGoalCommand(text)).toEqual(op));

it('shows the current usage windows, and the tightest in the rings', () => {
  const windows = quotaWindows(
    [
      { window: 'w90', used: 0.1 },
      { window: 'seven_day_overage_included', used: 0.2 },
      { window: 'seven_day', used: 0.95, resetsAt: NOW + HOUR },
      { window: 'five_hour', used: 1, resetsAt: NOW },
    ],
    NOW,
  );
  // Arrays must match in length here, so exactly two windows remain: the one that resets at `NOW`
  // is already over, and the overage variant isn't shown.
  expect(windows).toMatchObject([{ label: '7天', state: 'warn', reset: '1 小时' }, { label: '1 小时 30 分钟' }]);
  // Without a window size there is no share of the context to show, so the main figure is the
  // token count. The second is the higher of 10% and 95%.
  expect(usageRingModel({ used: 12_300 }, windows, NOW)).toMatchObject({
    ctx: undefined,
    main: '12.3k',
    second: '95%',
  });
  // A rejected window counts as fully used even though it carries no `used` value.
  const spent = quotaWindows([{ window: 'overage', status: 'rejected', resetsAt: NOW + HOUR }], NOW);
  const rings = usageRingModel(undefined, [...windows, ...spent], NOW);
  expect(rings).toMatchObject({ main: '100%', second: undefined, label: '已用尽', wait: '1 小时' });
  expect(quotaReminderTask('any', 'Any', NOW, '/p', 'c', NOW)).toBeNull();
});

// The two usage limit rows lie on either side of the boundary: at the reset time itself the
// conversation can go on, one millisecond earlier only a reminder is offered.
it.each<[Omit<KvErrorInfo, 'message'>, string[] | undefined]>([
  [{ kind: 'other' }, undefined],
  [{ kind: 'auth', action: { type: 'login', command: 'x login' } }, ['copy_login', 'redetect']],
  [{ kind: 'version', action: { type: 'settings' } }, ['settings']],
  [{ kind: 'usage_limit', resetsAt: NOW }, ['continue']],
  [{ kind: 'usage_limit', resetsAt: NOW + 1 }, ['remind']],
  [{ kind: 'overloaded' }, []],
])('offers remedies for %j', (errInfo, actions) => {
  const able = { running: false, terminal: false, reminders: true };
  const pill = statusPillOf(undefined, { error: 'No', errInfo }, able, NOW);
  expect(pill?.actions).toEqual(actions);
  // The answer says it already.
  expect(pill?.text).not.toBe('No');
});

it('tells what a hand-over takes and leaves', () => {
  const record = transferRecord([
    { role: 'user', text: 'See', tools: [], images: ['a.png', 'b.png'] },
    { role: 'assistant', text: '', tools: [{ id: '1', name: 'bash', status: 'ok', args: {}, kvr: { exit: 0 } }] },
  ]);
  // `toStrictEqual` also fails on keys that are undefined, so this proves that empty parts are
  // left out altogether, while `exit: 0` stays.
  expect(record).toStrictEqual([
    { role: 'user', text: 'See', images: 2 },
    { role: 'assistant', text: '', tools: [{ id: '1', name: 'bash', status: 'ok', exit: 0 }] },
  ]);
  expect(handoverLabel({ clipped: 1, listed: 3, tokens: 9 })).toContain('3 轮在目录里');
  const lost = { degradedTools: { a: 2, b: 1 }, imagesDropped: 1, imagesOverLimit: 1, thinking: 0 };
  // The 0 for `thinking` yields no line, and the two image counts add up to 2.
  expect(handoverLosses({ lost })).toEqual(['3 次工具调用改成了文字：a、b', '2 张图片没有带过去']);
});

// The warning depends on the source: from `shell`, listed turns raise none. From `zazeduz`, 2 of 3
// are named as the earliest turns, and 3 of 3 means that no turn came along.
it.each([
  ['zazeduz', 2, [expect.stringContaining('最早的 2 轮放不下')]],
  ['zazeduz', 3, [expect.stringContaining('一轮也没有带过去')]],
  ['zazeduz', 0, []],
  ['shell', 2, []],
])('warns of turns that nothing can read back (from %s, %i of 3 listed)', (kind, listed, warnings) => {
  const card = { from: { kind }, notes: [], handoff: { turns: 3, listed } };
  expect(cardWarnings(card as unknown as TransferCard)).toEqual(warnings);
});

it('deletes no renamed file by itself once its former name is not to come back', () => {
  // A rename seen backwards: restoring brings `old` back and deletes `new`, whose content may be
  // the only copy.
  const files = [
    { path: 'old', status: 'A' },
    { path: 'new', status: 'D' },
  ];
  const names = ['old', 'new'];
  const plan = { files, foreign: [], unsure: [], meanwhile: names, lossless: names } as unknown as PlanOk;
  const chosen = (...ticks: [string, boolean][]) => confirmed(plan, new Map(ticks)).also;
  // With no ticks both files are restored. Once `old` is unticked, `new` loses its default as well
  // and is deleted only if the user ticks it.
  expect([chosen(), chosen(['old', false]), chosen(['old', false], ['new', true])]).toEqual([names, [], ['new']]);
});
