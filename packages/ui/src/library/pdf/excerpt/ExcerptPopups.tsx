/*
 * Shows the popup beside a finished text selection or a drawn area and passes the reader's choice
 * on to the functions that make cards or questions. The reader's store decides what is visible: a
 * value in `selectionPopup` or `areaPopup` opens a popup, and null closes it.
 */
import { tx } from '@lumivane/core/i18n';
import { Crop, NotebookPen, ScanText } from 'lucide-react';
import { IconButton } from '../../../kit/controls/index.ts';
import { AskButton } from '../../reading/index.ts';
import { ExcerptColors, ExcerptPopup, lastColor } from '../../reading-tools/index.ts';
import { useRecognition } from '../recognition.ts';
import { useReader, useReaderState } from '../state/reader.ts';
import { areaSubject, excerptArea, excerptSelection, selectionSubject } from './make-cards.ts';

/** What a selected text or a drawn area offers, each beside its place. */
export function ExcerptPopups() {
  const reader = useReader();
  const { column, view } = reader;
  const selection = useReaderState((state) => state.selectionPopup);
  const area = useReaderState((state) => state.areaPopup);
  // `excerptSelection` stores each colour it is given, so the note button, which offers no
  // colours, repeats the latest one.
  const latest = lastColor.use();
  const canRead = useRecognition();
  // Tested first, so a selection hides an area's popup while both are set. The key is made from
  // the place, so a popup at another place is mounted afresh instead of keeping the old one's
  // state.
  if (selection)
    return (
      <ExcerptPopup
        key={`${selection.x} ${selection.y}`}
        {...selection}
        ofSelection
        column={column}
        view={view}
        onClose={() => reader.store.setState({ selectionPopup: null })}
      >
        <ExcerptColors onChoose={(color) => void excerptSelection(reader, color)} />
        <IconButton label={tx('摘录并写笔记')} onClick={() => void excerptSelection(reader, latest, true)}>
          <NotebookPen size={16} aria-hidden />
        </IconButton>
        <AskButton subject={() => selectionSubject(reader, selection)} />
      </ExcerptPopup>
    );
  if (!area) return null;
  // The two buttons pass the area without choosing a colour, which leaves the default to
  // `excerptArea`; the colour row passes a copy that names one.
  return (
    <ExcerptPopup
      key={`${area.x} ${area.y}`}
      {...area}
      column={column}
      view={view}
      onClose={() => reader.store.setState({ areaPopup: null })}
    >
      <ExcerptColors onChoose={(color) => void excerptArea(reader, { ...area, color })} />
      <button type="button" className="btn p" onClick={() => void excerptArea(reader, area)}>
        <Crop size={15} aria-hidden />
        {tx('摘录图片')}
      </button>
      {canRead && (
        <button type="button" className="btn s" onClick={() => void excerptArea(reader, area, true)}>
          <ScanText size={15} aria-hidden />
          {tx('识别文字')}
        </button>
      )}
      <AskButton subject={() => areaSubject(reader, area)} />
    </ExcerptPopup>
  );
}
