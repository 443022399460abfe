/*
 * Links the cards of a set with the passages they came from on a live web page. One hook sends the
 * marks for the page that is shown and opens a card when its mark is reported. The other follows
 * the application's navigation target, loading another page first where needed. A wanted passage
 * waits in the reading's store until a document is ready to receive it.
 */
import type { PageMark } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { type NavTarget, useAppStore, useKeptSet } from '../../frame/app/index.ts';
import { COLOR_NAMES } from '../../kit/appearance/index.ts';
import { pdfToCard } from '../../library/reading/index.ts';
import { sourceAnchors } from '../../library/reading-tools/index.ts';
import { isWebAddress } from '../addresses/index.ts';
import { say } from '../controls/index.ts';
import { tellPage } from '../translation/index.ts';
import type { WebReading, WebReadingState } from './web-reading.ts';

/**
 * The colour is resolved here because the page is another document, without the application's
 * variables. Unknown names fall back to the first colour.
 */
function tintOf(color: string | undefined): string {
  const name = COLOR_NAMES.find((other) => other === color) ?? COLOR_NAMES[0];
  return `color-mix(in srgb, ${getComputedStyle(document.body).getPropertyValue(`--c-${name}`)} 38%, transparent)`;
}

function marksOf({ set, path, shows }: WebReading): PageMark[] {
  const cards = useAppStore.getState().vault?.allCards() ?? [];
  return sourceAnchors(cards, set, path).flatMap(({ card, color, anchor }) => {
    // Anchors need a quote to be marked, and must belong to the page that shows now.
    if (anchor.type !== 'doc' || typeof anchor.quote !== 'string' || !shows(anchor)) return [];
    return { card, color: tintOf(color), start: anchor.start, end: anchor.end, quote: anchor.quote };
  });
}

/** Marks what the set's cards were made from, and leads from a mark to its card. */
export function useMarks(reading: WebReading): void {
  const rev = useAppStore((app) => app.rev);
  const documents = useStore(reading.store, (state) => state.documents);
  const url = useStore(reading.page.store, (state) => state.url);
  useKeptSet(reading.set);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cards change with `rev`, the page with the others
  useEffect(() => {
    // Before the first document nothing can take the marks. Each new document raises the count, so
    // the effect runs again and sends them anew.
    if (documents === 0) return;
    const marks = marksOf(reading);
    tellPage(reading.page, { mark: marks });
    return reading.onMessage(({ card }) => {
      if (card && pdfToCard() && marks.some((mark) => mark.card === card)) useAppStore.getState().focusCard(card);
    });
  }, [reading, rev, documents, url]);
}

/**
 * Gives null when the target belongs to another set or source. A source target carries just its
 * words, so its offsets are 0.
 */
function passageOf({ set, path }: WebReading, target: NavTarget): WebReadingState['sought'] {
  const { vault, set: openSet } = useAppStore.getState();
  if ('source' in target)
    return target.source === path && openSet === set && target.quote ? { start: 0, end: 0, quote: target.quote } : null;
  const card = vault?.card(target.card);
  return card?.set === set && card.source === path && card.anchor?.type === 'doc' ? card.anchor : null;
}

/** The last target that was acted on: coming back to a page later goes to where it was left. */
let followed = 0;

/** Shows the passages that the application asks for, also on other pages than the one that is open. */
export function useJumps(reading: WebReading): void {
  const { page, store, address } = reading;
  const target = useAppStore((app) => app.navTarget);

  useEffect(() => {
    // Clears the wish once told, so that the next document does not jump again.
    const reveal = () => {
      const { sought } = store.getState();
      if (sought) tellPage(page, { reveal: sought });
      store.setState({ sought: null });
    };
    const sought = target && target.nonce !== followed && passageOf(reading, target);
    if (sought) {
      followed = target.nonce;
      // Stored before loading, since the `ready` message looks for it there.
      store.setState({ sought });
      // A passage on another page loads that page and is revealed on `ready`. On the right page it
      // is revealed at once if a document is there; otherwise it also waits for `ready`.
      if (!reading.shows(sought)) void page.load(isWebAddress(sought.url) ? sought.url : address);
      else if (store.getState().documents > 0) reveal();
    }
    return reading.onMessage(({ ready, missing }) => {
      if (ready) reveal();
      if (missing) say(tx('网页里找不到这段原文了，它可能改过'));
    });
  }, [reading, page, store, address, target]);
}
