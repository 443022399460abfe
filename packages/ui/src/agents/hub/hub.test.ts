/*
 * Checks the pure helpers behind the settings of a shell: reading variables, wording refusals, and
 * turning model picks into stored choices and back.
 */
import type { ShellModels } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { parseEnvText, settingsRejectMessages } from './texts.ts';
import { offeredModels, shownChoice, storedChoice } from './tiers.ts';

it('reads variables a line each', () => {
  // Trimming removes the carriage return, only the first `=` splits, lines without a name or an
  // `=` drop out, and the later `A` wins.
  expect(parseEnvText('A=0\r\n# c=1\n\n B = two=2 \nbad\n=x\nA=1')).toEqual({ A: '1', B: 'two=2' });
});

it('explains each kind of refusal once', () => {
  const variables = (['blocked', 'secret', 'too_many', 'secret_value'] as const).map((reason, at) => ({
    field: 'env' as const,
    reason,
    name: 'ABCD'[at],
  }));
  // Given in the opposite order to the expected messages: the order is fixed by the function, not
  // by the input.
  const paths = [
    { field: 'configDir', reason: 'invalid' },
    { field: 'bin', reason: 'missing' },
  ] as const;
  expect(settingsRejectMessages([...variables, ...paths])).toEqual([
    '找不到这个文件，或它不能运行',
    '请填完整路径（绝对路径）',
    'B、D 没有保存：名字像令牌或密钥，请在外壳自己的环境或终端里设置',
    'A、C 没有保存：不允许或格式不对',
  ]);
});

/**
 * `small` defaults to a named model, `medium` to the shell's own default, and `max` has no
 * default, which covers the three ways a tier can start.
 */
const listOf = (defaultName: string, flagged?: string): ShellModels => ({
  models: [
    { id: 'default', name: defaultName },
    ...['a', 'b'].map((id) => ({ id, name: id, default: id === flagged })),
  ],
  defaultTiers: { small: 'a', medium: 'default' },
});

// The second list has `b` flagged as default, the third gives the default entry the name `b`;
// either way `b` replaces `default`.
it.each([
  [listOf('Own'), ['default', 'a', 'b'], 'default'],
  [listOf('Own', 'b'), ['a', 'b'], 'b'],
  [listOf('b'), ['a', 'b'], 'b'],
])('offers the shell’s default only where no model stands for it (%#)', (list, offered, medium) => {
  expect(offeredModels(list).map(({ id }) => id)).toEqual(offered);
  expect([shownChoice(list, 'medium'), shownChoice(list, 'max')]).toEqual([medium, 'none']);
});

it('stores a pick so that a default is followed when it changes', () => {
  const picks = [
    ['small', 'a'],
    ['medium', 'b'],
    ['small', 'b'],
    ['max', 'a'],
    ['small', 'none'],
  ] as const;
  const stored = picks.map(([tier, picked]) => storedChoice(listOf('b', 'b'), tier, picked));
  // Picking what a tier already defaults to stores nothing. For `small`, `b` is not the tier's
  // default but is the flagged model, so it is kept as `default`.
  expect(stored).toEqual([undefined, undefined, 'default', 'a', 'none']);
});
