/*
 * Builds the PDF reader for one source: it creates the reader object, shares it through context
 * and lays out toolbar, pages, hint and drawer around it. The parts find the reader through the
 * context instead of props. Until the document is open, a state view with a retry stands among
 * them. The drawer and the search key meet only in the store's `drawer` field.
 */
import '../pdf.css';
import { useEffect, useState } from 'react';
import { hasOpenLayer } from '../../controls/index.ts';
import type { ReaderProps } from '../../reading/index.ts';
import { PdfDrawer } from '../drawer/PdfDrawer.tsx';
import { AreaHint } from '../excerpt/AreaLayer.tsx';
import { PdfToolbar } from '../toolbar/PdfToolbar.tsx';
import { useJumps } from './follow-jump.ts';
import { OpeningState } from './OpeningState.tsx';
import { PagesView } from './PagesView.tsx';
import { createReader, ReaderContext, useReader, useReaderState } from './reader.ts';
import { useReports } from './reports.ts';
import { useDocument } from './use-document.ts';
import { lastZoom } from './zoom.ts';

/** The reader of PDFs. Another source gets another reader. */
export default function PdfReader({ set, source, pane }: ReaderProps) {
  // A change of set or path changes the key, which discards the old reader with its whole state.
  return <OnePdf key={`${set}/${source.path}`} set={set} path={source.path} pane={pane} />;
}

function OnePdf({ set, path, pane }: { set: string; path: string; pane?: string }) {
  // The initializer runs only on mounting, so later renders keep the same reader and the zoom it
  // started with.
  const [reader] = useState(() => createReader(set, path, pane, lastZoom.get()));
  return (
    <ReaderContext value={reader}>
      <Reading />
    </ReaderContext>
  );
}

/**
 * Separate from `OnePdf` because `useReader` needs the context provided above it.
 */
function Reading() {
  const reader = useReader();
  const opening = useDocument(reader);
  // Null means closed, otherwise it names the open tab. Closing unmounts the drawer and both its
  // panels.
  const drawer = useReaderState((state) => state.drawer);
  useJumps();
  useReports();
  useSearchKey();
  return (
    <div className="pdf-reader">
      <PdfToolbar />
      <div className="pdf-body">
        <PagesView />
        <AreaHint />
        {opening.state !== 'open' && <OpeningState opening={opening} onRetry={opening.retry} />}
        {drawer && (
          <PdfDrawer
            tab={drawer}
            onTab={(tab) => reader.store.setState({ drawer: tab })}
            onClose={() => reader.store.setState({ drawer: null })}
          />
        )}
      </div>
    </div>
  );
}

/** ⌘F searches the document, since the browser's own search sees only the pages that are near. */
function useSearchKey(): void {
  const { store, view, pane } = useReader();
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // `code` is the physical key, so the shortcut does not depend on the letter that a layout
      // puts there.
      if (event.defaultPrevented || event.code !== 'KeyF' || event.shiftKey || event.altKey) return;
      if (!event.ctrlKey && !event.metaKey) return;
      const focused = view.current?.closest('.pdf-reader')?.contains(document.activeElement);
      // With the focus elsewhere, a reader that has a pane leaves the key alone; one without a
      // pane still takes it unless a layer is open.
      if (!focused && (pane !== undefined || hasOpenLayer())) return;
      // Reached only when this reader takes the key; otherwise the browser's own search opens as
      // usual.
      event.preventDefault();
      store.setState({ drawer: 'search' });
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [store, view, pane]);
}
