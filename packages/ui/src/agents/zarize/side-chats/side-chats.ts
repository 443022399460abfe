import { mt, tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  type ChatSession,
  copyChat,
  defaultPerm,
  deleteChat,
  forkSideChat,
  freshHarness,
  isHubChat,
  newChatId,
  openChat,
  patchSession,
  registerSendContext,
  sessionKey,
  sessionOf,
  setChatOptions,
  setSideChatHost,
  splitKey,
  useChatStore,
  VIBE,
} from '../../chat/index.ts';
import { draftOf, focusComposer, isBlank, returnDraft, takeDraft } from '../../composer/index.ts';
import { openPaneTab, paneOf, repointPaneTabs } from '../../pane-tabs/index.ts';
import { keyOf, reloadChatList, useSideChatList } from '../list/chat-list.ts';
import type { ChatEntry } from '../list/reader.ts';

export interface SideChatEntry {
  k: string;
  title: string;
  updated: string;
}

const PREAMBLE_TURNS = 3;
const PREAMBLE_TURN_LENGTH = 400;

/** Messages that were copied from the main chat don't count. */
export const isEmptyChat = ({ messages, side, sideBase }: ChatSession): boolean =>
  messages.length <= ((side && sideBase) || 0);

/** A main chat without a file would make the list take its side chats for orphans. */
export const canHaveSideChats = ({ side, created, messages }: ChatSession): boolean =>
  !side && created !== undefined && messages.length > 0;

/** Newest first, without those in which nothing has been said. */
export function sideChatsOf(
  parent: string,
  listed: ChatEntry[] = useSideChatList.getState(),
  sessions = useChatStore.getState().sessions,
): SideChatEntry[] {
  const entries = new Map<string, SideChatEntry>();
  for (const chat of listed) {
    if (chat.parent === parent) entries.set(keyOf(chat), { k: keyOf(chat), title: chat.title, updated: chat.updated });
  }
  for (const [k, session] of Object.entries(sessions)) {
    if (!session.side || session.parent !== parent) continue;
    const { title, updated = new Date().toISOString() } = entries.get(k) ?? {};
    if (isEmptyChat(session)) entries.delete(k);
    else entries.set(k, { k, title: session.title || title || tx('侧边聊天'), updated });
  }
  return [...entries.values()].sort((a, b) => b.updated.localeCompare(a.updated));
}

export function newBlankSideChat(parent: string): string | undefined {
  const main = sessionOf(parent);
  if (!canHaveSideChats(main)) return undefined;
  const key = sessionKey(VIBE, newChatId());
  const { project, model, effort, perm = defaultPerm.get(), vibeMode, tiered, ctxCap, engine } = main;
  patchSession(key, {
    loaded: true,
    side: true,
    parent,
    project,
    model,
    effort,
    perm,
    vibeMode,
    tiered,
    ctxCap,
    engine,
    harness: freshHarness(main.harness),
  });
  return key;
}

/** Tells the model of a blank side chat where it is. */
export function sideChatPreamble({
  title,
  project,
  turns,
}: {
  title: string;
  project?: string;
  turns: string[];
}): string {
  const lines = [
    mt(
      `（这是从主对话「${title}」旁边开的侧边聊天，主对话看不到这里的内容。主对话的摘要：`,
      `(This is a side chat opened next to the main chat "${title}"; the main chat does not see it. Summary of the main chat:`,
    ),
    ...(project ? [mt('项目：', 'Project: ') + project] : []),
    mt('最近几轮用户说的：', "The user's last few turns:"),
    ...turns.map((turn) => `- ${turn}`),
  ];
  return lines.join('\n') + mt('）', ')');
}

function preambleFor({ side, parent, messages }: ChatSession): string | undefined {
  if (!side || !parent || messages.some(({ role, unsent }) => role === 'user' && !unsent)) return undefined;
  const { title = '', project, messages: said } = sessionOf(parent);
  const typed = said.filter(({ role, auto, text }) => role === 'user' && !auto && text !== '');
  const turns = typed
    .slice(-PREAMBLE_TURNS)
    .map(({ text }) => text.replace(/\s+/g, ' ').slice(0, PREAMBLE_TURN_LENGTH));
  return sideChatPreamble({ title, project, turns });
}

const isUnused = (key: string) =>
  sessionOf(key).side === true && isEmptyChat(sessionOf(key)) && !sessionOf(key).running;
const discard = (key: string) => deleteChat(VIBE, splitKey(key).chatId);

function showSideChat(parent: string, side: string, replaces?: string): void {
  if (replaces) repointPaneTabs('sideChat', replaces, side);
  openPaneTab({ kind: 'sideChat', arg: side, chatKey: parent });
  focusComposer(side);
}

/** The empty side chat of a main chat: one that was left, with its unsent text, or else a new one. */
const emptySideChat = (parent: string): string | undefined =>
  Object.keys(useChatStore.getState().sessions).find((key) => sessionOf(key).parent === parent && isUnused(key)) ??
  newBlankSideChat(parent);

/** Some outside shells run only so many conversations at once. Tells the user when `side` would be one too many. */
async function sideChatLimitHit(parent: string, side: string): Promise<boolean> {
  const { platform, showToast } = useAppStore.getState();
  const shell = sessionOf(parent).harness?.shell;
  const n = shell && (await platform!.agent!.corvash.catalog()).find(({ id }) => id === shell)?.caps.maxParallel;
  const counted = new Set([
    parent,
    ...paneOf(parent).tabs.flatMap(({ kind, arg }) => (kind === 'sideChat' && arg ? arg : [])),
    ...Object.entries(useChatStore.getState().sessions).flatMap(([key, { running, harness }]) =>
      running && harness?.shell === shell ? key : [],
    ),
  ]);
  if (!n || counted.has(side) || counted.size < n) return false;
  showToast(tx('这个外壳最多同时开 {n} 段对话：先关掉一个侧边聊天', { n }));
  return true;
}

/** Shows a side chat beside its main chat; without a key an empty one. Gives the key of the one that shows. */
export async function openSideChat(parent: string, side = emptySideChat(parent)): Promise<string | undefined> {
  if (!side || !(sessionOf(side).loaded || (await openChat(VIBE, splitKey(side).chatId, true)))) return undefined;
  if (isHubChat(sessionOf(parent)) && (await sideChatLimitHit(parent, side))) return undefined;
  showSideChat(parent, side);
  return side;
}

/** After its tab was closed: a side chat in which nothing was said or typed is not kept. */
export async function closeSideChat(parent: string, side: string): Promise<void> {
  focusComposer(parent);
  if (isUnused(side) && isBlank(draftOf(side))) await discard(side);
}

function copyAsSideChat(parent: string): Promise<string> | undefined {
  const { messages } = sessionOf(parent);
  if (messages.length === 0) return undefined;
  if (isHubChat(sessionOf(parent))) return forkSideChat(parent);
  return copyChat(parent, { side: true, parent, sideBase: messages.length, title: tx('侧边聊天'), autoTitle: true });
}

/** Replaces an empty side chat by one of the other kind: blank, or knowing all that the main chat knows. */
export async function switchSideChatKind(
  key: string,
  withContext: boolean,
  onNew?: (key: string) => void,
): Promise<string | undefined> {
  const { parent } = sessionOf(key);
  if (!parent || !isUnused(key)) return undefined;
  const fresh = withContext ? await copyAsSideChat(parent) : newBlankSideChat(parent);
  if (!fresh) return undefined;
  // The old one stayed usable while the copy was made.
  if (!isUnused(key)) return discard(fresh).then(() => undefined);
  returnDraft(fresh, takeDraft(key));
  onNew?.(fresh);
  showSideChat(parent, fresh, key);
  await discard(key);
  return fresh;
}

export async function promoteSideChat(key: string): Promise<void> {
  patchSession(key, { sideBase: undefined });
  await setChatOptions(key, { side: undefined, parent: undefined });
  await reloadChatList();
}

export function installSideChats(): void {
  registerSendContext((_key, session) => preambleFor(session));
  setSideChatHost({
    show: showSideChat,
    async sideChatsOf(parent) {
      await reloadChatList();
      return useSideChatList.getState().flatMap((chat) => (chat.parent === parent ? chat.id : []));
    },
  });
}
