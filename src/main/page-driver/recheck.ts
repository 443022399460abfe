// Whether what is about to be touched is still what was approved.
import { changeAround } from '@lumivane/ai/guard';
import type { ElementInfo, FocusInfo, FocusRaw, LocateInfo } from '@lumivane/ai/page-scripts';
import { isSameText } from '@lumivane/ai/ui-labels';
import { mt } from '@lumivane/core/i18n';
import type { PageExpect } from './types.ts';

/** Nothing was done; the model should read the page again. */
export class PageChanged extends Error {
  override name = 'PageChanged';
}

/**
 * An element with no name is shown by its tag in lower case, so a nameless BUTTON reads as
 * "button" in the messages.
 */
export const displayName = ({ name, tag }: ElementInfo): string => name || tag.toLowerCase();

type Facts = Partial<ElementInfo & FocusInfo> & { url?: string };

/**
 * Addresses are compared up to the "#", so a jump within the page from /a#x to /a#y is no change.
 * A missing address counts as the empty text.
 */
const withoutFragment = (url = '') => url.split('#')[0];

/** Some buttons count down the time that is left to press them. */
const TEXTS: readonly (keyof Facts)[] = ['name', 'words', 'defaultButton'];

/**
 * Gives true at the first difference. Fields in `strictly` are compared with `!==`, so undefined
 * and false differ there, while `loosely` treats undefined, false and the empty text as the same.
 * `identity` and `url` count only when the approved side has them.
 */
function differs(want: Facts, now: Facts, strictly: (keyof Facts)[], loosely: (keyof Facts)[]): boolean {
  // Time since the approved state was taken, as the allowance for counting labels: a state 12,000
  // ms old gives 12. Without `around` there is no such time, and the allowance is 0.
  const seconds = want.around ? (Date.now() - want.around.at) / 1000 : 0;
  const isOther = (field: keyof Facts) =>
    TEXTS.includes(field)
      ? !isSameText(String(want[field] ?? ''), String(now[field] ?? ''), seconds, true)
      : (want[field] || '') !== (now[field] || '');
  return (
    strictly.some((field) => want[field] !== now[field]) ||
    [...loosely, 'defaultButton' as const].some(isOther) ||
    (['href', 'action'] as const).some((field) => withoutFragment(want[field]) !== withoutFragment(now[field])) ||
    (want.identity !== undefined && want.identity !== now.identity) ||
    (want.url !== undefined && withoutFragment(want.url) !== withoutFragment(now.url))
  );
}

/** Whether it still says what the model has read under its number. */
export function isAsRead({ name, words = '', read }: Partial<ElementInfo>): boolean {
  // An element with no record of a reading passes, so `checkRead` refuses only what was read and
  // has changed since.
  if (!read) return true;
  const seconds = (Date.now() - read.at) / 1000;
  return isSameText(read.name, name ?? '', seconds, true) && isSameText(read.words, words, seconds, true);
}

function checkAround(want: Facts, now: Facts): void {
  // Surroundings are compared only when both sides carry them; with either one missing, the check
  // passes.
  const change = want.around && now.around && changeAround(want.around, now.around);
  if (!change) return;
  throw new PageChanged(
    mt(
      `等同意的时候页面变了：${change}。什么也没按`,
      `The page changed while somebody was asked: ${change}. Nothing was pressed`,
    ),
  );
}

const isNow = (ref: number, now: ElementInfo) => {
  const name = displayName(now);
  return new PageChanged(
    mt(
      `页面变了：[${ref}] 现在是${now.role}「${name}」，和刚才看到的不一样。先 browser_read 拿新的编号再操作`,
      `The page changed: [${ref}] is now "${name}", not what it was a moment ago. Run browser_read first to get new refs`,
    ),
  );
};

export function checkRead(ref: number, now: ElementInfo): void {
  if (!isAsRead(now)) throw isNow(ref, now);
}

export function checkElement(ref: number, want: PageExpect['element'], now: ElementInfo, url: string): void {
  // Undefined means that no expectation was given, so nothing is checked. Null goes on and throws
  // below, since an element now stands where there was none.
  if (want === undefined) return;
  const strictly = ['submit', 'post', 'secret', 'tag', 'role'] as const;
  const loosely = [
    'name',
    'type',
    'editable',
    'inFrame',
    'opaque',
    ...(want?.words === undefined ? [] : ['words' as const]),
  ] as const;
  // The address is merged in because `differs` reads it as one more fact. This check comes before
  // the surroundings, so a changed element is reported as such.
  if (!want || differs(want, { ...now, url }, [...strictly], [...loosely])) throw isNow(ref, now);
  checkAround(want, now);
}

/**
 * Drops `type` and whatever is falsy in the rest, but keeps `editable` even when false. The last
 * three are made real booleans because `checkFocus` compares them strictly, where undefined and
 * false would differ. `submitPost` needs both `inForm` and `post`.
 */
export function focusInfo({ inForm, post, secret, inFrame, editable, type: _, ...rest }: FocusRaw): FocusInfo {
  return {
    ...Object.fromEntries(Object.entries(rest).filter(([, value]) => value)),
    ...(editable !== undefined && { editable }),
    submitPost: Boolean(inForm && post),
    secret: Boolean(secret),
    inFrame: Boolean(inFrame),
  };
}

export function checkFocus(want: PageExpect['focus'], now: FocusInfo, url: string): void {
  const loosely = ['name', 'tag', 'role', 'words', 'submit', 'editable'] as const;
  // Unlike `checkElement`, a missing expectation is refused here whether it is undefined or null.
  if (!want || differs(want, { ...now, url }, ['submitPost', 'secret', 'inFrame'], [...loosely]))
    throw new PageChanged(
      mt(
        '页面变了：焦点不在刚才那个地方了。先 browser_read 再按键',
        'The page changed: the focus is no longer where it was. Run browser_read before pressing keys',
      ),
    );
  checkAround(want, now);
}

export function checkCover(ref: number, { cover }: LocateInfo): void {
  if (!cover) return;
  throw new PageChanged(
    mt(
      `[${ref}] 被别的东西挡住了（最上面是「${cover}」）：先关掉挡着的（弹窗、横幅）或滚动一下，再 browser_read`,
      `[${ref}] is covered by something else (on top: "${cover}"): close what is covering it (a dialog or banner) or scroll, then browser_read`,
    ),
  );
}
