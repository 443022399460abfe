/*
 * Swaps lassoed handwriting for a text box holding what the platform's reader makes of the
 * strokes' picture. The target is looked up twice: before the reading, to check that it takes text
 * and to mark the part as busy, and after it, because the page may have closed meanwhile.
 */
import { noSeeingModel } from '@lumivane/core/failures';
import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { inkTargets, strokesToText } from './targets.ts';

export interface Recognition {
  target?: string;
  /** A PNG picture of the strokes, in base 64. */
  image?: string;
  ids?: string[];
  x?: number;
  y?: number;
  w?: number;
  h?: number;
  error?: string;
}

/** Has encircled handwriting read, and puts a text box in its place. */
export async function recognizeLasso({ target: id, image, ids, error, ...place }: Recognition): Promise<void> {
  const { showToast, platform } = useAppStore.getState();
  if (error || !id || !image || !ids?.length) return showToast(error || tx('圈里没有手写'));
  const asked = inkTargets.get(id);
  if (!asked?.textBase) return showToast(tx('这里放不了文本框：页面、笔记本、画布上的手写才能转文字'));
  const box: PageRect = [place.x ?? 0, place.y ?? 0, place.w ?? 0, place.h ?? 0];
  asked.busy(box);
  showToast(tx('正在识别手写…'));
  try {
    if (!platform?.ai) throw noSeeingModel();
    const text = String((await platform.ai.ocr(image)) ?? '').trim();
    if (!text) return showToast(tx('没认出字'));
    // Where the id has gone, another target that still holds one of the strokes takes the text
    // instead.
    const target =
      inkTargets.get(id) ??
      [...inkTargets.values()].find(({ content }) => content.ink.some((stroke) => ids.includes(stroke.id)));
    if (target?.textBase) strokesToText(target, ids, box, text);
    else showToast(tx('手写所在的页面已经关掉了，没放文本框'));
  } catch (failure) {
    showToast(cleanErrorText(failure));
  } finally {
    // Ends the mark on the target that got it, after failures and the early return for empty text
    // too.
    asked.busy(null);
  }
}
