import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import type { CliTurnHandler } from '@lumivane/core/capabilities';
import type { CliTurnInput, CliTurnReply, CliTurnRequest } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import {
  type ChatMessage,
  defaultEngine,
  defaultPerm,
  defaultVibeMode,
  newChatId,
  onTurnEnd,
  openChat,
  patchSession,
  sendTurn,
  sessionKey,
  sessionOf,
  setActiveChat,
  splitKey,
  steerOrQueue,
  stopTurn,
  useChatStore,
  VIBE,
} from '../chat/index.ts';
import { chatPlaces } from '../chat-places/index.ts';
import { toolLabel } from '../thread/index.ts';
import { reloadChatList, useVibeStore, watchChatNotices } from '../zarize/index.ts';
import { followTurn } from './progress.ts';

async function listSessions(project: string): Promise<string> {
  await reloadChatList();
  const rows = useVibeStore
    .getState()
    .chats.filter((chat) => chat.project === project && !chat.archived && /^[a-z0-9]{8}$/.test(chat.id))
    .map(({ id, title, opening, updated }) => ({ id, title: title || opening || id, updated }));
  return JSON.stringify(rows);
}

/** The user's consent is to one project, so a session of another one counts as unknown. */
async function resumedChat(chatId: string, project: string): Promise<string> {
  const key = sessionKey(VIBE, chatId);
  if (!(await openChat(VIBE, chatId, true)) || sessionOf(key).project !== project)
    throw new Error(tx('这个项目里没有会话 {id}', { id: chatId }));
  if ((await useAppStore.getState().platform!.agent!.running(key)) || sessionOf(key).running)
    throw new Error('Session already in use');
  return key;
}

async function newChat({ project, engine = 'zazeduz', shell }: CliTurnRequest): Promise<string> {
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

/** Sends the task and follows the turn to its end. */
async function converse(key: string, prompt: string, progress: (text: string) => void): Promise<string> {
  const { messages, perm = defaultPerm.get() } = sessionOf(key);
  // The card that allowed the project promised that these tasks never have full access. It is not given back
  // afterwards, since the timers and background work of this turn would go on with it.
  if (perm === 'bypass' && messages.length > 0) {
    const notice = tx('命令行任务不用完全权限：这个对话改成了「自动」，可以在窗口里改回去');
    progress(`${notice}\n`);
    useAppStore.getState().showToast(notice);
  }
  patchSession(key, { perm: perm === 'bypass' ? 'auto' : perm, archived: undefined });
  // It never takes the place of a chat that the user is in.
  if (!useChatStore.getState().active[VIBE]) setActiveChat(VIBE, key);
  watchChatNotices();

  const turn = () => sessionOf(key).messages.slice(messages.length);
  const news = followTurn(toolLabel);
  let stopped = false;
  const ends = [
    useChatStore.subscribe(({ sessions }, before) => {
      const text = sessions[key] !== before.sessions[key] && news(turn());
      if (text) progress(text);
      const gate = sessions[key]?.privacy?.gate;
      if (gate && gate !== before.sessions[key]?.privacy?.gate)
        progress(`? ${tx('请到 Lumivane 里回答：{title}', { title: tx('敏感内容') })}\n`);
    }),
    onTurnEnd((ended, end) => {
      if (ended === key) stopped = end.stopped;
    }),
  ];
  try {
    await sendTurn(key, prompt);
  } finally {
    for (const end of ends) end();
  }
  const answer = turn().findLast(({ role }) => role === 'assistant');
  if (!answer || stopped) throw new Error(tx('已停止'));
  if (answer.error) throw new Error(answer.error);
  return finalText(answer);
}

/** Runs a turn from the command line as a Zarize conversation, which the user can watch, answer and continue. */
export const cliTurnHandler: CliTurnHandler = async (received, post, setInput) => {
  const request = received as CliTurnRequest;
  const reply: (message: CliTurnReply) => void = post;
  let key: string | undefined;
  let cancelled = false;

  setInput((message) => {
    const input = message as CliTurnInput;
    if (input === 'cancel') {
      cancelled = true;
      if (key) void stopTurn(key);
      return;
    }
    const done = (taken: boolean) =>
      taken || reply({ progress: `\n${tx('这句话没有送进去，请再发一次：{text}', { text: input.text })}\n` });
    if (key) steerOrQueue(key, input.text, { mode: input.mode }, done);
    else done(false);
  });

  try {
    const { list, project, resume, prompt } = request;
    if (list) return reply({ id: '', text: await listSessions(project) });
    const chat = await (resume ? resumedChat(resume, project) : newChat(request));
    if (cancelled) throw new Error('CLI turn cancelled');
    key = chat;
    const text = await converse(key, prompt, (progress) => reply({ progress }));
    reply({ id: splitKey(key).chatId, text });
  } catch (error) {
    reply({ error: cleanErrorText(error), id: key && splitKey(key).chatId });
  }
};
