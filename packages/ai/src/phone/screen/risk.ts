// What a step would do, judged by all that the screen says where it lands.
import { mt } from '@lumivane/core/i18n';
import { isChatApp } from '../../desktop/index.ts';
import {
  AMOUNT,
  either,
  exactly,
  isCommitLabel,
  isConfirmLabel,
  isHarmlessLabel,
  isMessageLabel,
  isOkLabel,
  isPayLabel,
  isSecretLabel,
  isSecurityLabel,
  normLabel,
  showsSum,
} from '../../ui-labels/index.ts';
import type { PhoneEl, PhonePoint, PhoneStep } from '../native.ts';
import {
  areaOf,
  centreOf,
  hasFlag,
  holdsElement,
  holdsPoint,
  isPressable,
  labelOf,
  nameOf,
  onOneLine,
} from './elements.ts';
import { textTarget } from './find.ts';

export interface PhoneRisk {
  risk: 'normal' | 'risky';
  pay?: true;
  security?: true;
  words?: string;
}

const CHAT_PACKAGES = [
  'com.tencent.mm',
  'com.tencent.mobileqq',
  'com.tencent.tim',
  'com.tencent.wework',
  'org.telegram.',
  'org.thunderdog.challegram',
  'com.whatsapp',
  'jp.naver.line',
  'com.facebook.orca',
  'com.facebook.katana',
  'com.instagram.android',
  'com.discord',
  'com.Slack',
  'com.ss.android.lark',
  'com.alibaba.android.rimet',
  'com.kakao.talk',
  'com.viber.',
  'org.thoughtcrime.securesms',
  'com.google.android.apps.messaging',
  'com.samsung.android.messaging',
  'com.android.mms',
  'com.google.android.gm',
  'com.microsoft.teams',
  'com.skype.',
  'us.zoom.videomeetings',
  'com.snapchat.android',
  'com.twitter.android',
  'com.sina.weibo',
  'com.xingin.xhs',
  'com.ss.android.ugc.aweme',
].map((name) => name.toLowerCase());

export const isChatPhoneApp = (pkg = '', appName = ''): boolean =>
  CHAT_PACKAGES.some((start) => pkg.toLowerCase().startsWith(start)) || isChatApp(appName);

const SEARCH = /search|搜索|搜尋|検索|검색|buscar|búsqueda|recherch|поиск|suche|pesquis/i;

/** What stands in a field is the user's or the model's own words, and says nothing about the field. */
export const isSearchField = ({ id, desc, text, label, cls, f }: PhoneEl): boolean =>
  SEARCH.test([id, desc, f?.includes('e') ? '' : text, label, cls].filter(Boolean).join(' '));

/** For words to somebody, in whatever app. */
const isMessageField = (element: PhoneEl) =>
  hasFlag(element, 'e') && !isSearchField(element) && [element.desc, element.label].some(isMessageLabel);

/** On the scale from 0 to 999. */
const SHORTEST_SWIPE = 40;

const CJK = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}';
const CJK_LETTER = new RegExp(`[${CJK}]`, 'gu');
const SPACED_CJK = new RegExp(`(?<=[${CJK}])\\s+(?=[${CJK}])`, 'gu');
const CURRENCY = /[¥￥$＄€£₩₽元円]|\d\s*원/;
const PRICE_TAG = /^\D{0,4}\d[\d.,\s]*\D{0,4}$/;

/** What goes on with whatever the page is about. */
const ONWARD = exactly(
  `(?:${either(`
    继续, 下一步, 完成, 同意, 同意并继续, 去完成, 滑动.*, 繼續, 完成, 同意並繼續, 続ける, 次へ, 進む, 完了, 同意する, 다음, 계속, 완료, 동의
    continue, next, proceed, done, agree, agree and continue, accept, go, finish, slide to .+, swipe to .+
    siguiente, continuar, listo, suivant, continuer, terminer, accepter, weiter, fortfahren, fertig, zustimmen
    далее, продолжить, готово, avançar, próximo, seguinte, concluir`)})(?:[^\\p{L}].*)?`,
);

/** Rather a sentence about such a thing than the name of a button. */
function looksLikeProse(text: string, mostCjk: number, mostWords: number): boolean {
  if (CURRENCY.test(text)) return false;
  const cjk = text.match(CJK_LETTER)?.length ?? 0;
  const words = text
    .replace(CJK_LETTER, ' ')
    .split(/\s+/)
    .filter((word) => /\p{L}/u.test(word)).length;
  const isSentence = /[，。！？；…!?;]|[,.]\s/.test(text) && (cjk >= 6 || words >= 4);
  return isSentence || cjk > mostCjk || words > mostWords;
}

/** Words for what is pressed, and how far they are a button's. */
interface Label {
  text: string;
  /** Recognised, or the model's own: blanks may be wrong. */
  loose?: boolean;
  /** Perhaps any text on the screen, so what reads like prose doesn't count. */
  anyText?: boolean;
  /** One of several texts, where a mere yes is more likely somebody's message. */
  among?: boolean;
}

function passes(label: Label, test: (text: string) => boolean, mostCjk: number, mostWords: number): boolean {
  const { text, loose, anyText } = label;
  if (anyText && looksLikeProse(text, mostCjk, mostWords)) return false;
  return [text, text.replace(SPACED_CJK, ''), ...(loose ? [text.replace(/\s+/g, '')] : [])].some(test);
}

function judge(labels: readonly Label[]): PhoneRisk {
  const words = [...new Set(labels.map(({ text }) => onOneLine(text)))].join(' / ');
  if (labels.some((label) => passes(label, isPayLabel, 12, 6))) return { risk: 'risky', pay: true, words };
  if (labels.some((label) => passes(label, isSecurityLabel, 8, 4))) return { risk: 'risky', security: true, words };
  const commits = labels.some((label) =>
    passes(label, (text) => isCommitLabel(text) && !(label.among && isOkLabel(text)), 8, 4),
  );
  return commits ? { risk: 'risky', words } : { risk: 'normal' };
}

/** What the screen shows besides the element of a step. */
export interface PhoneView {
  elements: readonly PhoneEl[];
  /** Where the step lands, in pixels; else in the middle of its element. */
  point?: PhonePoint | undefined;
  ime?: boolean | undefined;
}

function ownLabels(element: PhoneEl): Label[] {
  const recognised = hasFlag(element, 'o') ? { loose: true, anyText: true } : {};
  const { label = '' } = element;
  const words = [element.text, element.desc].filter((text) => text?.trim()) as string[];
  if (words.length === 0 && label.trim() && label.length <= 24) words.push(label);
  return words.map((text) => ({ text, ...recognised }));
}

/** An icon's name stands in a text beside or below it. */
function neighboursOf(icon: PhoneEl, elements: readonly PhoneEl[]): Label[] {
  const [left, top, right, bottom] = icon.b;
  const reach = Math.min(right - left, bottom - top) / 2;
  return elements
    .filter((element) => {
      const [l, t, r, b] = element.b;
      const isClose = l <= right + reach && r >= left - reach && t <= bottom + reach && b >= top;
      return isClose && element !== icon && !hasFlag(element, 'e', 's') && !isPressable(element);
    })
    .flatMap(ownLabels)
    .map((label) => ({ ...label, anyText: true, among: true }));
}

/** All that names what a press reaches: its own words, those inside it, and those of whatever lies over or under it. */
function pressedLabels(element: PhoneEl | null, { elements, point }: PhoneView): Label[] {
  const place = point ?? (element && centreOf(element));
  const labels = element ? ownLabels(element) : [];
  if (!place) return labels;
  const page = Math.max(0, ...elements.map(areaOf));
  const reached = elements
    .filter(
      (other) => isPressable(other) && !hasFlag(other, 'e') && holdsPoint(other, place) && areaOf(other) < page / 2,
    )
    .sort((one, other) => areaOf(one) - areaOf(other));
  labels.push(...reached.flatMap(ownLabels));
  const receiver = reached[0] ?? (element && isPressable(element) && areaOf(element) < page / 2 ? element : undefined);
  if (receiver) {
    const inside = elements
      .filter((other) => other !== receiver && holdsElement(receiver, other) && !isPressable(other))
      .flatMap(ownLabels);
    labels.push(...inside.map((label) => (inside.length > 1 ? { ...label, anyText: true, among: true } : label)));
  }
  const icon = receiver ?? element;
  if (labels.length === 0 && icon) {
    labels.push(...neighboursOf(icon, elements));
    const id = icon.id
      ?.split('/')
      .at(-1)
      ?.replace(/([a-z])([A-Z])/g, '$1 $2')
      .replace(/[_\W]+/g, ' ');
    if (id) labels.push({ text: id });
  }
  return labels;
}

const isPaymentPage = (elements: readonly PhoneEl[]) =>
  elements.some((element) =>
    ownLabels(element).some((label) => passes({ ...label, anyText: true }, isPayLabel, 12, 6)),
  ) && elements.some((element) => AMOUNT.test(labelOf(element)));

/** On a page that asks for money, what merely goes on may pay: a next step, a digit of the code, a thing without a name. */
function paysUnnamed(labels: readonly Label[], elements: readonly PhoneEl[]): boolean {
  if (labels.some(({ text, among }) => !among && AMOUNT.test(text) && PRICE_TAG.test(text))) return true;
  const goesOn = labels.some(({ text }) => ONWARD.test(normLabel(text)) || isOkLabel(text) || isConfirmLabel(text));
  const isDigit = labels.length === 1 && /^\d$/.test(labels[0]!.text.trim());
  if (!goesOn && !isDigit && labels.length > 0) {
    // Beside a sum a button pays that isn't known as harmless. A row of several texts is a thing that is bought.
    const isKnown = labels.some(({ text, among }) => among || isHarmlessLabel(text));
    return !isKnown && showsSum(elements.map(labelOf)) && isPaymentPage(elements);
  }
  if (isDigit && !elements.some((element) => hasFlag(element, 'p') || isSecretLabel(labelOf(element)))) return false;
  return isPaymentPage(elements);
}

const mayPay = (words: string): PhoneRisk => ({ risk: 'risky', pay: true, words });

function pressRisk(labels: readonly Label[], view: PhoneView, isChat: boolean): PhoneRisk {
  const risk = judge(labels);
  if (risk.pay) return risk;
  const words = labels.map(({ text }) => onOneLine(text)).join(' / ');
  if (paysUnnamed(labels, view.elements))
    return mayPay(words || mt('付款页上没有名字的按钮', 'An unnamed button on a payment page'));
  const isWriting = view.elements.some((field) => hasFlag(field, 'e') && Boolean(field.text) && !isSearchField(field));
  const isMessage = view.elements.some((field) => Boolean(field.text) && isMessageField(field));
  if (labels.length === 0 && ((isChat && (isWriting || view.ime)) || isMessage))
    return {
      risk: 'risky',
      words: mt('写消息时点没有名字的按钮（可能会发出去）', 'An unnamed button beside a message (may send)'),
    };
  return risk;
}

function enterRisk(field: PhoneEl | null, view: PhoneView, isChat: boolean): PhoneRisk {
  if (field && isSearchField(field)) return { risk: 'normal' };
  const focused = view.elements.find((element) => hasFlag(element, 'f') && !hasFlag(element, 'e'));
  if (focused && !field) {
    const risk = pressRisk(pressedLabels(focused, view), view, isChat);
    if (risk.risk === 'risky') return risk;
  }
  const writesIn = field ?? view.elements.find((element) => hasFlag(element, 'f') && hasFlag(element, 'e'));
  if (isChat || (writesIn && isMessageField(writesIn)))
    return { risk: 'risky', words: mt('写消息时按回车（可能会发出去）', 'Enter in a message (may send)') };
  // Elsewhere Enter does what a button of the same form would.
  const buttons = view.elements.filter((element) => isPressable(element) && !hasFlag(element, 'e', 'd'));
  const risks = buttons.map((button) => judge(pressedLabels(button, { elements: view.elements })));
  const submits = risks.filter(({ pay, words }) => pay || words?.split(' / ').some(isConfirmLabel));
  return submits.find(({ pay }) => pay) ?? submits[0] ?? { risk: 'normal' };
}

/** A swipe that goes nowhere touches like a tap. */
const isPress = ({ from, to }: PhoneStep) =>
  from && to ? Math.hypot(to[0] - from[0], to[1] - from[1]) < SHORTEST_SWIPE : false;

/**
 * What one step would do in an app, given the element that it means. With the `view` it is also judged by what lies inside,
 * over and beside that element, and by what the page is about.
 */
export function phoneStepRisk(
  step: PhoneStep,
  element: PhoneEl | null,
  pkg = '',
  appName = '',
  typeTarget: PhoneEl | null = null,
  view: PhoneView = { elements: [] },
): PhoneRisk {
  const isChat = isChatPhoneApp(pkg, appName);
  switch (step.action) {
    case 'tap':
    case 'long_press': {
      const labels = pressedLabels(element, view);
      const target = textTarget(step);
      if (target && !labels.some(({ text }) => text === target)) labels.push({ text: target, loose: true });
      return pressRisk(labels, view, isChat);
    }
    case 'swipe':
    case 'scroll': {
      if (step.action === 'swipe' && isPress(step)) return pressRisk(pressedLabels(element, view), view, isChat);
      // What has to be slid to pay or to delete says so.
      const labels =
        element && !hasFlag(element, 's') ? pressedLabels(element, view) : element ? ownLabels(element) : [];
      return judge(labels.map((label) => ({ ...label, anyText: true, among: true })));
    }
    case 'type': {
      if (element && hasFlag(element, 'p')) return { risk: 'risky', security: true, words: nameOf(element) };
      // The phone taps there first, and not everything that can be named is a field.
      const isField = element ? hasFlag(element, 'e') : !view.point;
      const risk = isField ? undefined : pressRisk(pressedLabels(element, view), view, false);
      if (risk?.risk === 'risky') return risk;
      return /[\r\n]\s*$/.test(step.text ?? '') ? enterRisk(element, view, isChat) : { risk: 'normal' };
    }
    case 'enter':
      return enterRisk(typeTarget, view, isChat);
    default:
      return { risk: 'normal' };
  }
}
