// An agent describes its models, efforts and modes in the answer that opens a session.
import type { ShellModel, ShellModels } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { textOf } from '../streams/index.ts';

interface AcpValue {
  value: string;
  name?: string;
}

export interface AcpConfigOption {
  id: string;
  category?: string;
  currentValue?: string;
  /**
   * Values stand directly in the list or inside groups with `options` of their own; optValues
   * flattens both.
   */
  options?: (AcpValue | { options?: AcpValue[] })[];
}

export interface AcpCfg {
  configOptions: AcpConfigOption[];
  modes?: { currentModeId?: string; availableModes?: { id: string; name?: string }[] } | null;
  /** The older form. */
  models?: { currentModelId?: string; availableModels?: { modelId: string; name?: string }[] } | null;
}

/** The lists come from the agent, or from a file. */
const recordsOf = <T>(list: T[] | undefined): T[] => (Array.isArray(list) ? list.filter(isRecord) : []);

/** What the answer leaves out stays as it was. */
export function cfgOf(answer: unknown, previous?: AcpCfg): AcpCfg {
  // Object() turns null or undefined into an empty object, so an answer without content keeps the
  // previous configuration instead of throwing.
  const { configOptions, modes, models } = Object(answer) as Partial<AcpCfg>;
  // An array of options replaces the earlier one whole, even when it is empty; anything else falls
  // back to `previous`. For `modes` and `models`, null counts as left out.
  return {
    configOptions: recordsOf(Array.isArray(configOptions) ? configOptions : previous?.configOptions).filter(({ id }) =>
      textOf(id),
    ),
    modes: modes ?? previous?.modes,
    models: models ?? previous?.models,
  };
}

export const legacyModels = ({ models }: AcpCfg): AcpValue[] =>
  recordsOf(models?.availableModels)
    .map(({ modelId, name }) => ({ value: modelId, name }))
    .filter(({ value }) => textOf(value));

/** By the option's id. */
export const currentValues = ({ configOptions }: AcpCfg): Map<string, string> =>
  new Map(
    configOptions.flatMap(({ id, currentValue }) => (typeof currentValue === 'string' ? [[id, currentValue]] : [])),
  );

/**
 * Modes don't count: an agent that describes modes alone still has an empty configuration.
 */
export const isEmptyCfg = (cfg: AcpCfg): boolean => cfg.configOptions.length + legacyModels(cfg).length === 0;

/** How an option without a category is recognised. */
const BY_ID = { model: /model/i, thought_level: /thought|reason|effort|think/i, mode: /^(?:session[_-]?)?mode$/i };

/**
 * A declared category wins over any id, and an option of another category is never matched by its
 * id. Without categories, `reasoning_effort` is found as `thought_level` and `session_mode` as
 * `mode`, but `model_mode` is not a mode because that pattern is anchored at both ends.
 */
export const findOpt = ({ configOptions }: AcpCfg, category: keyof typeof BY_ID): AcpConfigOption | undefined =>
  configOptions.find((option) => option.category === category) ??
  configOptions.find((option) => !option.category && BY_ID[category].test(option.id));

/**
 * Empty strings pass this filter, so a caller that needs a usable value must check for it, as
 * pickMode does.
 */
export const optValues = (option?: AcpConfigOption): AcpValue[] =>
  recordsOf(option?.options)
    .flatMap((entry) => ('value' in entry ? entry : recordsOf(entry.options)))
    .filter(({ value }) => typeof value === 'string');

export function acpModelList(cfg: AcpCfg | undefined): ShellModels | null {
  if (!cfg) return null;
  const option = findOpt(cfg, 'model');
  // Once a model option is found, its values alone make the list; the older form is read only when
  // there is no such option.
  const values = option ? optValues(option) : legacyModels(cfg);
  const efforts = optValues(findOpt(cfg, 'thought_level')).map(({ value }) => value);
  // The same efforts go to each model, and the key is absent when there are none.
  const entry = (id: string, name: string): ShellModel => ({ id, name, ...(efforts.length > 0 && { efforts }) });
  const models = values.map(({ value, name }) => entry(value, textOf(name) || value));
  if (models.length === 0) return null;
  // The list opens with an entry `default` named after the current model. If `m2`, named Two, is
  // current, that entry has the name Two and `resolved: 'm2'`. A current id that isn't listed
  // serves as the name itself.
  const resolved = textOf(option?.currentValue) || textOf(cfg.models?.currentModelId);
  const name = models.find(({ id }) => id === resolved)?.name ?? (resolved || tx('默认'));
  return { models: [{ ...entry('default', name), default: true, ...(resolved && { resolved }) }, ...models] };
}

/**
 * The match is exact, including case.
 */
export const offers = (option: AcpConfigOption, wanted: string): boolean =>
  optValues(option).some(({ value }) => value === wanted);

/**
 * Tells which request sets the mode. With 'mode', `id` and `value` are the same mode id; with
 * 'config', `id` names the option and `value` the entry to choose in it.
 */
export interface ModeSet {
  via: 'mode' | 'config';
  /** Of the mode, or of the option that holds it. */
  id: string;
  value: string;
}

/**
 * Matched at the start of a word only: `plan_mode` fits `plan`, `explain` does not.
 */
const MODE_WORDS = { plan: /^plan/i, default: /^(?:default|ask|manual|normal|approve)/i };

export function pickMode(cfg: AcpCfg, wanted: keyof typeof MODE_WORDS): ModeSet | null {
  const fits = (word: unknown) => MODE_WORDS[wanted].test(textOf(word));
  const modes = recordsOf(cfg.modes?.availableModes);
  // All ids are tried before any name: of `x1` named Plan and a later `plan`, the later one is
  // taken.
  const mode = modes.find(({ id }) => fits(id)) ?? modes.find(({ id, name }) => textOf(id) && fits(name));
  if (mode) return { via: 'mode', id: mode.id, value: mode.id };
  const option = findOpt(cfg, 'mode');
  // Here value and name count equally, so the first entry that fits by either wins.
  const entry = optValues(option).find(({ value, name }) => textOf(value) && (fits(value) || fits(name)));
  return option && entry ? { via: 'config', id: option.id, value: entry.value } : null;
}

export const currentMode = (cfg: AcpCfg): string =>
  textOf(cfg.modes?.currentModeId) || textOf(findOpt(cfg, 'mode')?.currentValue);

/**
 * True even when the current mode is unknown, as long as the agent lists modes or has an option
 * for them.
 */
export const showsModes = (cfg: AcpCfg): boolean =>
  Boolean(currentMode(cfg) || findOpt(cfg, 'mode') || recordsOf(cfg.modes?.availableModes).length > 0);

const modeSkipsApproval = (mode: string) =>
  /auto|yolo|bypass|skip|accept|dangerous|full|turbo|always|proceed|unrestricted/i.test(mode);

/**
 * Both tests must agree. `ask` passes, `default-auto` fails because skipping words count anywhere
 * in the name, and an unfamiliar name such as `code` or an empty one counts as not asking.
 */
export const modeAsksApproval = (mode: string): boolean =>
  /^(?:default|ask|manual|normal|approve|confirm|prompt|plan)/i.test(mode) && !modeSkipsApproval(mode);
