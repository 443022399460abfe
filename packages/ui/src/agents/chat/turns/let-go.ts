import { useEffect } from 'react';
import { useUnsaved } from '../../../frame/app/index.ts';
import {
  type ChatMessage,
  type ChatSession,
  EMPTY_SESSION,
  type Field,
  isSavedField,
  platform,
  sessionOf,
  splitKey,
  toastError,
  turns,
  useChatStore,
} from '../state/index.ts';
import { forgetFollowed, hasToldAll } from './follow.ts';
import { loadChat } from './load.ts';

// A window holds the conversations that it shows. Of others it forgets what their files say, and reads it again.

const PAUSE = 60_000;
/** For so many pauses it has not been shown, and nothing was changed in it. */
const PAUSES = 10;

/** What no file has, and nobody misses. With any other such field set, a conversation stays. */
const PASSING: readonly Field[] = [
  'chatId',
  'loaded',
  'otherFields',
  'mapKey',
  'harnessCtx',
  'actualModel',
  'limits',
  'sharedRoot',
  'noCheckpoint',
];

const shown = new Map<string, number>();
/** For how many pauses each has rested as it is. */
const rested = new WeakMap<ChatSession, number>();

const hasWorkUnderWay = ({ tools, approvals, asks }: ChatMessage): boolean =>
  [...(approvals ?? []), ...(asks ?? [])].some(({ status }) => status === 'wait') ||
  tools.some(({ sub, wf }) => sub?.running || (wf && !wf.endedAt));

function mayGo(key: string, session: ChatSession): boolean {
  const { loaded, created, queued, messages } = session;
  const isKept = (name: string) => isSavedField(name as Field) || PASSING.includes(name as Field);
  return (
    loaded &&
    created !== undefined &&
    queued.length === 0 &&
    !turns.has(key) &&
    Object.entries(session).every(([name, value]) => !value || isKept(name)) &&
    !messages.some(hasWorkUnderWay) &&
    !useUnsaved.getState().has(key) &&
    hasToldAll(key)
  );
}

function letGo(key: string): void {
  forgetFollowed(key);
  const { chatId } = splitKey(key);
  useChatStore.setState(({ sessions }) => ({ sessions: { ...sessions, [key]: { ...EMPTY_SESSION, chatId } } }));
}

/** Looks which conversations have rested for long enough. */
export function letChatsGo(pauses = PAUSES): void {
  const { sessions, active } = useChatStore.getState();
  const inFront = new Set(Object.values(active));
  for (const [key, session] of Object.entries(sessions)) {
    const isResting = session.loaded && !shown.has(key) && !inFront.has(key);
    const count = isResting ? (rested.get(session) ?? 0) + 1 : 0;
    rested.set(session, count);
    if (count > pauses && mayGo(key, session)) letGo(key);
  }
}

export function startLettingGo(): void {
  // Without a line a phone couldn't read them again.
  if (!platform().viaRemote) setInterval(letChatsGo, PAUSE);
}

/** Keeps a conversation in memory while it shows, and reads it again where it was let go. */
export function useShownChat(key: string): void {
  useEffect(() => {
    shown.set(key, (shown.get(key) ?? 0) + 1);
    if (key in useChatStore.getState().sessions && !sessionOf(key).loaded) loadChat(key).catch(toastError);
    return () => {
      const others = shown.get(key)! - 1;
      if (others > 0) shown.set(key, others);
      else shown.delete(key);
    };
  }, [key]);
}
