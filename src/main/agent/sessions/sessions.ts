import { carryAudio } from '@lumivane/ai/hearing';
import { shownCall } from '@lumivane/ai/mcp-tools';
import { type Message, textOf } from '@lumivane/ai/messages';
import { createLoop, type Loop, type LoopSetup, restoredMessages, withUniqueCallIds } from '@lumivane/ai/turn';
import type { AgentEvent } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { isRecord, newId } from '@lumivane/core/formats';
import { alog, configs, guardSetting, kernelName } from '../../guard/index.ts';
import { fitTogether } from '../../images/index.ts';
import { aiErrorEvent, aiModels, isSubscription } from '../../models/index.ts';
import { phones } from '../../phone-control/index.ts';
import { interjected } from '../interjections/index.ts';
import { ctxCapOf, musicSteering } from '../music/index.ts';
import { compacts, todosOf } from '../tools/index.ts';
import type { Turn } from '../turns/index.ts';

/** A conversation's agent. It outlives its windows, until the conversation is reset or changes its engine. */
export interface Session {
  loop: Loop;
  /** The turn that it runs, or ran last. */
  turn: Turn;
  /** To the turn's window, and to what else follows the conversation. */
  emit(event: AgentEvent): void;
}

const sessions = new ChatMap<Session>();
/** Saved histories that wait for their conversation's first turn. */
const restored = new ChatMap<Message[]>();

export const sessionOf = (sid: string): Session | undefined => sessions.get(sid);

export const historyOf = (sid: string): Message[] | undefined =>
  sessions.get(sid)?.loop.agent.state.messages ?? restored.get(sid);

export function openReplyOf(sid: string): Message | undefined {
  const reply = sessions.get(sid)?.loop.agent.state.streamingMessage;
  return reply?.role === 'assistant' && textOf(reply).trim() ? { ...reply, stopReason: 'aborted' } : undefined;
}

function createSession(turn: Turn, setup: LoopSetup): Session {
  const { sid } = turn;
  function emit(event: AgentEvent): void {
    const shown = event.type === 'tool_start' && shownCall(loop.agent.state.tools, event.name, event.args);
    session.turn.emit(shown ? { ...event, name: shown.name, args: isRecord(shown.args) ? shown.args : {} } : event);
    if (event.type === 'injected') interjected(sid, event.id);
  }
  const { finishTurn, ...steering } = musicSteering(sid, () => loop, emit);
  const loop: Loop = createLoop(setup, {
    sid,
    ...steering,
    finishTurn: [finishTurn],
    stream: withUniqueCallIds(
      async (model, context, options) =>
        (await aiModels()).streamSimple(...carryAudio(model, await fitTogether(context)), options),
      new Set(),
      newId,
    ),
    guard: guardSetting(),
    compaction: {
      enabled: () => compacts(sid, loop.agent.state.tools),
      tiered: () => configs.get(sid)?.tiered === true,
      cap: () => ctxCapOf(sid),
      todos: () => todosOf(sid),
    },
    emit,
    phoneTiming: (call) => phones.timing(sid, call),
    errorEvent: (raw) => aiErrorEvent(raw, kernelName(sid)),
    isSubscription,
    spent: (usage) => emit({ type: 'usage', usage }),
    log: (...parts) => alog(sid, ...parts),
  });
  const session = { loop, turn, emit };
  loop.load(restored.get(sid) ?? []);
  restored.delete(sid);
  sessions.set(sid, session);
  return session;
}

/** The conversation's session, made or refreshed for this turn. */
export function getSession(turn: Turn, setup: LoopSetup): Session {
  const session = sessions.get(turn.sid);
  if (!session) return createSession(turn, setup);
  session.turn = turn;
  session.loop.refresh(setup);
  return session;
}

/**
 * Keeps a saved history for the next session. One that lives already is newer than the file, and stays as it is, unless it
 * lacks the last reply: then the page has crashed between a rewind and its saving, or another computer has gone on.
 */
export function restoreSavedTranscript(sid: string, saved: readonly unknown[]): void {
  const messages = restoredMessages(saved);
  const loop = sessions.get(sid)?.loop;
  if (loop) {
    const reply = messages.findLast(({ role }) => role === 'assistant');
    const isBehind = reply && (loop.agent.state.messages.at(-1)?.timestamp ?? 0) < reply.timestamp;
    if (isBehind && !loop.agent.state.isStreaming) loop.load(messages);
    return;
  }
  if (messages.length > 0) restored.set(sid, messages);
  else restored.delete(sid);
}

/** Makes these messages the conversation, live or not, unless it is being answered. */
export function replaceHistory(sid: string, messages: readonly unknown[]): void {
  const loop = sessions.get(sid)?.loop;
  if (!loop) restoreSavedTranscript(sid, messages);
  else if (!loop.agent.state.isStreaming) loop.load(restoredMessages(messages));
}

export function forgetSession(sid: string): void {
  sessions.get(sid)?.loop.dispose();
  sessions.delete(sid);
  restored.delete(sid);
}
