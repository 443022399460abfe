/*
 * Draws one entry of a document's contents as a list item and calls itself for the entries below
 * it, one level deeper each time. The active entry and the jump callback pass down unchanged, so a
 * click at any depth reaches the same handler with that entry's page and height. Each row keeps
 * its own fold state.
 */
import { tx } from '@lumivane/core/i18n';
import { ChevronRight } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { InlineMarkdown } from '../../markdown/index.ts';
import type { ContentsItem } from './outline.ts';

export interface OutlineRowProps {
  item: ContentsItem;
  /** 0 for the top level. */
  depth: number;
  /** The entry of the place that is being read. */
  active?: ContentsItem;
  onGoto: (page: number, y?: number) => void;
}

/** An entry of the contents with those below it. */
export function OutlineRow({ item, depth, active, onGoto }: OutlineRowProps) {
  // Top-level entries start unfolded, deeper ones folded. Folding removes the rows below, so their
  // own fold states start afresh when they return.
  const [open, setOpen] = useState(depth === 0);
  const row = useRef<HTMLDivElement>(null);
  // Compared by identity: `active` must be the very object from this tree, as an equal copy would
  // mark nothing.
  const isActive = item === active;
  const hasChildren = item.children.length > 0;
  useEffect(() => {
    // `nearest` leaves the list still when the row is already in view.
    if (isActive) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isActive]);
  return (
    <li>
      <div ref={row} className={isActive ? 'pdf-entry on' : 'pdf-entry'} style={{ paddingLeft: 6 + 14 * depth }}>
        <button
          type="button"
          className="pdf-fold"
          hidden={!hasChildren}
          aria-expanded={open}
          aria-label={open ? tx('收起') : tx('展开')}
          onClick={() => setOpen(!open)}
        >
          <ChevronRight size={14} aria-hidden />
        </button>
        <button
          type="button"
          className="pdf-goto"
          aria-current={isActive || undefined}
          onClick={() => onGoto(item.page, item.y)}
        >
          <InlineMarkdown text={item.title} />
          <span className="pdf-number">{item.page}</span>
        </button>
      </div>
      {open && hasChildren && (
        <ul>
          {item.children.map((child, index) => (
            <OutlineRow key={index} item={child} depth={depth + 1} active={active} onGoto={onGoto} />
          ))}
        </ul>
      )}
    </li>
  );
}
