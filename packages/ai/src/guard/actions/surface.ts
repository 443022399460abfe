// What all surfaces share on which agents click and type: a web page, a program's window, a phone.
import { tx } from '@lumivane/core/i18n';
import { isCommitLabel, isPayLabel, isSecurityLabel, type Meaning, meaningsOf } from '../../ui-labels/index.ts';
import { type Classification, IRREVERSIBLE_SENDING } from './action.ts';

/** What an element's labels say of a press on it, the gravest first. */
export function meaningOf(
  labels: readonly (string | undefined)[],
): 'payment' | 'security_setting' | 'commit' | undefined {
  if (labels.some(isPayLabel)) return 'payment';
  if (labels.some(isSecurityLabel)) return 'security_setting';
  return labels.some(isCommitLabel) ? 'commit' : undefined;
}

/** One text for all that tells an element apart. No fact can pass for two. */
export const fingerprint = (facts: readonly unknown[]): string =>
  facts.map((fact) => String(fact ?? '').replaceAll('|', '¦')).join('|');

/** Needs the owner each time, whatever was allowed before. */
export const onFloor = (effect: 'secret' | 'payment' | 'security_setting') =>
  ({ effect, risk: 'floor', ...IRREVERSIBLE_SENDING }) as const;

/** A call that can't be carried out as it stands. */
export const impossible = (effect: Classification['effect'], family: string, refusal: string): Classification => ({
  effect,
  risk: 'floor',
  family,
  refusal,
  ...IRREVERSIBLE_SENDING,
});

/** Why somebody is asked before a press. */
export type Reason =
  | 'pays'
  | 'orders'
  | 'beside-sum'
  | 'beside-price'
  | 'secures'
  | 'deletes'
  | 'sends'
  | 'acts'
  | 'agrees'
  | 'ends-form'
  | 'unclear'
  | 'other-site'
  | 'blind'
  | 'clipboard';

/** The gravest first. */
const BY_MEANING: readonly [Meaning, Reason][] = [
  ['pays', 'pays'],
  ['orders', 'orders'],
  ['secures', 'secures'],
  ['deletes', 'deletes'],
  ['sends', 'sends'],
  ['acts', 'acts'],
  ['yes', 'agrees'],
];

/** The sentence on a card. */
export function reasonText(reason: Reason): string {
  const texts: Record<Reason, () => string> = {
    pays: () => tx('这会付钱。'),
    orders: () => tx('这会下单或预订。'),
    'beside-sum': () => tx('旁边写着要付多少钱，按下去可能就付了。'),
    'beside-price': () => tx('旁边有价格，按下去可能就买了。'),
    secures: () => tx('这关系到谁能进你的账号。'),
    deletes: () => tx('这会删除、取消或退出什么，可能找不回来。'),
    sends: () => tx('这会把内容发出去。'),
    acts: () => tx('这会以你的名义开始、停止、更改或同意什么。'),
    agrees: () => tx('这是在回答「是」。'),
    'ends-form': () => tx('填好的内容可能就此交出去。'),
    unclear: () => tx('按钮没有说清它做什么，而这里的事可能收不回来。'),
    'other-site': () => tx('内容会交给另一个网站。'),
    blind: () => tx('看不出会按到什么。'),
    clipboard: () => tx('这会动到剪贴板。'),
  };
  return texts[reason]();
}

/** Why somebody is asked before a press that is called so. */
export function reasonOfLabels(labels: readonly (string | undefined)[]): Reason | undefined {
  const said = new Set(labels.flatMap((label) => [...meaningsOf(label)]));
  return BY_MEANING.find(([meaning]) => said.has(meaning))?.[1];
}

/** What a press is judged to be for this reason. */
export const effectOf = (reason: Reason): 'payment' | 'security_setting' | 'commit' =>
  /^(?:pays|orders|beside-sum|beside-price)$/.test(reason)
    ? 'payment'
    : reason === 'secures'
      ? 'security_setting'
      : 'commit';
