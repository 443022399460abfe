/*
 * Lists a board's items, without its shapes, as buttons with a small picture or text and a name. A
 * click hands the item's id to `onPick`; the view itself changes nothing.
 */
import { tx } from '@lumivane/core/i18n';
import type { BoardItem } from '@lumivane/core/ink';
import { colorStyle, ItemPicture } from './ItemView.tsx';
import { displayName, field, isLive } from './items.ts';

function GridThumb({ it, set }: { it: BoardItem; set: string }) {
  // The field that stands in for the item: its own text, the fallback of a live item, or else the
  // path.
  const shown = it.kind === 'sticky' || it.kind === 'text' ? 'text' : isLive(it) ? 'fallback' : 'path';
  return (
    <span className="board-thumb" data-kind={it.kind} style={colorStyle(it)} aria-hidden>
      {it.kind === 'image' ? <ItemPicture it={it} set={set} /> : <span>{field(it, shown)}</span>}
    </span>
  );
}

interface BoardGridViewProps {
  items: readonly BoardItem[];
  set: string;
  onPick: (id: string) => void;
}

export function BoardGridView({ items, set, onPick }: BoardGridViewProps) {
  // `filter` makes a new array, so sorting leaves the document's order alone. Items go from top to
  // bottom, and from left to right only where `y` is exactly equal.
  const listed = items.filter(({ kind }) => kind !== 'shape').sort((a, b) => a.y - b.y || a.x - b.x);
  return (
    <section className="board-grid board-float" aria-label={tx('网格视图')}>
      {listed.map((it) => (
        <button key={it.id} type="button" title={displayName(it)} onClick={() => onPick(it.id)}>
          <GridThumb it={it} set={set} />
          <span className="board-grid-name">{displayName(it)}</span>
        </button>
      ))}
    </section>
  );
}
