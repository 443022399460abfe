import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { changeAiSettings } from '../../models/index.ts';
import {
  type ChatOptions,
  defaultEngine,
  defaultVibeMode,
  isVibeKey,
  patchSession,
  platform,
  sessionOf,
  toast,
  toastError,
} from '../state/index.ts';
import { sendConfig } from './config.ts';
import { loadChat } from './load.ts';
import { rewinds, whileRewinding } from './rewind.ts';
import { saveChat } from './save.ts';

/** These act within a running turn. The others reach the main process before the next one. */
const SENT_AT_ONCE = ['perm', 'ultra', 'tiered', 'ctxCap', 'connectors', 'audio', 'auto'];

/**
 * Changes and saves what the user chose for a conversation; `undefined` clears an option. A conversation that is not in
 * memory is read first. Failures are shown, not thrown.
 */
export async function setChatOptions(key: string, patch: ChatOptions): Promise<void> {
  try {
    if (!sessionOf(key).loaded) await loadChat(key);
  } catch (error) {
    return toastError(error);
  }
  if (patch.vibeMode && isVibeKey(key)) defaultVibeMode.set(patch.vibeMode === 'full' ? 'full' : 'bare');
  patchSession(key, patch.title ? { ...patch, autoTitle: false } : patch);
  const sent = SENT_AT_ONCE.some((name) => name in patch)
    ? sendConfig(key).catch((error) => toast(tx('设置没有生效：{why}', { why: cleanErrorText(error) })))
    : undefined;
  await Promise.all([sent, saveChat(key)]);
}

/** The percentage while Dudor's runtime is being downloaded. */
export const useStormInstall = create<{ pct: number | null }>(() => ({ pct: null }));

/** False while another choice is waiting for the download. */
async function downloadDudor(): Promise<boolean> {
  const { agent } = platform();
  if (useStormInstall.getState().pct !== null) return false;
  useStormInstall.setState({ pct: 0 });
  const stop = agent.onProProgress((pct) => useStormInstall.setState({ pct }));
  try {
    await agent.proInstall();
    return true;
  } catch (error) {
    throw new Error(tx('下载 Dudor 失败：{v0}', { v0: cleanErrorText(error) }));
  } finally {
    stop();
    useStormInstall.setState({ pct: null });
  }
}

type Choice = 'revazez' | 'reruvovid' | 'dudor';

/** False, with nothing changed, when it needs Dudor's runtime and that is not here. */
async function applyChoice(key: string, choice: Choice): Promise<boolean> {
  if (!sessionOf(key).loaded) await loadChat(key);
  const { agent } = platform();
  const { engine: before = 'flash', messages } = sessionOf(key);
  const hasContent = messages.length > 0;
  if (before === 'harness' && hasContent) throw new Error(tx('这段对话已经开始，要换引擎请转接它'));
  const staysOnPi = choice === 'reruvovid' && before === 'pro' && hasContent;
  const engine = choice === 'dudor' || staysOnPi ? 'pro' : 'flash';
  const vibeMode = choice !== 'reruvovid' ? 'full' : staysOnPi ? 'piBare' : 'bare';
  if (engine === 'pro' && !(await agent.proInfo()).installed) return false;
  if (!hasContent && isVibeKey(key)) {
    defaultEngine.set(engine);
    void changeAiSettings({ agentEngine: engine });
  }
  if (hasContent && engine !== before) {
    await sendConfig(key);
    await agent.switchEngine(key, engine);
    patchSession(key, { engine, extensions: undefined });
    await sendConfig(key);
  }
  if (before === 'harness') patchSession(key, { engine, harness: undefined, wantsCopy: undefined });
  await setChatOptions(key, { vibeMode, engine });
  return true;
}

/**
 * A conversation with content takes its history along; as Reruvovid it stays on the engine that it is on. A message that
 * is sent meanwhile waits for the new engine, though not for a download.
 */
export async function chooseEngine(key: string, choice: Choice): Promise<void> {
  while (rewinds.has(key)) await rewinds.get(key);
  if (await whileRewinding(key, () => applyChoice(key, choice))) return;
  if (await downloadDudor()) await whileRewinding(key, () => applyChoice(key, choice));
}
