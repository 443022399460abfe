/*
 * Shows how the making of items stands, as the practice store tells it: a running generation gives
 * a status that can be cancelled, a stored error gives an alert that can be dismissed. The two
 * notices beneath take what they show from props, so they work without that store.
 */
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle, TriangleAlert, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { openSettings } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { cancelGeneration } from './making/generate.ts';
import { usePracticeStore } from './practice-store.ts';
import type { Problem } from './problem.ts';

/**
 * The way to the settings appears only with `lacksModel`; what else can be done about the failure
 * comes from the caller as `children`.
 */
export function Failure({ text, lacksModel, children }: Problem & { children: ReactNode }) {
  return (
    <div className="practice-notice bad" role="alert">
      <TriangleAlert size={16} aria-hidden />
      <span>{text}</span>
      {lacksModel && (
        <button type="button" className="btn s" onClick={() => openSettings('ai')}>
          {tx('打开设置')}
        </button>
      )}
      {children}
    </div>
  );
}

export function Working({ text, onCancel }: { text: string; onCancel: () => void }) {
  return (
    <div className="practice-notice" role="status">
      <LoaderCircle className="practice-spinner" size={16} aria-hidden />
      <span>{text}</span>
      <button type="button" className="btn s" onClick={onCancel}>
        {tx('取消')}
      </button>
    </div>
  );
}

/** That the model is making items, or why it made none. */
export function GenerationNotice() {
  const generating = usePracticeStore((store) => store.generating);
  const error = usePracticeStore((store) => store.error);
  // A running generation goes before an error that is still in the store, so the two never show
  // together.
  if (generating) {
    const doing = generating.kind === 'question' ? tx('正在出题…') : tx('正在写片段…');
    const text = generating.n > 0 ? `${doing} ${tx('（{n} 张卡片）', { n: generating.n })}` : doing;
    return <Working text={text} onCancel={cancelGeneration} />;
  }
  if (!error) return null;
  return (
    <Failure {...error}>
      <IconButton label={tx('知道了')} onClick={() => usePracticeStore.setState({ error: null })}>
        <X size={15} aria-hidden />
      </IconButton>
    </Failure>
  );
}
