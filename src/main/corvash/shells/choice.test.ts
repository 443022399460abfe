/*
 * Checks which choices are let through to a shell. A made-up shell offers two models and four
 * options; one test collects what passes, and a table pairs each refused choice with a part of its
 * error message. A choice goes through `choiceShape` and then `validateKvrChoice`, where an
 * optional third value stands for the settings of a chat that has begun.
 */
import type { ShellModels } from '@lumivane/core/channels';
import { expect, it } from 'vitest';
import { choiceShape, type RemoteKvrCapabilities, validateKvrChoice } from './choice.ts';

const option = { icon: 'zap', group: 'main', label: '' } as const;
/**
 * Only `fixture-astra` has the `serviceTiers` flag and a tier, so `speed` is valid with it and
 * refused with `plain`.
 */
const shell: RemoteKvrCapabilities = {
  models: {
    models: [
      {
        id: 'fixture-astra',
        name: 'Astra',
        efforts: ['high'],
        flags: { serviceTiers: true },
        tiers: [{ id: 'priority', name: '', description: '' }],
      },
      { id: 'plain', name: 'Plain' },
    ],
  } satisfies ShellModels,
  opts: [
    {
      ...option,
      ...{ key: 'speed', control: 'select', scope: 'turn', choices: 'modelServiceTiers' },
      needs: { flag: 'serviceTiers', unmet: 'hide' },
    },
    { ...option, key: 'verbosity', control: 'select', scope: 'thread', choices: [{ value: 'high', label: '' }] },
    { ...option, key: 'ultra', control: 'switch', scope: 'turn' },
    { ...option, key: 'fallback', control: 'select', scope: 'turn', choices: 'otherModels' },
  ],
};
const full = { shell: 'codex', model: 'fixture-astra', effort: 'high', speed: 'priority' };

it('takes what the shell offers', () => {
  const choose = (choice: object, stored?: object) => validateKvrChoice(choiceShape(choice), shell, stored);
  const more = { ...full, ultra: true, fallback: 'plain' };
  expect([choose(full), choose(more)]).toEqual([full, more]);
  // Empty and `false` values count as not set: they need no matching model flag and leave no key
  // in the result.
  expect(choose({ shell: 'codex', speed: '', ultra: false })).toEqual({ shell: 'codex' });
  const chatty = { ...full, verbosity: 'high' };
  // A thread option may be sent again for a begun chat as long as it equals the stored one.
  expect([choose(chatty), choose(chatty, { verbosity: 'high' })]).toEqual([chatty, chatty]);
  const free = { ...shell, models: { ...shell.models, custom: true } };
  expect(validateKvrChoice({ shell: 'codex', model: 'org/own-1[x]' }, free)).toEqual({
    ...{ shell: 'codex', model: 'org/own-1[x]' },
  });
  // `custom` admits unlisted names, but this one starts with a hyphen and holds a space.
  expect(() => validateKvrChoice({ shell: 'codex', model: '-p x' }, free)).toThrow('没有所选模型');
});

it.each([
  [{ ...full, session: 'x' }, '无效的 Corvash 配置'],
  [{ ...full, bin: '/bin/sh' }, '无效的 Corvash 配置'],
  [{ shell: 'Codex' }, '无效的 Corvash 配置'],
  [{ shell: 'codex', model: 'x'.repeat(181) }, '无效的 Corvash 配置'],
  [['codex'], '无效的 Corvash 配置'],
  [{ shell: 'codex', model: true }, '无效的 Corvash 模型'],
  [{ shell: 'codex', model: 'inaccessible-model' }, '没有所选模型'],
  [{ ...full, effort: 'low' }, '推理强度'],
  [{ ...full, speed: 'unlisted' }, '外壳选项'],
  [{ shell: 'codex', model: 'plain', speed: 'priority' }, '不支持这项设置'],
  [{ shell: 'codex', web: 'live' }, '不支持这项设置'],
  [{ ...full, fallback: 'fixture-astra' }, '外壳选项'],
  [{ ...full, ultra: 'true' }, '外壳选项'],
  [{ ...full, verbosity: 'high' }, '新对话', {}],
  [{ ...full }, '新对话', { verbosity: 'high' }],
])('refuses %j', (choice, reason, stored?: object) => {
  expect(() => validateKvrChoice(choiceShape(choice), shell, stored)).toThrow(reason);
});
