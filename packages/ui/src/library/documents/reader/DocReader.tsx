import '../documents.css';
import { tx } from '@lumivane/core/i18n';
import { FileWarning } from 'lucide-react';
import { useRef, useState } from 'react';
import type { ReaderProps } from '../../reading/index.ts';
import { useSearchKey } from '../../reading-tools/index.ts';
import { DocColumn } from './DocColumn.tsx';
import { DocDrawer } from './DocDrawer.tsx';
import { DocToolbar } from './DocToolbar.tsx';
import { useJumps } from './jumps.ts';
import { createReading, ReadingContext, useDocState, useReading } from './reader.ts';
import { useDocument, useReports } from './use-document.ts';

/** The reader of everything that is read as text. Another source gets another reader. */
export default function DocReader({ set, source, pane }: ReaderProps) {
  return <OneDocument key={`${set}/${source.path}`} set={set} path={source.path} pane={pane} />;
}

function OneDocument({ set, path, pane }: { set: string; path: string; pane?: string }) {
  const [reading] = useState(() => createReading(set, path, pane));
  return (
    <ReadingContext value={reading}>
      <Reading />
    </ReadingContext>
  );
}

function Reading() {
  const reading = useReading();
  const { failure, retry } = useDocument();
  const drawer = useDocState((state) => state.drawer);
  const isOpen = useDocState((state) => state.doc !== null);
  const frame = useRef<HTMLDivElement>(null);
  useJumps();
  useReports();
  useSearchKey(frame, reading.pane, () => reading.store.setState({ drawer: 'search' }));
  return (
    <div ref={frame} className="doc-reader">
      <DocToolbar />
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
