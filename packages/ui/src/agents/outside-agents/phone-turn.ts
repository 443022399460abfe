// What a paired phone does in a conversation on an outside shell. The main process has checked its right to it, and where
// and on which shell the conversation works.
import type {
  CliTurnInput,
  CliTurnReply,
  CliTurnRequest,
  PermMode,
  RemoteKvrPerm,
  RemoteQueueChange,
} from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../frame/app/index.ts';
import {
  defaultPerm,
  isHubChat,
  lastTransfer,
  loadChat,
  openChat,
  patchSession,
  promoteQueued,
  resumeQueue,
  saveChat,
  sendConfig,
  sessionKey,
  sessionOf,
  setActiveChat,
  splitKey,
  takeRelayed,
  unqueueMessage,
  useChatStore,
  VIBE,
} from '../chat/index.ts';
import { corvash } from '../hub/index.ts';
import { watchChatNotices } from '../zarize/index.ts';

const LEVELS: PermMode[] = ['plan', 'manual', 'edits', 'auto', 'bypass'];

const isKnown = (key: string, id = ''): boolean =>
  sessionOf(key).messages.some(({ cp }) => cp === id) || sessionOf(key).queued.some((item) => item.id === id);

async function begin(key: string, { project, remoteHarness, remoteReceipt }: CliTurnRequest): Promise<void> {
  await openChat(VIBE, splitKey(key).chatId, true);
  const { messages, harness, project: former } = sessionOf(key);
  if (isKnown(key, remoteReceipt)) return;
  if (messages.length > 0 || harness?.session || (former && former !== project))
    throw new Error(tx('这段对话已经开始，或工程已改变'));
  patchSession(key, { loaded: true, project, engine: 'harness', vibeMode: 'full', harness: remoteHarness });
}

/** Throws when the conversation is not where the main process has found it. */
async function resume(key: string, { project, expectedShell, expectedSession = '', remoteFrom }: CliTurnRequest) {
  await loadChat(key);
  const session = sessionOf(key);
  const { shell, session: own = '' } = session.harness ?? {};
  const isOnShell = isHubChat(session) && shell === expectedShell && own === expectedSession;
  if (session.project !== project || !(remoteFrom === 'zazeduz' ? !isHubChat(session) : isOnShell))
    throw new Error(tx('这段对话没有可继续的原 Corvash 会话'));
}

/** A phone that may not answer the shell's cards can't let it do more unasked than the computer's user does. */
function levelFor(key: string, wanted: RemoteKvrPerm, mayApprove = false): PermMode {
  const { messages, perm = 'manual' } = sessionOf(key);
  const own = messages.length > 0 ? perm : defaultPerm.get();
  return mayApprove || LEVELS.indexOf(wanted) < LEVELS.indexOf(own) ? wanted : own;
}

function applyChoice(key: string, request: CliTurnRequest): void {
  const { remoteHarness, remoteFirst, remotePerm = remoteFirst, remoteApproves } = request;
  const { harness, actualModel } = sessionOf(key);
  if (remoteHarness)
    patchSession(key, {
      harness: { ...remoteHarness, session: harness?.session },
      actualModel: remoteHarness.model === harness?.model ? actualModel : undefined,
    });
  if (remotePerm) patchSession(key, { perm: levelFor(key, remotePerm, remoteApproves) });
}

async function changeQueue(key: string, id: string, change: RemoteQueueChange): Promise<void> {
  // It goes on for as long as its turns.
  if (change === 'resume') return void resumeQueue(key).catch(console.warn);
  if (change === 'promote') await promoteQueued(key, id);
  // One that is gone already was taken back by the same command before.
  else if (isKnown(key, id)) await unqueueMessage(key, id, true);
  if (isKnown(key, id) !== (change === 'promote')) throw new Error(tx('已发送'));
}

async function nameOf(shell: string): Promise<string> {
  if (shell === 'zazeduz') return 'Revazez';
  return (await corvash().catalog()).find(({ id }) => id === shell)?.name ?? shell;
}

async function move(key: string, { remoteTransfer }: CliTurnRequest): Promise<object> {
  const { moveChat, undoChatTransfer } = await import('../hub-chat/index.ts');
  const { to = '', undo } = remoteTransfer!;
  const outcome = async (chat: string) => {
    const shell = sessionOf(chat).harness?.shell ?? 'zazeduz';
    return { chat: splitKey(chat).chatId, shell, name: await nameOf(shell) };
  };
  if (!undo) return outcome(await moveChat(key, { shell: to, name: await nameOf(to) }));
  const { card, source } = sessionOf(key).messages[lastTransfer(sessionOf(key).messages)]?.transfer ?? {};
  if (!card?.id || card.id !== undo.id) throw new Error(tx('找不到这次转接的记录'));
  const result = await undoChatTransfer(key, undo.force, true);
  if (!result.ok) throw new Error(result.error);
  const isHere = sessionOf(key).loaded;
  return isHere || !source ? outcome(key) : { ...(await outcome(source)), removed: true };
}

async function carryOut(key: string, request: CliTurnRequest): Promise<string> {
  const { prompt, remoteSteer, remoteSettings, remoteTransfer, remoteReceipt = '' } = request;
  if (remoteTransfer) return JSON.stringify(await move(key, request));
  if (remoteSteer && remoteSteer !== 'steer' && remoteSteer !== 'followUp') await changeQueue(key, prompt, remoteSteer);
  else {
    applyChoice(key, request);
    if (remoteSettings) await Promise.all([sendConfig(key), saveChat(key)]);
    else {
      (await import('../hub-chat/index.ts')).installHubChat();
      patchSession(key, { archived: undefined });
      if (sessionOf(key).running) await sendConfig(key);
      // It never takes the place of a chat that the user is in.
      if (!useChatStore.getState().active[VIBE]) setActiveChat(VIBE, key);
      watchChatNotices();
      await takeRelayed(key, prompt, remoteReceipt, remoteSteer);
    }
  }
  return '';
}

/** Ends when the message is stored, or the change made: the turn goes on by itself, whatever becomes of the phone. */
export async function runForPhone(
  request: CliTurnRequest,
  reply: (message: CliTurnReply) => void,
  setInput: (input: (message: unknown) => void) => void,
): Promise<void> {
  const id = request.resume ?? '';
  const key = sessionKey(VIBE, id);
  let cancelled = false;
  setInput((message) => {
    cancelled ||= (message as CliTurnInput) === 'cancel';
  });
  try {
    await (request.remoteFirst ? begin(key, request) : resume(key, request));
    // The phone has been told that it failed.
    if (cancelled) throw new Error('CLI turn cancelled');
    const text = await carryOut(key, request);
    if (!request.remoteTransfer) reply({ started: id });
    reply({ id, text });
  } catch (error) {
    reply({ error: cleanErrorText(error), id });
  }
}
