import { isQuickFolder } from '@lumivane/core/projects';
import { useLibraryFolder } from '../../../frame/app/index.ts';
import { wordComposed } from '../../../kit/controls/index.ts';
import {
  type ChatSession,
  closeAnswer,
  cutTranscript,
  defaultEngine,
  defaultPerm,
  defaultVibeMode,
  freshHarness,
  isChatId,
  lastVibeChat,
  newChatId,
  ownVibeChat,
  patchSession,
  pickFields,
  piTargets,
  platform,
  SAVED_FIELDS,
  sessionKey,
  sessionOf,
  setActiveChat,
  splitKey,
  toastError,
  useChatStore,
  VIBE,
} from '../state/index.ts';
import { hideChatEnd, showChatEnd, useChatEnd } from './chat-end.ts';
import { readHistory, replaceHistory } from './history.ts';
import { sideChatHost } from './hooks.ts';
import { loadChat, MissingChat } from './load.ts';
import { dropPhoneCopy, showPhoneCopy } from './phone-copies.ts';
import { saveChat } from './save.ts';
import { listening } from './wire.ts';

/** The latest request to show a conversation, by collection. */
const openTokens = new Map<string, object>();

function forgetRequest(collection: string): void {
  openTokens.delete(collection);
  if (collection === VIBE) hideChatEnd();
}

const activeKey = (collection: string): string | undefined => useChatStore.getState().active[collection];

const isBlank = ({ loaded, messages, running, side, created }: ChatSession) =>
  loaded && messages.length === 0 && !running && !side && created === undefined;

async function show(collection: string, key: string): Promise<void> {
  const token = {};
  openTokens.set(collection, token);
  const isLatest = () => openTokens.get(collection) === token;
  const before = activeKey(collection);
  void showPhoneCopy(key).then((found) => found && isLatest() && setActiveChat(collection, key));
  try {
    await showChatEnd(key, isLatest);
    await loadChat(key);
    const { side, parent } = sessionOf(key);
    if (side && parent) await loadChat(parent);
    // The field under the end goes away, and with it what an input method has yet to make of the letters there.
    if (useChatEnd.getState().shown) await wordComposed();
    if (!isLatest() || (side && !parent)) return;
    setActiveChat(collection, side && parent ? parent : key);
    if (side && parent) sideChatHost?.show(parent, key);
  } catch (error) {
    if (error instanceof MissingChat) dropPhoneCopy(key);
    if (isLatest() && before && activeKey(collection) === key) setActiveChat(collection, before);
    throw error;
  } finally {
    if (isLatest()) forgetRequest(collection);
  }
}

/** Shows a conversation, or with `quiet` only loads it. False, and a notice, when it can't be read. */
export async function openChat(collection: string, chatId: string, quiet = false): Promise<boolean> {
  const key = sessionKey(collection, chatId);
  try {
    await (quiet ? loadChat(key) : show(collection, key));
    return true;
  } catch (error) {
    if (!(quiet && error instanceof MissingChat)) toastError(error);
    return false;
  }
}

function activate(collection: string, key: string, fields?: Partial<ChatSession>): string {
  forgetRequest(collection);
  if (fields) patchSession(key, { loaded: true, ...fields });
  setActiveChat(collection, key);
  return key;
}

/** Shows an empty conversation for the collection, and gives its key. */
export function newChat(collection: string): string {
  const current = activeKey(collection) ?? '';
  const session = sessionOf(current);
  if (isBlank(session)) return activate(collection, current);
  const { model, effort, vibeMode = 'full' } = session;
  return activate(collection, sessionKey(collection, newChatId()), {
    model,
    effort,
    perm: defaultPerm.get(),
    vibeMode: vibeMode === 'full' ? undefined : 'bare',
  });
}

/** Shows an empty Zarize conversation: for the project given, for none (null), or else for the current one. */
export function newVibeChat(wanted?: string | null, chatId = newChatId()): string {
  const currentKey = activeKey(VIBE) ?? '';
  const current = sessionOf(currentKey);
  const project = wanted === null ? undefined : (wanted ?? current.workingCopy?.of ?? current.project);
  if (project && !(isBlank(current) && current.project === project)) {
    const spare = Object.entries(useChatStore.getState().sessions).find(
      ([key, session]) => splitKey(key).collection === VIBE && isBlank(session) && session.project === project,
    );
    if (spare) return activate(VIBE, spare[0]);
  }
  const vibeMode = (current.vibeMode ?? defaultVibeMode.get()) === 'full' ? 'full' : 'bare';
  return activate(VIBE, isBlank(current) ? currentKey : sessionKey(VIBE, chatId), {
    project,
    model: current.model,
    effort: current.effort,
    perm: defaultPerm.get(),
    vibeMode,
    engine: current.harness ? 'harness' : vibeMode === 'full' && defaultEngine.get() === 'pro' ? 'pro' : undefined,
    harness: freshHarness(current.harness),
  });
}

/** Whether this window has shown its conversations in another library: what was begun there may have a file there. */
async function isElsewhere(): Promise<boolean> {
  await listening();
  const { path } = useLibraryFolder.getState();
  return (ownVibeChat()?.library ?? path) !== path;
}

/** Whether a conversation that was left before its first message can go on under its id. */
export async function isUnbegun(key: string): Promise<boolean> {
  if (await isElsewhere()) return false;
  const now = await platform()
    .agent.sync.look(key)
    .catch(() => null);
  return now === 'gone';
}

/**
 * Shows the Zarize conversation that was last shown, or else a new one. One that was reloaded before its first message
 * keeps its id, and so the tabs and terminals beside it.
 */
export async function restoreVibeChat(defaultProject?: string | null): Promise<void> {
  const isTaken = () => activeKey(VIBE) !== undefined || openTokens.has(VIBE);
  if (isTaken()) return;
  const own = ownVibeChat();
  const { chatId, project } = own ?? lastVibeChat.get();
  const key = chatId && isChatId(chatId) ? sessionKey(VIBE, chatId) : undefined;
  let unbegun: string | undefined;
  if (key && own?.hasFile === false && (await isUnbegun(key))) unbegun = chatId;
  else if (key && !isTaken()) {
    await show(VIBE, key).catch((error) => {
      if (!(error instanceof MissingChat)) toastError(error);
      // Other windows save nothing under the id of one that they have deleted.
      else if (own && !own.hasFile) unbegun = chatId;
    });
    if (unbegun && (await isElsewhere())) unbegun = undefined;
  }
  // The folder that was made for that conversation alone is no place for another.
  const chosen = project && !isQuickFolder(project) ? project : defaultProject;
  if (!isTaken()) newVibeChat(chosen, unbegun);
}

/**
 * Makes a new conversation with the messages, options and model history of another, up to its last finished turn, and
 * gives its key. It is not shown. For a side chat `sideBase` is set to the number of messages taken.
 */
export async function copyChat(from: string, fields: Partial<ChatSession> = {}): Promise<string> {
  await loadChat(from);
  const history = (await readHistory(from)) ?? [];
  const source = sessionOf(from);
  const open = source.running ? source.messages.findLastIndex(({ role }) => role === 'user') : -1;
  const messages = (open < 0 ? source.messages : source.messages.slice(0, open)).map(closeAnswer);
  const key = sessionKey(splitKey(from).collection, newChatId());
  if (source.engine === 'pro')
    await platform().agent.proFork(from, key, open < 0 ? [] : piTargets(source.messages, open));
  else await replaceHistory(key, open < 0 ? history : cutTranscript(history, source.messages, open));
  await platform().agent.copyTurnFiles(from, key).catch(console.warn);
  patchSession(key, {
    ...pickFields(source, SAVED_FIELDS),
    ...pickFields({}, ['created', 'updated', 'pinned', 'archived', 'changed', 'side', 'parent', 'sideBase']),
    ...fields,
    ...(fields.side && { sideBase: messages.length }),
    messages,
    queued: [],
    loaded: true,
  });
  await saveChat(key);
  return key;
}
