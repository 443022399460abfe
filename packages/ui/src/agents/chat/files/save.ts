import { type Message, userMessage } from '@lumivane/ai/messages';
import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import { keepSaving, noteUnsaved, useAppStore } from '../../../frame/app/index.ts';
import { fileHooks, runHooks } from '../model/hooks.ts';
import { chatPath } from '../model/keys.ts';
import { platform } from '../model/platform.ts';
import { patchSession, sessionOf } from '../model/store.ts';
import { turns } from '../model/turns.ts';
import type { ChatSession } from '../model/types.ts';
import { joinParagraphs } from '../sending/outgoing.ts';
import { deriveTitle, encodeTranscript, formatChatFile } from './format.ts';
import { readEncodedHistory } from './history.ts';
import { readChatFile } from './read.ts';
import { setAside } from './set-aside.ts';

const MIN_PAUSE = 1500;
/** Saves within a turn take at most this share of the page's time, however long the conversation is. */
const PAUSE_PER_SAVE_TIME = 30;

/** No save writes these again. */
export const deletedKeys = new Set<string>();
/** Their files were damaged, or changed during a turn, from outside while they were open here; the next save sets those aside. */
export const damagedKeys = new Set<string>();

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
  const { loaded, messages, created, running } = sessionOf(key);
  // The window that runs a turn has the newer messages, and saves the others' changes with them.
  if (!loaded || deletedKeys.has(key) || (running && !turns.has(key))) return false;
  // A conversation that was rewound to its start must replace its file too.
  return messages.length > 0 || created !== undefined;
}

/** While a turn is being set up its question is not in the history yet. After a crash the model should know it. */
function openQuestion({ running, messages }: ChatSession): Message | undefined {
  const question = messages.findLast(({ role }) => role === 'user');
  const answer = messages.at(-1);
  if (!running || !question?.cp || answer?.text || answer?.tools.length) return undefined;
  return userMessage(question.sent ?? question.text, [], { turn: question.cp });
}

async function historyInFile(key: string): Promise<Uint8Array | null> {
  const transcript = (await readChatFile(key))?.transcript;
  return transcript ? encodeTranscript(transcript) : null;
}

async function saveChatFile(key: string): Promise<boolean> {
  const { vault } = useAppStore.getState();
  if (!vault || !isSavable(key)) return false;
  const { fs } = platform();
  const path = chatPath(key);
  // The history is the model's memory: when it can't be had, the one in the file stays.
  const transcript = await readEncodedHistory(key, openQuestion(sessionOf(key))).catch(() => historyInFile(key));
  const mayWrite = () => isSavable(key) && useAppStore.getState().vault === vault;
  if (!mayWrite()) return false;

  const session = sessionOf(key);
  // What changes from here on is not in this save.
  savesOf(key).noted = false;
  const updated = new Date().toISOString();
  const stamps = { created: session.created ?? updated, updated };
  const title = session.title || deriveTitle(session);
  const bytes = await formatChatFile({ ...session, ...stamps, title }, transcript);
  if (damagedKeys.has(key) && mayWrite()) {
    await setAside(key);
    damagedKeys.delete(key);
  }
  if (!mayWrite()) return false;
  // As bytes: a text would be escaped once more on its way to the main process.
  await fs.writeBinary(path, bytes);
  const now = sessionOf(key);
  if (!now.loaded) return true;
  patchSession(key, { ...stamps, title: now.title || title || undefined });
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
  await keepSaving(key, { save, text: () => wordsOf(key) });
  return written;
}

/** Has a running answer saved as far as it came, should the window be closed. */
export function saveBeforeClosing(key: string): void {
  const state = savesOf(key);
  if (state.noted || state.failed) return;
  state.noted = true;
  noteUnsaved(key, { save: () => queueSave(key), text: () => wordsOf(key) });
}

/** Saves a turn's progress after a pause, so that a crash loses little of it. */
export function saveChatSoon(key: string): void {
  const state = savesOf(key);
  state.timer ??= setTimeout(() => saveChat(key), Math.max(MIN_PAUSE, state.lastMs * PAUSE_PER_SAVE_TIME));
}

/** Resolves to whether the save wrote the file; undefined when there is none in flight. */
export const saveInFlight = (key: string): Promise<boolean> | undefined =>
  (saves.get(key)?.next ?? saves.get(key)?.current)?.catch(() => false);

export const lastSaveFailed = (key: string): boolean => saves.get(key)?.failed === true;
