import type { ShellModel, ShellModels } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { userSettings } from './user-settings.ts';

export const CLAUDE_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'];

/** What each alias means, until a run reports otherwise. */
const RELEASED = {
  opus: 'claude-opus-5-5',
  sonnet: 'claude-sonnet-5-5',
  haiku: 'claude-haiku-5-5',
  fable: 'claude-fable-5-2',
};

const LONG_CONTEXT = /\[1m\]$/i;

export function prettyClaude(name: string): string {
  const model = name.replace(LONG_CONTEXT, '');
  // More than two digits are a date.
  const [, family, major, minor] = /^claude-([a-z]+)-(\d+)(?:-(\d{1,2})(?!\d))?/i.exec(model) ?? [];
  const form = family ? `${family} ${major}${minor ? `.${minor}` : ''}` : model;
  return form.charAt(0).toUpperCase() + form.slice(1) + (model === name ? '' : ' 1M');
}

/** On any other model, fast mode would switch the conversation to Opus. */
export const claudeFastModel = (model?: string, defaultModel = ''): boolean =>
  /opus|fable/i.test(model && model !== 'default' ? model : defaultModel);

/** The models by their aliases, which needs no installed shell. `env` is the shell's own environment. */
export function createClaudeModels() {
  const aliases = new Map(Object.entries(RELEASED));
  let lastReported = '';

  function claudeLabel(name: string): string {
    const model = name.replace(LONG_CONTEXT, '').toLowerCase();
    return prettyClaude((aliases.get(model) ?? model) + (LONG_CONTEXT.test(name) ? '[1m]' : ''));
  }

  /** The model that runs when none is named; empty while that can't be told. */
  function claudeDefault(env: NodeJS.ProcessEnv): string {
    if (env.ANTHROPIC_MODEL) return env.ANTHROPIC_MODEL;
    const { model } = userSettings(env);
    return (typeof model === 'string' && model.trim()) || lastReported;
  }

  /** Takes the model that a run reported at its start. */
  function noteClaudeModel(name: string): void {
    lastReported = name || lastReported;
    const family = /claude-(opus|sonnet|haiku|fable)\b/i.exec(name)?.[1];
    if (family) aliases.set(family.toLowerCase(), name.replace(LONG_CONTEXT, ''));
  }

  function claudeModels(env: NodeJS.ProcessEnv): ShellModels {
    const resolved = claudeDefault(env);
    const entry = (id: string, name: string): ShellModel => ({
      id,
      name,
      ...(id !== 'haiku' && { efforts: CLAUDE_EFFORTS }),
      flags: { fast: claudeFastModel(id, resolved), ultra: id !== 'haiku' },
    });
    return {
      models: [
        { ...entry('default', claudeLabel(resolved) || tx('默认')), default: true, ...(resolved && { resolved }) },
        ...Object.keys(RELEASED).map((alias) => entry(alias, claudeLabel(alias))),
      ],
      custom: true,
      defaultTiers: { small: 'haiku', medium: 'default', large: 'opus', max: 'fable' },
    };
  }

  return { claudeLabel, claudeDefault, noteClaudeModel, claudeModels };
}
