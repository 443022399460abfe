/*
 * Shows a toolbar with a source's editor below it, and holds the source while mounted. What
 * appears follows the source's store: the editor once there is a value, an alert if there is only
 * a failure, and just the bar until either arrives.
 */
import { tx } from '@lumivane/core/i18n';
import { FileWarning } from 'lucide-react';
import { type ReactNode, useEffect } from 'react';
import { useStore } from 'zustand';
import type { EditedSource } from './edited-source.ts';

interface EditorFrameProps<Value> {
  source: EditedSource<Value>;
  tools: ReactNode;
  /** Goes back to the reader. */
  onDone: () => void;
  children: (value: Value) => ReactNode;
}

/** A source's editor below its bar, once the file is read. */
export function EditorFrame<Value>({ source, tools, onDone, children }: EditorFrameProps<Value>) {
  const { value, failure } = useStore(source.store);
  // `hold` returns its own release, which React runs on unmount or when the source changes; that
  // release also saves.
  useEffect(() => source.hold(), [source]);
  return (
    <div className="source-editor">
      <div className="source-editor-bar" role="toolbar" aria-label={tx('编辑工具条')}>
        {tools}
        <button type="button" className="btn p source-editor-done" onClick={onDone}>
          {tx('完成')}
        </button>
      </div>
      {value !== undefined && children(value)}
      {value === undefined && failure && (
        <div className="empty" role="alert">
          <FileWarning size={36} strokeWidth={1.4} aria-hidden />
          <strong>{tx('这份原文打不开')}</strong>
          <p>{failure}</p>
        </div>
      )}
    </div>
  );
}
