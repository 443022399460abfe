import type {
  Harness,
  HarnessOpts,
  OptDescriptor,
  RemoteKvrChoice,
  ShellModel,
  ShellModels,
} from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { OPT_KEYS } from '../catalog/index.ts';

/** What a shell offers on this computer. */
export interface RemoteKvrCapabilities {
  opts: OptDescriptor[];
  models: ShellModels;
}

const KEYS: readonly string[] = ['shell', 'model', 'effort', ...OPT_KEYS];
const LONGEST = 180;
const OWN_MODEL = /^[A-Za-z\d][\w.:/[\]-]{0,127}$/;

const isPlain = (value: unknown) =>
  value === undefined || typeof value === 'boolean' || (typeof value === 'string' && value.length <= LONGEST);

/** A choice as a phone may send it. It has no room for a session, a program or the shell's own settings. */
export function choiceShape(given: unknown): Record<string, unknown> & { shell: string } {
  const { shell } = isRecord(given) ? given : {};
  const isChoice =
    isRecord(given) &&
    typeof shell === 'string' &&
    /^[a-z\d-]{1,48}$/.test(shell) &&
    Object.entries(given).every(([key, value]) => KEYS.includes(key) && isPlain(value));
  if (!isChoice) throw new Error(tx('无效的 Corvash 配置'));
  return { ...given, shell };
}

/** The entry that stands for the chosen model; a name of the user's own is judged as the default one. */
function modelFor(chosen: unknown, { models, custom }: ShellModels): ShellModel | undefined {
  if (chosen !== undefined && (typeof chosen !== 'string' || chosen === '')) throw new Error(tx('无效的 Corvash 模型'));
  const id = chosen ?? 'default';
  const listed = models.find((model) => model.id === id);
  if (!listed && id !== 'default' && !(custom && OWN_MODEL.test(id)))
    throw new Error(tx('这台电脑上的外壳没有所选模型'));
  return listed ?? models.find((model) => model.id === 'default');
}

function valuesOf(
  { control, on, choices = [] }: OptDescriptor,
  id: unknown,
  model?: ShellModel,
  all: ShellModel[] = [],
): unknown[] {
  if (control === 'switch') return [on ?? true];
  if (choices === 'modelServiceTiers') return (model?.tiers ?? []).map((tier) => tier.id);
  if (choices === 'otherModels') return all.flatMap((other) => ([id, 'default'].includes(other.id) ? [] : other.id));
  return choices.map(({ value }) => value);
}

/** The choice as far as the shell has it to offer. `stored` is that of a chat which has begun. */
export function validateKvrChoice(
  choice: Record<string, unknown> & { shell: string },
  { opts, models }: RemoteKvrCapabilities,
  stored?: Partial<Harness>,
): RemoteKvrChoice {
  const { shell, effort } = choice;
  const model = modelFor(choice.model, models);
  const valid: RemoteKvrChoice = { shell, ...(typeof choice.model === 'string' && { model: choice.model }) };
  if (effort !== undefined) {
    if (typeof effort !== 'string' || !model?.efforts?.includes(effort))
      throw new Error(tx('所选模型不支持这个推理强度'));
    valid.effort = effort;
  }
  const set: Record<string, unknown> = {};
  for (const key of OPT_KEYS) {
    const value = choice[key] || undefined;
    const option = opts.find((each) => each.key === key);
    if (stored && option?.scope === 'thread' && value !== (stored[key] || undefined))
      throw new Error(tx('这项设置只能在新对话里选择'));
    if (value === undefined) continue;
    if (!option || (option.needs && model?.flags?.[option.needs.flag] !== true))
      throw new Error(tx('所选模型不支持这项设置'));
    if (!valuesOf(option, choice.model, model, models.models).includes(value))
      throw new Error(tx('无效的 Corvash 外壳选项'));
    set[key] = value;
  }
  return { ...valid, ...(set as HarnessOpts) };
}
