import type { ChatMessage } from '@lumivane/ai/chat';
import type { AgentEvent } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import type { Waiting } from '@lumivane/core/conversations';
import { codedError } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { hearAgent, leaveToPage, openAnswer } from '../../open-chats/index.ts';
import { orAnotherWindow } from '../../window-list/index.ts';

/** Marks a conversation as busy, on any engine, from the arrival of a prompt to its end. */
export interface Turn {
  sid: string;
  /** Where its question came from, or another one once that has closed. */
  readonly window: AppWindow;
  arrivedAt: number;
  /** The question until its answer begins: by then the model's history has it. */
  asked?: { id: string; text: string } | undefined;
  /** Aborted by Stop, also while the turn is still being set up. */
  signal: AbortSignal;
  /** Resolves when its question stands in the conversation. Rejects where that was deleted. */
  begin(): Promise<void>;
  /** Nothing gets through once the turn has ended. */
  emit(event: AgentEvent): void;
  /** This message may enter the turn. */
  expect(item: Waiting): void;
  stop(): void;
  /** For an engine that delivers its events itself: `finish` then only frees the conversation. */
  leaveDoneToEngine(): void;
  /** Frees the conversation, which then has all that was answered, and sends the turn's one `done`. */
  finish(): Promise<void>;
  /** For a turn that could not start. Its conversation tells `why`, unless the question comes again at once. */
  withdraw(why?: Partial<ChatMessage>): Promise<void>;
}

const turns = new ChatMap<Turn>();

export const turnOf = (sid: string): Turn | undefined => turns.get(sid);

/** Conversations whose turn has not ended. */
export const runningTurns = (): number => turns.all().length;

/** Stops all turns; `also` ends what the engines of outside programs do for them. */
export function stopTurns(also: (sid: string) => void): void {
  for (const turn of turns.all()) {
    turn.stop();
    also(turn.sid);
  }
}

/** Whether a window waits for an answer. */
export const hasTurn = (window: AppWindow): boolean => turns.all().some((turn) => turn.window === window);

export const busyError = (): Error => codedError('busy', tx('上一条还在进行中'));

/** By conversation, the messages that its agent has had in this run, or that were withdrawn before, oldest first. */
const heard = new ChatMap<Map<string, 'heard' | 'withdrawn'>>();
const MOST_HEARD = 200;

/** Refuses a message that comes again, as when two windows send one draft at the same moment. */
export function refuseKnown(sid: string, message?: string): void {
  if (message && heard.get(sid)?.has(message)) throw codedError('known', tx('上一条还在进行中'));
}

export const isHeard = (sid: string, message: string): boolean => heard.get(sid)?.get(message) === 'heard';

export const isWithdrawn = (sid: string, message: string): boolean => heard.get(sid)?.get(message) === 'withdrawn';

function note(sid: string, message: string, what: 'heard' | 'withdrawn'): void {
  const messages = heard.get(sid) ?? new Map();
  heard.set(sid, messages.set(message, what));
  if (messages.size > MOST_HEARD) messages.delete(messages.keys().next().value!);
}

export const noteHeard = (sid: string, message?: string): void => void (message && note(sid, message, 'heard'));
/** The page that sent it may be handing it over at this moment. */
export const noteWithdrawn = (sid: string, message: string): void => note(sid, message, 'withdrawn');

/** For a message whose turn never began, or with no `message` for a conversation that is deleted. */
export function forgetHeard(sid: string, message?: string): void {
  if (message) heard.get(sid)?.delete(message);
  else heard.delete(sid);
}

export function refuseWhileBusy(sid: string): void {
  if (turns.has(sid)) throw busyError();
}

/** Its question stands in the conversation from now on. */
export function beginTurn(sid: string, window: AppWindow, question: ChatMessage): Turn {
  refuseWhileBusy(sid);
  const stopping = new AbortController();
  const expected = new Map<string, Waiting>();
  const answer = openAnswer(window, sid, question);
  let owesDone = true;
  let isEnding = false;
  const isCurrent = () => turns.get(sid) === turn;
  const release = () => isCurrent() && turns.delete(sid);
  const turn: Turn = {
    sid,
    get window() {
      return orAnotherWindow(window);
    },
    arrivedAt: Date.now(),
    signal: stopping.signal,
    async begin() {
      // Where the file can't be read, what is answered waits.
      const isThere = await answer.begin().catch(() => true);
      if (!isThere) throw codedError('deleted', tx('找不到这段会话'));
    },
    emit(event) {
      if (event.type === 'delta' || event.type === 'tool_start') turn.asked = undefined;
      if (event.type === 'injected') noteHeard(sid, event.id);
      if (!isCurrent() || isEnding) return;
      hearAgent(turn.window, sid, event.type === 'injected' ? { ...event, item: expected.get(event.id) } : event);
    },
    expect: (item) => void expected.set(item.id, item),
    stop() {
      stopping.abort();
      answer.stop();
    },
    leaveDoneToEngine() {
      owesDone = false;
    },
    async finish() {
      if (!isCurrent() || isEnding) return;
      isEnding = true;
      if (owesDone) {
        hearAgent(turn.window, sid, { type: 'done' });
        // Where it can't be put down, the turn is over all the same.
        await answer.settle().catch(() => leaveToPage(window, sid, { type: 'done' }));
      }
      release();
    },
    async withdraw(why) {
      if (release()) await answer.withdraw(why);
    },
  };
  turns.set(sid, turn);
  return turn;
}
