/*
 * Shows the popup for a selected text or, failing that, for a picture. Both come from the
 * reading's store, where closing sets them to null. The buttons make excerpts, ask about what was
 * chosen, or lead to the picture's card and a larger view.
 */
import { tx } from '@lumivane/core/i18n';
import { Crop, Locate, Maximize2 } from 'lucide-react';
import { useAppStore } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { imagePng, openImage } from '../../image-viewer/index.ts';
import { AskButton } from '../../reading/index.ts';
import { ExcerptChoices, ExcerptPopup } from '../../reading-tools/index.ts';
import { excerptDocImage, excerptDocSelection } from './excerpts.ts';
import { useDocState, useReading } from './reader.ts';

/** What a selected text or a picture offers, beside its place. */
export function DocPopups() {
  const reading = useReading();
  const { page: column, view, store } = reading;
  const selection = useDocState((state) => state.selectionPopup);
  const pending = useDocState((state) => state.imagePopup);
  // A selection goes first: while there is one, a pending picture stays out of sight.
  if (selection)
    return (
      <ExcerptPopup
        key={`${selection.x} ${selection.y}`}
        {...selection}
        ofSelection
        column={column}
        view={view}
        onClose={() => store.setState({ selectionPopup: null })}
      >
        <ExcerptChoices onExcerpt={(color, withNote) => void excerptDocSelection(reading, color, withNote)} />
        <AskButton
          subject={() => {
            // The text was stored with the popup, so it outlasts the selection in the page.
            // Sections count from 0 and pages from 1, so section 0 is asked about as page 1.
            getSelection()?.removeAllRanges();
            return { selection: { source: reading.path, page: selection.section + 1, text: selection.text } };
          }}
        />
      </ExcerptPopup>
    );
  if (!pending) return null;
  const close = () => store.setState({ imagePopup: null });
  const { image } = pending;
  // Only a picture that carries a card's id gets the button leading to it.
  const { card } = image.dataset;
  // The place serves as the key, so a popup elsewhere starts afresh instead of taking over the
  // state of the last.
  return (
    <ExcerptPopup key={`${pending.x} ${pending.y}`} {...pending} column={column} view={view} onClose={close}>
      <button type="button" className="btn p" onClick={() => void excerptDocImage(reading, pending)}>
        <Crop size={15} aria-hidden />
        {tx('摘录图片')}
      </button>
      {card && (
        <button
          type="button"
          className="btn s"
          onClick={() => {
            close();
            useAppStore.getState().focusCard(card);
          }}
        >
          <Locate size={15} aria-hidden />
          {tx('找到卡片')}
        </button>
      )}
      <IconButton
        label={tx('放大')}
        onClick={() => {
          close();
          openImage(image);
        }}
      >
        <Maximize2 size={15} aria-hidden />
      </IconButton>
      <AskButton
        subject={async () => {
          // Closing clears only the store; `image` still points to the element while its PNG is
          // made.
          close();
          return { picture: await imagePng(image) };
        }}
      />
    </ExcerptPopup>
  );
}
