import type { Message } from '@lumivane/ai/messages';
import type { Harness } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  type ChatMessage,
  type ChatSession,
  chatFolder,
  chatPath,
  closeAnswer,
  defaultPerm,
  isChatId,
  isHubChat,
  lastTransfer,
  newChatId,
  patchSession,
  pickFields,
  platform,
  SAVED_FIELDS,
  sessionKey,
  sessionOf,
  splitKey,
  type Transfer,
  toast,
  turnStart,
  useChatStore,
  VIBE,
} from '../state/index.ts';
import { sendConfig } from './config.ts';
import { replaceHistory } from './history.ts';
import { saveChat } from './save.ts';

// A separate working copy is shared with the branches and transfers of its conversation, and goes with the last of them.

/** Makes the separate working copy that a new conversation has asked for, and moves the conversation there. */
export async function enterWorkingCopy(key: string): Promise<void> {
  const session = sessionOf(key);
  const { project: root, wantsCopy, workingCopy } = session;
  if (!isHubChat(session) || !wantsCopy || workingCopy || !root) return;
  const made = await platform().agent.corvash.worktree({ sid: key, root });
  if (!made.ok) throw new Error(made.error);
  patchSession(key, { project: made.root, workingCopy: { branch: made.branch, of: root }, wantsCopy: undefined });
}

/** For a conversation that goes on in the folder of `source`. */
function sharedCopy(source: string): ChatSession['workingCopy'] {
  const { workingCopy } = sessionOf(source);
  return workingCopy && { owner: source, ...workingCopy };
}

/** Whether another conversation works in that folder. A side chat counts only while it runs. */
export async function isFolderShared(key: string, root: string): Promise<boolean> {
  const { agent, fs } = platform();
  const ids = (await fs.list(chatFolder(VIBE))).flatMap(({ name }) => /^(.+)\.json$/.exec(name)?.[1] ?? []);
  const keys = ids.filter(isChatId).map((id) => sessionKey(VIBE, id));
  const stored = await agent.chatHeads(keys.filter((other) => other !== key).map(chatPath));
  if (stored.some((head) => head !== 'damaged' && head?.project === root && !head.side)) return true;
  const { sessions } = useChatStore.getState();
  return Object.entries(sessions).some(([other, { project, running }]) => other !== key && running && project === root);
}

/** For a conversation that is being deleted. A working copy that holds work stays. */
export async function releaseProject(sid: string, { project: root, workingCopy }: Partial<ChatSession>): Promise<void> {
  if (!root) return;
  const { corvash } = platform().agent;
  // The project's repository has the checkpoints of its copies too, whose folders may be gone.
  await corvash.cpPrune({ sid, root: workingCopy?.of ?? root });
  if (!workingCopy || (await isFolderShared(sid, root))) return;
  const finished = await corvash.worktreeFinish({ sid: workingCopy.owner ?? sid, root });
  if (finished.ok && !finished.removed)
    toast(
      tx('工作副本里还有没合并的改动，留在 {dir}（分支 {branch}）', { dir: finished.dir, branch: finished.branch }),
    );
}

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
  return closeAnswer({ ...message, ...(forked && kvrHead && { kvrHead }), ...(hasCps && kvrCp && { kvrCp }) });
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
async function writeBranchChat(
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

// What a transfer does to the conversations in the window: one changes its shell in place, or a new one goes on.

/** What only the former shell's session could tell. */
const OF_THE_SHELL = ['actualModel', 'limits', 'harnessCtx', 'goal', 'bg', 'interrupted', 'noCheckpoint'] as const;

export const transferCardMessage = (transfer: Transfer): ChatMessage => ({
  role: 'assistant',
  text: '',
  tools: [],
  transfer,
});

/** Puts a conversation that has begun on another shell. */
export async function changeShell(key: string, harness: Harness, messages: ChatMessage[], forkBase?: number) {
  patchSession(key, { ...pickFields({}, OF_THE_SHELL), harness, messages, forkBase });
  await Promise.all([sendConfig(key), saveChat(key)]);
}

export const messagesForNewChat = (key: string): ChatMessage[] =>
  sessionOf(key).messages.map((message) => copyOf(message, false));

function transferTitle(title: string): string {
  const suffix = [tx('{v0}（转接）', { v0: '' }), '（转接）'].find((ending) => title.endsWith(ending));
  return tx('{v0}（转接）', { v0: suffix ? title.slice(0, -suffix.length) : title });
}

/** Saves the conversation `key`, in which `source` goes on. It is not shown. */
export async function createTransferChat(
  source: string,
  key: string,
  fields: Partial<ChatSession>,
  transcript?: unknown[],
): Promise<void> {
  const { title, project } = sessionOf(source);
  if (transcript) await replaceHistory(key, transcript as Message[]);
  patchSession(key, {
    ...{ title: transferTitle(title || tx('对话')), project, perm: defaultPerm.get(), vibeMode: 'full' },
    workingCopy: sharedCopy(source),
    ...fields,
    loaded: true,
  });
  await saveChat(key);
}
