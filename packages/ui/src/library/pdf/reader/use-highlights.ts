/*
 * Turns the anchors of a set's cards into highlights by page for the document that is open now.
 * findPlaces resolves the anchors one after another and hands them over in portions, which
 * useCardHighlights gathers in a map by anchor key and joins to the cards again. useHighlights
 * then lays the temporary places and the area being marked over that result. The gathered places
 * belong to one opened document and count for nothing once another takes its place.
 */
import type { PdfAnchor } from '@lumivane/core/formats';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useAppStore, useKeptSet } from '../../../frame/app/index.ts';
import { type SourceAnchor, sourceAnchors } from '../../reading-tools/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { type CardHighlight, type HighlightsByPage, highlightsOf } from '../pages/highlights.ts';
import { anchorKey, currentAnchor } from '../quotes/current-place.ts';
import { type Reader, TEMPORARY, useReader, useReaderState } from '../state/reader.ts';

type PdfSourceAnchor = SourceAnchor & { anchor: PdfAnchor };
type Found = [key: string, place: PdfAnchor | null];
type Places = ReadonlyMap<string, PdfAnchor | null>;

const isPdf = (marked: SourceAnchor): marked is PdfSourceAnchor => marked.anchor.type === 'pdf';

/** Milliseconds of work after which the window has its turn and shows what was found. */
const SLICE = 30;

/** Looks where the marked words stand now, from the page being read outwards. */
async function findPlaces(
  { store, drawings }: Reader,
  opened: PdfDocument,
  anchors: readonly PdfSourceAnchor[],
  add: (found: Found[]) => void,
  signal: AbortSignal,
): Promise<void> {
  const { page, near } = store.getState();
  const away = ({ anchor }: PdfSourceAnchor) => Math.abs(anchor.page - page);
  // Anchor pages count from 1 and the near range from 0, so page 5 is compared as index 4.
  const isFar = ({ anchor }: PdfSourceAnchor) => anchor.page - 1 < near.first || anchor.page - 1 > near.last;
  let found: Found[] = [];
  let rested = performance.now();
  for (const marked of anchors.toSorted((one, other) => away(one) - away(other))) {
    // Places outside the near range wait for the drawings to have begun, so that this search does
    // not hold up the first pages.
    if (isFar(marked)) await drawings.begun;
    // A null is recorded too. It marks the anchor as looked for, so that a later run does not
    // search for it again.
    found.push([anchorKey(marked.anchor), await currentAnchor(opened, marked.anchor, marked.excerpt)]);
    if (signal.aborted) return;
    if (performance.now() - rested < SLICE) continue;
    add(found);
    found = [];
    // A timer ends the current task, which lets the browser paint and take input; awaiting a
    // settled promise would not.
    await new Promise((resolve) => setTimeout(resolve));
    rested = performance.now();
  }
  if (found.length > 0) add(found);
}

/** What the set's cards mark in this source as it is now. */
function useCardHighlights(): HighlightsByPage {
  const reader = useReader();
  const { set, path } = reader;
  const vault = useAppStore((app) => app.vault);
  const rev = useAppStore((app) => app.rev);
  useKeptSet(set);
  const opened = useReaderState((state) => state.opened);
  const [known, setKnown] = useState<{ opened: PdfDocument | null; places: Places }>({ opened, places: new Map() });
  // Results of a former document are ignored here at once, before the effect has found any new
  // ones.
  const places = known.opened === opened ? known.places : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the library's cards change with `rev`
  const anchors = useMemo(
    () => sourceAnchors(vault?.allCards() ?? [], set, path).filter(isPdf),
    [vault, rev, set, path],
  );
  // As an effect event it reads the latest places without being a dependency. Otherwise each
  // portion added would abort the search and start it anew.
  const unplaced = useEffectEvent(() => anchors.filter(({ anchor }) => !places?.has(anchorKey(anchor))));
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for new anchors
  useEffect(() => {
    if (!opened) return;
    const leaving = new AbortController();
    const add = (found: Found[]) =>
      setKnown((now) => ({ opened, places: new Map([...(now.opened === opened ? now.places : []), ...found]) }));
    void findPlaces(reader, opened, unplaced(), add, leaving.signal);
    return () => leaving.abort();
  }, [reader, opened, anchors]);

  return useMemo(
    () =>
      highlightsOf(
        anchors.flatMap((marked) => {
          // Undefined means not looked for yet and null means no place was found; either way the
          // card gets no highlight.
          const anchor = places?.get(anchorKey(marked.anchor));
          return anchor ? [{ ...marked, anchor }] : [];
        }),
      ),
    [anchors, places],
  );
}

/** What the set's cards mark in this source, and that together with what is marked only for now. */
export function useHighlights(): { cards: HighlightsByPage; highlights: HighlightsByPage } {
  const cards = useCardHighlights();
  const temporary = useReaderState((state) => state.temporary);
  const area = useReaderState((state) => state.areaPopup);
  const highlights = useMemo(() => {
    // Returning the same map spares the users of highlights a change when there is nothing to add.
    if (temporary.length === 0 && !area) return cards;
    const all = new Map(cards);
    // The copied map still shares its arrays with cards, so a page's list is replaced and not
    // pushed to.
    const add = (page: number, highlight: CardHighlight) => all.set(page, [...(all.get(page) ?? []), highlight]);
    for (const { page, rects } of temporary) add(page, { card: TEMPORARY, isArea: false, rects });
    for (const { page, rect } of area?.segments ?? [])
      add(page, { card: TEMPORARY, color: area?.color ?? 'blue', isArea: true, rects: [rect] });
    return all;
  }, [cards, temporary, area]);
  return { cards, highlights };
}
