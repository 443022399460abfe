import type { ElementInfo, FocusRaw } from './types.ts';

const RISKY_CHINESE = `提交 发送 發送 送出 发布 發布 发表 發表 付款 支付 购买 購買 下单 下單 结算 結算 结账 結帳 订购 訂購 预订 預訂 订阅 訂閱
  转账 轉帳 汇款 匯款 充值 提现 捐款 打赏 删除 刪除 移除 清空 注销 註銷 退订 取消订单 确认 確認 授权 授權`;
const RISKY_ENGLISH = `submit send post publish tweet pay paypal buy purchase checkout check.out order.now
  (?:place|complete|cancel).{0,8}order (?:make|complete|authori[sz]e).{0,8}payment book.now reserve subscribe unsubscribe donate
  transfer withdraw delete remove erase deactivate confirm authori[sz]e`;
const anyOf = (words: string) => words.split(/\s+/).join('|');

/** Names of steps that look irreversible. */
export const RISKY = new RegExp(`${anyOf(RISKY_CHINESE)}|\\b(?:${anyOf(RISKY_ENGLISH)})\\b`, 'i');

/** The source of a pattern for the lower-cased names and labels of password, verification code and card fields. */
export const SECRET_FIELD = anyOf(`password passwd passcode passphrase one-time-code cc-(?:number|csc|exp)
  (?:^|[^a-z])(?:pwd?|pass|pin|t?otp|2fa|mfa|cv[vc]2?|csc)(?![a-z]) card.?(?:number|num|no(?![a-z])) credit.?card captcha
  (?:verification|verify|security|sms|auth|authentication|one.time|recovery).?code
  密码 密碼 口令 验证码 驗證碼 校验码 动态码 安全码 安全碼 卡号 卡號`);

const looksRisky = (...names: (string | undefined)[]) => names.some((name) => RISKY.test(name ?? ''));

/** What is pressed in another site's frame cannot be known. */
export const isRiskyClick = ({ name, words, submit, post, opaque }: Partial<ElementInfo>): boolean =>
  looksRisky(name, words) || Boolean((submit && post) || opaque);

/** Enter in a field presses its form's button. */
export const isRiskyEnter = ({ name, post, defaultButton }: Partial<ElementInfo>): boolean =>
  Boolean(post) || looksRisky(name, defaultButton);

/** Enter or Space on a button or link is a click on it. */
export function isRiskyPress(key: string, focus: FocusRaw): boolean {
  if (key !== 'Enter' && key !== 'Space') return false;
  return (key === 'Enter' && isRiskyEnter(focus)) || (!focus.editable && isRiskyClick(focus));
}
