// A session's model, effort and mode: what the agent reports of them, and how they follow the chat before a prompt.
import { normalizePerm } from '@lumivane/ai/guard';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { TurnRequest } from '../adapter/index.ts';
import { type Notification, textOf } from '../streams/index.ts';
import { type AcpUpdate, redactedMessage, updateOf } from './client.ts';
import {
  type AcpCfg,
  type AcpConfigOption,
  cfgOf,
  currentMode,
  currentValues,
  findOpt,
  legacyModels,
  type ModeSet,
  modeAsksApproval,
  offers,
  pickMode,
  showsModes,
} from './config.ts';
import type { Conn } from './connection.ts';

export interface AcpSession {
  id: string;
  cfg: AcpCfg;
  /** By option, the value last set or reported. */
  applied: Map<string, string>;
  /** What each goes back to when the chat asks for the default. */
  initial: Map<string, string>;
  /** Empty while unknown. */
  mode: string;
  resumed: boolean;
  /** A mode that it does not list has been tried. */
  blind: boolean;
}

const LEGACY_MODEL = '__model';

/** A continued session reports what its chat chose last. This has the defaults that a new one reported instead. */
function withDefaults(cfg: AcpCfg, known: AcpCfg | undefined): AcpCfg {
  const defaults = known && currentValues(known);
  const reset = (option: AcpConfigOption) => {
    const currentValue = defaults?.get(option.id);
    return currentValue && offers(option, currentValue) ? { ...option, currentValue } : option;
  };
  const currentModelId = known?.models?.currentModelId ?? cfg.models?.currentModelId;
  return { configOptions: cfg.configOptions.map(reset), models: cfg.models && { ...cfg.models, currentModelId } };
}

/** Records the answer that has opened the session. */
export function remember(conn: Conn, id: string, answer: JsonRecord, resumed: boolean): AcpSession {
  const { memory, spec, defaults } = conn.agent;
  const known = memory.knownAcpCfg(spec.id);
  const reported = cfgOf(answer);
  const usual = resumed ? withDefaults(reported, known) : reported;
  memory.rememberAcpCfg(usual, spec.id);
  const initial = defaults.get(id) ?? currentValues(usual);
  defaults.set(id, initial);
  const [applied, mode] = [currentValues(reported), currentMode(reported)];
  conn.session = { id, cfg: reported, applied, initial, mode, resumed, blind: false };
  return conn.session;
}

function noteOptions(session: AcpSession, { configOptions }: JsonRecord): void {
  if (!Array.isArray(configOptions)) return;
  session.cfg = cfgOf({ configOptions }, session.cfg);
  for (const [id, value] of currentValues(session.cfg)) session.applied.set(id, value);
}

/** Nothing for replayed history, or for another session's. */
function ownUpdate({ session, loading }: Conn, note: Notification): AcpUpdate | undefined {
  const { sessionId } = note.params;
  const isForeign = session && typeof sessionId === 'string' && sessionId !== session.id;
  return loading || isForeign ? undefined : updateOf(note);
}

function trackState(session: AcpSession, update: AcpUpdate): void {
  if (update.sessionUpdate === 'current_mode_update') session.mode = textOf(update.currentModeId) || session.mode;
  if (update.sessionUpdate !== 'config_option_update' || !Array.isArray(update.configOptions)) return;
  noteOptions(session, update);
  session.mode = textOf(findOpt(session.cfg, 'mode')?.currentValue) || session.mode;
}

/** Give it every notification: it records the commands, modes and options in it, and gives the update to show. */
export function hearUpdate(conn: Conn, note: Notification): AcpUpdate | undefined {
  conn.agent.memory.captureCommands(conn.agent.spec.id, note);
  const update = ownUpdate(conn, note);
  if (update && conn.session) trackState(conn.session, update);
  return update;
}

/** Gives the value that is in force afterwards. Setting one option may change the others. */
async function setOption({ client }: Conn, session: AcpSession, id: string, value: string): Promise<string> {
  const answer = await client.setConfigOption(session.id, id, value);
  session.applied.set(id, value);
  noteOptions(session, answer);
  return session.applied.get(id) ?? value;
}

/** For an agent that has no option for its model. */
async function setLegacyModel(conn: Conn, session: AcpSession, model: string, required: boolean): Promise<boolean> {
  if ((session.applied.get(LEGACY_MODEL) ?? session.cfg.models?.currentModelId) === model) return true;
  const listed = legacyModels(session.cfg);
  if (!listed.some(({ value }) => value === model) && !(required && listed.length === 0)) return false;
  try {
    await conn.client.setModel(session.id, model);
    session.applied.set(LEGACY_MODEL, model);
    return true;
  } catch (error) {
    conn.log('acp-set-model-failed', redactedMessage(error, 120));
    return false;
  }
}

/** Whether the agent now has the wished value. */
async function applyWish(
  conn: Conn,
  session: AcpSession,
  category: 'model' | 'thought_level',
  wish: string | undefined,
  required: boolean,
): Promise<boolean> {
  const option = findOpt(session.cfg, category);
  if (!option) return category === 'model' && !!wish && setLegacyModel(conn, session, wish, required);
  const target = wish || session.initial.get(option.id);
  if (!target || session.applied.get(option.id) === target) return true;
  try {
    return offers(option, target) && (await setOption(conn, session, option.id, target)) === target;
  } catch (error) {
    conn.log('acp-set-config-failed', option.id, redactedMessage(error, 120));
    return false;
  }
}

async function switchMode(conn: Conn, session: AcpSession, wish: string, choice: ModeSet | null): Promise<void> {
  // Agents often list no modes for a continued session.
  if (!choice && session.blind) return;
  session.blind ||= !choice;
  const { via, id, value } = choice ?? { via: 'mode', id: wish, value: wish };
  try {
    if (via === 'mode') await conn.client.setMode(session.id, id);
    session.mode = via === 'mode' ? value : await setOption(conn, session, id, value);
  } catch (error) {
    conn.log(choice ? 'acp-set-mode-failed' : 'acp-set-mode-blind-failed', wish, redactedMessage(error, 120));
  }
}

/** Even at full access the agent asks: it is our engine that allows everything then. */
const acpWantMode = (level: unknown) => (normalizePerm(level) === 'plan' ? 'plan' : 'default');

/** We approve only what the agent asks about, so no prompt goes to one that would not ask. */
async function gateMode(conn: Conn, session: AcpSession, level: unknown): Promise<void> {
  const { name, noModeSelection, defaultMode, planFailText, modeFailText } = conn.agent.spec.dialect;
  const wish = acpWantMode(level);
  if (noModeSelection && !showsModes(session.cfg)) {
    if (normalizePerm(level) === 'bypass') return;
    if (wish === 'plan') throw new Error(planFailText());
    throw new Error(
      tx('{name} 没有审批模式，没法保证每次操作先问你；请把权限切到完全访问（「跳过权限确认」）再用', { name }),
    );
  }
  const choice: ModeSet | null =
    wish === 'default' && defaultMode
      ? { via: 'mode', id: defaultMode, value: defaultMode }
      : pickMode(session.cfg, wish);
  const target = choice?.value ?? wish;
  if (session.mode !== target) await switchMode(conn, session, wish, choice);
  if (session.mode === target) return;
  if (wish === 'plan') throw new Error(planFailText());
  const known = session.mode || currentMode(session.cfg);
  if (known ? !modeAsksApproval(known) : session.resumed) throw new Error(modeFailText());
  if (!known) conn.log('acp-no-mode', 'mode unknown on a new session');
}

/** Fails, with words for the user, when the prompt must not be sent. */
export async function sync(conn: Conn, session: AcpSession, request: TurnRequest, level: unknown): Promise<void> {
  const { model, effort } = request.cfg;
  const wishes = { model: model === 'default' ? undefined : model, thought_level: effort };
  for (const cat of ['model', 'thought_level'] as const) {
    const want = wishes[cat];
    const required = Boolean(want && request.requireKvrChoice);
    if (!(await applyWish(conn, session, cat, want, required)) && required)
      throw new Error(tx('外壳未确认所选设置：{cat} = {want}', { cat, want: String(want) }));
  }
  await gateMode(conn, session, level);
}
