import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import { tx } from '@lumivane/core/i18n';
import { isChangingLibrary, keepSaving, noteUnsaved, useAppStore } from '../../../frame/app/index.ts';
import {
  deriveTitle,
  dropBeginning,
  joinParagraphs,
  patchSession,
  platform,
  sessionOf,
  turns,
} from '../state/index.ts';
import { knownOf, refused, tellChanges } from './follow.ts';
import { handOverHistory } from './history.ts';
import { fileHooks, runHooks } from './hooks.ts';

/** Between saves within a turn. A crash loses no more than the longest pause. */
const [MIN_PAUSE, MAX_PAUSE] = [1500, 4000];
const PAUSE_PER_SAVE_TIME = 10;

const TRIES = 5;

/** No save writes these again. */
export const deletedKeys = new Set<string>();

interface Saves {
  current?: Promise<boolean>;
  next?: Promise<boolean>;
  timer?: ReturnType<typeof setTimeout>;
  lastMs: number;
  failed?: boolean;
  /** The window knows that there is something to save before it closes. */
  noted?: boolean;
}

const saves = new Map<string, Saves>();

function savesOf(key: string): Saves {
  if (!saves.has(key)) saves.set(key, { lastMs: 0 });
  return saves.get(key)!;
}

function isSavable(key: string): boolean {
  const { loaded, messages, created } = sessionOf(key);
  // A conversation that was rewound to its start must replace its file too.
  return loaded && !deletedKeys.has(key) && (messages.length > 0 || created !== undefined);
}

/** Has the main process write the file with all that was changed here until now, and tells whether it did. */
async function saveAllSaid(key: string, maySave: () => boolean, keepsHistory: boolean): Promise<boolean> {
  for (let tries = 0; tries < TRIES; tries++) {
    await tellChanges(key);
    if (!maySave()) return false;
    const saved = await platform().agent.sync.save(key, knownOf(key), keepsHistory);
    if (typeof saved === 'boolean') return saved;
    await refused(key, saved);
  }
  throw new Error(tx('这个文件正在被别处不断改动'));
}

async function saveChatFile(key: string): Promise<boolean> {
  const { vault } = useAppStore.getState();
  const maySave = () => isSavable(key) && useAppStore.getState().vault === vault && !isChangingLibrary();
  if (!vault || !maySave()) return false;
  // The history is the model's memory: when it can't be had, the one in the file stays.
  const keepsHistory = await handOverHistory(key).then(
    () => false,
    () => true,
  );
  if (!maySave()) return false;

  // What changes from here on is not in this save.
  savesOf(key).noted = false;
  const session = sessionOf(key);
  const title = session.title || deriveTitle(session);
  if (title !== (session.title ?? '')) patchSession(key, { title });
  if (!(await saveAllSaid(key, maySave, keepsHistory))) return false;
  dropBeginning(key);
  void runHooks(fileHooks, { key, kind: 'saved' });
  return true;
}

/** Saves after the save in flight. Callers who come meanwhile share one further save. */
function queueSave(key: string): Promise<boolean> {
  const state = savesOf(key);
  clearTimeout(state.timer);
  state.timer = undefined;
  const start = async (): Promise<boolean> => {
    const began = performance.now();
    state.next = undefined;
    state.current = saveChatFile(key);
    try {
      const written = await state.current;
      state.failed = false;
      return written;
    } catch (error) {
      state.failed = true;
      throw error;
    } finally {
      state.lastMs = performance.now() - began;
      state.current = undefined;
    }
  };
  if (state.next) return state.next;
  if (!state.current) return start();
  state.next = state.current.then(start, start);
  return state.next;
}

const wordsOf = (key: string): string =>
  joinParagraphs(...sessionOf(key).messages.map(({ text }) => stripWidgetMarkers(text)));

/** Tells whether the file was written. After a failure the window says so, and keeps trying. */
export async function saveChat(key: string): Promise<boolean> {
  let written = false;
  const save = async () => {
    written = await queueSave(key);
  };
  await keepSaving(key, { save, text: () => wordsOf(key), growing: true });
  return written;
}

/** Has a running answer saved as far as it came, should the window be closed. */
export function saveBeforeClosing(key: string): void {
  const state = savesOf(key);
  if (state.noted || state.failed) return;
  state.noted = true;
  const save = () => {
    // The window does not wait to hear whether its turn is refused.
    const turn = turns.get(key);
    if (turn) turn.asking = undefined;
    return queueSave(key);
  };
  noteUnsaved(key, { save, text: () => wordsOf(key), growing: true });
}

/** For an answer that this page has asked for. */
export function saveProgress(key: string): void {
  saveBeforeClosing(key);
  saveChatSoon(key);
}

/** Saves unless another save has taken everything along, such as that before the window closes. */
export function saveUnsaved(key: string): void {
  const { noted, failed } = savesOf(key);
  if (noted || failed) void saveChat(key);
}

/** Saves a turn's progress after a pause, so that a crash loses little of it. */
export function saveChatSoon(key: string): void {
  const state = savesOf(key);
  const pause = Math.min(MAX_PAUSE, Math.max(MIN_PAUSE, state.lastMs * PAUSE_PER_SAVE_TIME));
  state.timer ??= setTimeout(() => void saveChat(key), pause);
}

export function hasSavedAll(key: string): boolean {
  const { current, next, timer, failed, noted } = savesOf(key);
  return !(current || next || timer || failed || noted);
}

export const lastSaveFailed = (key: string): boolean => saves.get(key)?.failed === true;
