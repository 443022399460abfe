/*
 * Brings the reader to where a navigation target points: a card's anchor, a quote or a bare
 * section. The hook runs the jump again when the target, the reading or the document changes, and
 * the nonce kept at module level stops a target from being followed twice, even by another reader.
 * Places are found as character offsets first and become ranges once their section is shown; a
 * passage that was found is then scrolled to and flashed.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { type NavTarget, useAppStore } from '../../../frame/app/index.ts';
import { findPassageInDoc, findQuoteInDoc } from '../../quotes/index.ts';
import { flashRange } from './flash.ts';
import { findAnchor } from './highlights.ts';
import { imageAt } from './images.ts';
import { type DocReading, onceShown, sectionElement, sectionText, useDocState, useReading } from './reader.ts';
import { HEADING, isSheet, PLACE, scrollTo } from './scrolling.ts';

/** The last target that was acted on: coming back to a source later goes to where it was left. */
let followed = 0;

/** Follows a navigation target once. */
export function followJump(reading: DocReading, target: NavTarget): void {
  const { set, path, store } = reading;
  const { doc } = store.getState();
  // Without a document the nonce stays unspent, so the effect can try again when the document
  // arrives.
  if (!doc || target.nonce === followed) return;
  const { vault, set: openSet } = useAppStore.getState();
  const showText = (section: number, start: number, end: number) =>
    onceShown(reading, section, () => {
      const range = sectionText(reading, section)?.range(start, end);
      if (!range) return;
      scrollTo(reading, range, PLACE);
      flashRange(range);
    });

  if ('card' in target) {
    const card = vault?.card(target.card);
    // A card of another source yields no anchor, and its target is left for the reader of that
    // source.
    const anchor = card?.set === set && card.source === path ? card.anchor : undefined;
    if (anchor?.type !== 'doc') return;
    followed = target.nonce;
    const section = Number(anchor.section);
    onceShown(reading, section, () => {
      // An anchor without length means a picture: with start and end both 120, the image that has
      // 120 characters before it.
      const image = anchor.end <= anchor.start && imageAt(reading, section, anchor.start);
      if (image) {
        scrollTo(reading, image, HEADING);
        return;
      }
      const text = sectionText(reading, section);
      const place = text && anchor.end > anchor.start && findAnchor(text, anchor);
      const found = place ? { section, ...place } : findQuoteInDoc(doc, anchor.quote ?? '', section);
      if (found) showText(found.section, found.start, found.end);
      else if (text && (text.length === 0 || isSheet(reading, section)))
        scrollTo(reading, sectionElement(reading, section)!, HEADING);
      else if (text) {
        // The text is not empty here, so a start of 500 in 300 characters is clamped to 299.
        scrollTo(reading, text.range(Math.min(anchor.start, text.length - 1)), PLACE);
        if (anchor.quote && !target.isTold) useAppStore.getState().showToast(tx('文件改过了，里面找不到这段摘录'));
      }
    });
    return;
  }
  if (target.source !== path || openSet !== set) return;
  // A missing or non-numeric section becomes 0, and 3.7 becomes 3.
  const section = Math.trunc(Number(target.section)) || 0;
  followed = target.nonce;
  const { quote, near } = target;
  const found = quote && ((near && findPassageInDoc(doc, quote, near)) || findQuoteInDoc(doc, quote, section));
  if (found) showText(found.section, found.start, found.end);
  else if (target.section !== undefined) {
    onceShown(reading, section, () => {
      const shown = sectionElement(reading, section);
      if (shown) scrollTo(reading, shown, HEADING);
    });
  }
}

/** Keeps this reader at the places that the application asks for. */
export function useJumps(): void {
  const reading = useReading();
  const doc = useDocState((state) => state.doc);
  const target = useAppStore((app) => app.navTarget);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a target waits for the document
  useEffect(() => {
    if (target) followJump(reading, target);
  }, [reading, target, doc]);
}
