/*
 * Finds, opens, makes and removes the conversations of a collection. They are JSON files in its
 * chat folder, while the chat store holds which one is active; ensureChat joins the two by opening
 * the latest undamaged file, or making a new chat, when none is active. askAbout goes through it
 * before attaching its subject, and removeChat also clears what is kept beside the file under the
 * session key.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import type { AskSubject } from '../../../library/reading/index.ts';
import {
  chatFolder,
  deleteChat,
  dropProposalPictures,
  isChatId,
  newChat,
  openChat,
  proposalsOf,
  registerSendContext,
  sessionKey,
  useChatStore,
} from '../../chat/index.ts';
import { attachFiles, dropDraft, focusComposer, removeChatPictures } from '../../composer/index.ts';
import { forgetKnownCards } from '../../library-tools/index.ts';
import { addExtras, takeExtras } from '../composer/extras.ts';
import { situationLine } from '../situation.ts';

export interface ListedChat {
  id: string;
  title: string;
  /** In ms. */
  updated: number;
  /** It is listed all the same, so that nothing vanishes unnoticed. */
  damaged: boolean;
}

const app = useAppStore.getState;
const activeChat = (set: string): string | undefined => useChatStore.getState().active[set];

/** A collection's saved conversations, the latest first. */
export async function listChats(set: string): Promise<ListedChat[]> {
  const { vault, platform } = app();
  const folder = chatFolder(set);
  const files = (await vault!.fs.list(folder, { times: true })).filter(
    ({ name, dir }) => !dir && name.endsWith('.json') && isChatId(name.slice(0, -'.json'.length)),
  );
  // The heads must come back in the order of the paths, since heads[at] is matched to files[at]
  // below. An empty folder never asks the agent.
  const heads = files.length > 0 ? await platform!.agent!.chatHeads(files.map(({ name }) => `${folder}/${name}`)) : [];
  const chats = files.map(({ name, mtime = 0 }, at) => {
    const head = heads[at];
    const id = name.slice(0, -'.json'.length);
    // A missing head counts as damaged too. The file name and its time stand in, while a sound
    // head whose date can't be parsed falls back to that time as well.
    if (!head || head === 'damaged') return { id, title: name, updated: mtime, damaged: true };
    return {
      id,
      title: String(head.title || tx('新对话')),
      updated: Date.parse(String(head.updated)) || mtime,
      damaged: false,
    };
  });
  return chats.sort((a, b) => b.updated - a.updated);
}

/**
 * Openings under way, by collection. Calls that come in meanwhile, say from the pane and askAbout
 * at once, share the promise and so don't each make a new chat.
 */
const opening = new Map<string, Promise<string>>();

async function openLatest(set: string): Promise<string> {
  const latest = (await listChats(set).catch(() => [])).find(({ damaged }) => !damaged)?.id;
  // Checked again after the wait: a conversation that became active in the meantime must not be
  // replaced.
  if (latest && !activeChat(set)) await openChat(set, latest);
  opening.delete(set);
  return activeChat(set) ?? newChat(set);
}

/** The key of the conversation that shows for a collection: at first its latest, or else a new one. */
export async function ensureChat(set: string): Promise<string> {
  registerSendContext(situationLine);
  // openLatest waits at least once before it deletes its entry, so the entry is already set by
  // then.
  if (!activeChat(set) && !opening.has(set)) opening.set(set, openLatest(set));
  return activeChat(set) ?? opening.get(set)!;
}

/** Gets ready for typing, without a phone's keyboard jumping up. */
export function enterChat(key: string): void {
  if (app().platform?.shell !== 'mobile') focusComposer(key);
}

export async function askAbout(subject: AskSubject): Promise<void> {
  const { set, patch } = app();
  if (set === null) return;
  patch({ inspectorOpen: true, inspectorTab: 'ai' });
  const key = await ensureChat(set);
  if ('picture' in subject) attachFiles(key, [new File([subject.picture], `${tx('图片')}.png`, { type: 'image/png' })]);
  else addExtras(key, 'cards' in subject ? subject : { selections: [subject.selection] });
  enterChat(key);
}

export async function removeChat(set: string, id: string): Promise<void> {
  const key = sessionKey(set, id);
  // Read before the deletion, because their pictures are dropped after it, when the session may no
  // longer hold them.
  const proposals = proposalsOf(key);
  // Comes before the clearing, so that if it fails, the draft and the extras are still there.
  await deleteChat(set, id);
  if (!activeChat(set)) newChat(set);
  dropProposalPictures(proposals);
  dropDraft(key);
  takeExtras(key);
  forgetKnownCards(key);
  await removeChatPictures(key);
}
