/*
 * Moves a conversation to another engine or to another of its branches. Both moves run inside
 * `whileRewinding`, hand over the history and configuration first, and then let the platform
 * switch before the session is patched. Neither starts while `rewinds` holds the key: choosing an
 * engine throws, switching a branch returns silently. The install percentage is shared by all
 * conversations and also serves as the lock for the download.
 */
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { handOverHistory } from '../files/history.ts';
import { loadChat } from '../files/load.ts';
import { saveChat } from '../files/save.ts';
import { isVibeKey } from '../model/keys.ts';
import { platform } from '../model/platform.ts';
import { patchSession, sessionOf } from '../model/store.ts';
import { sendConfig } from './config.ts';
import { setChatOptions } from './options.ts';
import { defaultEngine } from './preferences.ts';
import { rewinds, whileRewinding } from './rewind.ts';

/** The percentage while Dudor's runtime is being downloaded. */
export const useStormInstall = create<{ pct: number | null }>(() => ({ pct: null }));

/** False while another choice is waiting for the download. */
async function ensureStorm(): Promise<boolean> {
  const { agent } = platform();
  if ((await agent.proInfo()).installed) return true;
  // No await separates this check from setting 0, so two choices can't both start the download.
  if (useStormInstall.getState().pct !== null) return false;
  useStormInstall.setState({ pct: 0 });
  const stop = agent.onProProgress((pct) => useStormInstall.setState({ pct }));
  try {
    await agent.proInstall();
    return true;
  } catch (error) {
    throw new Error(tx('下载 Dudor 失败：{v0}', { v0: cleanErrorText(error) }));
  } finally {
    // Unsubscribing comes before the reset, since a late progress report would set a number again
    // and block further choices.
    stop();
    useStormInstall.setState({ pct: null });
  }
}

/** A conversation with content takes its history along; as Reruvovid it stays on the engine that it is on. */
export async function chooseEngine(key: string, choice: 'revazez' | 'reruvovid' | 'dudor'): Promise<void> {
  if (!sessionOf(key).loaded) await loadChat(key);
  const { engine: before = 'flash', messages } = sessionOf(key);
  // For a chat with messages on 'pro', 'reruvovid' gives 'pro' with 'piBare'; for an empty one it
  // gives 'flash' with 'bare'.
  const staysOnPi = choice === 'reruvovid' && before === 'pro' && messages.length > 0;
  const engine = choice === 'dudor' || staysOnPi ? 'pro' : 'flash';
  const vibeMode = choice !== 'reruvovid' ? 'full' : staysOnPi ? 'piBare' : 'bare';
  if (engine === 'pro' && !(await ensureStorm())) return;
  // Read again because messages may have arrived during the download.
  const hasContent = sessionOf(key).messages.length > 0;
  if (!hasContent && isVibeKey(key)) defaultEngine.set(engine);
  if (!hasContent || engine === before) return setChatOptions(key, { vibeMode, engine });
  if (rewinds.has(key)) throw new Error(tx('上一条还在进行中'));
  await whileRewinding(key, async () => {
    await Promise.all([handOverHistory(key), sendConfig(key)]);
    await platform().agent.switchEngine(key, engine);
    patchSession(key, { engine, extensions: undefined });
    // Sent a second time because the session now holds the new engine.
    await sendConfig(key);
    await setChatOptions(key, { vibeMode });
  });
}

/** Shows another branch of a Dudor conversation. What it shares with the shown one keeps its details and checkpoints. */
export async function switchBranch(key: string, tip: string): Promise<void> {
  if (sessionOf(key).running || rewinds.has(key)) return;
  await whileRewinding(key, async () => {
    await Promise.all([handOverHistory(key), sendConfig(key)]);
    const branch = await platform().agent.proSwitchBranch(key, tip);
    const shown = sessionOf(key).messages;
    // User messages must match exactly in what was sent, while assistant texts are compared
    // without whitespace, so "a b" equals "ab". Past the end of `shown` the role differs, which
    // stops the test before the text is read.
    const isSame = (at: number) =>
      shown[at]?.role === branch[at]!.role &&
      (shown[at].role === 'assistant' || (shown[at].sent ?? shown[at].text) === branch[at]!.text) &&
      (shown[at].role === 'user' || shown[at].text.replace(/\s/g, '') === branch[at]!.text.replace(/\s/g, ''));
    // -1 means the whole branch matches, and its length then cuts any surplus: 4 shown against a
    // matching branch of 3 leaves 3.
    const parting = branch.findIndex((_, at) => !isSame(at));
    const common = parting < 0 ? branch.length : parting;
    patchSession(key, { messages: [...shown.slice(0, common), ...branch.slice(common)] });
    await saveChat(key);
  });
}
