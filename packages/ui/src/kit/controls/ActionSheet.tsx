/*
 * Shows a list of options over the page and reports the chosen one by its index. The state comes
 * from a shared store: showActionSheet fills it, ActionSheet draws it into the body, and null
 * takes it away. Cancelling, pressing the backdrop and choosing all go through the same closing
 * call, and only choosing calls `pick`.
 */
import { tx } from '@lumivane/core/i18n';
import { Check } from 'lucide-react';
import { type SyntheticEvent, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { type SheetState, showActionSheet, useActionSheet } from './action-sheet.ts';
import { useFocusInside } from './focus.ts';

/**
 * React passes events from a portal on to the component's React parents. Inside the box, this also
 * keeps a press from reaching the backdrop, which would close the sheet.
 */
const stop = (event: SyntheticEvent) => event.stopPropagation();
const close = () => showActionSheet(null);

/** The page's one action sheet; mounted once. */
export function ActionSheet() {
  const sheet = useActionSheet((state) => state.sheet);
  return sheet && createPortal(<Sheet {...sheet} />, document.body);
}

function Sheet({ title, options, current, pick }: SheetState) {
  const box = useRef<HTMLDivElement>(null);
  useFocusInside(box);
  // Runs once on mounting, so that the current option of a long list is in view.
  useEffect(() => {
    box.current?.querySelector('.sheet-row.on')?.scrollIntoView({ block: 'center' });
  }, []);
  // Each option keeps its index from before the grouping, since groups can change the order. With
  // the groups A, B, A the rows appear as 0, 2, 1, and `pick` still gets the caller's index.
  // Options without a group share one that has no heading.
  const groups = Map.groupBy(
    options.map((option, index) => ({ ...option, index })),
    ({ group }) => group ?? '',
  );

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what Escape does
    <div className="menu-backdrop sheet-backdrop" onMouseDown={close} onKeyDown={stop}>
      <div
        ref={box}
        className="sheet"
        role="dialog"
        aria-modal="true"
        aria-label={title || tx('选择')}
        tabIndex={-1}
        onMouseDown={stop}
      >
        <div className="sheet-group">
          {title && <div className="sheet-title">{title}</div>}
          <div className="sheet-list">
            {[...groups].map(([group, rows]) => (
              <div key={group}>
                {group && <div className="sheet-gh">{group}</div>}
                {rows.map(({ label, disabled, index }) => (
                  <button
                    key={index}
                    type="button"
                    className={index === current ? 'sheet-row on' : 'sheet-row'}
                    aria-pressed={index === current}
                    disabled={disabled}
                    onClick={() => {
                      // Closing comes first, so that a sheet opened by `pick` isn't closed again
                      // at once.
                      close();
                      pick(index);
                    }}
                  >
                    <span>{label}</span>
                    {index === current && <Check size={18} aria-hidden />}
                  </button>
                ))}
              </div>
            ))}
          </div>
        </div>
        <button type="button" className="sheet-cancel" onClick={close}>
          {tx('取消')}
        </button>
      </div>
    </div>
  );
}
