import type { PageMessage } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { spaceCjk } from '@lumivane/core/math';
import { isAtOrBelow } from '@lumivane/core/text';
import type { TranslationItem, TranslationResult } from '../../text/translation/index.ts';

const MOST_ITEMS = 20;
const LONGEST = 8000;
const GAPS = { hover: 250, sub: 1000 };
/** Their subtitles come line by line, and can't be asked for ahead. */
const UNPACED_SITES = ['youtube.com', 'bilibili.com', 'vimeo.com'];
/** Characters that pages may have translated while the user touches nothing: about the subtitles of a long film. */
export const ALLOWANCE = 100_000;

/** A page, as far as its requests need to know it. */
export interface AskingPage {
  url: string;
  /** Translation is switched on for it. */
  on: boolean;
  /** What the settings allow besides. */
  hover: boolean;
  sub: boolean;
  translate(items: TranslationItem[], subtitles: boolean): Promise<TranslationResult[]>;
  fill(results: TranslationResult[]): void;
}

function usableItems(items: unknown): TranslationItem[] {
  const isText = (text: unknown): text is string => typeof text === 'string' && text.length <= LONGEST;
  return (Array.isArray(items) ? items : [])
    .filter(isRecord)
    .flatMap(({ id, text, plain }) =>
      typeof id === 'string' && isText(text) && (plain === undefined || isText(plain)) ? [{ id, text, plain }] : [],
    )
    .slice(0, MOST_ITEMS);
}

/** `userActs` resolves at the user's next input, so that a page which keeps writing can't spend without end. */
export function createPageRequests(userActs: () => Promise<void>) {
  const slots = { hover: 0, sub: 0 };
  let spent = 0;
  let refill: Promise<void> | undefined;

  function slotFor(kind: keyof typeof GAPS): Promise<void> {
    slots[kind] = Math.max(Date.now(), slots[kind] + GAPS[kind]);
    return new Promise((resolve) => setTimeout(resolve, slots[kind] - Date.now()));
  }

  async function spend(characters: number): Promise<void> {
    while (spent >= ALLOWANCE) await refill;
    spent += characters;
    refill ??= userActs().then(() => {
      spent = 0;
      refill = undefined;
    });
  }

  return async function onPageTranslateRequest(page: AskingPage, message: PageMessage): Promise<void> {
    const address = URL.parse(page.url);
    const isHover = message.hover === true && page.hover;
    const isSubtitle = message.sub === true && page.sub && /^https?:$/.test(address?.protocol ?? '');
    const items = usableItems(message.items);
    if (items.length === 0 || !(page.on || isHover || isSubtitle)) return;
    const isUnpaced = isSubtitle && UNPACED_SITES.some((site) => isAtOrBelow(address!.hostname, site));
    if (!page.on && !isUnpaced) await slotFor(isSubtitle ? 'sub' : 'hover');
    await spend(items.reduce((sum, { text }) => sum + text.length, 0));
    const results = await page.translate(items, message.sub === true);
    page.fill(results.map((result) => ({ ...result, text: result.text && spaceCjk(result.text) })));
  };
}
