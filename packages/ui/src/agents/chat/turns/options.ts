import { tx } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { isVibeKey } from '../state/keys.ts';
import { toast, toastError } from '../state/platform.ts';
import { defaultVibeMode } from '../state/preferences.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import type { ChatOptions } from '../state/types.ts';
import { sendConfig } from './config.ts';
import { loadChat } from './load.ts';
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
