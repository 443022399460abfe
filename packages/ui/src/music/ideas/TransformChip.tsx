/*
 * Shows one link of a motif's transform chain as a chip with the controls its op needs. A chip
 * keeps no copy of the link: each change builds a complete new one and hands it to onChange, and
 * the parent stores it. Just the number input holds state of its own, a text draft that lasts
 * until it is committed or dropped.
 */
import { tx, typedNumber } from '@lumivane/core/i18n';
import type { MotifTransform } from '@lumivane/core/music';
import { X } from 'lucide-react';
import { useState } from 'react';

interface MotifNumberProps {
  value: number;
  label: string;
  onCommit: (value: number) => void;
}

/**
 * A number field that reports on Enter or on leaving, not at each keystroke, so that half-typed
 * values don't reach the project.
 */
export function MotifNumberInput({ value, label, onCommit }: MotifNumberProps) {
  // Null means nothing is being typed and the value from the parent is shown; a string is the
  // draft.
  const [text, setText] = useState<string | null>(null);
  const commit = () => {
    const number = typedNumber(text ?? '');
    // Text that is no finite number is dropped, and an unchanged value is not reported.
    if (Number.isFinite(number) && number !== value) onCommit(number);
    setText(null);
  };
  return (
    <input
      className="mu-mo-num"
      inputMode="numeric"
      aria-label={label}
      value={text ?? String(value)}
      onFocus={(event) => event.currentTarget.select()}
      onChange={({ target }) => setText(target.value)}
      onBlur={commit}
      onKeyDown={(event) => {
        // Keeps typing from reaching key handlers of the elements around the input.
        event.stopPropagation();
        if (event.key === 'Enter') commit();
        if (event.key !== 'Escape') return;
        setText(null);
        // Taken out of the event now, because React clears currentTarget once the handler is done
        // and the timeout runs later.
        const { currentTarget } = event;
        // Leaving commits what was typed, which must be gone by then.
        setTimeout(() => currentTarget.blur());
      }}
    />
  );
}

/**
 * Keyed by the op type, so a new op does not compile until it has a label. The labels are
 * functions, so the text is looked up when shown.
 */
export const TRANSFORMS: Record<MotifTransform['op'], () => string> = {
  transpose_diatonic: () => tx('按音级移调'),
  invert: () => tx('绕音级倒影'),
  rhythmic_scale: () => tx('节奏放缩'),
  apply_groove: () => tx('套用律动'),
  answer: () => tx('问答落音'),
  tension: () => tx('张力音挂留'),
};

/** Links as they begin; one with a groove once the song has any. */
export const newTransforms = ([grooveId]: readonly string[]): MotifTransform[] => [
  { op: 'transpose_diatonic', steps: 2 },
  { op: 'invert', pivotDegree: 3 },
  { op: 'rhythmic_scale', factor: 2 },
  { op: 'answer', endDegree: 1 },
  { op: 'tension', steps: 1 },
  ...(grooveId ? [{ op: 'apply_groove' as const, grooveId }] : []),
];

interface TransformChipProps {
  t: MotifTransform;
  /** The names of the song's grooves. */
  grooves: readonly string[];
  onChange: (transform: MotifTransform) => void;
  onRemove: () => void;
}

/** One link of a motif's chain. */
export function TransformChip({ t, grooves, onChange, onRemove }: TransformChipProps) {
  // Stored data may hold an op without a label here; its raw name is then shown.
  const label = TRANSFORMS[t.op]?.() ?? t.op;
  // Rounds to a whole step or degree before the link is built: 2.6 becomes 3.
  const number = (value: number, change: (value: number) => MotifTransform) => (
    <MotifNumberInput value={value} label={label} onCommit={(next) => onChange(change(Math.round(next)))} />
  );
  // The link's own groove is listed first, so it stays selectable even when the song no longer has
  // it, and the Set removes the double. Strength is stored as 0 to 1 and edited in percent: none
  // shows as 100, 45 is stored as 0.45, and 135 is held to 1.
  return (
    <span className="mu-mo-chip" data-op={t.op}>
      {label}
      {t.op === 'transpose_diatonic' && number(t.steps, (steps) => ({ ...t, steps }))}
      {t.op === 'invert' && number(t.pivotDegree, (pivotDegree) => ({ ...t, pivotDegree }))}
      {t.op === 'answer' && number(t.endDegree, (endDegree) => ({ ...t, endDegree }))}
      {t.op === 'tension' && number(t.steps, (steps) => ({ ...t, steps }))}
      {t.op === 'rhythmic_scale' && (
        <select
          aria-label={label}
          value={t.factor}
          onChange={({ target }) => onChange({ ...t, factor: Number(target.value) })}
        >
          <option value={0.5}>×½</option>
          <option value={2}>×2</option>
        </select>
      )}
      {t.op === 'apply_groove' && (
        <>
          <select
            aria-label={label}
            value={t.grooveId}
            onChange={({ target }) => onChange({ ...t, grooveId: target.value })}
          >
            {[...new Set([t.grooveId, ...grooves])].map((groove) => (
              <option key={groove}>{groove}</option>
            ))}
          </select>
          <MotifNumberInput
            label={tx('力度（%）')}
            value={Math.round((t.strength ?? 1) * 100)}
            onCommit={(percent) => onChange({ ...t, strength: Math.min(100, Math.max(0, percent)) / 100 })}
          />
        </>
      )}
      <button type="button" tabIndex={-1} data-act="remove-transform" aria-label={tx('移除变换')} onClick={onRemove}>
        <X size={11} aria-hidden />
      </button>
    </span>
  );
}
