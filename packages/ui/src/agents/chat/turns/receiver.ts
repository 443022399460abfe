import type { AgentEvent, Approval, Decision, SetAside } from '@lumivane/core/channels';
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
import { takeStep } from './apply.ts';
import { placeWaitingCards, queueApproval, settleApproval } from './cards.ts';
import { followDelegations } from './delegation.ts';
import { followDeletion } from './delete.ts';
import { followChange } from './follow.ts';
import { fileHooks, noteChangedFiles, onChatDeleted, onChatLoaded, registerSendContext, runHooks } from './hooks.ts';
import { adoptIfLeft, forkContext } from './hub.ts';
import { startLettingGo } from './let-go.ts';
import { followChatFiles, followLibrary } from './library-files.ts';
import { loadChat } from './load.ts';
import { dropPhoneCopy, followForPhone } from './phone-copies.ts';
import { followMovedSources, reviewProposals } from './proposals.ts';
import { deletedKeys, saveChat } from './save.ts';
import { followEnd } from './turn-end.ts';
import { returnUnsent, tellOfOther } from './unsent.ts';
import { showQueue } from './waiting.ts';

/** Has this page do what follows something in a conversation, which it may have to read first. */
async function receiveEvent(key: string, event: AgentEvent, work?: string): Promise<void> {
  if (deletedKeys.has(key)) return;
  const { agent } = platform();
  let isOwn = work === undefined;
  /** Another page may have done it while a phone had no line. */
  const take = async () => {
    isOwn ||= await agent.takeWork(work!).catch(() => false);
    return isOwn;
  };
  await loadChat(key);
  if (event.type === 'done') await followEnd(key, event, take);
  else if (await take()) await takeStep(key, event);
  if (isOwn && work !== undefined) await agent.reportSaved(work);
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
  if ('unsaved' in aside) void saveChat(aside.unsaved);
  else if ('kept' in aside) toast(tx('这段对话的文件被别的程序改坏了，已另存为 {kept}', aside));
  else {
    toast(tx('另一台设备也接着聊了「{title}」，那边说的存成了单独的一段对话', { title: aside.title }));
    void runHooks(fileHooks, { key: aside.key, kind: 'saved' });
  }
}

function wireChats(): void {
  const { sync } = platform().agent;
  // The windows are others now.
  const adoptAll = () => Object.keys(useChatStore.getState().sessions).forEach(adoptIfLeft);
  onChatLoaded(adoptIfLeft);
  sync.on({
    windows: adoptAll,
    changed(key, change) {
      followChange(key, change);
      if (change.messages?.gone.length) returnUnsent(key).catch(console.warn);
    },
    queue: showQueue,
    aside: tellOfSetAside,
    op(key, action) {
      const { type } = action;
      const turn = liveTurn(key);
      if (type === 'stopped' && turn) turn.stopped = true;
      if (type === 'taken') {
        tellOfOther();
        // The disk may be full, and the process end before it has room for that.
        returnUnsent(key).catch(console.warn);
      } else if (type === 'deleted') followDeletion(key);
      else if (type !== 'stopped' && turns.has(key)) reviewProposals(key, action);
    },
  });
  adoptAll();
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
    event: (key: string, event: AgentEvent, work?: string) => void receiveEvent(key, event, work).catch(console.warn),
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
