/*
 * Mounts one PDF: it creates the reader object, hands it down by context and sets toolbar, pages,
 * overlays and drawer around it. The hooks in Reading open the document, follow jumps and report
 * the page, and they and the components meet in the reader's store instead of passing props. The
 * opening state keeps OpeningState mounted until the document is open, and the store's drawer
 * value is either the tab to show or null for no drawer.
 */
import '../pdf.css';
import { useRef, useState } from 'react';
import type { ReaderProps } from '../../reading/index.ts';
import { useSearchKey } from '../../reading-tools/index.ts';
import { PdfDrawer } from '../drawer/PdfDrawer.tsx';
import { AreaHint } from '../excerpt/AreaLayer.tsx';
import { PdfInkTools } from '../ink/PdfInkTools.tsx';
import { useAnnotations } from '../inserts/annotations.ts';
import { useJumps } from '../navigation/follow-jump.ts';
import { lastZoom } from '../navigation/zoom.ts';
import { createReader, ReaderContext, useReader, useReaderState } from '../state/reader.ts';
import { PdfToolbar } from '../toolbar/PdfToolbar.tsx';
import { TranslationStatus } from '../translation/TranslationStatus.tsx';
import { OpeningState } from './OpeningState.tsx';
import { PagesView } from './PagesView.tsx';
import { useReports } from './reports.ts';
import { useDocument } from './use-document.ts';

/** The reader of PDFs. Another source gets another reader. */
export default function PdfReader({ set, source, pane }: ReaderProps) {
  // The key turns another set or path into a new component. Without it the reader kept in OnePdf's
  // state would go on serving the former source.
  return <OnePdf key={`${set}/${source.path}`} set={set} path={source.path} pane={pane} />;
}

function OnePdf({ set, path, pane }: { set: string; path: string; pane?: string }) {
  const [reader] = useState(() => createReader(set, path, pane, lastZoom.get()));
  return (
    <ReaderContext value={reader}>
      <Reading />
    </ReaderContext>
  );
}

/**
 * Separate from OnePdf because useReader needs the context that OnePdf provides above it.
 */
function Reading() {
  const reader = useReader();
  const opening = useDocument(reader);
  const drawer = useReaderState((state) => state.drawer);
  useAnnotations();
  useJumps();
  useReports();
  const frame = useRef<HTMLDivElement>(null);
  useSearchKey(frame, reader.pane, () => reader.store.setState({ drawer: 'search' }));
  return (
    <div ref={frame} className="pdf-reader">
      <PdfToolbar />
      <div className="read-body pdf-body">
        <PagesView />
        <AreaHint />
        <PdfInkTools />
        <TranslationStatus />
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
