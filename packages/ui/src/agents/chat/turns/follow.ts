import {
  type Change,
  changeBetween,
  exchangesOf,
  type Fields,
  type Refusal,
  type SaidChange,
  type TakenChange,
  type ToldChange,
  TURN_FIELDS,
  withChange,
  withoutExchange,
} from '@lumivane/core/conversations';
import { tx } from '@lumivane/core/i18n';
import { awaitChange } from '../../../frame/app/index.ts';
import {
  type ChatMessage,
  type ChatSession,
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
  useChatStore,
  withOwnLevel,
} from '../state/index.ts';

// The main process has each conversation once. A page says what it changes, hears what is changed elsewhere, and shows
// that with its own changes on top until the main process has them.

const TRIES = 5;

/** What waits has a list of its own, and when the file was saved the main process says. */
const FIELDS = MIRRORED_FIELDS.filter((name) => !['messages', 'queued', 'updated'].includes(name));

const SHOWN_FIELDS = FIELDS.filter((name) => !isSavedField(name) && name !== 'otherFields');

/** Of a chat on an outside shell, what phones change by requests of their own. */
const HUB_FIELDS: readonly Field[] = ['engine', 'harness', 'project', 'perm', 'workingCopy', 'forkBase'];

/** Whether this page only shows what others say of it. */
const isOthers = (key: string, name: Field): boolean =>
  TURN_FIELDS.includes(name) ||
  (HUB_FIELDS.includes(name) && platform().viaRemote !== undefined && isHubChat(sessionOf(key)));

interface Followed {
  /** Of the last change that this page knows; 0 where the conversation began here. */
  number: number;
  /** As the main process has them. */
  messages: readonly ChatMessage[];
  /** Fields that were changed here, and that the main process does not know. */
  touched: Set<Field>;
  /** What is on its way there. */
  sent?: { messages: Change<ChatMessage> | null; names: Field[] } | undefined;
  telling: Promise<void>;
  /** Asks for what shall follow the next change at once. */
  askBehind?: (() => void) | undefined;
  looking: Promise<unknown>;
  /** What was told while this page looks, which the answer may hold already. */
  later?: ToldChange[] | undefined;
}

const conversations = new Map<string, Followed>();
let mode: 'own changes' | 'known changes' | 'following' = 'own changes';

function followed(key: string): Followed {
  if (!conversations.has(key)) {
    const [telling, looking] = [Promise.resolve(), Promise.resolve()];
    conversations.set(key, { number: 0, messages: [], touched: new Set(), telling, looking });
  }
  return conversations.get(key)!;
}

export const forgetFollowed = (key: string): void => void conversations.delete(key);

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
  const { touched, sent, later, messages } = followed(key);
  return touched.size === 0 && !sent && !later && changeBetween(messages, sessionOf(key).messages) === null;
}

/** Writes into the store what the main process will hear from elsewhere. */
export const asKnown = (write: () => void): void => during('known changes', write);

/** Of the last change of a conversation that this page knows. */
export const latestOf = (key: string): number => followed(key).number;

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

function fieldsToSay(session: ChatSession, names: readonly Field[]): Pick<SaidChange, 'fields' | 'shown'> {
  const say = (isMeant: (name: Field) => boolean): Fields =>
    Object.fromEntries(names.filter(isMeant).map((name) => [name, session[name] ?? null]));
  const others = names.includes('otherFields') ? session.otherFields : undefined;
  return {
    fields: { ...others, ...say(isSavedField) },
    shown: say((name) => !isSavedField(name) && name !== 'otherFields'),
  };
}

/** Says what was changed here. */
async function say(key: string, tries = TRIES): Promise<void> {
  const session = sessionOf(key);
  const state = followed(key);
  const isBegun = session.messages.length > 0 || session.created !== undefined || state.number > 0;
  const messages = changeHere(key, state.messages);
  const names = [...state.touched];
  if (!session.loaded || !isBegun || (!messages && names.length === 0)) return;

  state.touched.clear();
  state.sent = { messages, names };
  let taken: TakenChange | Refusal | undefined;
  try {
    const change = { number: state.number, messages: messages ?? undefined, ...fieldsToSay(session, names) };
    const asked = platform().agent.sync.change(key, change);
    state.askBehind?.();
    taken = await asked;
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
  return say(key, tries - 1);
}

/** The main process has what was on its way. */
function take(key: string, { number, before, isOther }: TakenChange): void {
  const state = followed(key);
  const isBehind = isOther || (state.number > 0 && before !== state.number);
  Object.assign(state, { messages: told(state), sent: undefined, number: isBehind ? -1 : number });
  if (isBehind) lookAgain(key).catch(console.warn);
}

/** Makes this page's changes fit the conversation as the main process has it. */
export async function refused(key: string, why: Refusal): Promise<void> {
  if (why === 'changed') return void (await lookAgain(key));
  // Its file is gone, though it goes on here.
  const session = sessionOf(key);
  Object.assign(followed(key), { number: 0, messages: [] });
  for (const name of FIELDS) if (session[name] !== undefined) followed(key).touched.add(name);
}

/** Resolves when the main process has all that was changed here until now. */
export function tellChanges(key: string): Promise<void> {
  const state = followed(key);
  const tell = () => say(key);
  state.telling = state.telling.then(tell, tell);
  return state.telling;
}

/**
 * Tells all that was changed here until now, and gives the answer to `ask`, which the main process hears after that. Both
 * leave together: the page may draw before it hears any answer.
 */
export async function tellAndAsk<T>(key: string, ask: () => Promise<T>): Promise<T> {
  const state = followed(key);
  let answer: Promise<T> | undefined;
  const askBehind = () => {
    answer = ask();
    answer.catch(() => {});
  };
  // On its way from a phone one request may overtake another.
  if (!platform().viaRemote) state.askBehind = askBehind;
  try {
    await tellChanges(key);
  } finally {
    if (state.askBehind === askBehind) state.askBehind = undefined;
  }
  // A page that is behind shall hear so.
  return state.number < 0 ? ask() : (answer ?? ask());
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
    if (changed.length > 0 || session.messages !== old.messages)
      awaitChange(tellChanges(key), true).catch(console.warn);
  }
});

/** Of what was told, the fields that were not changed here later. */
function fieldsOf(key: string, all: Partial<Record<Field, unknown>>): Partial<ChatSession> {
  const { touched, sent } = followed(key);
  const isOwn = (name: Field) => !isOthers(key, name) && (touched.has(name) || sent?.names.includes(name));
  return pickFields(
    all,
    [...FIELDS, 'updated' as const].filter((name) => name in all && !isOwn(name)),
  );
}

/** Takes what was changed elsewhere. */
export function followChange(key: string, change: ToldChange): void {
  const state = conversations.get(key);
  state?.later?.push(change);
  if (!state || !sessionOf(key).loaded || change.number <= state.number) return;
  if (state.number !== 0 && change.before !== state.number) {
    if (!state.later) lookAgain(key).catch(console.warn);
    return;
  }
  const messages = change.messages as Change<ChatMessage> | undefined;
  const fields = fieldsOf(key, { ...change.fields, ...change.shown });
  function arrive(state: Followed): void {
    state.number = change.number;
    if (!messages) return;
    // A question that shows already may have another place.
    const added = messages.pieces.filter(({ isNew }) => isNew).map(({ id }) => id);
    state.messages = withChange(withChange(state.messages, { pieces: [], gone: added }), messages);
  }
  if (messages) rebase(key, arrive, fields);
  else {
    arrive(state);
    if (Object.keys(fields).length > 0) during('following', () => patchSession(key, fields));
  }
}

/**
 * All of a conversation as the main process has it; null where this page knows its last change, `gone` where it has no file.
 * `takeLater` follows once that shows.
 */
export async function look(key: string, known = 0) {
  followed(key).later ??= [];
  const now = await platform().agent.sync.look(key, known);
  if (!now || now === 'gone') return now;
  const file = parseChatFile(now.content, splitKey(key).chatId);
  if (!file) throw new Error('This is no conversation');
  // What something else has written must not bring along that nobody is asked.
  const { fields, foreignLevel } = await withOwnLevel(key, file);
  return { number: now.number, fields: { ...fields, ...pickFields(now.shown, SHOWN_FIELDS) }, foreignLevel };
}

/** Takes what was told while this page has looked. */
export function takeLater(key: string): void {
  const state = followed(key);
  const { later = [] } = state;
  state.later = undefined;
  for (const change of later) followChange(key, change);
}

/**
 * For a conversation that was read into the store: the main process has these messages, and does not know the `changed`
 * fields as they are here.
 */
export function startFollowing(key: string, number: number, messages: ChatMessage[], changed: Field[]): void {
  Object.assign(followed(key), { number, messages });
  for (const name of changed) followed(key).touched.add(name);
}

async function catchUp(key: string, state: Followed): Promise<boolean> {
  try {
    const now = await look(key, state.number);
    if (now === 'gone') return false;
    if (!now || conversations.get(key) !== state || !sessionOf(key).loaded) return true;
    const { number, fields } = now;
    // What was told meanwhile may be newer.
    if (number <= state.number) return true;
    rebase(key, () => Object.assign(state, { number, messages: fields.messages }), fieldsOf(key, fields));
    return true;
  } finally {
    takeLater(key);
  }
}

/** Shows a conversation as the main process has it by now. False where it has no file any more. */
export function lookAgain(key: string): Promise<boolean> {
  const state = followed(key);
  const start = () => catchUp(key, state);
  const looked = state.looking.then(start, start);
  state.looking = looked;
  return looked;
}

/** The same where the main process has not taken what was chosen here. */
export async function showPresent(key: string): Promise<void> {
  await tellChanges(key).catch(console.warn);
  followed(key).number = -1;
  await lookAgain(key);
}
