import { type Answers, type ChatMessage, createAnswers } from '@lumivane/ai/chat';
import type { AgentEvent } from '@lumivane/core/channels';
import type { Waiting } from '@lumivane/core/conversations';
import { codedError } from '@lumivane/core/failures';
import { tx, withSource } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { broadcast, sendTo } from '../../channels/index.ts';
import { orAnotherWindow } from '../../window-list/index.ts';

/** Marks a conversation as busy, on any engine, from the arrival of a prompt to its end. */
export interface Turn {
  sid: string;
  /** Whose page keeps the conversation while it runs. */
  window: AppWindow;
  arrivedAt: number;
  /** The question until its answer begins: by then the model's history has it. */
  asked?: { id: string; text: string } | undefined;
  /** Aborted by Stop, also while the turn is still being set up. */
  signal: AbortSignal;
  /** To its window. Nothing gets through once the turn has ended. */
  emit(event: AgentEvent): void;
  /** This message may enter the turn. */
  expect(item: Waiting): void;
  /**
   * Lets a page carry the turn on whose own page is gone or was loaded anew, and tells it the answer so far. Of several
   * pages the first one gets it; false for all others, which follow that one.
   */
  takeOver(by: AppWindow): boolean;
  stop(): void;
  /** For an engine that delivers its events itself: `finish` then only frees the conversation. */
  leaveDoneToEngine(): void;
  /** Frees the conversation, has `close` take what was answered, and sends the turn's one `done`. */
  finish(close?: (take: () => ChatMessage[], stopped: boolean) => Promise<void>): Promise<void>;
  /** Frees the conversation without a word, for a turn that could not start. False where it has ended. */
  withdraw(): boolean;
}

/** So long a turn without a window waits for a page that shows its conversation, before any window must take it. */
const HEIR_PAUSE = 500;

const turns = new Map<string, Turn>();

/** What is answered in each conversation, until that says it itself. Only a shell's is told elsewhere. */
const answered = new Map<string, Answers>();

/** From the question on. */
export const answersOf = (sid: string): ChatMessage[] | undefined => answered.get(sid)?.messages();

export const turnOf = (sid: string): Turn | undefined => turns.get(sid);

/** Conversations whose turn has not ended. */
export const runningTurns = (): number => turns.size;

/** Stops all turns; `also` ends what the engines of outside programs do for them. */
export function stopTurns(also: (sid: string) => void): void {
  for (const [sid, turn] of turns) {
    turn.stop();
    also(sid);
    // The next library may have a conversation of that id.
    answered.delete(sid);
  }
}

/** Whether a window waits for an answer. */
export const hasTurn = (window: AppWindow): boolean => [...turns.values()].some((turn) => turn.window === window);

export const busyError = (): Error => codedError('busy', tx('上一条还在进行中'));

/** By conversation, the messages that its agent has had in this run, or that were withdrawn before, oldest first. */
const heard = new Map<string, Map<string, 'heard' | 'withdrawn'>>();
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

/** `question` as the page shows it. */
export function beginTurn(sid: string, window: AppWindow, question: Parameters<typeof createAnswers>[0]): Turn {
  refuseWhileBusy(sid);
  const stopping = new AbortController();
  const answers = createAnswers(question);
  const expected = new Map<string, Waiting>();
  let owesDone = true;
  const isCurrent = () => turns.get(sid) === turn;
  const release = () => isCurrent() && turns.delete(sid);
  /** What nobody has heard, since the window is gone, and what the answers don't hold. */
  let unheard: AgentEvent[] = [];
  let pause: ReturnType<typeof setTimeout> | undefined;
  const soFar = (): AgentEvent => ({ type: 'so_far', messages: answers.messages() });

  function send(event: AgentEvent, isInAnswers = false): void {
    if (!turn.window.isDestroyed()) {
      sendTo(turn.window, 'agent:event', sid, event);
      return;
    }
    if (!isInAnswers) unheard.push(event);
    if (event.type === 'done') passTo(orAnotherWindow(turn.window));
    else pause ??= setTimeout(() => passTo(orAnotherWindow(turn.window)), HEIR_PAUSE);
  }

  function passTo(heir: AppWindow): void {
    clearTimeout(pause);
    pause = undefined;
    turn.window = heir;
    const events = isCurrent() ? [soFar(), ...unheard] : unheard;
    unheard = [];
    // Without any window of this computer, whichever phone comes back must hear it.
    for (const event of events)
      if (heir.isDestroyed()) broadcast('agent:event', sid, event);
      else sendTo(heir, 'agent:event', sid, event);
  }

  const turn: Turn = {
    sid,
    window,
    arrivedAt: Date.now(),
    signal: stopping.signal,
    emit(emitted) {
      const event = emitted.type === 'error' ? withSource(emitted) : emitted;
      if (event.type === 'delta' || event.type === 'tool_start') turn.asked = undefined;
      if (event.type === 'injected') noteHeard(sid, event.id);
      if (!isCurrent()) return;
      const told = event.type === 'injected' ? { ...event, item: expected.get(event.id) } : event;
      send(told, answers.hear(told));
    },
    expect: (item) => void expected.set(item.id, item),
    takeOver(by) {
      if (turn.window !== by && !turn.window.isDestroyed()) return false;
      passTo(by);
      return true;
    },
    stop: () => stopping.abort(),
    leaveDoneToEngine() {
      owesDone = false;
      answered.delete(sid);
    },
    async finish(close) {
      if (!release()) return;
      answers.end(stopping.signal.aborted);
      if (!owesDone) return;
      function take(): ChatMessage[] {
        if (answered.get(sid) === answers) answered.delete(sid);
        return answers.messages();
      }
      // Where it can't be put down, the turn's page still says it.
      await close?.(take, stopping.signal.aborted).catch(() => {});
      take();
      send({ type: 'done' });
    },
    withdraw() {
      if (!release()) return false;
      answered.delete(sid);
      return true;
    },
  };
  turns.set(sid, turn);
  answered.set(sid, answers);
  return turn;
}
