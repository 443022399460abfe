/*
 * Renders from a finished result which backend a voice model runs on, why it fell back to another
 * one, and the issues in the order they came.
 */
import { tx } from '@lumivane/core/i18n';
import { fellBack, type VcBackend } from './conversion.ts';
import type { ToolIssue } from './issues.ts';

/**
 * The names are functions so that `tx` runs while rendering and not once on import.
 */
const BACKENDS: Record<VcBackend['effective'], () => string> = {
  coreml: () => 'Core ML',
  cpu: () => 'CPU',
  mixed: () => tx('一部分在 CPU 上'),
};

interface VcResultCardProps {
  result: { backend: VcBackend | null; issues: readonly ToolIssue[] };
  /** The model has no retrieval index. */
  noIndex: boolean;
}

/** How a voice model came to work, and what it had to give up. */
export function VcResultCard({ result: { backend, issues }, noIndex }: VcResultCardProps) {
  // Without a backend there is nothing to fall back from. In the markup `|| undefined` makes React
  // leave the attribute out, so a style sheet can test for its mere presence.
  const isFallback = backend !== null && fellBack(backend);
  // Keeps the note about the missing index away when an issue already tells that parameters were
  // ignored; otherwise the user would read much the same twice.
  const says = (code: string) => issues.some((issue) => issue.code === code);
  return (
    <>
      {backend && (
        <div
          className="mu-pt-backend"
          data-backend={backend.effective}
          data-fallback={isFallback || undefined}
          title={backend.reasons.join('\n') || undefined}
        >
          <span>{tx('后端')}</span> <span>{BACKENDS[backend.effective]()}</span>
        </div>
      )}
      {isFallback && backend.reasons.length > 0 && (
        <p className="mu-pt-issue hw" data-code="voice.backend_fallback">
          {backend.reasons.join(tx('；'))}
        </p>
      )}
      {noIndex && !says('voice.param_ignored') && (
        <p className="mu-pt-issue" data-code="voice.no_index">
          {tx('这个模型没有检索表：音色保留度、清辅音保护不起作用')}
        </p>
      )}
      {issues.map(({ code, message }, index) => (
        <p key={index} className="mu-pt-issue" data-code={code}>
          {message}
        </p>
      ))}
    </>
  );
}
