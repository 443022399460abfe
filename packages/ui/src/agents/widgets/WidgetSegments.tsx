/*
 * Switches between views, and measures its own row of tabs to decide whether a dropdown must
 * replace it. The parent owns the selected index.
 */
import { tx } from '@lumivane/core/i18n';
import { useLayoutEffect, useState } from 'react';
import { Picker } from '../../kit/controls/index.ts';
import { useWidth } from './sizes.ts';

interface WidgetSegmentsProps {
  labels: string[];
  selected: number;
  onSelect: (index: number) => void;
}

/** A row of tabs, or a dropdown where the row does not fit. */
export function WidgetSegments({ labels, selected, onSelect }: WidgetSegmentsProps) {
  const [ref, available] = useWidth<HTMLDivElement>();
  // The width is kept with the labels it was measured for, since a collapsed row is no longer
  // there to measure.
  const [row, setRow] = useState({ labels: '', width: 0 });
  const shown = labels.join('\n');
  // Changed labels do not match the stored ones, so the row comes back and is measured anew before
  // the paint. A row of 301 in 300 pixels stays; 302 collapses.
  const collapsed = row.labels === shown && available > 0 && row.width > available + 1;
  useLayoutEffect(() => {
    // Null while the dropdown shows, which keeps the last width.
    const buttons = ref.current!.querySelector<HTMLElement>('.seg');
    if (buttons && available > 0) setRow({ labels: shown, width: buttons.offsetWidth });
  }, [ref, shown, available]);

  return (
    <div ref={ref} className="gw-segments">
      {collapsed ? (
        <Picker
          title={tx('切换视图')}
          value={String(selected)}
          options={labels.map((label, index) => ({ value: String(index), label }))}
          onChange={(value) => onSelect(Number(value))}
        />
      ) : (
        <div className="seg" role="tablist">
          {labels.map((label, index) => (
            <button
              key={index}
              type="button"
              role="tab"
              aria-selected={index === selected}
              className={index === selected ? 'on' : undefined}
              onClick={() => onSelect(index)}
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
