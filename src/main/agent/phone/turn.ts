import { type ImageBlock, type Message, textOf, type UserMessage } from '@lumivane/ai/messages';
import { phoneReplayMessage } from '@lumivane/ai/phone';
import { toolGroups } from '@lumivane/ai/plan';
import type { AgentEvent } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { alog, isVibe } from '../../guard/index.ts';
import { phones } from '../../phone-control/index.ts';
import { planFor } from '../prompts/index.ts';
import type { Interjection, Prompt, Turn } from '../turns/index.ts';

interface Said {
  interjection: Interjection;
  message: UserMessage;
}

/** By conversation, what the user says while a learned road is gone, before the model's first request. */
const leads = new ChatMap<Said[]>();
/** By conversation, its latest turn, and the words by which its road is to be found again. */
const turns = new ChatMap<{ task?: string; first: boolean }>();

/** The user has spoken to a running turn: its phone tools may go on, or end at their next step. */
export function interruptPhone(sid: string): string {
  try {
    phones.resetGuards(sid);
    return `poke=${phones.poke(sid)}`;
  } catch (error) {
    return `steer-extras-failed=${String(error).slice(0, 200)}`;
  }
}

/** True when a road is being gone: the model gets the words with its first request. */
export function sayOnTheWay(sid: string, interjection: Interjection, message: UserMessage): boolean {
  const inbox = leads.get(sid);
  if (!inbox) return false;
  withdrawOnTheWay(sid, interjection.id);
  inbox.push({ interjection, message });
  if (interjection.mode === 'steer' && !interjection.auto) interruptPhone(sid);
  return true;
}

export function withdrawOnTheWay(sid: string, id: string): boolean {
  const inbox = leads.get(sid);
  const index = inbox?.findIndex(({ interjection }) => interjection.id === id) ?? -1;
  if (index >= 0) inbox!.splice(index, 1);
  return index >= 0;
}

const succeeded = (last?: Message) =>
  last?.role === 'assistant' && last.stopReason === 'stop' && textOf(last).trim() !== '';

/** Runs a turn on any engine; afterwards the phone learns from it and gets its background screen back. */
export async function withPhone(
  sid: string,
  auto: boolean,
  history: () => readonly Message[] | undefined,
  run: () => Promise<void>,
) {
  const turn = { first: !history()?.some(({ role }) => role === 'user') };
  turns.set(sid, turn);
  phones.newTurn(sid, auto);
  try {
    await run();
  } finally {
    // Nobody waits for a phone that may be gone.
    void finish(sid, turn, history()?.at(-1));
  }
}

async function finish(sid: string, turn: { task?: string; first: boolean }, last?: Message): Promise<void> {
  const { task, first } = turn;
  if (task !== undefined) {
    const answer = last?.role === 'assistant' ? textOf(last) : '';
    await phones.learn(sid, task, { ok: succeeded(last) === true, answer, first });
  }
  // The next turn may have begun, on the same screen.
  if (turns.get(sid) !== turn) return;
  turns.delete(sid);
  phones.end(sid);
}

interface Lead {
  /** What the turn begins with, in place of the user's message alone. */
  messages: UserMessage[];
  /** These wait for the turn's end. */
  followUps: Said[];
  /** The user has stopped it: the model is only to know of it. */
  isStopped: boolean;
}

/** Goes the road that has served the same request before. Undefined where there is none. */
export async function replayLead(
  { sid, signal, arrivedAt }: Turn,
  { text, options }: Prompt,
  message: UserMessage,
  emit: (event: AgentEvent) => void,
): Promise<Lead | undefined> {
  // A skill's text is nobody's request.
  const isPlain = text.trim() !== '' && textOf(message).trim() === text.trim();
  const plan = planFor(sid);
  const isRoutable = isVibe(sid) && !options.auto && isPlain && !plan.plan && toolGroups(plan).includes('phone');
  const turn = turns.get(sid);
  if (!isRoutable || !turn) return undefined;
  turn.task = text;
  const inbox: Said[] = [];
  leads.set(sid, inbox);
  const id = `replay-${arrivedAt}`;
  const name = 'phone_replay';
  let isStarted = false;
  const onStart = (app: string) => {
    isStarted = true;
    emit({ type: 'tool_start', id, name, args: { name: phones.nameOf(app) } });
  };
  const replayed = await phones.replay(sid, text, { signal, onStart }).catch(() => null);
  leads.delete(sid);
  if (isStarted) emit({ type: 'tool_end', id, name, isError: !replayed?.note, ...(replayed && { ms: replayed.ms }) });
  if (replayed) alog(sid, 'phone-replay', replayed.mode, `${replayed.done}/${replayed.total}`, `${replayed.ms}ms`);
  const isStopped = signal.aborted;
  if (isStopped) turn.task = undefined;
  else if (!replayed?.note && inbox.length === 0) return undefined;

  const images = (Array.isArray(message.content) ? message.content : []).filter(
    (block): block is ImageBlock => block.type === 'image',
  );
  const first = replayed?.note ? phoneReplayMessage(text, images, replayed, message.lumivane) : message;
  if (isStopped) return { messages: [first], followUps: [], isStopped };
  const steered = inbox.filter(({ interjection }) => interjection.mode === 'steer');
  for (const { interjection } of steered) {
    if (!interjection.auto) phones.resetGuards(sid);
    emit({ type: 'injected', id: interjection.id });
  }
  return {
    messages: [first, ...steered.map((said) => said.message)],
    followUps: inbox.filter(({ interjection }) => interjection.mode !== 'steer'),
    isStopped,
  };
}
