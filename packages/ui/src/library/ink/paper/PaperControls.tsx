/*
 * Lets a person choose the pattern, colour and spacing of paper. A choice in progress is sent out
 * through `onLive` and ended with null, while a finished one goes to `onChange` with just the
 * field that changed. The slider holds its dragged value itself and falls back to the value from
 * its parent once the drag is over. It also serves for letter sizes, with other limits and texts.
 */
import { decimalText, tx } from '@lumivane/core/i18n';
import { GAP_MAX, GAP_MIN, gapFactor } from '@lumivane/core/ink';
import { type CSSProperties, useState } from 'react';
import { RangeSlider, Segments } from '../../../kit/controls/index.ts';
import { ColorInput } from '../tools/ColorInput.tsx';
import { PAPERS, PATTERNS, type Paper, paperBackground, paperColor } from './paper.ts';

/**
 * Both kinds are factors around 1, the value that the reset button restores. The texts are
 * functions, so that `tx` runs at render and not when the module loads.
 */
const SLIDERS = {
  gap: { min: GAP_MIN, max: GAP_MAX, texts: () => [tx('间距'), tx('横线 / 方格 / 点阵的间距'), tx('恢复默认间距')] },
  size: { min: 0.6, max: 2, texts: () => [tx('字号'), tx('文字留白的字号'), tx('恢复默认字号')] },
};
/**
 * A tenth of the slider's step of 0.01: rounding remainders of floating point count as equal,
 * while one real step counts as a change.
 */
const SAME = 0.001;

interface GapSliderProps {
  value: number;
  /** The value while it is dragged, and null when that ends. */
  onLive: (value: number | null) => void;
  /**
   * Gets a factor rounded to two decimals, or exactly 1 from the reset button.
   */
  onCommit: (value: number) => void;
  kind?: keyof typeof SLIDERS;
}

/** Sets the spacing of a paper's pattern, or the size of a text band's letters. */
export function GapSlider({ value, onLive, onCommit, kind = 'gap' }: GapSliderProps) {
  // Null means that no drag is going on, and then `value` from the parent is shown.
  const [live, setLive] = useState<number | null>(null);
  const { min, max, texts } = SLIDERS[kind];
  const [label, name, reset] = texts();
  const shown = live ?? value;
  const show = (next: number | null) => {
    setLive(next);
    onLive(next);
  };
  // The slider's own commit, the end of a touch and the loss of focus can all follow one drag.
  // After the first has cleared `live` and the component has rendered again, the others find null
  // and do nothing.
  const release = () => {
    if (live === null) return;
    show(null);
    // Dragging back to the start makes no step. Otherwise 1.2000000000000002 is saved as 1.2,
    // since 120.00000000000001 rounds to 120 before the division.
    if (Math.abs(live - value) > SAME) onCommit(Math.round(live * 100) / 100);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears when the slider inside is let go
    <div className="ink-gap" onTouchEnd={release} onBlur={release}>
      <span>{label}</span>
      <RangeSlider value={shown} min={min} max={max} step={0.01} aria-label={name} onChange={show} onCommit={release} />
      <button
        type="button"
        className="btn s"
        title={reset}
        disabled={Math.abs(shown - 1) < SAME}
        onClick={() => {
          // Drops a dragged value that is still held, which would otherwise go on hiding the new
          // `value`.
          show(null);
          onCommit(1);
        }}
      >
        {decimalText(shown, 1, { exact: true })}×
      </button>
    </div>
  );
}

export function PatternChoice({ value, onChange }: { value: string | undefined; onChange: (bg: string) => void }) {
  const choices = PATTERNS.map((pattern) => ({ value: pattern.value, label: pattern.label() }));
  // A pattern that is missing or not in the list is shown as blank; the paper itself is not
  // changed by that.
  const chosen = choices.find((choice) => choice.value === value)?.value ?? 'blank';
  return <Segments label={tx('纸的底纹')} value={chosen} options={choices} onChange={onChange} />;
}

interface PaperControlsProps {
  value: Paper;
  /** What to show while a choice is being made, and null when that ends. */
  onLive: (paper: Paper | null) => void;
  /** The one field that changed, with a name for the step. */
  onChange: (paper: Paper, label: string) => void;
}

/** Pattern, colour and spacing of paper, for a menu. */
export function PaperControls({ value: { bg, paper, gap }, onLive, onChange }: PaperControlsProps) {
  // Undefined is a real choice here: the paper that follows the theme. The preview ends even if
  // the colour is the one already set, but then no step is made.
  const pick = (color: string | undefined) => {
    onLive(null);
    if (color !== paper) onChange({ paper: color }, tx('换纸色'));
  };
  return (
    <div className="ink-paper-controls">
      <PatternChoice value={bg} onChange={(chosen) => chosen !== bg && onChange({ bg: chosen }, tx('换纸'))} />
      <div className="ink-paper-colors">
        {PAPERS.map(({ color, label }) => (
          <button
            key={color ?? ''}
            type="button"
            className={color ? 'ink-swatch' : 'ink-swatch auto'}
            title={label()}
            aria-label={label()}
            aria-pressed={color === paper}
            style={{ '--swatch': paperBackground('', color, 0, 0).backgroundColor } as CSSProperties}
            onClick={() => pick(color)}
          />
        ))}
        <ColorInput
          value={paperColor(paper)}
          label={tx('其他颜色')}
          onLive={(color) => onLive({ paper: color })}
          onPick={pick}
        />
      </div>
      <GapSlider
        value={gapFactor(gap)}
        onLive={(live) => onLive(live === null ? null : { gap: live })}
        onCommit={(chosen) => onChange({ gap: chosen }, tx('调整底纹间距'))}
      />
    </div>
  );
}
