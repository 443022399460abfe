/*
 * A connector's question in the middle of a tool call becomes a card in the chat, and the call
 * waits until it is settled. askForConnector registers a function in library.questions under the
 * card's id, and answering the card calls it. An answer, the end of the wait and an aborted signal
 * all meet in close, which lets the first one win. Questions that cannot be put to the owner are
 * told as a line in the chat and cancelled.
 */
import { BOT_MAX, type BotChatCard, type BotRun, type CardAnswer } from '@lumivane/core/bots';
import type { AskAnswers } from '@lumivane/core/channels';
import { recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { requestDetail, type ServerForm, serverForm } from '../../../server-forms/index.ts';
import type { McpElicitation, McpElicitResult } from '../../ports/index.ts';
import { cutText, oneLine } from '../../texts/index.ts';
import type { VaultState } from '../engine.ts';
import { emitLine } from './chat-log.ts';

/** How long a connector waits for an answer, in the middle of its call. */
const PATIENCE = 5 * 60_000;
const WORDS = 300;

/** Answers an open question; a refused answer leaves it open. */
export type QuestionAnswer = (choice: string, answers?: string[][]) => Promise<CardAnswer>;

/** What the owner has written, by field. Undefined where a field that must be filled in is empty. */
function answersBy({ req }: ServerForm, answers: string[][]): AskAnswers | undefined {
  // Answers belong to the questions by position. A field with several choices keeps its whole
  // list, any other takes the first text.
  const given = req.questions.map(({ key, multi }, at) => [key, multi ? answers[at] : answers[at]?.[0]] as const);
  const isWritten = (at: number) => (answers[at]?.length ?? 0) > 0;
  // Only the length of the list counts: [] and a missing list are empty, while a list holding an
  // empty text passes as written and is left to the form to judge.
  if (req.questions.some(({ optional }, at) => !optional && !isWritten(at))) return undefined;
  return Object.fromEntries(given.filter((_, at) => isWritten(at))) as AskAnswers;
}

/**
 * Passes on what a connector asks in the middle of a call. The question is void with the signal, and only the connector
 * gets the answer. Where nobody is there, the chat tells what it wanted to know.
 */
export async function askForConnector(
  library: VaultState,
  run: Pick<BotRun, 'id' | 'botId' | 'chatId' | 'unattended'>,
  request: McpElicitation,
  signal: AbortSignal,
  callId?: string,
): Promise<McpElicitResult> {
  const { id: runId, botId, chatId, unattended } = run;
  const { server, message, schema } = request;
  const { clock, newId } = library.host.ports;
  const emit = (line: Parameters<typeof emitLine>[3]) => emitLine(library, botId, chatId, { ...line, runId });

  const hasFields = Object.keys(recordOf(schema.properties)).length > 0;
  // There are three cases from here on: undefined for a plain yes or no, null for a form that
  // cannot be shown, and otherwise a form that can read the answers.
  const form = hasFields ? serverForm(server, message, schema) : undefined;
  const questions = form?.req.questions ?? [];
  const about = hasFields ? '' : requestDetail(request);
  const detail = [message, about !== message && about].filter(Boolean).join('\n\n');
  // A detail that is too long is not shortened to fit a card, since the owner would then agree to
  // something not fully shown. It is turned away like a form that cannot be shown.
  if (unattended || form === null || detail.length > BOT_MAX.approvalDetail) {
    const all = oneLine([detail, ...questions.map(({ question }) => question)].join(' · '));
    const names = { server, words: cutText(all, WORDS) };
    const text = unattended
      ? tx('连接器「{server}」问：“{words}”。没有人在场，所以没有回答它', names)
      : tx('连接器「{server}」问的事这里答不了：“{words}”', names);
    await emit({ t: 'line', icon: 'plug', text });
    return { action: 'cancel' };
  }

  const id = `c${newId()}`;
  const steps = questions.map(({ question, options = [], multi, other, optional }) => ({
    text: question,
    options: options.map(({ label }) => label),
    ...(multi && { multi: true as const }),
    ...(other && { own: true as const }),
    ...(optional && { optional: true as const }),
  }));
  const card: BotChatCard = {
    ...{ kind: 'question', id, runId, ...(callId && { callId }), status: 'pending' },
    ...{ from: server, detail, steps },
  };
  const { promise, resolve } = Promise.withResolvers<McpElicitResult>();
  async function close(status: string, result: McpElicitResult): Promise<CardAnswer> {
    // The delete succeeds only once. If the time runs out just as the owner answers, the later of
    // the two finds nothing, gets 'answered' and changes neither the result nor the card.
    if (!library.questions.delete(id)) return { ok: false, why: 'answered' };
    // The connector gets its result before the card's line is written, so it does not wait for the
    // chat. The line holds only the status, not what the owner wrote.
    resolve(result);
    await emit({ t: 'card_update', cardId: id, patch: { status } });
    return { ok: true };
  }
  // Registered before the card is sent, so even an immediate answer finds its function.
  library.questions.set(id, async (choice, answers = []) => {
    if (choice !== 'answer') return close('denied', { action: 'decline' });
    if (!form) return close('answered', { action: 'accept', content: {} });
    const given = answersBy(form, answers);
    const read = given ? form.read(given) : { problem: tx('还有要填的没填') };
    if ('content' in read) return close('answered', { action: 'accept', content: read.content });
    // The question stays in the map here, and the connector goes on waiting. The card shows the
    // problem, and the owner can answer again.
    await emit({ t: 'card_update', cardId: id, patch: { error: read.problem } });
    return { ok: false, why: 'form' };
  });
  const withdraw = () => void close('cancelled', { action: 'cancel' });
  const forget = clock.after(PATIENCE, () => void close('expired', { action: 'cancel' }));
  signal.addEventListener('abort', withdraw);
  try {
    await emit({ t: 'card', card });
    // A signal that was aborted before the listener was added does not fire it any more, hence
    // this look. If the listener has already run, withdrawing again does nothing.
    if (signal.aborted) withdraw();
    return await promise;
  } finally {
    forget();
    signal.removeEventListener('abort', withdraw);
  }
}
