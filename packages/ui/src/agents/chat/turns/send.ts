import { isReport } from '@lumivane/core/conversations';
import { hasCode } from '@lumivane/core/failures';
import { mt, tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  beginTurn,
  type ChatMessage,
  type ChatSession,
  type ImageData,
  isQueuePaused,
  joinParagraphs,
  liveTurn,
  openAnswer,
  patchSession,
  platform,
  sessionOf,
  type Turn,
  toast,
  toastError,
  turns,
  useChatStore,
} from '../state/index.ts';
import { sendConfig } from './config.ts';
import { followDeletion } from './delete.ts';
import { asKnown, showPresent } from './follow.ts';
import { sendContexts } from './hooks.ts';
import { takeFromShell } from './hub.ts';
import { loadChat } from './load.ts';
import { changeHubQueue, isOnPhoneHub, sendToHub } from './phone-hub.ts';
import { enqueue, followOn, handOver, type QueueOptions } from './queue.ts';
import { rewinds, truncateChat, whileRewinding } from './rewind.ts';
import { saveChat } from './save.ts';
import { imagesOf, rememberImages, returnToComposer, type SendOptions, sentImages, withoutQuestion } from './sent.ts';
import { followEnd } from './turn-end.ts';
import { dropUnsent, keepUnsent } from './unsent.ts';
import { noteStopped } from './waiting.ts';

/** For a turn that never was. */
function forgetTurn(key: string, turn: Turn): void {
  turns.delete(key);
  turn.ended.resolve();
}

/** What follows where the main process could not begin a turn, whose reason it has put below the question by now. */
async function refuse(key: string, turn: Turn, question: ChatMessage, failure: unknown): Promise<void> {
  if (hasCode(failure, 'deleted') && liveTurn(key) === turn) return followDeletion(key);
  // Another window may have sent something in the same moment, or this very message.
  const takeBack = () => patchSession(key, withoutQuestion(sessionOf(key), question.cp!));
  await showPresent(key).catch(() => asKnown(takeBack));
  const { loaded, messages } = sessionOf(key);
  const isThere = messages.some(({ cp }) => cp === question.cp);
  const isKnown = hasCode(failure, 'known');
  // The end of somebody else's turn may have ended this one here.
  const isLive = liveTurn(key) === turn;
  if (isLive && isThere && !isKnown) return followEnd(key);
  if (isLive) forgetTurn(key, turn);
  // A report waits on.
  if (isThere || isKnown || !loaded || isReport(question)) return;
  if (!question.auto) returnToComposer(key, question, sentImages.get(question.cp!));
  toastError(failure);
}

function withoutQueued({ queued, queuePaused }: ChatSession, id: string): Partial<ChatSession> {
  const others = queued.filter((item) => item.id !== id);
  return { queued: others, queuePaused: others.length > 0 ? queuePaused : undefined };
}

/** A paired device may have sent words that it hides from the user; the main process compares. */
const shownWords = (messages: readonly ChatMessage[]): Record<string, string> =>
  Object.fromEntries(messages.flatMap(({ role, cp, text }) => (role === 'user' && cp ? [[cp, text]] : [])));

async function runTurn(key: string, sent: string, options: SendOptions & { display: string }): Promise<void> {
  const { display, images, attach, auto, skill, resume, relayed } = options;
  const session = sessionOf(key);
  const cp = relayed?.id ?? options.id ?? crypto.randomUUID();
  const question: ChatMessage = { role: 'user', text: display, tools: [], cp, auto, skill, ...attach };
  if (sent !== display) question.sent = sent;
  rememberImages(cp, images);

  // Claimed before anything is awaited, so that a second Enter finds the conversation running.
  const turn = beginTurn(key);
  const isSent = keepUnsent(key, cp, auto ? '' : display);
  const { agent, viaRemote } = platform();
  // Full auto makes a plan of the user's own words, not of what goes with them.
  const wish = auto ? options.wish : session.auto && display;
  const promptOptions = {
    turn: cp,
    question: { ...question },
    ...(auto && { auto: true }),
    ...(wish && { wish }),
    ...(!auto && sent !== display && { typed: display }),
    ...(resume && { resume }),
  };
  const prompt = async () =>
    agent.prompt(key, sent, images, promptOptions).catch((error) => {
      if (!hasCode(error, 'unseen')) throw error;
      const again = agent.prompt(key, sent, images, { ...promptOptions, shown: shownWords(session.messages) });
      // What was stopped is the turn that was refused.
      if (turn.stopped) agent.abort(key).catch(console.warn);
      return again;
    });
  async function ask(): Promise<void> {
    const configured = sendConfig(key);
    // On its way from a phone one request may overtake another.
    if (viaRemote) await configured;
    else configured.catch(() => {});
    const asked = prompt();
    // Stopped so early, the question is only added to the model's history, since the chat goes on showing it.
    if (turn.stopped) agent.abort(key).catch(console.warn);
    return asked;
  }
  const show = () =>
    patchSession(key, { running: true, stopped: undefined, messages: [...session.messages, question, openAnswer()] });
  if (relayed) {
    // A phone may send it again after a crash, and the shell must not get it twice.
    show();
    if (!(await saveChat(key))) {
      forgetTurn(key, turn);
      return patchSession(key, withoutQuestion(sessionOf(key), cp));
    }
    void relayed.stored();
  }
  // Before the question is drawn, which takes longer than the way to the model. The main process puts it down there.
  const prompted = ask();
  prompted.catch(() => {});
  if (!relayed) asKnown(show);
  patchSession(key, {
    mapKey: useAppStore.getState().map ?? undefined,
    ...(!session.title && { autoTitle: true }),
    ...withoutQueued(sessionOf(key), cp),
  });
  for (const { id } of sessionOf(key).queued.filter(isReport)) void handOver(key, id);
  try {
    // A refusal is answered before this.
    await Promise.race([prompted, agent.running(key).catch(console.warn)]);
    void saveChat(key);
    await prompted;
  } catch (error) {
    await refuse(key, turn, question, error);
    if (!sessionOf(key).messages.some((each) => each.cp === cp)) isSent();
  }
  await turn.ended.promise;
}

/**
 * Sends a message and resolves when its turn has ended; a failure stands on the answer, and is never thrown. While a
 * turn runs the message is queued instead.
 */
export async function sendTurn(key: string, text: string, options: QueueOptions = {}): Promise<void> {
  while (rewinds.has(key)) await rewinds.get(key);
  try {
    if (!sessionOf(key).loaded) await loadChat(key);
  } catch (error) {
    const { auto, attach, display = text, id, images } = options;
    if (!auto) returnToComposer(key, { text: display, ...attach }, images);
    if (id) dropUnsent(id);
    return toastError(error);
  }
  const session = sessionOf(key);
  if (isOnPhoneHub(key)) {
    const { context, auto, mode = auto ? 'steer' : 'followUp' } = options;
    await sendToHub(key, joinParagraphs(context, text), options, session.running ? mode : undefined);
    return;
  }
  if (!session.running && session.stopped && isReport(options)) return toast(options.display ?? text);
  if (!session.running) {
    const lines = [...sendContexts].map((line) => line(key, session));
    const context = joinParagraphs(...lines, options.context);
    // A skill is called only by a slash at the very beginning.
    return runTurn(key, text.startsWith('/') ? joinParagraphs(text, context) : joinParagraphs(context, text), {
      ...options,
      display: options.display ?? text,
    });
  }
  const turn = turns.get(key);
  const { auto, relayed } = options;
  if ((await enqueue(key, text, options)) || !(auto || relayed)) return;
  // Nobody waits at the composer to send an automatic message again.
  await turn?.ended.promise;
  const id = relayed?.id ?? options.id;
  // Another page may have brought it into a turn.
  if (id && !sessionOf(key).queued.some((item) => item.id === id)) return;
  if (relayed && turn?.stopped) return;
  if (turn || !sessionOf(key).running) await sendTurn(key, text, options);
}

/** Lets a paused queue go on: its first message opens a turn unless one runs, and the others follow that. */
export async function resumeQueue(key: string): Promise<void> {
  const session = sessionOf(key);
  if (!isQueuePaused(session)) return;
  const items = session.queued;
  // The computer has what goes with them, and their order.
  if (isOnPhoneHub(key)) return changeHubQueue(key, items[0]!.id, 'resume').catch(toastError);
  patchSession(key, { queuePaused: undefined });
  for (const { id, text: display, send = display, auto, skill, mode: _mode, promoting: _, ...attach } of items) {
    const images = await imagesOf(key, id, attach).catch(toastError);
    const { queued, queuePaused, running } = sessionOf(key);
    // It was stopped again.
    if (queuePaused) return;
    if (!queued.some((item) => item.id === id)) continue;
    if (running) await followOn(key, id);
    else void runTurn(key, send, { id, display, images: images || undefined, attach, auto, skill });
  }
}

/** Whether the turn that this phone shows still runs when the computer can hear of it: the line may have been broken. */
async function outlastsLine(key: string): Promise<boolean> {
  let isOver = false;
  const stopWatching = useChatStore.subscribe(() => {
    isOver ||= !sessionOf(key).running;
  });
  await platform().agent.running(key).finally(stopWatching);
  return !isOver;
}

/** The turn ends with the main process's `done`, like any other. */
export async function stopTurn(key: string): Promise<void> {
  const { agent, viaRemote } = platform();
  const turn = liveTurn(key);
  if (turn) turn.stopped = true;
  noteStopped(key);
  try {
    if (viaRemote && !(await outlastsLine(key))) return;
    if (!turn) await agent.sync.op(key, { type: 'stopped' });
    await agent.abort(key);
  } catch (error) {
    return toastError(error);
  }
}

/**
 * Tries the last turn again. One that did nothing is taken back and sent anew. One that ran tools is continued, since
 * their effects remain and the model must know of them.
 */
export async function retryTurn(key: string): Promise<void> {
  const { messages, running, engine, harness } = sessionOf(key);
  const index = messages.findLastIndex(({ role }) => role === 'user');
  const question = messages[index];
  if (running || rewinds.has(key) || !question) return;
  if (isOnPhoneHub(key) && (question.unsent || !harness?.session)) return sendTurn(key, question.text);
  // A shell remembers all that it has begun to answer.
  const leftTraces = ({ role, text, tools, transfer }: ChatMessage) =>
    tools.length > 0 || transfer !== undefined || (engine === 'harness' && role === 'assistant' && text !== '');
  if (isOnPhoneHub(key) || messages.slice(index).some(leftTraces)) {
    const text = mt(
      '上一轮中途断了。请从断开的地方继续。',
      'The last turn broke off. Please go on from where it stopped.',
    );
    return sendTurn(key, text, { display: tx('继续') });
  }
  let images: ImageData[] | undefined;
  try {
    await whileRewinding(key, async () => {
      images = await imagesOf(key, question.cp, question);
      if (engine === 'harness') await takeFromShell(key, index);
      await truncateChat(key, index);
    });
  } catch (error) {
    return toastError(error);
  }
  const { text, sent = text, auto, skill, images: paths, files, card, notes, chips, via } = question;
  // What was sent holds the context lines already.
  if (!sessionOf(key).running)
    await runTurn(key, sent, {
      display: text,
      images,
      auto,
      skill,
      attach: { images: paths, files, card, notes, chips, via },
    });
}
