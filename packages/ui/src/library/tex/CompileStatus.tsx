/*
 * Shows the state of a compile below the source. While it runs there is a cancel button;
 * afterwards a log, if there is one, is treated as a failure and searched for its first error.
 * That error can lead to a line, but the jump is offered only when the error fits the text of this
 * source.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import type { EditedSource } from '../source-editing/index.ts';
import type { Compiling } from './compile.ts';
import { firstError, isErrorOf } from './log.ts';

interface CompileStatusProps {
  compiling: Compiling;
  edited: EditedSource<string>;
  onLine: (line: number) => void;
}

/** Says below the source that it is being compiled, or why that failed. */
export function CompileStatus({ compiling, edited, onLine }: CompileStatusProps) {
  if (compiling.isRunning)
    return (
      <div className="tex-status" role="status">
        <div className="tex-status-head">
          <span>{tx('编译中…')}</span>
          <button type="button" className="btn s" onClick={compiling.cancel}>
            {tx('取消')}
          </button>
        </div>
      </div>
    );
  return compiling.log ? <Failure compiling={compiling} edited={edited} onLine={onLine} /> : null;
}

function Failure({ compiling: { log, dismiss }, edited, onLine }: CompileStatusProps) {
  const [text, setText] = useState<string | null>(null);
  // The text is needed just for the jump button, so a failed read is ignored and the button stays
  // away. `void` is there because an effect may return only a cleanup function, not a promise.
  useEffect(() => void edited.vault.readSourceText(edited.set, edited.path).then(setText, () => {}), [edited]);
  // When no error is found in it, the log itself is shown opened, with its summary hidden.
  const error = firstError(log);
  const line = error?.line;
  return (
    <div className="tex-status" role="alert">
      <div className="tex-status-head">
        <strong>{tx('编译失败')}</strong>
        <span>{error && (line ? tx('第 {line} 行：{message}', { line, message: error.message }) : error.message)}</span>
        {line && text !== null && isErrorOf(error, text) && (
          <button type="button" className="btn s" onClick={() => onLine(line)}>
            {tx('转到这一行')}
          </button>
        )}
        <IconButton label={tx('关闭')} onClick={dismiss}>
          <X size={15} aria-hidden />
        </IconButton>
      </div>
      <details open={!error}>
        <summary hidden={!error}>{tx('编译日志')}</summary>
        <pre>{log}</pre>
      </details>
    </div>
  );
}
