// Moves a conversation to another engine or shell, and takes that back. The main process carries the history over.
import { LOCAL_PROVIDER } from '@lumivane/ai/local-host';
import type { TargetOption, TransferDone, TransferSource, UndoResult } from '@lumivane/core/channels';
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  type ChatSession,
  changeShell,
  createTransferChat,
  deleteChat,
  isHubChat,
  isVibeKey,
  lastTransfer,
  loadChat,
  messagesForNewChat,
  newChatId,
  readHistory,
  returnToComposer,
  sessionKey,
  sessionOf,
  splitKey,
  transferCardMessage,
  VIBE,
  whileRewinding,
} from '../../chat/index.ts';
import { draftOf, dropDraft } from '../../composer/index.ts';
import { corvash } from '../../hub/index.ts';
import { showChat } from '../../zarize/index.ts';
import { transferRecord } from './handover.ts';

export type Target = Pick<TargetOption, 'shell' | 'name'>;

export const REVAZEZ: Target = { shell: 'zazeduz', name: 'Revazez' };

/** By session key, where a conversation is being moved to. */
export const useTransfers = create<Record<string, Target | undefined>>(() => ({}));

/** Nothing for a conversation that can't be moved, such as one of Reruvovid. It must be loaded. */
export function transferSourceOf(key: string): { root: string; from: TransferSource } | undefined {
  const session = sessionOf(key);
  const { project: root, harness, engine, vibeMode = 'full', chatId: id } = session;
  if (!isVibeKey(key) || !root) return undefined;
  if (isHubChat(session)) return harness && { root, from: { shell: harness.shell, session: harness.session ?? '' } };
  if (vibeMode !== 'full') return undefined;
  return { root, from: { zazeduz: { project: root, id, engine: engine === 'pro' ? 'pro' : 'flash' } } };
}

/** The main process reads Dudor's history itself. */
async function withHistory(key: string, from: TransferSource): Promise<TransferSource> {
  if ('shell' in from) return { ...from, record: transferRecord(sessionOf(key).messages) };
  if (from.zazeduz.engine === 'pro') return readHistory(key).then(() => from);
  return { zazeduz: { ...from.zazeduz, transcript: (await readHistory(key)) ?? [] } };
}

/** Gives the key of the conversation that goes on. */
async function applyTransferResult(key: string, as: string, result: TransferDone, fields?: Partial<ChatSession>) {
  const { mode, chat, session, card, handoffText: handoff } = result;
  const { harness: prev, messages, forkBase } = sessionOf(key);
  const harness = { shell: card.to.shell, ...(session && { session }) };
  if (card.from.kind === 'shell' && mode !== 'portable' && mode !== 'zazeduz') {
    await changeShell(key, harness, [...messages, transferCardMessage({ card, handoff, prev, forkBase })]);
    return key;
  }
  const copied = [...(chat?.messages ?? messagesForNewChat(key)), transferCardMessage({ card, handoff, source: key })];
  const engine = chat ? ({ engine: 'flash' } as const) : ({ engine: 'harness', harness } as const);
  await createTransferChat(key, as, { ...engine, ...fields, messages: copied }, chat?.transcript);
  return as;
}

const computer = () => useAppStore.getState().platform?.viaRemote;
const outdated = () => new Error(tx('电脑端 Lumivane 需要更新'));

/** A phone has the computer move it. */
async function transferThere(key: string, to: string): Promise<string> {
  const { transferKvrChat } = computer() ?? {};
  if (!transferKvrChat) throw outdated();
  const session = sessionOf(key);
  const change = isHubChat(session) ? { expectedSession: session.harness?.session ?? '' } : {};
  const { chat } = await transferKvrChat(splitKey(key).chatId, to, newId(), change);
  return sessionKey(VIBE, chat);
}

async function undoThere(key: string, transferId: string, force: boolean): Promise<UndoResult> {
  const { undoKvrTransfer } = computer() ?? {};
  if (!undoKvrTransfer) throw outdated();
  const { chat, removed } = await undoKvrTransfer(splitKey(key).chatId, newId(), { transferId, force });
  if (removed) await showChat(chat);
  return { ok: true, removed: removed === true };
}

async function transfer(key: string, to: string, fields?: Partial<ChatSession>): Promise<string> {
  await loadChat(key);
  if (computer()) return transferThere(key, to);
  const source = transferSourceOf(key);
  if (!source) throw new Error(tx('这段对话不能转接'));
  if (sessionOf(key).running) throw new Error(tx('上一条还在进行中'));
  const as = sessionKey(VIBE, newChatId());
  const from = await withHistory(key, source.from);
  const result = await corvash().transfer({
    sid: key,
    root: source.root,
    from,
    to,
    as,
    readOnly: sessionOf(key).archived,
  });
  if (!result.ok) throw new Error(result.error);
  if (fields?.model?.provider === LOCAL_PROVIDER)
    result.card.notes = result.card.notes.filter((note) => note !== 'crossVendor');
  return applyTransferResult(key, as, result, fields);
}

/** Gives the key of the conversation that goes on. A message that is sent meanwhile waits for the outcome. */
export async function moveChat(key: string, target: Target, fields?: Partial<ChatSession>): Promise<string> {
  if (useTransfers.getState()[key]) throw new Error(tx('上一条还在进行中'));
  useTransfers.setState({ [key]: target });
  try {
    return await whileRewinding(key, () => transfer(key, target.shell, fields));
  } finally {
    useTransfers.setState({ [key]: undefined });
  }
}

/** Shows the conversation that goes on, and gives its key. `fields` are for a new one. */
export async function transferChat(key: string, target: Target, fields?: Partial<ChatSession>): Promise<string> {
  const next = await moveChat(key, target, fields);
  if (!sessionOf(next).side) await showChat(splitKey(next).chatId);
  useAppStore.getState().showToast(tx('已转接到 {name}', { name: target.name }));
  return next;
}

async function undo(key: string, force: boolean, unseen: boolean): Promise<UndoResult> {
  const at = lastTransfer(sessionOf(key).messages);
  const { card, prev, forkBase, source, locked } = sessionOf(key).messages[at]?.transfer ?? {};
  if (!card?.id) return { ok: false, error: tx('找不到这次转接的记录') };
  if (locked) return { ok: false, error: tx('转接前的文件已经还原过，不能再撤销转接') };
  // The session file can't tell once its shell has cleared it away.
  const since = sessionOf(key).messages.slice(at + 1);
  if (!force && since.some(({ role, text, tools }) => role === 'assistant' && (text.trim() || tools.length > 0)))
    return { ok: false, code: 'continued', error: tx('转接出来的会话已经被目标外壳续写过，撤销会连同新对话一起删掉') };
  if (computer()) return undoThere(key, card.id, force);
  const result = await corvash().transferUndo({ id: card.id, force, sid: key });
  if (!result.ok) return result;

  const { messages } = sessionOf(key);
  // What never reached the shell was not asked about, and so must not be lost.
  const unsent: { text: string }[] = force ? [] : since.filter(({ role, auto }) => role === 'user' && !auto);
  const former = prev ?? (card.from.kind === 'shell' ? { shell: card.from.shell! } : undefined);
  if (former) await changeShell(key, { ...former, ...result.restore }, messages.slice(0, at), forkBase);
  else {
    const show = () => (unseen ? undefined : showChat(splitKey(source!).chatId));
    if (source) await loadChat(source).then(show, console.warn);
    await deleteChat(VIBE, splitKey(key).chatId);
    const { text } = draftOf(key);
    if (text.trim()) unsent.push({ text });
    dropDraft(key);
  }
  const back = former ? key : source;
  if (back && sessionOf(back).loaded) for (const message of unsent) returnToComposer(back, message);
  return result;
}

/**
 * Takes back the last transfer, and with `force` all that the target has said since. Only a conversation that the
 * transfer itself created is deleted; the one before it is shown, unless this is to go `unseen`.
 */
export const undoChatTransfer = (key: string, force = false, unseen = false): Promise<UndoResult> =>
  whileRewinding(key, () => undo(key, force, unseen));
