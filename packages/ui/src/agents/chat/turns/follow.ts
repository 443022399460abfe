import {
  type Change,
  changeBetween,
  exchangesOf,
  type Fields,
  holdsAll,
  isSameTalk,
  type KnownTalk,
  type Refusal,
  type SaidChange,
  type TakenChange,
  type ToldChange,
  TURN_FIELDS,
  withChange,
  withoutExchange,
} from '@lumivane/core/conversations';
import { tx } from '@lumivane/core/i18n';
import {
  type ChatMessage,
  type ChatSession,
  chatPath,
  EMPTY_SESSION,
  type Field,
  isHubChat,
  isSavedField,
  MIRRORED_FIELDS,
  parseChatFile,
  patchSession,
  pickFields,
  platform,
  sessionOf,
  splitKey,
  turns,
  useChatStore,
  withOwnLevel,
} from '../state/index.ts';

// The main process has each conversation once. A page says what it changes, hears what is changed elsewhere, and shows
// that with its own changes on top until the main process has them.

/** Collects this window's changes for a moment, so that a streaming answer makes few messages. */
const TELL_DELAY = 60;
const TRIES = 5;

/** What waits has a list of its own, and when the file was saved the main process says. */
const FIELDS = MIRRORED_FIELDS.filter((name) => !['messages', 'queued', 'updated'].includes(name));

/** Of a chat on an outside shell, what phones change by requests of their own. */
const HUB_FIELDS: readonly Field[] = ['engine', 'harness', 'project', 'perm', 'workingCopy', 'forkBase'];

/** Whether this page only shows what others say of it. */
const isOthers = (key: string, name: Field): boolean =>
  TURN_FIELDS.includes(name) ||
  (HUB_FIELDS.includes(name) && platform().viaRemote !== undefined && isHubChat(sessionOf(key)));

interface Followed {
  /** Of the last change that this page knows; 0 where it knows the file alone. */
  number: number;
  /** As the main process has them. */
  messages: readonly ChatMessage[];
  /** Fields that were changed here, and that the main process does not know. */
  touched: Set<Field>;
  /** What is on its way there. */
  sent?: { messages: Change<ChatMessage> | null; names: Field[] } | undefined;
  /** The questions that were taken away here, and nowhere else before. */
  takenAway: Set<string>;
  timer?: ReturnType<typeof setTimeout> | undefined;
  current?: Promise<void> | undefined;
  next?: Promise<void> | undefined;
  looking?: Promise<boolean> | undefined;
  /** This page was to look again while it looked. */
  looksAgain?: boolean;
}

/** By conversation, what was told that follows something which this page has not seen yet. */
const later = new Map<string, ToldChange[]>();

const conversations = new Map<string, Followed>();
let windowCount = 1;
let mode: 'own changes' | 'known changes' | 'following' = 'own changes';

function followed(key: string): Followed {
  if (!conversations.has(key))
    conversations.set(key, { number: 0, messages: [], touched: new Set(), takenAway: new Set() });
  return conversations.get(key)!;
}

export function forgetFollowed(key: string): void {
  clearTimeout(conversations.get(key)?.timer);
  conversations.delete(key);
  later.delete(key);
}

function during(meant: typeof mode, write: () => void): void {
  const before = mode;
  mode = meant;
  try {
    write();
  } finally {
    mode = before;
  }
}

/** Whether the main process has all of a conversation that stands here. */
export function hasToldAll(key: string): boolean {
  const { touched, sent, timer, current, next, looking, messages } = followed(key);
  const isQuiet = touched.size === 0 && !(sent || timer || current || next || looking);
  return isQuiet && changeBetween(messages, sessionOf(key).messages) === null;
}

/** Writes into the store what the main process will hear from elsewhere. */
export const asKnown = (write: () => void): void => during('known changes', write);

export const knownOf = (key: string): KnownTalk => ({
  number: followed(key).number,
  updated: sessionOf(key).updated ?? null,
});

/**
 * For a conversation that was read into the store. The main process, or else its file, has these messages, and does not know
 * the `changed` fields as they are here.
 */
export function startFollowing(key: string, number: number, messages: ChatMessage[], changed: Field[]): void {
  Object.assign(followed(key), { number, messages });
  for (const name of changed) followed(key).touched.add(name);
  followLater(key);
}

/** What the main process has once it has heard what is on its way. */
const told = ({ messages, sent }: Followed): ChatMessage[] => withChange(messages, sent?.messages ?? null);

/** What stands here beyond `known`. A question that the main process has by now is no longer this page's to say. */
function changeHere(key: string, known: readonly ChatMessage[], present = known): Change<ChatMessage> | null {
  const change = changeBetween(known, sessionOf(key).messages);
  const added = change?.pieces.filter(({ isNew }) => isNew) ?? [];
  if (added.length === 0) return change;
  const ids = exchangesOf(present);
  return added.filter(({ id }) => ids.has(id)).reduce((left, { id }) => withoutExchange(left, id), change);
}

/** Shows what the main process has after `change`, with what this page has not told on top. */
function rebase(key: string, change: (state: Followed) => void, fields: Partial<ChatSession> = {}): void {
  const state = followed(key);
  const before = told(state);
  change(state);
  const known = told(state);
  const messages = withChange(known, changeHere(key, before, known));
  during('following', () => patchSession(key, { ...fields, messages }));
}

/** From then on the main process says whether the turn that this page has asked for runs. */
function noteAsked(key: string, questions: Iterable<string>): void {
  const turn = turns.get(key);
  if (turn?.asking && [...questions].includes(turn.asking)) turn.asking = undefined;
}

function fieldsToSay(session: ChatSession, names: readonly Field[]): Pick<SaidChange, 'fields' | 'shown'> {
  const say = (chosen: Field[]): Fields | undefined =>
    chosen.length > 0 ? Object.fromEntries(chosen.map((name) => [name, session[name] ?? null])) : undefined;
  const others = names.includes('otherFields') ? session.otherFields : undefined;
  const fields = say(names.filter(isSavedField));
  return {
    fields: fields || others ? { ...others, ...fields } : undefined,
    shown: say(names.filter((name) => !isSavedField(name) && name !== 'otherFields')),
  };
}

/** What this page has changed and may say now. */
function sayable(key: string): Change<ChatMessage> | null {
  const change = changeHere(key, followed(key).messages);
  const { asking } = turns.get(key) ?? {};
  // Of two windows that send at the same moment one is refused.
  return asking ? withoutExchange(change, asking) : change;
}

async function send(key: string, tries = TRIES): Promise<void> {
  const session = sessionOf(key);
  const state = followed(key);
  const { loaded, messages, created } = session;
  if (!loaded || (messages.length === 0 && !created && state.number === 0)) return;
  const change = sayable(key);
  const names = [...state.touched].filter((name) => !isOthers(key, name));
  if (!change && names.length === 0) return;

  for (const name of names) state.touched.delete(name);
  state.sent = { messages: change, names };
  let taken: Awaited<ReturnType<ReturnType<typeof platform>['agent']['sync']['change']>> | undefined;
  try {
    const said = { ...knownOf(key), messages: change ?? undefined, ...fieldsToSay(session, names) };
    taken = await platform().agent.sync.change(key, said);
  } finally {
    if (typeof taken !== 'object') {
      for (const name of names) state.touched.add(name);
      state.sent = undefined;
    }
  }
  if (conversations.get(key) !== state) return;
  if (typeof taken === 'object') return take(key, taken);
  if (tries === 0) throw new Error(tx('这个文件正在被别处不断改动'));
  await refused(key, taken!);
  return send(key, tries - 1);
}

/** Makes this page's changes fit the conversation as the main process has it. */
export async function refused(key: string, why: Refusal): Promise<void> {
  if (why === 'missing') return sayAll(key);
  await lookAgain(key);
}

/** The main process has what was on its way. */
function take(key: string, { number, before, gone, ...taken }: TakenChange): void {
  const state = followed(key);
  for (const question of gone) state.takenAway.add(question);
  const hasMissed = taken.hasMissed || (before > 0 && before !== state.number);
  Object.assign(state, { messages: told(state), sent: undefined, number: hasMissed ? -1 : number });
  if (hasMissed) void lookAgain(key);
}

/** For a conversation whose file is gone, though it goes on here. */
function sayAll(key: string): void {
  const session = sessionOf(key);
  Object.assign(followed(key), { number: 0, messages: [] });
  for (const name of FIELDS) if (session[name] !== undefined) followed(key).touched.add(name);
  during('following', () => patchSession(key, { updated: undefined }));
}

/**
 * Takes back a question whose turn was refused, since one may be `running` elsewhere. Where another window has asked the
 * same one, its own takes that place.
 */
export function takeBack(key: string, question: string, running: boolean, isKnown: boolean): void {
  const state = followed(key);
  const all = exchangesOf(sessionOf(key).messages);
  const known = isKnown && exchangesOf(told(state)).get(question);
  if (known) all.set(question, known);
  else all.delete(question);
  state.touched.delete('running');
  during('following', () => patchSession(key, { running, messages: [...all.values()].flat() }));
}

/**
 * Takes a question away with `cut`, and tells whether it is this page's to give back: of several that take it away at the
 * same moment, the first one has it.
 */
export async function takeAway(key: string, question: string, cut: () => Promise<void>): Promise<boolean> {
  const isTold = exchangesOf(told(followed(key))).has(question);
  await cut();
  const hasArrived = await tellChanges(key).then(
    () => true,
    () => false,
  );
  // Rather twice than not at all.
  return !isTold || !hasArrived || followed(key).takenAway.has(question);
}

/** Resolves when the main process has all that was changed here until now. */
export function tellChanges(key: string): Promise<void> {
  const state = followed(key);
  clearTimeout(state.timer);
  state.timer = undefined;
  const start = () => {
    state.next = undefined;
    state.current = send(key).finally(() => {
      state.current = undefined;
    });
    return state.current;
  };
  if (state.next) return state.next;
  if (!state.current) return start();
  state.next = state.current.then(start, start);
  return state.next;
}

function tellSoon(key: string): void {
  const state = followed(key);
  state.timer ??= setTimeout(() => tellChanges(key).catch(console.warn), TELL_DELAY);
}

/** A single window tells its changes only as often as it saves them. */
export function setWindowCount(count: number): void {
  const isFirst = windowCount < 2 && count > 1;
  windowCount = count;
  if (isFirst) for (const [key, { touched }] of conversations) if (touched.size > 0 || turns.has(key)) tellSoon(key);
}

// From the first conversation on, whoever opens it.
useChatStore.subscribe(({ sessions }, { sessions: before }) => {
  if (sessions === before || mode === 'following') return;
  for (const [key, session] of Object.entries(sessions)) {
    if (session === before[key] || !session.loaded) continue;
    const old = before[key]?.loaded ? before[key] : EMPTY_SESSION;
    const state = followed(key);
    if (mode === 'known changes') {
      state.messages = withChange(state.messages, changeBetween(old.messages, session.messages));
      continue;
    }
    const changed = FIELDS.filter((name) => session[name] !== old[name] && !isOthers(key, name));
    for (const name of changed) state.touched.add(name);
    if (windowCount > 1 && (changed.length > 0 || session.messages !== old.messages)) tellSoon(key);
  }
});

/** The fields that were told, but for those that were changed here later. */
function fieldsOf(key: string, { fields, shown }: Pick<ToldChange, 'fields' | 'shown'>): Partial<ChatSession> {
  const { touched, sent } = followed(key);
  const all = { ...fields, ...shown };
  const turn = turns.get(key);
  const isOwn = (name: Field) => {
    if (isOthers(key, name)) return name === 'running' && turn?.asking !== undefined;
    return touched.has(name) || sent?.names.includes(name);
  };
  const names = [...FIELDS, 'updated' as const].filter((name) => name in all && !isOwn(name));
  return pickFields(all, names);
}

/** Takes what was changed elsewhere. */
export function followChange(key: string, change: ToldChange): void {
  const { loaded, updated = null } = sessionOf(key);
  const { number, looking } = followed(key);
  const fits = loaded && (change.before === number || (number === 0 && change.updated === updated));
  if (!fits) {
    later.set(key, loaded ? [...(later.get(key) ?? []), change] : [change]);
    if (loaded && !looking) void lookAgain(key);
    return;
  }
  noteAsked(key, change.messages?.pieces.map(({ id }) => id) ?? []);
  const fields = fieldsOf(key, change);
  const arrive = (state: Followed) => {
    state.number = change.number;
    state.messages = withChange(state.messages, (change.messages as Change<ChatMessage> | undefined) ?? null);
  };
  if (change.messages) rebase(key, arrive, fields);
  else {
    arrive(followed(key));
    if (Object.keys(fields).length > 0) during('following', () => patchSession(key, fields));
  }
}

/** Takes what has come too early, now that this page knows more. False where something is still missing. */
function followLater(key: string): boolean {
  const waiting = later.get(key) ?? [];
  later.delete(key);
  for (const change of waiting) if (change.number > followed(key).number) followChange(key, change);
  return !later.has(key);
}

/** What the main process knows of a conversation beyond what the page has. */
export async function look(key: string, known = knownOf(key)) {
  const now = await platform().agent.sync.look(key, known);
  if (!now || now === 'gone') return now;
  const { number, content, isFromOutside = false, hasForgotten = false } = now;
  const shown = pickFields(
    now.shown,
    MIRRORED_FIELDS.filter((name) => name in now.shown),
  );
  const parsed = content && parseChatFile(content, splitKey(key).chatId);
  // What something else has written must not bring along that nobody is asked.
  const file = parsed && isFromOutside ? await withOwnLevel(key, parsed) : parsed;
  return { number, shown, fields: file?.fields, isFromOutside, hasForgotten };
}

/** Of the questions that only this page still has, those that went back into a message box elsewhere. */
async function takenBack(key: string, present: ChatMessage[]): Promise<string[]> {
  const known = exchangesOf(present);
  // One whose turn is still being asked for is not said yet, and comes back by itself.
  const { asking } = turns.get(key) ?? {};
  const left = [...exchangesOf(sessionOf(key).messages).keys()].filter((id) => !known.has(id) && id !== asking);
  if (left.length === 0) return left;
  const places = await platform().agent.sync.whereIs(key, left);
  return left.filter((_, at) => places[at] === 'own' || places[at] === 'taken');
}

/** Has this page say again what the main process had heard of it and lost, and take away nothing that others have said. */
function sayAgain(key: string, present: ChatMessage[]): ChatMessage[] {
  const { messages } = sessionOf(key);
  const isSame = (message: ChatMessage, at: number) => JSON.stringify(message) === JSON.stringify(messages[at]);
  const known = present.map((message, at) => (isSame(message, at) ? messages[at]! : message));
  const shown = exchangesOf(messages);
  // What its file says too, and perhaps more of it, this page need not say.
  const isStored = (id: string, exchange: ChatMessage[]) => holdsAll(exchange, shown.get(id)!);
  followed(key).messages = [...exchangesOf(known)].flatMap(([id, exchange]) => {
    if (!shown.has(id)) return [];
    return isStored(id, exchange) ? shown.get(id)! : exchange;
  });
  return known;
}

async function catchUp(key: string): Promise<boolean> {
  const before = followed(key);
  before.looksAgain = false;
  const now = await look(key);
  if (now === 'gone') return false;
  // What the model remembers went with it, and the next save would leave it out.
  if (now?.hasForgotten) await platform().agent.loadFile(key, chatPath(key)).catch(console.warn);
  const present = now?.fields?.messages ?? [];
  let taken: string[] = [];
  if (now?.hasForgotten) taken = await takenBack(key, present);
  else if (now?.isFromOutside) taken = await takenBack(key, [...present, ...before.messages]);
  if (!sessionOf(key).loaded || conversations.get(key) !== before) return true;
  if (!now || now.number <= before.number) return before.looksAgain ? catchUp(key) : true;
  const { number, shown, fields, isFromOutside, hasForgotten } = now;
  const messages = fields && (hasForgotten ? sayAgain(key, fields.messages) : fields.messages);
  noteAsked(key, exchangesOf(messages ?? []).keys());
  // This page doesn't say these again.
  const here = exchangesOf(sessionOf(key).messages);
  before.messages = [...before.messages, ...taken.flatMap((id) => here.get(id) ?? [])];
  const isOnHub = isHubChat(fields ?? {});
  if (fields && isFromOutside && !isOnHub && !isSameTalk(sessionOf(key).messages, fields.messages))
    platform().agent.loadFile(key, chatPath(key), true).catch(console.warn);
  const arrive = (state: Followed) => {
    state.number = number;
    if (messages) state.messages = messages;
  };
  // Only the hub keeps a queue beyond its turn; any other is the sending computer's to give back.
  const queue = isFromOutside &&
    isOnHub && { queued: fields!.queued, queuePaused: fields!.queued.length > 0 || undefined };
  rebase(key, arrive, { ...fieldsOf(key, { fields, shown }), ...queue });
  return (followLater(key) && !before.looksAgain) || catchUp(key);
}

/** Shows a conversation as the main process has it, also where that has not taken what was chosen here. */
export async function showPresent(key: string): Promise<void> {
  await tellChanges(key).catch(console.warn);
  followed(key).number = -1;
  await lookAgain(key);
}

/** Asks the main process for what this page has missed. False where the conversation has no file any more. */
export function lookAgain(key: string): Promise<boolean> {
  const state = followed(key);
  state.looksAgain = true;
  state.looking ??= catchUp(key).finally(() => {
    state.looking = undefined;
  });
  return state.looking;
}
