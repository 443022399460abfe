/*
 * Offers the appearances as a row of buttons, or as a dropdown when the row is too narrow for
 * them. A ResizeObserver measures again whenever the row changes size, and both controls get the
 * same value, options and handler.
 */
import { tx } from '@lumivane/core/i18n';
import { useLayoutEffect, useRef, useState } from 'react';
import { APPEARANCES, type Appearance, appearanceChoice, setAppearance } from '../../kit/appearance/index.ts';
import { Picker, Segments } from '../../kit/controls/index.ts';

/** Light, dark and the others: as buttons where they fit, else as a dropdown. */
export function AppearanceRow() {
  const chosen = appearanceChoice.use();
  const row = useRef<HTMLDivElement>(null);
  const label = useRef<HTMLSpanElement>(null);
  /** What the buttons take, measured while they show. */
  const needed = useRef(0);
  const [compact, setCompact] = useState(false);

  useLayoutEffect(() => {
    const box = row.current;
    if (!box) return;
    const fit = () => {
      const width = box.clientWidth;
      // A row that is not laid out has no width, which says nothing about the fit, so the last
      // choice stays.
      if (width === 0) return;
      const buttons = box.querySelector<HTMLElement>('.seg');
      // The dropdown leaves no buttons to measure, so the last measured need is kept to tell when
      // they fit again.
      if (buttons && label.current) {
        const { columnGap, paddingLeft, paddingRight } = getComputedStyle(box);
        const room = [columnGap, paddingLeft, paddingRight].map((size) => Number.parseFloat(size) || 0);
        needed.current = room.reduce((sum, size) => sum + size, label.current.offsetWidth + buttons.offsetWidth);
      }
      // With a label of 60, buttons of 300, a gap of 12 and paddings of 16 each, the need is 404:
      // a row of 380 gets the dropdown, one of 404 the buttons.
      setCompact(needed.current > width);
    };
    fit();
    const sizes = new ResizeObserver(fit);
    sizes.observe(box);
    return () => sizes.disconnect();
  }, []);

  const choices = {
    value: chosen,
    options: APPEARANCES.map(({ id, name }) => ({ value: id, label: name })),
    onChange: (id: Appearance['id']) => setAppearance(id),
  };
  return (
    <div className="row appearance-row" ref={row}>
      <span ref={label} className="row-label">
        {tx('外观')}
      </span>
      {compact ? <Picker title={tx('外观')} {...choices} /> : <Segments label={tx('外观')} {...choices} />}
    </div>
  );
}
