/*
 * Shows the live page of a kept link inside a reader pane, under a toolbar and an optional find
 * bar. A reading holds the page, its store and its message channel; it is taken on mount and given
 * back on unmount, so it can outlive the component. News from the page, such as a selection or the
 * place of a picture, comes in through `reading.onMessage`, while orders go out through `tellPage`
 * and the page's own methods. Hooks add the marks, the jumps and the title to the same reading.
 */
import './web-source.css';
import type { GuestTarget } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { hasOpenLayer, type MenuItem } from '../../kit/controls/index.ts';
import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { AskButton, type ReaderProps, useSplitStore } from '../../library/reading/index.ts';
import { ExcerptChoices, ExcerptPopup, useSearchKey } from '../../library/reading-tools/index.ts';
import { WithWebLink } from '../../library/source-view/index.ts';
import { type GuestPage, GuestView } from '../guest/index.ts';
import { FindBar } from '../tab-view/index.ts';
import { tellPage, toggleTranslation } from '../translation/index.ts';
import { excerptPicture, excerptSelection, readSelection, type WebSelection } from './excerpts.ts';
import { useJumps, useMarks } from './marks.ts';
import { useTitle } from './title.ts';
import { WebToolbar } from './WebToolbar.tsx';
import { leaveReading, takeReading, type WebReading } from './web-reading.ts';

/** A kept link, read on the live page. */
export default function WebReader(props: ReaderProps) {
  // A changed address gets a fresh component, so the reading of the former link is not drawn under
  // the new one.
  return (
    <WithWebLink {...props}>{({ address }) => <LinkedPage key={address} {...props} address={address} />}</WithWebLink>
  );
}

function LinkedPage({ set, source: { path }, pane, address }: ReaderProps & { address: string }) {
  const [reading, setReading] = useState<WebReading>();
  useEffect(() => {
    // Taking a reading has side effects and needs a matching return, so it waits for the effect
    // instead of running during render. The cleanup gives back the very object that was taken.
    const taken = takeReading(set, path, address);
    setReading(taken);
    return () => leaveReading(taken);
  }, [set, path, address]);
  return reading && <Reading reading={reading} pane={pane} />;
}

function usePageKeys(page: GuestPage, pane: string | undefined): void {
  useEffect(() => {
    const commands = { 'web.translate': () => toggleTranslation(page), 'web.reload': () => page.reload() };
    const onKey = (event: KeyboardEvent) => {
      const [, run] = Object.entries(commands).find(([id]) => matchShortcut(event, id)) ?? [];
      // Without a pane there is no split to heed. In a split, just the focused pane answers, so
      // one key press does not reload both pages.
      const isCurrent = pane === undefined || useSplitStore.getState().focus === pane;
      if (!run || event.defaultPrevented || !isCurrent || hasOpenLayer()) return;
      event.preventDefault();
      void run();
    };
    addEventListener('keydown', onKey);
    return () => removeEventListener('keydown', onKey);
  }, [page, pane]);
}

function SelectionPopup({ reading, view }: { reading: WebReading; view: RefObject<HTMLElement | null> }) {
  const [selection, setSelection] = useState<WebSelection | null>(null);
  useEffect(
    () =>
      reading.onMessage(({ selection, ready }) => {
        // A message without `selection` brings other news and leaves the popup as it is. A `ready`
        // without one means a new document, so the old selection is dropped.
        if (ready || selection !== undefined) setSelection(readSelection(selection ?? null));
      }),
    [reading],
  );
  const box = view.current?.getBoundingClientRect();
  if (!selection || !box) return null;
  // The page gives positions as shares of its own view: with a box at top 100 and 600 high, a
  // share of 0.25 becomes 250.
  const [y = 0, bottom] = [selection.top, selection.bottom].map((share) => box.top + share * box.height);
  const x = box.left + selection.x * box.width;
  return (
    <ExcerptPopup {...{ x, y, bottom, view }} column={view} onClose={() => setSelection(null)}>
      <ExcerptChoices onExcerpt={(color, withNote) => void excerptSelection(reading, selection, color, withNote)} />
      <AskButton
        subject={() => {
          // The page may drop its selection here, since the text returned below comes from this
          // render's copy.
          tellPage(reading.page, { deselect: true });
          return { selection: { source: reading.path, page: 1, text: selection.text } };
        }}
      />
    </ExcerptPopup>
  );
}

function Reading({ reading, pane }: { reading: WebReading; pane?: string }) {
  const { page } = reading;
  const frame = useRef<HTMLDivElement>(null);
  const body = useRef<HTMLDivElement>(null);
  const guest = useRef<{ focus(): void }>(null);
  // Kept in a ref because it is needed when the menu item runs and changes nothing on screen.
  const pictureAt = useRef<unknown>(0);
  /** Counts how often the search was asked for; 0 while it is closed. */
  const [finding, setFinding] = useState(0);
  // The count is the find bar's key, so asking again while it is open mounts a fresh one.
  const find = () => setFinding((count) => count + 1);
  const endFind = () => {
    setFinding(0);
    guest.current?.focus();
  };
  useMarks(reading);
  useJumps(reading);
  useTitle(reading);
  usePageKeys(page, pane);
  useSearchKey(frame, pane, find);
  // Messages without a picture keep the last known place.
  useEffect(() => reading.onMessage(({ picture }) => (pictureAt.current = picture ?? pictureAt.current)), [reading]);

  const menuItems = ({ image }: GuestTarget): MenuItem[] =>
    image
      ? [{ id: 'excerpt', label: tx('摘录图片'), run: () => excerptPicture(reading, image, pictureAt.current) }]
      : [];
  return (
    <div ref={frame} className="web-view web-reader">
      <WebToolbar reading={reading} onFind={finding ? endFind : find} />
      {finding > 0 && <FindBar key={finding} page={page} onClose={endFind} />}
      <div ref={body} className="web-body">
        <GuestView ref={guest} page={page} menuItems={menuItems} />
        <SelectionPopup reading={reading} view={body} />
      </div>
    </div>
  );
}
