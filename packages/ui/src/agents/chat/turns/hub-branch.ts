import { tx } from '@lumivane/core/i18n';
import { pickFields, SAVED_FIELDS } from '../state/fields.ts';
import { newChatId, sessionKey, splitKey } from '../state/keys.ts';
import { closeAnswer } from '../state/messages.ts';
import { platform } from '../state/platform.ts';
import { lastTransfer, turnStart } from '../state/positions.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import type { ChatMessage } from '../state/types.ts';
import { isHubChat } from './hub-turn.ts';
import { saveChat } from './save.ts';
import { sharedCopy } from './working-copy.ts';

interface SideDescription {
  title: string;
  parent: string;
}

const NOT_COPIED = [
  ...(['created', 'updated', 'pinned', 'archived', 'changed', 'goal', 'turnOpen'] as const),
  ...(['side', 'parent', 'sideBase'] as const),
];

/** Checkpoints belong to a conversation and the branches that got a copy, positions to its shell session and the forks. */
export function copyOf({ kvrCp, kvrHead, ...message }: ChatMessage, forked: boolean, hasCps = false): ChatMessage {
  // A transfer is undone, and its text handed over, only where it was made.
  const card = message.transfer?.card;
  if (card) message.transfer = { card: { ...card, id: undefined } };
  const tools = message.tools.map((call) => (call.wf ? { ...call, wf: { ...call.wf, outbox: undefined } } : call));
  return closeAnswer({ ...message, tools, ...(forked && kvrHead && { kvrHead }), ...(hasCps && kvrCp && { kvrCp }) });
}

function branchTitle(title = ''): string {
  const suffix = [tx('{v0}（分支）', { v0: '' }), '（分支）'].find((ending) => title.endsWith(ending));
  return tx('{v0}（分支）', { v0: suffix ? title.slice(0, -suffix.length) : title });
}

/** Lets a branch restore what the turns that it has taken over have changed. */
async function copyCheckpoints(from: string, to: string): Promise<boolean> {
  const root = sessionOf(from).project;
  const copied = root
    ? await platform().agent.corvash.cpCopy({ sid: from, root, as: to }).catch(console.warn)
    : undefined;
  return copied?.ok === true;
}

const beside = (key: string, chatId: string): string => sessionKey(splitKey(key).collection, chatId);

/** Saves the messages up to `index` as a new conversation, on the shell session `fork` if there is one. Gives its chat id. */
export async function writeBranchChat(
  key: string,
  index: number,
  fork?: string,
  side?: SideDescription,
  chatId = newChatId(),
) {
  const source = sessionOf(key);
  if (!isHubChat(source) || !source.harness) throw new Error(tx('找不到这段对话'));
  const branch = beside(key, chatId);
  const hasCps = await copyCheckpoints(key, branch);
  const messages = source.messages.slice(0, index + 1).map((message) => copyOf(message, fork !== undefined, hasCps));
  patchSession(branch, {
    ...pickFields(source, SAVED_FIELDS),
    ...pickFields({}, NOT_COPIED),
    ...(side && { side: true, parent: side.parent, sideBase: messages.length, autoTitle: true }),
    title: side?.title ?? branchTitle(source.title),
    harness: { ...source.harness, session: fork },
    forkBase: fork ? undefined : messages.length,
    workingCopy: side ? undefined : sharedCopy(key),
    otherFields: source.otherFields,
    messages,
    queued: [],
    loaded: true,
  });
  await saveChat(branch);
  return chatId;
}

async function forkAt(key: string, index: number | undefined, as: string): Promise<string | undefined> {
  const { project: root, harness, forkBase, messages } = sessionOf(key);
  const start = turnStart(messages, index ?? messages.length - 1);
  const head = messages[start]?.kvrHead;
  // A turn from before a transfer has no place in the present session.
  if (start < lastTransfer(messages)) return undefined;
  if (!root || !harness?.session || forkBase || (!head && index !== undefined)) return undefined;
  const { corvash } = platform().agent;
  if (!(await corvash.catalog()).find(({ id }) => id === harness.shell)?.caps.fork) return undefined;
  const forked = await corvash.fork({ sid: key, root, harness, head, as });
  return forked.ok && forked.session !== harness.session ? forked.session : undefined;
}

/** Copies a conversation up to the message at `index`, or all of it. Where the shell can't fork, it is a plain copy. */
export async function branchHubChat(key: string, index?: number, side?: SideDescription): Promise<string> {
  const { running, harness, messages } = sessionOf(key);
  if (running) throw new Error(tx('等这一轮做完再分支'));
  if (!harness || messages.length === 0) throw new Error(tx('找不到这段对话'));
  const chatId = newChatId();
  const fork = await forkAt(key, index, beside(key, chatId)).catch(() => undefined);
  return writeBranchChat(key, index ?? messages.length - 1, fork, side, chatId);
}

/** A side chat that knows the finished turns of its main chat. Gives its key. */
export async function forkSideChat(parent: string): Promise<string> {
  const { project: root, harness, messages, running, forkBase } = sessionOf(parent);
  const index = running ? turnStart(messages, messages.length - 1) - 1 : messages.length - 1;
  const start = turnStart(messages, index);
  const head = start > lastTransfer(messages) ? messages[start]!.kvrHead : undefined;
  if (!head || !root || !harness || forkBase) throw new Error(tx('等主对话做完一轮，才能带上它'));
  const chatId = newChatId();
  const as = beside(parent, chatId);
  const forked = await platform().agent.corvash.fork({ sid: parent, root, harness, head, as });
  if (!forked.ok) throw new Error(forked.error);
  await writeBranchChat(parent, index, forked.session, { parent, title: tx('侧边聊天') }, chatId);
  return as;
}
