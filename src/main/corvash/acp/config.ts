// An agent describes its models and efforts in the answer that opens a session.
import type { ShellModel, ShellModels } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';

interface AcpValue {
  value: string;
  name?: string;
}

export interface AcpConfigOption {
  id: string;
  category?: string;
  currentValue?: string;
  options?: (AcpValue | { options?: AcpValue[] })[];
}

export interface AcpCfg {
  configOptions: AcpConfigOption[];
  /** The older form. */
  models?: { currentModelId?: string; availableModels?: { modelId: string; name?: string }[] } | null;
}

/** The lists come from the agent, or from a file. */
const recordsOf = <T>(list: T[] | undefined): T[] => (Array.isArray(list) ? list.filter(isRecord) : []);

export function cfgOf(answer: unknown): AcpCfg {
  const { configOptions, models } = Object(answer) as Partial<AcpCfg>;
  return { configOptions: recordsOf(configOptions), models };
}

export const isEmptyCfg = ({ configOptions, models }: AcpCfg): boolean =>
  configOptions.length === 0 && recordsOf(models?.availableModels).length === 0;

/** How an option without a category is recognised. */
const BY_ID = { model: /model/i, thought_level: /thought|reason|effort|think/i };

export const findOpt = ({ configOptions }: AcpCfg, category: keyof typeof BY_ID): AcpConfigOption | undefined =>
  configOptions.find((option) => option.category === category) ??
  configOptions.find((option) => !option.category && BY_ID[category].test(option.id));

export const optValues = (option?: AcpConfigOption): AcpValue[] =>
  recordsOf(option?.options).flatMap((entry) => ('value' in entry ? entry : recordsOf(entry.options)));

export function acpModelList(cfg: AcpCfg | undefined): ShellModels | null {
  if (!cfg) return null;
  const option = findOpt(cfg, 'model');
  const values = option
    ? optValues(option)
    : recordsOf(cfg.models?.availableModels).map(({ modelId, name }) => ({ value: modelId, name }));
  const efforts = optValues(findOpt(cfg, 'thought_level')).map(({ value }) => value);
  const entry = (id: string, name: string): ShellModel => ({ id, name, ...(efforts.length > 0 && { efforts }) });
  const models = values
    .filter(({ value }) => typeof value === 'string')
    .map(({ value, name }) => entry(value, String(name || value)));
  if (models.length === 0) return null;
  const resolved = option?.currentValue || cfg.models?.currentModelId;
  const name = models.find(({ id }) => id === resolved)?.name ?? String(resolved || tx('默认'));
  return { models: [{ ...entry('default', name), default: true, ...(resolved && { resolved }) }, ...models] };
}
