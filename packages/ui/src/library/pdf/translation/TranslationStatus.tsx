/*
 * Keeps the translation hook running for the reader and renders a small status line from the
 * store. A problem takes precedence over work under way, and with neither there is nothing to see.
 */
import './translation.css';
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { IconButton } from '../../../kit/controls/index.ts';
import { useReader, useReaderState } from '../state/reader.ts';
import { stopTranslating, useTranslation } from './use-translation.ts';

/** Runs the reader's translation, and says what is under way or why it came to nothing. */
export function TranslationStatus() {
  const reader = useReader();
  // Several pages may be in work; only the first is named.
  const work = useReaderState((state) => state.translationWork[0]);
  const problem = useReaderState((state) => state.translationProblem);
  // Has to come before the early returns, since translation must go on while no status shows.
  useTranslation();
  /** Both end the translating of further pages; what was translated stays. */
  const stop = () => {
    stopTranslating(reader);
    reader.store.setState({ translating: false, translationProblem: null });
  };
  // Clears only the message and leaves `translating` as it is. The close button does this when
  // there is nothing to retry, and otherwise stops translating altogether.
  const dismiss = () => reader.store.setState({ translationProblem: null });
  if (problem)
    return (
      <div className="pdf-translation-status" role={problem.retry ? 'alert' : 'status'}>
        <span>{problem.text}</span>
        {problem.retry && (
          <button
            type="button"
            className="btn s"
            onClick={() => {
              // The old problem goes first, so that one which the retry sets at once is not wiped
              // out.
              dismiss();
              problem.retry?.();
            }}
          >
            {tx('再试一次')}
          </button>
        )}
        <IconButton label={tx('关闭')} onClick={problem.retry ? stop : dismiss}>
          <X size={15} aria-hidden />
        </IconButton>
      </div>
    );
  if (!work) return null;
  return (
    <div className="pdf-translation-status working" role="status">
      <span>{tx('正在翻译第 {page} 页…', { page: work.page })}</span>
      <button type="button" className="btn s" onClick={stop}>
        {tx('停止')}
      </button>
    </div>
  );
}
