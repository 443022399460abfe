/*
 * Picks the short label for a closed card from its kind, status and choice. Expiry and
 * cancellation are handled first and hold for any kind; after that, the last return of most cases
 * also catches values that are not named.
 */
import type { BotChatCard } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';

type Closed = BotChatCard & { choice?: string; decidedBy?: string };

/** How a card was closed, in a word. */
export function closedCardStatus(card: Closed): string {
  const { kind, status, choice } = card;
  // A card with the choice 'always' keeps that label even when its status is 'expired'.
  if (status === 'expired') return choice === 'always' ? tx('已总是允许') : tx('已过期');
  if (status === 'cancelled') return kind === 'approval' ? tx('已取消') : tx('已作废');
  switch (kind) {
    case 'approval':
      if (status === 'denied') return tx('已拒绝');
      if (choice === 'chat') return tx('已允许这段对话');
      // A `ruleId` counts as "always" unless a rule made the decision. With `decidedBy` 'rule' and
      // no choice, the card reads as simply allowed.
      if (choice === 'always' || (card.ruleId && card.decidedBy !== 'rule')) return tx('已总是允许');
      return choice === 'once' ? tx('已允许一次') : tx('已允许');
    case 'question':
      return status === 'denied' ? tx('已拒绝') : tx('已回答');
    case 'bot-update':
    case 'skill-proposal':
      if (choice === 'apply') return tx('已应用');
      return choice === 'dismiss' ? tx('没用') : tx('已回答');
    case 'routine-proposal':
      if (choice === 'create' || choice === 'create-test') return tx('已创建');
      return choice === 'skip' ? tx('没用') : tx('已回答');
    case 'budget':
      return status === 'extended' ? tx('已继续') : tx('已停止');
    case 'uncertain':
      return status === 'checked' ? tx('已继续') : tx('已放弃');
    case 'computer':
      return status === 'skipped' ? tx('已跳过') : tx('已完成');
    case 'secret':
      // A status outside these three reads as done.
      return { filled: tx('已填好'), failed: tx('没填进去'), skipped: tx('已跳过') }[status] ?? tx('已完成');
    case 'draft':
      return status === 'sent' ? tx('已发送') : tx('已丢弃');
    // Kinds without a case of their own, such as 'page', end here.
    default:
      return tx('已回答');
  }
}
