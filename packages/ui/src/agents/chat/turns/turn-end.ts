import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import { finishAnswer, isEmptyAnswer, lastQuestionId, openAnswer } from '../state/messages.ts';
import { autoApply } from '../state/preferences.ts';
import { recoverAnswers } from '../state/recover.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import { beginTurn, liveTurn, type Turn, turns } from '../state/turns.ts';
import type { ChatMessage, ChatSession } from '../state/types.ts';
import { readHistory } from './history.ts';
import { localRouteHooks, runHooks, turnEndHooks } from './hooks.ts';
import { closeHubTurn, isHubChat, takeBack } from './hub-turn.ts';
import { publishChat } from './mirror.ts';
import { returnQueueToComposer, returnToComposer, sentImages } from './outgoing.ts';
import { hasApprovedPlan, runPlan } from './plans.ts';
import { applyAiChanges } from './proposals.ts';
import { saveChat } from './save.ts';
import { generateTitle } from './title.ts';

/** Takes over a turn that this page did not send: the page was reloaded, or the sending window was closed. */
export function joinTurn(key: string): Turn {
  const { messages, running, engine } = sessionOf(key);
  const turn = beginTurn(key, lastQuestionId(messages));
  // A shell that goes on by itself may have nothing to show.
  const answer = { ...openAnswer(), ...(engine === 'harness' && { follow: true }) };
  if (!running) patchSession(key, { running: true, messages: [...messages, answer] });
  return turn;
}

const noReplyText = ({ vibeMode = 'full', engine }: ChatSession): string =>
  vibeMode !== 'full' && engine !== 'harness'
    ? tx(
        '这一轮没有收到模型的回复（模型什么都没返回）。可以点重试；总是这样的话，换个模型试试，或者检查 Reruvovid 的系统提示词和工具。',
      )
    : tx('这一轮没有收到模型的回复（模型什么都没返回）。可以点重试，或换个模型试试。');

export function withFinalAnswer(session: ChatSession, stopped: boolean): ChatMessage[] {
  const { messages } = session;
  const last = messages.at(-1);
  if (last?.role !== 'assistant' || last.transfer) return messages;
  const isEmpty = isEmptyAnswer(last);
  if (isEmpty && last.follow) return messages.slice(0, -1);
  // A shell's turn does not begin when the user cancels the card that comes before it.
  const declined = isEmpty && isHubChat(session) && last.approvals?.length;
  const remark = stopped || declined ? { note: tx('已停止') } : isEmpty && { error: noReplyText(session) };
  return messages.with(-1, { ...finishAnswer(last), ...remark });
}

async function applyUnasked(key: string): Promise<void> {
  const answer = sessionOf(key).messages.findLast(({ role }) => role === 'assistant');
  const applied = await applyAiChanges(key);
  if (applied === 0) return;
  const note = [answer?.note, glyphShortcuts(tx('已自动应用 {applied} 项改动（⌘Z 可撤销）', { applied }))];
  const noted = (message: ChatMessage) => ({ ...message, note: note.filter(Boolean).join(' · ') });
  patchSession(key, { messages: sessionOf(key).messages.map((each) => (each === answer ? noted(each) : each)) });
}

async function afterTurnEnd(key: string, turn: Turn): Promise<void> {
  if (sessionOf(key).ops && autoApply.get()) await applyUnasked(key);
  await runHooks(turnEndHooks, key, { stopped: turn.stopped });
  await saveChat(key);
  if (turns.get(key) === turn) turns.delete(key);
  turn.ended.resolve();
  void generateTitle(key);
}

/** Ends the running turn: settles its answer, gives back what is still queued, saves, and names the conversation. */
export async function endTurn(key: string): Promise<void> {
  if (!sessionOf(key).running || turns.get(key)?.ending) return;
  const turn = liveTurn(key) ?? joinTurn(key);
  const { stopped, missedFrom } = turn;
  turn.ending = true;
  const onHub = isHubChat(sessionOf(key));
  if (missedFrom && !onHub) {
    const history = await readHistory(key).catch(() => null);
    if (turns.get(key) !== turn) return turn.ended.resolve();
    const messages = recoverAnswers(sessionOf(key).messages, history ?? [], missedFrom);
    const queued = sessionOf(key).queued.filter(({ id }) => !messages.some(({ cp }) => cp === id));
    patchSession(key, { messages, queued });
  }
  const session = sessionOf(key);
  const [withheld, final] = turn.withheld
    ? takeBack(session)
    : [undefined, { messages: withFinalAnswer(session, stopped) }];
  const closed = onHub && closeHubTurn({ ...session, ...final });
  patchSession(key, { running: false, reconnecting: undefined, ...final, ...closed });
  const isRouted = turn.routed && localRouteHooks.size > 0;
  const images = withheld && sentImages.get(withheld.cp!);
  if (withheld && !withheld.auto && !isRouted) returnToComposer(key, withheld, images);
  // The main process drops what it had accepted when a turn is stopped or fails.
  if (!onHub) returnQueueToComposer(key);
  publishChat(key);
  await afterTurnEnd(key, turn);
  if (withheld && isRouted) return runHooks(localRouteHooks, key, withheld, images);
  if (session.harness?.planRun && hasApprovedPlan(session) && hasApprovedPlan(sessionOf(key))) void runPlan(key);
}
