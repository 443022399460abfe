/*
 * Turns a reading of the screen into text for the model. phoneUiText gives the whole,
 * phoneSnapDiff only what changed, and both build on the header and on one line per element. The
 * diff compares finished lines, refs included, so it is useful only if renumberRefs has first kept
 * the refs steady between the readings. isBlindScreen tells when the controls say too little to
 * work from.
 */
import { mt } from '@lumivane/core/i18n';
import type { PhoneEl, PhoneSnap } from '../native.ts';
import {
  areaOf,
  type Bounds,
  ELEMENT_FLAGS,
  hasFlag,
  holdsElement,
  inBrackets,
  isActionable,
  labelOf,
  nameOf,
  onOneLine,
  type PhoneFlag,
  type ScreenSize,
  scaledPoint,
} from './elements.ts';

/** The most elements whose lines one text shows. */
export const MAX_LISTED_ELEMENTS = 300;
const FEWEST_READABLE = 4;
/**
 * Matched anywhere in the class name, whatever the case.
 */
const PAINTED = /SurfaceView|TextureView|GLSurface|Unity|Flutter|Canvas|WebView|Cocos|Godot|Unreal/i;

const FLAGS = Object.keys(ELEMENT_FLAGS) as PhoneFlag[];

/**
 * Parts that don't apply come out falsy and are filtered away before joining. The app's name
 * appears only together with its package.
 */
export function phoneScreenHeader({ app, gen, ime, frame }: PhoneSnap, appName?: string): string {
  const named = app && appName ? mt(`${appName}（${app}）`, `${appName} (${app})`) : app;
  return [
    mt('后台屏', 'Background screen'),
    named || mt('没有 App', 'no app'),
    `snapshot_id ${gen}`,
    ime && mt('键盘开着', 'keyboard open'),
    frame === 'black' && mt('画面拿不到（黑屏）', 'no picture (black screen)'),
    frame === 'stale' && mt('画面还没出来', 'picture not ready yet'),
  ]
    .filter(Boolean)
    .join(' · ');
}

export const noPictureHint = (bot = false): string =>
  mt(
    '画面拿不到：可能是防截屏页面，或后台屏睡着了。按控件操作；控件也读不到就',
    'No picture can be taken: this may be a screen that blocks screenshots, or the background screen is asleep. Act on the controls; if the controls cannot be read either, ',
  ) +
  (bot
    ? mt('在结果里写清卡在哪，请主人处理', 'say in your result where you are stuck and ask your owner to handle it')
    : mt(' phone_hand_over 请用户处理', 'use phone_hand_over to have the user handle it'));

/**
 * With a screen of 1080 by 2400, bounds 0,600,1080,1800 become "0,250,999,749". Without a size
 * they stay in pixels.
 */
function boundsText([left, top, right, bottom]: Bounds, screen?: ScreenSize): string {
  if (!screen) return [left, top, right, bottom].join();
  return [...scaledPoint([left, top], screen), ...scaledPoint([right, bottom], screen)].join();
}

function elementLine(element: PhoneEl, screen?: ScreenSize): string {
  const { i, cls, text, desc, id, b } = element;
  const label = labelOf(element);
  // Plain text gets a bullet and no ref, and without a label an empty line that phoneElementLines
  // drops. Password elements keep their ref even if nothing else makes them actionable.
  if (!isActionable(element) && !hasFlag(element, 'p')) return label && `· ${onOneLine(label)}`;
  const flags = FLAGS.filter((flag) => hasFlag(element, flag)).map((flag) => ELEMENT_FLAGS[flag]);
  return [
    `e${i}`,
    cls,
    label ? inBrackets(label) : id && `#${id}`,
    flags.length > 0 && `[${flags.join(', ')}]`,
    text && desc && text !== desc && `(${onOneLine(desc).slice(0, 80)})`,
    hasFlag(element, 's') && `@${boundsText(b, screen)}`,
  ]
    .filter(Boolean)
    .join(' ');
}

export const phoneElementLines = (elements: readonly PhoneEl[], screen?: ScreenSize): string[] =>
  elements.map((element) => elementLine(element, screen)).filter(Boolean);

/** A reading as the model gets it. */
export function phoneUiText(snap: PhoneSnap, appName?: string, screen?: ScreenSize, bot = false): string {
  const { elements, frame } = snap;
  const lines = [phoneScreenHeader(snap, appName)];
  if (elements.length === 0)
    lines.push(
      frame === 'black'
        ? mt(
            '（读不到界面：可能还在加载，等一下再读）',
            '(No UI could be read: it may still be loading, so read again shortly)',
          )
        : mt(
            '（读不到界面：可能还在加载，等一下再读；或者这个界面读不出，用 phone_screenshot 看）',
            '(No UI could be read: it may still be loading, so read again shortly; or this screen cannot be read, so look with phone_screenshot)',
          ),
    );
  // The limit counts elements before empty lines are dropped, so fewer lines than that may appear.
  // The rest below is counted in elements too.
  lines.push(...phoneElementLines(elements.slice(0, MAX_LISTED_ELEMENTS), screen));
  const rest = elements.length - MAX_LISTED_ELEMENTS;
  if (rest > 0)
    lines.push(mt(`…还有 ${rest} 个没列出（滚动后重新读）`, `…${rest} more not listed (scroll, then read again)`));
  if (frame === 'black') lines.push(noPictureHint(bot));
  return lines.join('\n');
}

/** Only what has changed since a reading; null when the whole says it better. */
export function phoneSnapDiff(
  previous: PhoneSnap | null | undefined,
  next: PhoneSnap,
  appName?: string,
  screen?: ScreenSize,
): string | null {
  // Another app, or a reading without elements, makes a comparison pointless.
  if (!previous?.app || previous.app !== next.app || next.elements.length === 0) return null;
  // Both sides need the same `screen`, or the bounds of scrollable elements would differ in every
  // line.
  const before = phoneElementLines(previous.elements, screen);
  const after = phoneElementLines(next.elements, screen);
  const [known, standing] = [new Set(before), new Set(after)];
  const added = after.filter((line) => !known.has(line));
  const gone = before.filter((line) => !standing.has(line));
  // Up to 10 changed lines always pass, beyond that up to half of the new ones: 30 of 60 still
  // give a diff, 31 don't. A changed element counts twice, as gone and as added.
  if (added.length + gone.length > Math.max(10, after.length / 2)) return null;
  const same = after.length - added.length;
  const note = mt(
    `（只列变化：相对 snapshot ${previous.gen}，其余 ${same} 行和那一屏一样，编号照旧）`,
    ` (changes only, relative to snapshot ${previous.gen}: the other ${same} lines are as there, refs unchanged)`,
  );
  const lines = [phoneScreenHeader(next, appName) + note];
  if (added.length + gone.length === 0) lines.push(mt('（元素没有变化）', '(no element changed)'));
  if (added.length > 0) lines.push(mt('新出现 / 变了：', 'New or changed:'), ...added);
  if (gone.length > 0) lines.push(mt('不见了：', 'Gone:'), ...gone);
  return lines.join('\n');
}

/**
 * What one reading leaves for the next, so that a ref keeps its meaning. It is replaced with each
 * reading, not updated in place.
 */
export interface RefTable {
  /** Ref numbers by what tells elements apart. */
  refs: ReadonlyMap<string, number>;
  /**
   * The next unused number. It only grows, so the ref of a vanished element isn't given to
   * another.
   */
  next: number;
  /** The phone's own index by ref number. */
  indexes: ReadonlyMap<number, number>;
}
export const NO_REFS: RefTable = { refs: new Map(), next: 0, indexes: new Map() };

/** Gives elements that stayed where they were the refs that they had. */
export function renumberRefs(table: RefTable, snap: PhoneSnap): { snap: PhoneSnap; table: RefTable } {
  // The snap must still carry the phone's own indexes, because these are stored in `indexes` to
  // lead back from a ref. Only elements of this reading are kept: one that is missing once comes
  // back with a new number.
  const refs = new Map<string, number>();
  const indexes = new Map<number, number>();
  const counts = new Map<string, number>();
  let { next } = table;
  const elements = snap.elements.map((element) => {
    // Bounds are part of the identity, so an element that moved gets a new ref.
    const kind = [element.cls, nameOf(element), element.id, element.b.join(), hasFlag(element, 'o') ? 'o' : ''].join(
      '|',
    );
    // Elements alike in everything are told apart by order: the first ends in "#1", the second in
    // "#2".
    const count = (counts.get(kind) ?? 0) + 1;
    counts.set(kind, count);
    const key = `${kind}#${count}`;
    const known = table.refs.get(key);
    // A number already given out in this reading isn't given twice.
    const ref = known === undefined || indexes.has(known) ? next++ : known;
    refs.set(key, ref);
    indexes.set(ref, element.i);
    return { ...element, i: ref };
  });
  return { snap: { ...snap, elements }, table: { refs, next, indexes } };
}

/** Its controls say (almost) nothing: a game, a page that is painted, a picture. */
export function isBlindScreen({ app, elements }: PhoneSnap, screen?: ScreenSize): boolean {
  // Without an app there is nothing to be blind to.
  if (!app) return false;
  // Recognised text is left out, as it comes from the picture and not from the controls.
  const controls = elements.filter((element) => !hasFlag(element, 'o'));
  const readable = controls.filter(labelOf);
  if (readable.length < FEWEST_READABLE) return true;
  if (!screen) return false;
  // Enough labels around a painted area don't help inside it. One that fills at least half the
  // screen, such as 1080 by 1200 on 1080 by 2400, makes it blind if it holds fewer than four
  // readable controls.
  return controls.some(
    (element) =>
      PAINTED.test(element.cls ?? '') &&
      areaOf(element) >= (screen.width * screen.height) / 2 &&
      readable.filter((other) => holdsElement(element, other)).length < FEWEST_READABLE,
  );
}

const twoDigits = (value: number) => String(value).padStart(2, '0');

/**
 * Uses the local time zone of the machine that runs this, not the phone's.
 */
export function nowLine(now = new Date()): string {
  const date = [now.getFullYear(), twoDigits(now.getMonth() + 1), twoDigits(now.getDate())].join('-');
  const time = `${twoDigits(now.getHours())}:${twoDigits(now.getMinutes())}`;
  // getDay() counts from Sunday as 0. Wednesday is 3, so the English names are cut from position
  // 9: "Wed".
  const [zh, en] = [`周${'日一二三四五六'[now.getDay()]}`, 'SunMonTueWedThuFriSat'.slice(now.getDay() * 3).slice(0, 3)];
  return mt(`现在 ${date} ${zh} ${time}`, `Now ${date} ${en} ${time}`);
}
