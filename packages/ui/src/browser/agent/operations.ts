/*
 * Answers an agent's browser tool calls with JSON text or an error. browserToolOp first refuses
 * where the platform has no desktop guests, then picks one of two handler sets by the
 * conversation's key, and last dispatches on the tool's name. Both sets have the same three
 * operations, so the dispatch needs no further distinction.
 */
import type { ToolReply } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { isVibeKey } from '../../agents/chat/index.ts';
import type { PageToolCall } from '../../agents/page-tools/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { listAiTabs, openAiTab, pageOf, showAiTab } from '../tabs/index.ts';
import { assistantTab, openAssistantPage } from './assistant.ts';

const zarize = { list: listAiTabs, open: openAiTab, show: showAiTab };

/**
 * Works on the one tab that assistantTab finds for the key, so list gives at most one entry and
 * open loads into that tab if it exists.
 */
const assistant: typeof zarize = {
  list(key) {
    const tab = assistantTab(key);
    return tab ? [{ id: tab.id, title: tab.title, url: tab.url, active: true, mine: true }] : [];
  },
  async open(key, url) {
    const id = await openAssistantPage(key, url);
    // A null from ready becomes undefined here, which browserToolOp reports as a tab that is not
    // ready.
    const wc = await pageOf(id).ready();
    return wc === null ? undefined : { id, wc };
  },
  async show(key) {
    const tab = assistantTab(key);
    return tab ? showAiTab(key, tab.id) : { error: tx('这个标签页是空白页：先用 browser_open 打开网址') };
  },
};

function refusal(): string | undefined {
  const { platform } = useAppStore.getState();
  // Both conditions must hold: a desktop shell without guests is refused as well.
  if (platform?.shell === 'desktop' && platform.guests) return undefined;
  return platform?.viaRemote
    ? mt(
        '手机远程连电脑时还不能用内置浏览器：在电脑上用 Zarize 才行',
        "The built-in browser can't be used while a phone is connected remotely to the computer: use Zarize on the computer",
      )
    : mt(
        '这台设备上 Zarize 还不能用内置浏览器（目前只有电脑版）',
        "Zarize can't use the built-in browser on this device yet (desktop only for now)",
      );
}

const answer = (value: object): ToolReply => ({ ok: true, text: JSON.stringify(value) });

/** Lists, opens or shows a conversation's tabs for the main process. */
export async function browserToolOp({ key, name, args }: PageToolCall): Promise<ToolReply> {
  const error = refusal();
  if (error) return { ok: false, error };
  const tabs = isVibeKey(key) ? zarize : assistant;
  if (name === '__browser_tabs') return answer(tabs.list(key));
  if (name === '__browser_open') {
    // Only a literal true asks for a new tab; a missing value or the text "true" counts as false.
    const opened = await tabs.open(key, String(args.url), args.newTab === true);
    return opened ? answer(opened) : { ok: false, error: mt('浏览器标签页没有准备好', 'The browser tab is not ready') };
  }
  if (name === '__browser_show') {
    const shown = await tabs.show(key, String(args.tab ?? ''), args.allowed === true);
    return 'error' in shown ? { ok: false, error: shown.error } : answer(shown);
  }
  return { ok: false, error: mt(`没有这个浏览器操作：${name}`, `No such browser operation: ${name}`) };
}
