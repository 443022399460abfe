import type { ChatEvent } from '@lumivane/ai/chat';
import type { Approval, Decision, SetAside } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { onFilesChanged } from '../../../frame/app/index.ts';
import { runPageTool } from '../../page-tools/index.ts';
import {
  liveTurn,
  platform,
  rememberVibeChat,
  type ShownChat,
  sessionOf,
  toast,
  turns,
  useChatStore,
  VIBE,
} from '../state/index.ts';
import { applyAgentEvent } from './apply.ts';
import { placeWaitingCards, queueApproval, settleApproval } from './cards.ts';
import { followDelegations } from './delegation.ts';
import { followDeletion } from './delete.ts';
import { followChange, setWindowCount } from './follow.ts';
import { fileHooks, noteChangedFiles, onChatDeleted, onChatLoaded, registerSendContext, runHooks } from './hooks.ts';
import { carryOnAll, carryOnIfLeft, forkContext } from './hub.ts';
import { startLettingGo } from './let-go.ts';
import { followChatFiles, followLibrary } from './library-files.ts';
import { loadChat } from './load.ts';
import { dropPhoneCopy, followForPhone } from './phone-copies.ts';
import { followMovedSources, reviewProposals } from './proposals.ts';
import { deletedKeys } from './save.ts';
import { tellOfOther } from './unsent.ts';
import { showQueue } from './waiting.ts';

/** Events of conversations that are being read from their files. */
const heldEvents = new Map<string, ChatEvent[]>();
/** Conversations that could not be read; not tried again before their turn has ended. */
const unreadable = new Set<string>();

function release(key: string, events: ChatEvent[]): void {
  heldEvents.delete(key);
  for (const event of events) applyAgentEvent(key, event);
}

/** An event never makes a session out of nothing: saved, that fragment would replace the whole conversation. */
function receiveEvent(key: string, event: ChatEvent): void {
  if (heldEvents.has(key)) heldEvents.get(key)!.push(event);
  else if (sessionOf(key).loaded) applyAgentEvent(key, event);
  else if (!deletedKeys.has(key) && !unreadable.has(key)) loadForEvent(key, event);
  if (event.type === 'done') unreadable.delete(key);
}

function loadForEvent(key: string, event: ChatEvent): void {
  const events = [event];
  heldEvents.set(key, events);
  loadChat(key).then(
    () => release(key, events),
    () => {
      heldEvents.delete(key);
      if (events.at(-1)?.type !== 'done') unreadable.add(key);
    },
  );
}

let shown: ShownChat = {};

function rememberShownChat(): void {
  const { chatId, project, loaded, created } = sessionOf(useChatStore.getState().active[VIBE] ?? '');
  const hasFile = created !== undefined;
  if (loaded && (chatId !== shown.chatId || project !== shown.project || hasFile !== shown.hasFile)) {
    shown = { chatId, project, hasFile };
    rememberVibeChat(shown);
  }
}

/** Something else had written a chat file while its conversation went on here. */
function tellOfSetAside(aside: SetAside): void {
  if ('kept' in aside) toast(tx('这段对话的文件被别的程序改坏了，已另存为 {kept}', aside));
  else {
    toast(tx('另一台设备也接着聊了「{title}」，那边说的存成了单独的一段对话', { title: aside.title }));
    void runHooks(fileHooks, { key: aside.key, kind: 'saved' });
  }
}

function wireChats(): void {
  const { sync } = platform().agent;
  function countWindows(count: number): void {
    setWindowCount(count);
    carryOnAll();
  }
  onChatLoaded(carryOnIfLeft);
  sync.on({
    windows: countWindows,
    changed: followChange,
    queue: showQueue,
    aside: tellOfSetAside,
    op(key, action) {
      const { type } = action;
      const turn = liveTurn(key);
      if (type === 'stopped' && turn) turn.stopped = true;
      if (type === 'taken') tellOfOther();
      else if (type === 'deleted') followDeletion(key);
      else if (type !== 'stopped' && turns.has(key)) reviewProposals(key, action);
    },
  });
  sync.windowCount().then(countWindows, console.warn);
}

/** Starts what must follow conversations from now on, and gives the handlers of the main process's messages. */
export function startReceiver() {
  wireChats();
  followLibrary();
  onFilesChanged((path) => path.includes('/.ai/chats/'), followChatFiles);
  onChatLoaded(placeWaitingCards);
  registerSendContext(forkContext);
  followDelegations();
  followMovedSources();
  followForPhone();
  startLettingGo();
  onChatDeleted(dropPhoneCopy);
  useChatStore.subscribe(rememberShownChat);
  rememberShownChat();

  return {
    event: receiveEvent,
    files: (key: string, paths: string[]) => noteChangedFiles(key, paths),
    cardDone: (id: number, decision: Decision) => settleApproval(id, decision),
    card(key: string, id: number, card: Approval, refresh: boolean) {
      queueApproval(key, id, card, refresh);
      // Where the file can't be read, the card is still answered in the dock.
      loadChat(key).catch(() => {});
    },
    async tool(key: string, call: number, name: string, args: unknown) {
      const reply = await runPageTool(key, name, args);
      await platform().agent.toolResult(call, reply).catch(console.warn);
    },
  };
}

export type Receiver = ReturnType<typeof startReceiver>;
