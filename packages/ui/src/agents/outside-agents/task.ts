import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import type { CliTurnRequest } from '@lumivane/core/channels';
import { codedError } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import {
  type ChatMessage,
  defaultEngine,
  defaultPerm,
  defaultVibeMode,
  newChatId,
  onTurnEnd,
  openChat,
  patchSession,
  type SendOptions,
  sendTurn,
  sessionKey,
  sessionOf,
  setActiveChat,
  useChatStore,
  VIBE,
} from '../chat/index.ts';
import { chatPlaces } from '../chat-places/index.ts';
import { watchChatNotices } from '../zarize/index.ts';

/** The user's consent is to one project, so a session of another one counts as unknown. */
export async function resumedChat(chatId: string, project: string, alongside = false): Promise<string> {
  const key = sessionKey(VIBE, chatId);
  if (!(await openChat(VIBE, chatId, true)) || sessionOf(key).project !== project)
    throw new Error(tx('这个项目里没有会话 {id}', { id: chatId }));
  if (alongside) return key;
  if ((await useAppStore.getState().platform!.agent!.running(key)) || sessionOf(key).running)
    throw new Error('Session already in use');
  return key;
}

export async function newChat({ project, engine = 'zazeduz', shell }: CliTurnRequest): Promise<string> {
  const builtIn = engine === 'zazeduz' || engine === 'lightning';
  const added = builtIn ? undefined : chatPlaces.engines.find(({ id }) => id === engine);
  if (!builtIn && !added) throw new Error(tx('这个版本的 Lumivane 没有引擎 {engine}', { engine }));
  const key = sessionKey(VIBE, newChatId());
  patchSession(key, { loaded: true, project, vibeMode: engine === 'lightning' ? 'bare' : 'full' });
  if (!added) return key;
  // A choice in the window is remembered for new chats; that of one command is not.
  const [usualEngine, usualMode] = [defaultEngine.get(), defaultVibeMode.get()];
  await added.choose(key, shell);
  defaultEngine.set(usualEngine);
  defaultVibeMode.set(usualMode);
  if (!added.runs(sessionOf(key))) throw new Error(tx('{name} 还没有准备好，稍后再试', { name: added.name }));
  return key;
}

/** What follows the last tool call; the words before it only announce the work. */
const finalText = ({ text, tools }: ChatMessage): string =>
  stripWidgetMarkers(text.slice(tools.at(-1)?.at)).trim() || stripWidgetMarkers(text).trim();

export interface TaskOptions extends SendOptions {
  /** Hears whatever changes in the turn's messages. */
  follow(messages: ChatMessage[]): void;
  /** The user is to answer something in the window. */
  asks(title: string): void;
  notice?(text: string): void;
}

/** Sends a task from outside as a message, and follows its turn to the end. */
export async function runTask(key: string, prompt: string, options: TaskOptions): Promise<string> {
  const { follow, asks, notice, ...message } = options;
  const { messages, perm = defaultPerm.get() } = sessionOf(key);
  // The card that allowed the project promised that these tasks never have full access. It is not given back
  // afterwards, since the timers and background work of this turn would go on with it.
  if (perm === 'bypass' && messages.length > 0) {
    const text = tx('命令行任务不用完全权限：这个对话改成了「自动」，可以在窗口里改回去');
    notice?.(text);
    useAppStore.getState().showToast(text);
  }
  patchSession(key, { perm: perm === 'bypass' ? 'auto' : perm, archived: undefined });
  // It never takes the place of a chat that the user is in.
  if (!useChatStore.getState().active[VIBE]) setActiveChat(VIBE, key);
  watchChatNotices();

  const turn = () => sessionOf(key).messages.slice(messages.length);
  let stopped = false;
  const ends = [
    useChatStore.subscribe(({ sessions }, before) => {
      if (sessions[key] !== before.sessions[key]) follow(turn());
      const gate = sessions[key]?.privacy?.gate;
      if (gate && gate !== before.sessions[key]?.privacy?.gate) asks(tx('敏感内容'));
    }),
    onTurnEnd((ended, end) => {
      if (ended === key) stopped = end.stopped;
    }),
  ];
  try {
    await sendTurn(key, prompt, message);
  } finally {
    for (const end of ends) end();
  }
  const answer = turn().findLast(({ role }) => role === 'assistant');
  if (!answer || stopped) throw codedError('stopped', tx('已停止'));
  if (answer.error) throw new Error(answer.error);
  return finalText(answer);
}
