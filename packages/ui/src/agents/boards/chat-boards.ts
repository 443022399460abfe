/*
 * Keeps track of which boards belong to a conversation and which one things are put on, and
 * creates, opens, renames and deletes them. A board is a file in the chat notes set, named by its
 * pane argument, and the record inside it tells which conversation it was made for. The current
 * board is a stored preference. `boardFor` ties these together: current board, then newest, then a
 * new one. Renaming must carry the tabs, the preference and the title in the file along.
 */
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type BoardMeta, inkText, newBoardDoc, parseInkCanvas } from '@lumivane/core/ink';
import type { Vault } from '@lumivane/core/library';
import { requireTypedSaved, useAppStore } from '../../frame/app/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { followSource } from '../../library/sources/index.ts';
import { sessionOf } from '../chat/index.ts';
import {
  chatNotesSet,
  existingChatNotesSet,
  libraryArg,
  openPaneTab,
  paneOwner,
  repointPaneTabs,
} from '../pane-tabs/index.ts';
import { useAnswer } from '../thread/index.ts';
import { boardExists, boardFile, boardTitle, renaming } from './board-files.ts';

const TITLE_LENGTH = 60;
const MOST_CHATS = 200;

/** By conversation, the board that things are put on. */
const currentBoards = preference<Record<string, unknown>>('chat-boards', {}, (stored) =>
  isRecord(stored) ? stored : undefined,
);

export function setCurrentBoard(chatKey: string, arg: string): void {
  if (currentBoards.get()[chatKey] === arg) return;
  // The conversation moves to the end, so the slice drops those whose board was set longest ago: a
  // 201st conversation pushes out the first.
  const others = Object.entries(currentBoards.get()).filter(([key]) => key !== chatKey);
  currentBoards.set(Object.fromEntries([...others, [chatKey, arg]].slice(-MOST_CHATS)));
}

const boardSources = (vault: Vault | null) =>
  vault?.sets.get(existingChatNotesSet(vault) ?? '')?.sources.filter(({ kind }) => kind === 'inkcanvas') ?? [];

/** A board's record says where it is from, which never changes: each file is read once. */
const records = new WeakMap<Vault, Map<string, BoardMeta>>();

/** The pane arguments of the boards that were made for a conversation, the newest first. */
async function chatBoards(chatKey: string): Promise<string[]> {
  const { vault } = useAppStore.getState();
  if (!vault) return [];
  // Records are held per vault and rebuilt at each call, so those of files that are gone fall
  // away. A file that cannot be read or has no record is not remembered and is tried again next
  // time.
  const before = records.get(vault);
  const now = new Map<string, BoardMeta>();
  for (const { set, path } of boardSources(vault)) {
    const arg = libraryArg(set, path);
    const record = before?.get(arg) ?? parseInkCanvas(await vault.readSourceText(set, path).catch(() => null)).board;
    if (record) now.set(arg, record);
  }
  records.set(vault, now);
  const own = [...now].filter(([, { from }]) => from === chatKey);
  return own.sort(([, a], [, b]) => b.created - a.created).map(([arg]) => arg);
}

export function useChatBoards(chatKey: string): string[] {
  // Joined into one string because the store compares by identity: a fresh array would count as a
  // change at each update.
  const paths = useAppStore(({ vault }) =>
    boardSources(vault)
      .map(({ path }) => path)
      .join('\n'),
  );
  // Filtered again at render, as a board may have been deleted since the answer was worked out.
  // Empty until there is an answer.
  return useAnswer(chatKey, () => chatBoards(chatKey), paths)?.value?.filter(boardExists) ?? [];
}

/** Gives the new board's pane argument. */
export async function createChatBoard(chatKey?: string): Promise<string> {
  const set = await chatNotesSet();
  const vault = useAppStore.getState().vault!;
  const { title = '', project } = sessionOf(chatKey ?? '');
  // Characters that file names cannot hold become dashes, and leading dots and spaces go.
  // Spreading splits by code point, so the cut at 60 never halves an emoji's surrogate pair.
  const name = [
    ...title
      .replace(/[\\/:*?"<>|]/g, '-')
      .replace(/^[.\s]+/, '')
      .trim(),
  ]
    .slice(0, TITLE_LENGTH)
    .join('');
  // The title "A/B" gives "A-B · 白板.inkcanvas"; without a title it is "白板.inkcanvas".
  const fileName = `${name ? `${name} · ` : ''}${tx('白板')}.inkcanvas`;
  // The title is taken from the file that is really written, so it agrees with the name even when
  // that had to be altered to be free.
  const { path } = await vault.addSource(set, vault.freeSourceName(set, fileName), (file) =>
    vault.fs.writeText(
      file,
      inkText(newBoardDoc({ title: boardTitle(file), from: chatKey, project, created: Date.now() })),
    ),
  );
  const arg = libraryArg(set, path);
  // A deleted board may have had the same name, and its remembered record would be taken for the
  // new file's.
  records.get(vault)?.delete(arg);
  if (chatKey) setCurrentBoard(chatKey, arg);
  return arg;
}

/**
 * Searches under way, by conversation. Without this, two calls at once could both find no board
 * and create one each.
 */
const finding = new Map<string, Promise<string>>();

/** The conversation's current board, else its newest, else a new one. Requests at the same time get the same. */
export async function boardFor(chatKey: string): Promise<string> {
  // The outline is read first because the next check asks the vault whether the board's file is
  // still there.
  await useAppStore.getState().vault?.readOutline();
  const current = currentBoards.get()[chatKey];
  if (typeof current === 'string' && boardExists(current)) return current;
  if (!finding.has(chatKey)) {
    const found = chatBoards(chatKey).then(([newest]) => newest ?? createChatBoard(chatKey));
    // There is no await between the check and this entry, so a second caller finds it. It is
    // removed on failure too, which lets a later call try again.
    finding.set(
      chatKey,
      found.finally(() => finding.delete(chatKey)),
    );
  }
  return finding.get(chatKey)!;
}

export const openBoard = (chatKey: string, arg: string): void => void openPaneTab({ kind: 'whiteboard', arg, chatKey });

export const openNewBoard = async (chatKey: string): Promise<void> =>
  openBoard(chatKey, await createChatBoard(chatKey));

/** Gives the board's pane argument afterwards. Rejects with the library's reason for refusing the name. */
export async function renameBoard(arg: string, name: string, chatKey = paneOwner()): Promise<string> {
  const { vault } = useAppStore.getState();
  const file = boardFile(arg);
  if (!vault || !file || !name.trim()) return arg;
  await requireTypedSaved();
  // Noted before the tabs are repointed, since a visible board tab sets the current board itself.
  const wasCurrent = chatKey !== undefined && currentBoards.get()[chatKey] === arg;
  // While the file changes its name, this keeps `boardExists` true for the old argument, so its
  // tab is not taken for one whose board is gone.
  renaming.add(arg);
  try {
    const { path } = await vault.renameSource(file.set, file.path, name.trim(), false);
    const renamed = libraryArg(file.set, path);
    followSource(file.set, file.path, path);
    repointPaneTabs('whiteboard', arg, renamed);
    if (wasCurrent) setCurrentBoard(chatKey, renamed);
    // The title inside the file follows its new name. A file without a board record gets its own
    // text back unchanged.
    await vault.mergeIntoSource(file.set, path, async (text) => {
      const doc = parseInkCanvas(text);
      return doc.board ? inkText({ ...doc, board: { ...doc.board, title: boardTitle(renamed) } }) : (text ?? '');
    });
    return renamed;
  } finally {
    renaming.delete(arg);
  }
}

export async function deleteBoard(arg: string): Promise<void> {
  const file = boardFile(arg)!;
  // What is still to be written would bring the file back.
  await requireTypedSaved();
  await useAppStore.getState().vault?.deleteSource(file.set, file.path);
}
