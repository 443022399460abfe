import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { keyReleased } from '../keys/index.ts';

interface VcSliderProps {
  /** Names it for style sheets and tests. */
  k: string;
  label: string;
  min: number;
  max: number;
  step: number;
  value: number;
  show: (value: number) => string;
  disabled?: boolean;
  /** Called with the value on release; false takes the slider back. */
  onCommit: (value: number) => unknown;
  onLive?: (value: number) => void;
}

/** A parameter that the engine takes once the slider is let go. */
export function VcSlider({ k, label, min, max, step, value, show, disabled, onCommit, onLive }: VcSliderProps) {
  const input = useRef<HTMLInputElement>(null);
  const [shown, setShown] = useState(value);
  useEffect(() => setShown(value), [value]);
  const newest = useRef({ value, onCommit });
  newest.current = { value, onCommit };
  useEffect(() => {
    let waits = false;
    // React's own `onChange` comes with every step of a drag, this one with every step of a held key.
    const commit = async () => {
      if (waits) return;
      waits = true;
      await keyReleased();
      waits = false;
      const { onCommit: take } = newest.current;
      if ((await take(Number(input.current?.value))) === false) setShown(newest.current.value);
    };
    const element = input.current;
    element?.addEventListener('change', commit);
    return () => element?.removeEventListener('change', commit);
  }, []);
  const filled = max > min ? (shown - min) / (max - min) : 0;
  return (
    <label className="mu-vc-row" data-k={k}>
      <span>{label}</span>
      <input
        ref={input}
        type="range"
        className="rg"
        style={{ '--f': filled, '--p': `${filled * 100}%` } as CSSProperties}
        min={min}
        max={max}
        step={step}
        value={shown}
        disabled={disabled}
        aria-label={label}
        aria-valuetext={show(shown)}
        onChange={({ target }) => {
          setShown(Number(target.value));
          onLive?.(Number(target.value));
        }}
      />
      <output>{show(shown)}</output>
    </label>
  );
}
