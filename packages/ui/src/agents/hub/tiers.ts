import type { ShellId, ShellModel, ShellModels, TierMap } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { preference } from '../../kit/preferences/index.ts';

export type Tier = keyof TierMap;

export const tierLabels = (): [Tier, string][] => [
  ['small', tx('小模型')],
  ['medium', tx('中等模型')],
  ['large', tx('大模型')],
  ['max', tx('最强模型')],
];

/** The tier is not used. */
export const NO_TIER = 'none';

/** A model's id, `default` or `none`. A tier without an entry follows the shell's own default for it. */
export const tierChoices = preference<Record<ShellId, TierMap | undefined>>('corvashTiers', {}, (stored) =>
  isRecord(stored) ? (stored as Record<ShellId, TierMap>) : undefined,
);

const flaggedId = ({ models }: ShellModels) => models.find((model) => model.default && model.id !== 'default')?.id;

/** The entry `default` is offered only where no other stands for it. */
function twinOfDefault(list: ShellModels): string | undefined {
  const own = list.models.find(({ id }) => id === 'default');
  return flaggedId(list) ?? list.models.find((model) => model !== own && model.name === own?.name)?.id;
}

export const offeredModels = (list: ShellModels): ShellModel[] =>
  list.models.filter(({ id }) => id !== 'default' || !twinOfDefault(list));

export function shownChoice(list: ShellModels, tier: Tier, choice?: string): string {
  const value = choice ?? list.defaultTiers?.[tier] ?? NO_TIER;
  return value === 'default' ? (twinOfDefault(list) ?? value) : value;
}

/** What to remember of a pick, so that the tier goes on following whichever default was picked. */
export function storedChoice(list: ShellModels, tier: Tier, picked: string): string | undefined {
  if (list.defaultTiers?.[tier] && picked === shownChoice(list, tier)) return undefined;
  return picked === flaggedId(list) ? 'default' : picked;
}
