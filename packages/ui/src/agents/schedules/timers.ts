// Every window shows a chat's wake-up and loop, but only one counts them: the one that changed them last.
import type { ChatTimer, ChatTimers } from '@lumivane/core/channels';
import {
  type ChatSession,
  onChatDeleted,
  onChatLoaded,
  onTurnEnd,
  openChat,
  patchSession,
  sendTurn,
  sessionOf,
  splitKey,
  useChatStore,
  useLoops,
} from '../chat/index.ts';
import { registerPanelSource } from '../thread/index.ts';
import { watchChatNotices } from '../zarize/index.ts';
import { cancelTimer, timerPanelSource } from './panel-source.ts';
import { schedules } from './platform.ts';
import { timerStep } from './timer-step.ts';

const TICK_MS = 1000;

/** As the main process has them, also for chats that are not loaded here. */
const known = new Map<string, ChatTimer>();
const counted = new Set<string>();
let ticker: ReturnType<typeof setInterval> | undefined;
let watching = false;

function remember(key: string, timer: ChatTimer | null, isCounted: boolean): void {
  if (timer) known.set(key, timer);
  else known.delete(key);
  const { [key]: _, ...loops } = useLoops.getState();
  useLoops.setState(timer?.loop ? { ...loops, [key]: timer.loop.prompt } : loops, true);
  if (timer && isCounted) counted.add(key);
  else counted.delete(key);
  if (counted.size > 0) ticker ??= setInterval(tickChatTimers, TICK_MS);
  else ticker = void clearInterval(ticker);
}

function show(key: string): void {
  const { wake, loop } = known.get(key) ?? {};
  if (sessionOf(key).loaded) patchSession(key, { wake, loop });
}

function handOver(key: string, { wake, loop }: ChatTimer): void {
  const timer = wake || loop ? { wake, loop } : null;
  remember(key, timer, true);
  schedules().setTimer(key, timer).catch(console.warn);
}

/** By a message of the user's own, by a rewind or by another branch; in whichever window. */
function voidsWake(now: ChatSession, before: ChatSession): boolean {
  if (now.messages === before.messages) return false;
  const [asked, askedBefore] = [now, before].map(({ messages }) => messages.filter(({ role }) => role === 'user'));
  return (
    askedBefore.some(({ cp }, at) => asked[at]?.cp !== cp) || asked.slice(askedBefore.length).some(({ auto }) => !auto)
  );
}

function noteChange(key: string, now: ChatSession, before: ChatSession): void {
  const { wake, loop } = known.get(key) ?? {};
  const isEdited = (now.wake !== before.wake && now.wake !== wake) || (now.loop !== before.loop && now.loop !== loop);
  if (isEdited) handOver(key, now);
  else if (now.archived && !before.archived && known.has(key)) cancelTimer(key);
  else if (now.wake && counted.has(key) && voidsWake(now, before)) patchSession(key, { wake: undefined });
}

/** From now on any change of a session's `wake` or `loop` reaches the main process. */
function watchChats(): void {
  if (watching) return;
  watching = true;
  watchChatNotices();
  registerPanelSource(timerPanelSource);
  useChatStore.subscribe(({ sessions }, former) => {
    for (const [key, session] of Object.entries(sessions)) {
      const before = former.sessions[key];
      if (before && before !== session) noteChange(key, session, before);
    }
  });
  onChatLoaded((key) => known.has(key) && show(key));
  onChatDeleted((key) => known.has(key) && handOver(key, {}));
  onTurnEnd((key, { stopped }) => stopped && known.has(key) && cancelTimer(key));
}

/** Sets or clears a loaded chat's wake-up, its loop or both; this window counts them from now on. */
export function setChatTimer(key: string, change: ChatTimer): void {
  watchChats();
  patchSession(key, change);
}

/** Call it when the window has opened another library: the main process keeps the timers of the former one. */
export function forgetTimers(): void {
  for (const key of [...known.keys()]) remember(key, null, false);
}

/** Takes note of what the main process says about one timer. */
export function followTimer(key: string, timer: ChatTimer | null, isCounted: boolean): void {
  watchChats();
  remember(key, timer, isCounted);
  show(key);
}

export async function adoptChatTimers(timers: ChatTimers): Promise<void> {
  const adopt = async ([key, timer]: [string, ChatTimer]) => {
    const loop = timer.loop && timer.loop.until > Date.now() ? timer.loop : undefined;
    if (counted.has(key)) return;
    if (!timer.wake && !loop) return void schedules().setTimer(key, null).catch(console.warn);
    followTimer(key, { wake: timer.wake, loop }, true);
    const { collection, chatId } = splitKey(key);
    if (!(await openChat(collection, chatId, true))) handOver(key, {});
  };
  await Promise.all(Object.entries(timers).map(adopt));
}

/** Fires what is due. It never interrupts a turn, and a wake-up is gone before its message is sent. */
export function tickChatTimers(): void {
  for (const key of [...counted]) {
    const session = sessionOf(key);
    const step = session.loaded && !session.running ? timerStep(session, Date.now()) : undefined;
    if (step) patchSession(key, step.timer);
    if (step?.send) void sendTurn(key, step.send.text, step.send);
  }
}
