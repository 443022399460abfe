/*
 * Turns an output of a conversation, or something staged, into an item on a whiteboard. An id is
 * first resolved to a staged output; `putOnBoard` then picks the board, has the item built and
 * places it within one edit of the ink document. Outputs are recognised by their `out` id, so
 * putting one on the same board again shows the item that is already there. Afterwards the board
 * becomes the conversation's current one and `useRevealed` names the item.
 */
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  addItems,
  type BoardItem,
  type BoardPoint,
  freeBoardPlace,
  parseInkCanvas,
  roundRect,
  topZ,
} from '@lumivane/core/ink';
import { decodeText } from '@lumivane/core/text';
import { create } from 'zustand';
import { cleanErrorText, isWholeAddress, nextNonce, useAppStore } from '../../frame/app/index.ts';
import { findStaged, newItem, type StagedOutput, storePicture, type WidgetRecord } from '../../library/boards/index.ts';
import { withInkDoc } from '../../library/ink/index.ts';
import { sessionOf } from '../chat/index.ts';
import { openPaneTab, paneOwner } from '../pane-tabs/index.ts';
import {
  allCalls,
  chatPanelModel,
  mediaKindOf,
  type OutputItem,
  readProjectFile,
  serveProject,
  shortPath,
} from '../thread/index.ts';
import { boardFile } from './board-files.ts';
import { boardFor, setCurrentBoard } from './chat-boards.ts';

/** A larger web page goes on a board as a link to its file. */
export const MOST_INLINE_BYTES = 512 * 1024;

/** By board, the item that was last put on it. */
export const useRevealed = create<Record<string, { id: string; nonce: number } | undefined>>(() => ({}));

const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));
const say = (text: string) => useAppStore.getState().showToast(text);

/** The newest finished version of a widget. */
export function findWidgetSnapshot(chatKey: string, id: string): WidgetRecord | undefined {
  const calls = sessionOf(chatKey)
    .messages.toReversed()
    .flatMap(({ tools }) => allCalls(tools));
  return calls.find(({ widget }) => widget?.id === id && !widget.err && !widget.partial)?.widget;
}

/** Of any output but a widget. */
export function stagedFile({ id: out, kind: given, title, path, url }: OutputItem): StagedOutput | undefined {
  // What an agent wrote is listed as a plain file, also when it is a picture or a page.
  const kind = (given === 'file' && mediaKindOf(path ?? '')) || given;
  const name = title || (path ? shortPath(path) : url) || '';
  // A picture may come from an address alone. Anything else needs a path, and a board is never
  // staged, so both of those cases end as undefined.
  if (kind === 'image' && (path || url)) return { kind: 'image', out, name, path: path || url };
  return path && kind !== 'board' ? { kind: kind === 'html' ? 'html-file' : 'file', out, name, path } : undefined;
}

export function stagedOutputOf(chatKey: string, id: string): StagedOutput | undefined {
  const staged = findStaged(id);
  if (staged) return staged;
  const output = chatPanelModel(chatKey).outputs.find((one) => one.id === id);
  // An id that is not among the outputs goes on to the search of the messages only when it starts
  // with `w_`; otherwise the result is undefined.
  if (output ? output.kind !== 'widget' : !id.startsWith('w_')) return output && stagedFile(output);
  const snap = findWidgetSnapshot(chatKey, id);
  return snap && { kind: 'widget', out: id, snap };
}

async function readPicture(path: string): Promise<Blob | null> {
  if (!isWholeAddress(path)) return readProjectFile(path);
  // A failed request and an error status both give null, so the caller sees no picture rather than
  // an exception.
  const response = await fetch(path).catch(() => null);
  return response?.ok ? response.blob() : null;
}

/** The item lies at the origin. None when a picture can't be read. */
export async function boardItemFromStaged(
  staged: StagedOutput,
  set: string,
  z: number,
): Promise<BoardItem | undefined> {
  const made = (kind: BoardItem['kind'], w: number, h: number, data: BoardItem['data']) =>
    newItem(kind, { x: 0, y: 0, w, h }, z, { ...data, ...(staged.out && { out: staged.out }) });
  if ('snap' in staged) {
    const { partial: _, ...snap }: WidgetRecord & { partial?: boolean } = staged.snap;
    const isPage = Boolean(snap.html) && !snap.spec;
    // 420 gives 0.42, while 50 is raised to 0.16 and 2000 cut to 0.9. A height of 0 counts as none
    // and takes the default.
    const height = within((snap.h || (isPage ? 420 : 300)) / 1000, 0.16, 0.9);
    return made(isPage ? 'html' : 'widget', isPage ? 0.64 : 0.48, height, snap);
  }
  const { name, path } = staged;
  if (staged.kind === 'image') {
    const picture = staged.blob ?? (path && (await readPicture(path)));
    if (!picture) return undefined;
    const { src, width, aspect } = await storePicture(set, picture);
    const w = within(width / 1000, 0.12, 0.6);
    return made('image', w, w * aspect, { src, name });
  }
  // One byte above the limit is requested, so a page of exactly the limit still goes inline while
  // a longer one is noticed by its size. Plain files skip the read and leave `page` null.
  const page = staged.kind === 'html-file' ? await readProjectFile(staged.path, MOST_INLINE_BYTES + 1) : null;
  if (!page || page.size > MOST_INLINE_BYTES) return made('file', 0.32, 0.12, { path, name });
  const html = decodeText(await page.bytes());
  return made('html', 0.64, 0.44, { v: 1, id: `h_${newId().slice(0, 8)}`, title: name, fallback: path, html });
}

interface PutOptions {
  /** A board's pane argument; by default the conversation's current board, which is then opened. */
  into?: string;
  /** Where its middle goes; by default it gets a free place. */
  at?: BoardPoint;
  focus?: boolean;
}

/** Gives the board and the item; says why, and gives nothing, when it fails. */
export async function putOnBoard(
  sessionKey: string,
  staged: StagedOutput | undefined,
  { into, at, focus }: PutOptions = {},
): Promise<{ arg: string; id: string } | undefined> {
  const chatKey = paneOwner(sessionKey)!;
  // Without an `out` id there is no twin, so the same thing can be put on a board several times.
  const twinIn = (items: BoardItem[] = []) =>
    staged?.out ? items.find(({ data }) => data.out === staged.out) : undefined;
  try {
    if (!staged) throw new Error(tx('没能放到白板'));
    const arg = boardFile(into) ? into! : await boardFor(chatKey);
    const { set, path } = boardFile(arg)!;
    await serveProject(sessionOf(sessionKey).project);
    const { id } = await withInkDoc(set, path, parseInkCanvas, async ({ items }, update) => {
      // The item is built before `update`, whose callback is synchronous and can't wait for a
      // picture or a page to be read.
      const item = twinIn(items) ?? (await boardItemFromStaged(staged, set, topZ(items) + 1));
      if (!item) throw new Error(tx('没能放到白板'));
      let shown = item;
      update((doc) => {
        // The document may have changed during that wait, so the twin is looked up again. If there
        // is one, it wins: the document stays as it is and `at` has no effect.
        const twin = twinIn(doc.items);
        // With `at.x` 1 and a width of 0.4, the item starts at 0.8.
        const place = at ? { x: at.x - item.w / 2, y: at.y - item.h / 2 } : freeBoardPlace(doc, item);
        shown = twin ?? { ...item, ...roundRect({ ...item, ...place }), z: topZ(doc.items) + 1 };
        return twin ? doc : addItems(doc, [shown]);
      }, tx('放到白板'));
      return shown;
    });
    setCurrentBoard(chatKey, arg);
    if (!into) openPaneTab({ kind: 'whiteboard', arg, chatKey, focus });
    // The state is merged by key, so the entries of other boards stay.
    useRevealed.setState({ [arg]: { id, nonce: nextNonce() } });
    return { arg, id };
  } catch (error) {
    say(cleanErrorText(error));
    return undefined;
  }
}
