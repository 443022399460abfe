/*
 * Gives each combination of view, set and source path a reader of its own, whose state the
 * toolbar, text column and drawer share through a context. The outermost component only sets the
 * key, the next creates the reading and provides it, and the innermost loads the document and runs
 * the hooks. That split is needed because a component can't read a context that it provides
 * itself. Over the column lies a waiting note, or a failure with a button that tries again.
 */
import '../documents.css';
import { tx } from '@lumivane/core/i18n';
import { FileWarning } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import type { ReaderProps } from '../../reading/index.ts';
import { useSearchKey } from '../../reading-tools/index.ts';
import { DocColumn } from './DocColumn.tsx';
import { DocDrawer } from './DocDrawer.tsx';
import { DocToolbar } from './DocToolbar.tsx';
import { useJumps } from './jumps.ts';
import { createReading, ReadingContext, useDocState, useReading } from './reader.ts';
import { useDocument, useReports } from './use-document.ts';

export interface DocReaderProps extends ReaderProps {
  /** Which of its converter's views of the source is shown. */
  view?: string;
  className?: string;
  /** Stands in the toolbar, also when it is narrow. */
  controls?: ReactNode;
}

/** The reader of everything that is read as text. Another source or view gets another reader. */
export default function DocReader(props: DocReaderProps) {
  // A changed key unmounts the old reader with all its state, so no place, drawer or search
  // carries over to another source or view.
  return <OneDocument key={`${props.view}:${props.set}/${props.source.path}`} {...props} />;
}

function OneDocument(props: DocReaderProps) {
  // The initialiser runs once per mount, so the reading keeps its identity through every render
  // and is safe as an effect dependency.
  const [reading] = useState(() => createReading(props.set, props.source.path, props.pane));
  return (
    <ReadingContext value={reading}>
      <Reading {...props} />
    </ReadingContext>
  );
}

function Reading({ view, className, controls }: DocReaderProps) {
  const reading = useReading();
  const { failure, retry } = useDocument(view);
  const drawer = useDocState((state) => state.drawer);
  // A document that is there but still seeking its place counts as not open, so the waiting note
  // stays until both are settled.
  const isOpen = useDocState(({ doc, isSeeking }) => doc !== null && !isSeeking);
  const frame = useRef<HTMLDivElement>(null);
  useJumps();
  useReports();
  useSearchKey(frame, reading.pane, () => reading.store.setState({ drawer: 'search' }));
  return (
    <div ref={frame} className={className ? `doc-reader ${className}` : 'doc-reader'}>
      <DocToolbar controls={controls} />
      <div className="read-body doc-body">
        <DocColumn />
        {!isOpen && failure === null && (
          <div className="doc-waiting" role="status">
            {tx('正在打开…')}
          </div>
        )}
        {failure !== null && (
          <div className="empty doc-failure" role="alert">
            <FileWarning size={36} strokeWidth={1.4} aria-hidden />
            <strong>{tx('这份原文打不开')}</strong>
            <p>{failure}</p>
            <button type="button" className="btn s" onClick={retry}>
              {tx('再试一次')}
            </button>
          </div>
        )}
        {drawer && <DocDrawer tab={drawer} />}
      </div>
    </div>
  );
}
