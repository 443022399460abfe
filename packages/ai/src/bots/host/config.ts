/*
 * Turns an untyped change request into a bot's settings, stores settings, and reads them anew once
 * the keychain is open. `changedConfig` checks a patch field by field and returns a new object
 * without storing anything. `saveBotConfig` puts such an object first into the store and then into
 * the bot's entry, binds it if this computer runs the bot, and records what differs. A change
 * refused on the way therefore leaves both the store and the entry as they were.
 */
import type { BotConfig, BotDef, BotTools } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type BotEntry, type Engine, type VaultState, writeAudit } from './engine.ts';
import { HostError, modelRefOf, numberOf, type Params, textOf, textsOf } from './params.ts';
import { refreshDue } from './routines/routines.ts';
import { needKey } from './rules.ts';
import { botChanged } from './status.ts';

const PATH = 4000;
const TOOL_SWITCHES = ['web', 'screen', 'desktop', 'phone', 'widget'] as const;

/**
 * No model, effort or permissions are set here, so readers have to cope with their absence:
 * `chatContext`, for one, then asks the models port to pick.
 */
export const defaultConfig = ({ options }: Engine, { id, name }: BotDef): BotConfig => ({
  botId: id,
  tools: {},
  notify: 'all',
  workspace: options.workspace(name),
  extraRead: [],
});

/**
 * The result replaces the old tools as a whole, so a switch that the patch leaves out is gone, not
 * kept. Switches that aren't boolean are dropped without an error: { web: false, phone: 'yes',
 * mcp: 'none' } gives { web: false, mcp: 'none' }.
 */
function toolsOf(value: unknown): BotTools {
  if (!isRecord(value)) throw new HostError('invalid', 'tools');
  const switches = TOOL_SWITCHES.filter((name) => typeof value[name] === 'boolean').map((name) => [name, value[name]]);
  const mcp = value.mcp === 'none' ? 'none' : Array.isArray(value.mcp) ? textsOf(value.mcp, 100, 200) : undefined;
  return { ...Object.fromEntries(switches), ...(mcp && { mcp }) };
}

/**
 * Compares strictly, so null is refused too; the step for permissions therefore puts 'auto' in its
 * place before it calls this.
 */
function choiceOf<Choice extends string>(value: unknown, choices: readonly Choice[], name: string): Choice {
  const choice = choices.find((one) => one === value);
  if (!choice) throw new HostError('invalid', name);
  return choice;
}

/**
 * Flags are kept only while they are true, so that "not pinned" has a single form, the missing
 * field.
 */
function organizeOf(value: unknown): BotConfig['organize'] {
  if (!isRecord(value)) return undefined;
  const pinnedAt = numberOf(value.pinnedAt);
  const section = textOf(value.section, 100);
  return {
    ...(value.pinned === true && { pinned: true }),
    ...(pinnedAt !== undefined && { pinnedAt }),
    ...(value.hidden === true && { hidden: true }),
    ...(section && { section }),
  };
}

/** The settings after a change that somebody asks for; null takes a setting away. */
export async function changedConfig(library: VaultState, old: BotConfig, patch: Params): Promise<BotConfig> {
  const { options } = library.host;
  // Asks for the field itself, not its value, so that a null in the patch counts as a change while
  // a missing field leaves the setting alone.
  const has = (field: keyof BotConfig) => Object.hasOwn(patch, field);
  // A shallow copy is enough, since the steps below replace nested values and never alter them;
  // `old` stays intact for comparison.
  const next: BotConfig = { ...old };
  if (has('model')) next.model = modelRefOf(patch.model);
  if (has('unattendedModel')) next.unattendedModel = modelRefOf(patch.unattendedModel);
  if (has('effort')) next.effort = textOf(patch.effort, 50) || undefined;
  if (has('permissions')) {
    const mode = choiceOf(patch.permissions ?? 'auto', ['auto', 'ask', 'bypass'], 'permissions');
    // The default mode is stored as no setting at all.
    next.permissions = mode === 'auto' ? undefined : mode;
  }
  if (has('notify')) next.notify = choiceOf(patch.notify, ['all', 'needs-you', 'off'], 'notify');
  if (has('tools')) next.tools = toolsOf(patch.tools);
  if (has('organize')) next.organize = organizeOf(patch.organize);
  if (has('workspace')) {
    next.workspace = textOf(patch.workspace, PATH);
    if (!next.workspace || !(await options.workspaceOk(next.workspace, library.v)))
      throw new HostError('invalid', tx('这个文件夹不能当 Bot 的工作文件夹'));
  }
  if (has('extraRead')) {
    next.extraRead = textsOf(patch.extraRead, 50, PATH);
    // The first folder that is refused rejects the whole patch, with the fields that were fine.
    for (const path of next.extraRead)
      if (!(await options.extraReadOk(path, library.v)))
        throw new HostError('invalid', tx('不能让 Bot 读这个文件夹：{path}', { path }));
  }
  // A setting that was taken away leaves no trace.
  return JSON.parse(JSON.stringify(next)) as BotConfig;
}

/**
 * Reads the bots' settings again once the keychain is open, and rejects while it is locked. Whoever changes them or gives
 * them away calls it first, or what they lack would be lost for good.
 */
export async function unlockConfigs(library: VaultState): Promise<void> {
  const { host, vs, bots } = library;
  if (!library.isLocked) return;
  await needKey(host);
  const configs = await vs.config.list();
  // Another call may have come first, and a change after it.
  if (!library.isLocked) return;
  // Cleared only after the list was read, so a failed read leaves the library locked and a later
  // call can try again. Nothing is awaited between the check above and the end of the loop, so two
  // calls can't both apply their lists.
  library.isLocked = false;
  for (const config of configs) {
    const entry = bots.get(config.botId);
    if (!entry?.config) continue;
    entry.config = config;
    if (entry.mine) host.options.bind?.(config);
    botChanged(library, entry);
  }
  refreshDue(library, await vs.routines());
}

export async function saveBotConfig(
  library: VaultState,
  entry: BotEntry,
  config: BotConfig,
  by: string,
): Promise<BotConfig> {
  const old = entry.config;
  // The store comes first: if this write fails, the entry in memory still holds the settings that
  // are on the disk.
  await library.vs.config.put(config);
  entry.config = config;
  if (entry.mine) library.host.options.bind?.(config);
  // Takes the fields of both sides, so that a removed setting counts as well: from { effort:
  // 'high' } to {} the audit gets 'high' before and undefined after. Without old settings the list
  // is empty and nothing is audited.
  const fields = old ? ([...new Set([...Object.keys(old), ...Object.keys(config)])] as (keyof BotConfig)[]) : [];
  const changed = fields.filter((field) => JSON.stringify(old?.[field]) !== JSON.stringify(config[field]));
  const only = (from: BotConfig | undefined) => Object.fromEntries(changed.map((field) => [field, from?.[field]]));
  if (changed.length > 0)
    await writeAudit(library, { by, k: 'config', botId: config.botId, before: only(old), after: only(config) });
  botChanged(library, entry);
  return config;
}
