import { tx } from '@lumivane/core/i18n';
import { ChevronRight } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { InlineMarkdown } from '../../../text/markdown/index.ts';

/** An entry of a table of contents. */
interface Entry<Item> {
  title: string;
  children: Item[];
}

interface ContentsRowProps<Item> {
  item: Item;
  /** 0 for the top level. */
  depth: number;
  /** The entry of the place that is being read. */
  active?: Item;
  /** What stands at the end of the row. */
  place?: (item: Item) => ReactNode;
  onGoto: (item: Item) => void;
}

const holds = <Item extends Entry<Item>>(item: Item, wanted: Item | undefined): boolean =>
  item.children.some((child) => child === wanted || holds(child, wanted));

/** An entry of the contents with those below it. */
export function ContentsRow<Item extends Entry<Item>>(props: ContentsRowProps<Item>) {
  const { item, depth, active, place, onGoto } = props;
  const [open, setOpen] = useState(depth === 0);
  const row = useRef<HTMLDivElement>(null);
  const hasChildren = item.children.length > 0;
  // A folded row stands for those below it.
  const isActive = item === active || (!open && active !== undefined && holds(item, active));
  useEffect(() => {
    if (isActive) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isActive]);
  return (
    <li>
      <div ref={row} className={isActive ? 'read-entry on' : 'read-entry'} style={{ paddingLeft: 6 + 14 * depth }}>
        <button
          type="button"
          className="read-fold"
          hidden={!hasChildren}
          aria-expanded={open}
          aria-label={open ? tx('收起') : tx('展开')}
          onClick={() => setOpen(!open)}
        >
          <ChevronRight size={14} aria-hidden />
        </button>
        <button type="button" className="read-goto" aria-current={isActive || undefined} onClick={() => onGoto(item)}>
          <InlineMarkdown text={item.title} plain />
          {place && <span className="read-number">{place(item)}</span>}
        </button>
      </div>
      {open && hasChildren && (
        <ul>
          {item.children.map((child, index) => (
            <ContentsRow key={index} {...props} item={child} depth={depth + 1} />
          ))}
        </ul>
      )}
    </li>
  );
}
