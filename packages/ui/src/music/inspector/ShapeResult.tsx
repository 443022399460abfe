/*
 * Lists the outcome of a shaping run: a line per operation with its count and skips, then the
 * points written and the issues. A dry run words the counts as planned and leaves out the points.
 */
import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { SHAPE_LABELS } from './ExpressionSection.tsx';
import type { ShapeKind, ShapeOutcome } from './shape.ts';

/**
 * Labels are keyed by kind, but the engine reports legato as 'legatoSoften', so that name is
 * mapped back first. An operation without a label appears under its own name.
 */
const KINDS: Record<string, ShapeKind> = { legatoSoften: 'legato' };
const labelOf = (op: string) => SHAPE_LABELS[KINDS[op] ?? (op as ShapeKind)]?.() ?? op;

/** What the engine did with the notes, or would do. */
export function ShapeResult({ outcome }: { outcome: ShapeOutcome }) {
  const { dryRun, ops, points, issues } = outcome;
  return (
    <section className="mu-insp-result" data-sec="result">
      {ops.map(({ op, n, skipped }) => (
        <p key={op} data-k={op}>
          {labelOf(op)} · {dryRun ? tx('计划动 {n} 处', { n }) : tx('动了 {n} 处', { n })}{' '}
          {skipped > 0 && <em>{tx('跳过 {n} 处', { n: skipped })}</em>}
        </p>
      ))}
      {!dryRun && points > 0 && <p data-k="points">{tx('写了 {n} 个点', { n: points })}</p>}
      {issues.length > 0 && (
        <ul data-list="issues">
          {issues.map(({ code, message, severity, fixHint }, index) => (
            <li key={index} data-code={code} className={severity === 'error' ? 'bad' : undefined}>
              <TriangleAlert size={13} aria-hidden /> {message} {fixHint && <em>{fixHint}</em>}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
