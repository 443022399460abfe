import type { BotId, HandoffChain, HandoffItem, HandoffKind, RunId } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { charCount, cutText, escapeMarkers, oneLine } from '../texts/index.ts';

const LONGEST_TEXT = 8000;
const LONGEST_REPLY = 8000;
const LONGEST_LAST_WORDS = 600;
const MOST_HOPS = 8;
/** In both directions together. */
const MOST_BETWEEN_TWO = 6;
/** A short text that opens like this and asks nothing only informs. */
const NOTICE =
  /^(fyi\b|for your information\b|just so you know\b|no reply needed\b|供参考|告诉你一声|知会|无需回复|不用回复)/i;

const isNotice = (text: string) => NOTICE.test(text.trim()) && !/[?？]/.test(text);

interface Sender {
  botId: BotId;
  chatId: string;
  runId: RunId;
}

export type HandoffCheck =
  | { ok: true; chain: HandoffChain; kind: HandoffKind }
  | { ok: false; why: 'self' | 'blank' | 'too-long' | 'hops' | 'pair'; text: string };

/** Whether a bot may hand this on; a refusal carries its text for the model. */
export function checkHandoff(
  given: HandoffChain | undefined,
  sender: Sender,
  to: BotId,
  text: string,
  kind: HandoffKind,
  newId: () => string,
): HandoffCheck {
  const refuse = (why: (HandoffCheck & { ok: false })['why'], reason: string) =>
    ({ ok: false, why, text: reason }) as const;
  if (to === sender.botId) return refuse('self', mt('不能交给自己', 'cannot hand off to yourself'));
  if (!text.trim()) return refuse('blank', mt('消息是空的', 'the message is empty'));
  if (charCount(text) > LONGEST_TEXT)
    return refuse(
      'too-long',
      mt(`消息太长（最多 ${LONGEST_TEXT} 字）`, `the message is too long (at most ${LONGEST_TEXT} characters)`),
    );
  const chain = given ?? {
    id: newId(),
    hop: 0,
    root: { botId: sender.botId, chatId: sender.chatId },
    pairs: {},
  };
  if (chain.hop >= MOST_HOPS)
    return refuse(
      'hops',
      mt(`这件事已经交了 ${chain.hop} 次，到上限了`, `this task has been handed on ${chain.hop} times, the limit`),
    );
  const key = `${sender.botId}>${to}`;
  const pairs = { ...chain.pairs, [key]: (chain.pairs[key] ?? 0) + 1 };
  if (pairs[key]! + (pairs[`${to}>${sender.botId}`] ?? 0) > MOST_BETWEEN_TWO)
    return refuse('pair', mt('你们俩来回太多次了', 'you two have gone back and forth too many times'));
  return {
    ok: true,
    chain: { ...chain, hop: chain.hop + 1, from: { ...sender }, pairs },
    kind: kind === 'request' && isNotice(text) ? 'note' : kind,
  };
}

/** What the receiving bot reads. */
export function handoffText({
  kind,
  chain: { hop },
  from,
  text,
}: Pick<HandoffItem, 'kind' | 'chain' | 'text'> & { from: { name: string } }): string {
  const name = oneLine(escapeMarkers(from.name));
  const header = {
    reply: mt(`「${name}」交回来的结果 · 第 ${hop} 跳`, `Result handed back by "${name}" · hop ${hop}`),
    note: mt(`「${name}」告诉你一声 · 第 ${hop} 跳`, `"${name}" lets you know · hop ${hop}`),
    request: mt(`来自 Bot「${name}」· 第 ${hop} 跳`, `From Bot "${name}" · hop ${hop}`),
  }[kind];
  return `⟦${header}⟧\n${escapeMarkers(text)}\n⟦/⟧`;
}

/** Why a task was not finished, for the owner. `failure` is what is known of an error. */
export function unfinishedText(status: string, failure = ''): string {
  if (status === 'cancelled') return tx('它被停下了');
  if (status === 'interrupted') return tx('它被打断了');
  return status === 'expired' ? tx('有一步要你批准，等到过期了') : failure || tx('它出错了');
}

/** What the asking bot gets back when the other one's run has ended. `failure` is what is known of an error. */
export function handoffReplyText(status: string, lastText: string, name: string, failure = ''): string {
  const last = lastText.trim();
  if (status === 'done')
    return cutText(last, LONGEST_REPLY) || mt(`「${name}」做完了，没有回复。`, `"${name}" finished without a reply.`);
  const reasons: Record<string, string> = {
    cancelled: mt('被停下了', 'was stopped'),
    interrupted: mt('被打断了', 'was interrupted'),
    expired: mt('等你批准过期了', 'timed out waiting for approval'),
  };
  const reason = reasons[status] ?? mt('出错了', 'ran into an error');
  const ended = mt(`「${name}」${reason}，没做完。`, `"${name}" ${reason} and did not finish.`);
  const words = cutText(last, LONGEST_LAST_WORDS);
  return [
    ended,
    failure && mt(`原因：${failure}`, `The reason: ${failure}`),
    words && mt(`最后说的是：${words}`, `Its last words: ${words}`),
  ]
    .filter(Boolean)
    .join('\n');
}

/** With which a bot goes on after it has had answers: no limit begins anew, and whom it answers itself stays. */
export function chainAfterReplies(
  replies: readonly [HandoffChain, ...HandoffChain[]],
  own: HandoffChain | undefined,
): HandoffChain {
  const pairs: Record<string, number> = {};
  for (const chain of replies)
    for (const [pair, count] of Object.entries(chain.pairs)) pairs[pair] = Math.max(pairs[pair] ?? 0, count);
  const { from: _answered, ...chain } = replies[0];
  return {
    ...chain,
    hop: Math.max(...replies.map(({ hop }) => hop)),
    pairs,
    ...(own?.from && { from: own.from }),
  };
}
