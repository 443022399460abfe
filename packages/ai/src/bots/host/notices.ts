/*
 * Decides whether something that happens to a bot reaches the owner as a notice, and shows it.
 * noticeOwner drops unwanted notices and holds back results that follow too closely, then shows
 * results and problems at once, while those that need the owner are gathered and shown as one.
 * Both delays rest on the Notices object that the host keeps between calls. cardTitle stands apart
 * from this path and turns a waiting card into one line of text.
 */
import { type BotChatCard, type BotId, DEFAULT_HOST_SETTINGS } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import type { BotNotice } from '../ports/index.ts';
import type { Engine, VaultState } from './engine.ts';

const NOTICE_MS = {
  /** The least time between two results of one bot. */
  resultEvery: 10 * 60_000,
  /** So long notices that need the owner are collected. */
  gather: 2000,
};

const switchOf = { 'needs-you': 'needsYou', result: 'result', problem: 'problem' } as const;

export interface Notices {
  /** The bot whose last result was told, and when. */
  results: Map<BotId, number>;
  gathering: BotNotice[];
}

export const createNotices = (): Notices => ({ results: new Map(), gathering: [] });

/**
 * The bot's own wish comes first, then the host's switch for the kind. A bot without a wish counts
 * as 'all'; with 'needs-you' its results and problems are dropped here, whatever the host allows.
 */
function isWanted(library: VaultState, { kind, botId = '', chatId }: BotNotice): boolean {
  const { clients, settings } = library.host;
  const wish = library.bots.get(botId)?.config?.notify ?? 'all';
  if (wish === 'off' || (wish === 'needs-you' && kind !== 'needs-you')) return false;
  const { notify } = settings ?? DEFAULT_HOST_SETTINGS;
  return notify[switchOf[kind]] && !(chatId && clients.isWatched(chatId));
}

/** Several notices that need the owner become one. */
function gathered(notices: BotNotice[]): BotNotice {
  const last = notices.at(-1)!;
  const bots = new Set(notices.map(({ botId }) => botId));
  if (notices.length === 1) return last;
  if (bots.size === 1) return { ...last, body: tx('{n} 件事等你', { n: notices.length }) };
  // The count is of bots, not notices: three notices from two bots say 2. No chatId is passed on,
  // since no single chat fits.
  return { kind: 'needs-you', botId: notices[0]!.botId, title: tx('{n} 个 Bot 需要你', { n: bots.size }) };
}

export function noticeOwner(library: VaultState, notice: BotNotice): void {
  const { ports, notices } = library.host;
  if (!isWanted(library, notice)) return;
  if (notice.kind === 'result' && notice.botId) {
    const now = ports.clock.now();
    const last = notices.results.get(notice.botId);
    // A clock that was set back must not silence a bot.
    if (last !== undefined && now >= last && now - last < NOTICE_MS.resultEvery) return;
    // Only a result that is shown moves the time. With results at minutes 0, 6 and 11, the second
    // is dropped and the third is shown, as 11 minutes have passed since the first.
    notices.results.set(notice.botId, now);
  }
  // push returns the new length, so only the first notice of a batch starts the timer, and later
  // ones join it without delaying it.
  if (notice.kind !== 'needs-you') ports.notify.show(notice);
  else if (notices.gathering.push(notice) === 1) ports.clock.after(NOTICE_MS.gather, () => showGathered(library.host));
}

function showGathered({ ports, notices }: Engine): void {
  const open = notices.gathering;
  // The list is replaced before anything is shown, so the next notice finds an empty one and
  // starts a timer of its own.
  notices.gathering = [];
  ports.notify.show(gathered(open));
}

function computerTitle(why: string, task: string): string {
  if (task.trim()) return task.trim();
  if (why === 'login') return tx('要你在它的屏幕上登录');
  if (why === 'captcha') return tx('要你在它的屏幕上过一下人机验证');
  return why === '2fa' ? tx('要你在它的屏幕上输入验证码') : tx('要你在它的屏幕上操作一下');
}

/** What a waiting card is about, in one line. */
export function cardTitle(card: BotChatCard): string {
  switch (card.kind) {
    case 'approval':
      return card.title;
    case 'question':
      if (card.from) return tx('连接器「{server}」有问题要问你', { server: card.from });
      return card.steps[0]?.text || tx('有问题要问你');
    case 'routine-proposal':
      return tx('提议例行任务：{name}', { name: card.draft.name });
    case 'bot-update':
      return tx('提议修改名片');
    case 'skill-proposal':
      return tx('提议存成技能：{name}', { name: card.name });
    case 'budget':
      return tx('花费到了上限');
    case 'uncertain':
      return tx('有一步不确定做成了没有');
    case 'computer':
      return computerTitle(card.why, card.task);
    case 'secret':
      return card.field
        ? tx('要你在 {site} 填「{field}」', { site: card.site, field: card.field })
        : tx('要你在 {site} 填一个框', { site: card.site });
    case 'draft':
      return card.to.length > 0
        ? tx('草稿等你发：给 {to}', { to: card.to.slice(0, 3).join(', ') })
        : tx('有一份草稿等你看');
    default:
      return '';
  }
}
