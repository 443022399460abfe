/*
 * Draws one source with the reader registered for it, inside an error boundary, or a plain notice
 * where no reader is found. A number kept across draws is the boundary's key, and so decides
 * whether React keeps the reader with its state or builds a new one.
 */
import { tx } from '@lumivane/core/i18n';
import { joinPath } from '@lumivane/core/library';
import { FileQuestion } from 'lucide-react';
import { memo, useRef } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ErrorBoundary } from '../../kit/controls/index.ts';
import { type ReaderProps, readerFor, WebPicturesOnClick } from '../reading/index.ts';
import { EditedSource } from '../source-editing/index.ts';

/** Another one for each source, but the same when a source moves that is being edited: typing goes on. */
function useReaderKey(set: string, path: string): number {
  const shown = useRef({ set, path, key: 0 });
  const { current: last } = shown;
  if (last.set !== set || last.path !== path) {
    const { vault } = useAppStore.getState();
    // All three must hold: same set, the old path now leads to the new one, and the source is open
    // for editing. Going from `a` to an unrelated `b` turns key 0 into 1; renaming `a` to `b`
    // during editing leaves it 0.
    const goesOn =
      last.set === set && vault?.presentPath(set, last.path) === path && EditedSource.isOpen(vault, set, path);
    // The path is stored even when the key stays, so that a second move is compared with the
    // latest place.
    shown.current = { set, path, key: last.key + (goesOn ? 0 : 1) };
  }
  return shown.current.key;
}

/** A source in the reader for its kind. One that fails says so in its own place. */
export const SourceView = memo(function SourceView({ set, source, pane }: ReaderProps) {
  const key = useReaderKey(set, source.path);
  const entry = readerFor(source);
  if (!entry) return <Unreadable set={set} source={source} />;
  const { reader: Reader, label } = entry;
  return (
    <ErrorBoundary key={key} label={label()}>
      <WebPicturesOnClick set={set} source={source}>
        <Reader set={set} source={source} pane={pane} />
      </WebPicturesOnClick>
    </ErrorBoundary>
  );
});

function Unreadable({ set, source }: ReaderProps) {
  const reveal = useAppStore((app) => app.platform?.reveal);
  return (
    <div className="empty">
      <FileQuestion size={32} strokeWidth={1.4} aria-hidden />
      <strong>{source.name}</strong>
      <p>{tx('这种文件还不能在这里阅读。')}</p>
      {reveal && (
        <button type="button" className="btn s" onClick={() => void reveal(joinPath(set, source.path))}>
          {tx('在文件夹里显示')}
        </button>
      )}
    </div>
  );
}
