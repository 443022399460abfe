import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import { shortFields } from '../state/format.ts';
import { chatPath, newChatId, sessionKey, splitKey } from '../state/keys.ts';
import { platform } from '../state/platform.ts';
import { readChatFile } from '../state/read.ts';
import { sessionOf } from '../state/store.ts';
import { fileHooks, runHooks } from './hooks.ts';

/**
 * Makes room for a save where something else wrote the file meanwhile. A conversation that went on elsewhere becomes
 * one of its own in the list; what is damaged stays beside it under another name.
 */
export async function setAside(key: string): Promise<void> {
  const { agent, fs } = platform();
  const path = chatPath(key);
  const [head] = await agent.chatHeads([path]);
  if (head && head !== 'damaged' && head.updated === sessionOf(key).updated) return;
  const { showToast } = useAppStore.getState();
  const stored = await readChatFile(key).catch(() => 'damaged' as const);
  if (!stored) return;
  if (stored === 'damaged') {
    const kept = `${path}.damaged-${Date.now()}`;
    await fs.rename(path, kept);
    return showToast(tx('这段对话的文件被别的程序改坏了，已另存为 {kept}', { kept }));
  }
  const { fields, transcript } = stored;
  const { title = '', updated } = sessionOf(key);
  if (fields.updated === updated) return;
  const copy = sessionKey(splitKey(key).collection, newChatId());
  const session = { ...sessionOf(copy), ...fields, chatId: splitKey(copy).chatId };
  session.title = tx('{title}（另一台设备）', { title: fields.title || title });
  const file = { ...shortFields(session), messages: fields.messages, transcript };
  await fs.writeText(chatPath(copy), `${JSON.stringify(file)}\n`);
  void runHooks(fileHooks, { key: copy, kind: 'saved' });
  showToast(tx('另一台设备也接着聊了「{title}」，那边说的存成了单独的一段对话', { title }));
}
