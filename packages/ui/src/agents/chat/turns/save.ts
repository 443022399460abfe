import { userMessage } from '@lumivane/ai/messages';
import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import type { ChatToSave } from '@lumivane/core/channels';
import { changeBetween, holdsAll, isCompletedIn, withChange } from '@lumivane/core/conversations';
import { tx } from '@lumivane/core/i18n';
import { isChangingLibrary, keepSaving, noteUnsaved, useAppStore } from '../../../frame/app/index.ts';
import {
  type ChatMessage,
  type ChatSession,
  chatPath,
  deriveTitle,
  dropBeginning,
  encodeList,
  joinParagraphs,
  mendMessages,
  newChatId,
  patchSession,
  platform,
  readChatFile,
  sessionKey,
  sessionOf,
  shortFields,
  splitKey,
  turns,
} from '../state/index.ts';
import { fileHooks, runHooks } from './hooks.ts';
import { handOverHistory } from './load.ts';

/** Between saves within a turn. A crash loses no more than the longest pause. */
const [MIN_PAUSE, MAX_PAUSE] = [1500, 4000];
const PAUSE_PER_SAVE_TIME = 10;

/** No save writes these again. */
export const deletedKeys = new Set<string>();

/**
 * What the files hold. Where the version is known too, these messages need not pass through the page again, so long as
 * they stay the same objects.
 */
export const storedMessages = new Map<string, { version?: string; messages: readonly ChatMessage[] }>();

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
function openQuestion({ running, messages }: ChatSession) {
  const question = messages.findLast(({ role }) => role === 'user');
  const answer = messages.at(-1);
  if (!running || !question?.cp || answer?.text || answer?.tools.length) return undefined;
  return userMessage(question.sent ?? question.text, [], { turn: question.cp });
}

/** Shows what another page has saved too, with what this one says since its own save on top. */
function showJoined(key: string, saved: readonly ChatMessage[], joined: ChatMessage[]): void {
  const { messages } = sessionOf(key);
  patchSession(key, { messages: withChange(joined, changeBetween(saved, messages)) });
}

/**
 * Gives the new file's version and its messages, or nothing where it may no longer be written. `before` is when the file was
 * saved that these messages go on from: meanwhile this page may hear of a later one.
 */
async function write(
  key: string,
  session: ChatSession,
  before: string | undefined,
  keepHistory: boolean,
  mayWrite: () => boolean,
) {
  const { messages } = session;
  const stored = storedMessages.get(key);
  const changed = messages.findIndex((message, index) => message !== stored?.messages[index]);
  const count = changed < 0 ? messages.length : changed;
  const rest = { fields: JSON.stringify(shortFields(session)), question: openQuestion(session), keepHistory };
  const save = async (more: Pick<ChatToSave, 'kept' | 'base'>) => {
    const json = await encodeList(messages.slice(more.kept?.count));
    return mayWrite() ? platform().agent.saveChat(key, chatPath(key), { ...rest, ...more, messages: json }) : undefined;
  };
  if (stored?.version && count > 0) {
    const version = await save({ kept: { count, version: stored.version } });
    if (version !== null) return version && { version: version as string, messages };
  }
  const known = (stored?.messages ?? []).flatMap(({ role, cp }) => (role === 'user' && cp ? cp : []));
  let replaced: Pick<NonNullable<ChatToSave['base']>, 'updated' | 'version'> | null;
  replaced = { updated: before, version: stored?.version };
  for (let tries = 0; tries < 3; tries++) {
    // The main process joins what pages say. Something else may have written the file meanwhile.
    if (tries > 0) replaced = await setAside(key, before);
    if (!replaced) return undefined;
    const saved = await save({ base: { ...replaced, known, running: turns.has(key) } });
    if (saved === undefined || typeof saved === 'string') return saved && { version: saved, messages };
    if (!saved) continue;
    const joined = mendMessages(saved.messages);
    showJoined(key, messages, joined);
    return { version: saved.version, messages: joined };
  }
  throw new Error(tx('这个文件正在被别处不断改动'));
}

const optionsOf = (session: ChatSession): string =>
  JSON.stringify(shortFields({ ...session, created: undefined, updated: undefined }));

async function saveChatFile(key: string): Promise<boolean> {
  const { vault } = useAppStore.getState();
  const mayWrite = () => isSavable(key) && useAppStore.getState().vault === vault && !isChangingLibrary();
  if (!vault || !mayWrite()) return false;
  // The history is the model's memory: when it can't be had, the one in the file stays.
  const keepHistory = await handOverHistory(key).then(
    () => false,
    () => true,
  );
  if (!mayWrite()) return false;

  const session = sessionOf(key);
  // What changes from here on is not in this save.
  savesOf(key).noted = false;
  const updated = new Date().toISOString();
  const stamps = { created: session.created ?? updated, updated };
  const title = session.title || deriveTitle(session);
  const saved = await write(key, { ...session, ...stamps, title }, session.updated, keepHistory, mayWrite);
  if (!saved) return false;
  if (!session.created) dropBeginning(key);
  const now = sessionOf(key);
  if (!now.loaded) return true;
  storedMessages.set(key, saved);
  patchSession(key, { ...stamps, title: now.title || title || undefined });
  // Such as a name that another window gave it meanwhile, and whose save this one has undone.
  if (optionsOf(now) !== optionsOf(session)) saveChatSoon(key);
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
  noteUnsaved(key, { save: () => queueSave(key), text: () => wordsOf(key), growing: true });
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
  const save = () => {
    state.timer = undefined;
    // A question whose turn is refused goes back to its box.
    if (turns.get(key)?.asking) saveChatSoon(key);
    else void saveChat(key);
  };
  state.timer ??= setTimeout(save, pause);
}

/** Resolves to whether the save wrote the file; undefined when there is none in flight. */
export const saveInFlight = (key: string): Promise<boolean> | undefined =>
  (saves.get(key)?.next ?? saves.get(key)?.current)?.catch(() => false);

export const lastSaveFailed = (key: string): boolean => saves.get(key)?.failed === true;

/**
 * Makes room for a save where something else wrote the file meanwhile. A conversation that went on elsewhere becomes
 * one of its own in the list; what is damaged stays beside it under another name. Tells when the file was saved that may
 * now be replaced; null when it is to stay.
 */
async function setAside(key: string, before: string | undefined): Promise<{ updated?: string } | null> {
  const { agent, fs } = platform();
  const path = chatPath(key);
  const [head] = await agent.chatHeads([path]);
  const present = { updated: (head && head !== 'damaged' ? head.updated : undefined) as string | undefined };
  if (head && head !== 'damaged' && head.updated === before) return present;
  const { showToast } = useAppStore.getState();
  const stored = await readChatFile(key).catch(() => 'damaged' as const);
  if (!stored) return {};
  if (stored === 'damaged') {
    const kept = `${path}.damaged-${Date.now()}`;
    await fs.rename(path, kept);
    showToast(tx('这段对话的文件被别的程序改坏了，已另存为 {kept}', { kept }));
    return {};
  }
  const { fields, transcript } = stored;
  const { title = '', messages, running } = sessionOf(key);
  if (fields.updated === before || holdsAll(messages, fields.messages)) return present;
  // The answer was completed elsewhere while this page slept.
  if (running && isCompletedIn(fields.messages, messages)) return null;
  const copy = sessionKey(splitKey(key).collection, newChatId());
  const session = { ...sessionOf(copy), ...fields, chatId: splitKey(copy).chatId };
  session.title = tx('{title}（另一台设备）', { title: fields.title || title });
  const file = { ...shortFields(session), messages: fields.messages, transcript };
  await fs.writeText(chatPath(copy), `${JSON.stringify(file)}\n`);
  void runHooks(fileHooks, { key: copy, kind: 'saved' });
  showToast(tx('另一台设备也接着聊了「{title}」，那边说的存成了单独的一段对话', { title }));
  return present;
}
