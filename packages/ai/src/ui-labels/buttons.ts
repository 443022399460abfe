// Single words that mean something only on a button.
import { either, exactly, normLabel, withoutBrackets } from './words.ts';

/**
 * The last entry allows any words before the verb, as in "Kommentar posten".
 */
const REPLY = exactly(
  either(`
    reply, antworten, posten, responder, répondre, repondre, virer, ответить, перевести, 返信, 返信する, 답장, 답장하기, 回复, 回覆
    comment, tweet, postar, postear, poster, comentar, commenter, kommentieren, комментировать, コメントする, ポストする, ポスト, 등록
    댓글\\s*등록, 评论, 发帖, 留言, 張貼, 發文, .* posten`),
);
const ORDER = exactly(
  either('order, pedir, pedir ahora, pedir ya, encomendar, encomendar agora, encomendar já, encomendar ja, 주문'),
);

/**
 * A missing or empty label is false before any normalising; brackets are taken off after it.
 */
export const isReplyWord = (label?: string): boolean => Boolean(label) && REPLY.test(withoutBrackets(normLabel(label)));
export const isOrderWord = (label?: string): boolean => Boolean(label) && ORDER.test(withoutBrackets(normLabel(label)));
/**
 * Anchored at both ends, so "清除缓存" does not count.
 */
export const isClearWord = (label?: string): boolean => /^(?:清除|지우기)$/.test(normLabel(label));
