import type { PermRuleChange, PermRules } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { loadConfig, saveConfig } from '../../config/index.ts';

const LISTS = ['deny', 'ask', 'allow'] as const;

/** The file may have been edited by hand. */
function cleaned(stored: unknown): PermRules {
  const list = (name: keyof PermRules): string[] => {
    const rules = (stored as Partial<Record<keyof PermRules, unknown>> | null | undefined)?.[name];
    return Array.isArray(rules) ? rules.filter((rule) => typeof rule === 'string') : [];
  };
  return { deny: list('deny'), ask: list('ask'), allow: list('allow') };
}

/** The owner's rules as they are stored now. */
export const permRules = (): PermRules => cleaned(loadConfig().vibePermRules);

const malformed = () => new Error(tx('权限规则的格式不对'));

export function savePermRules(rules: PermRules): PermRules {
  if (!LISTS.every((name) => Array.isArray(rules[name]))) throw malformed();
  const vibePermRules = cleaned(rules);
  saveConfig({ ...loadConfig(), vibePermRules });
  return vibePermRules;
}

/** Adds or removes one rule and leaves all others as they are stored. */
export function changePermRule({ op, list, rule }: PermRuleChange): PermRules {
  if (!LISTS.includes(list) || typeof rule !== 'string' || (op !== 'add' && op !== 'remove')) throw malformed();
  const rules = permRules();
  if (rules[list].includes(rule) === (op === 'add')) return rules;
  return savePermRules({
    ...rules,
    [list]: op === 'add' ? [...rules[list], rule] : rules[list].filter((one) => one !== rule),
  });
}
