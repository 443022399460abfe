/*
 * Draws one set as a tile, in two stages to keep a long shelf quick. The outer `article` is there
 * from the start and is what `useNear` watches; the face inside it, with cover, figures and
 * buttons, is drawn once that hook reports the tile as near. The figures and the wording of the
 * time come from `setCardStats` and `relativeTime`.
 */
import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { Ellipsis } from 'lucide-react';
import { memo, useRef } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { useCoverUrl } from '../covers/cover-url.ts';
import { relativeTime, setCardStats } from '../figures.ts';
import { openClickedSet } from '../open-set.ts';
import { draggedKey } from '../tree/drag-sets.ts';
import { itemMenuAtButton, itemMenuAtPointer } from '../tree/item-menu.ts';
import { useNear } from '../use-near.ts';

/**
 * Equals the highest rarity that `setCardStats` gives, so the fullest set lights every pip.
 */
const MOST_PIPS = 5;

interface SetTileProps {
  set: SetEntry;
  /** Whether the Tab key stops here. */
  stop: boolean;
  /** Picked together with others. */
  picked: boolean;
  /** Stands where it shows without scrolling. */
  first: boolean;
}

/** A set on the shelf: its cover with the printed figures, its name, and what is in it. */
export const SetTile = memo(function SetTile(props: SetTileProps) {
  // Through `memo` a tile is drawn again when one of its own props changes, so moving the focus or
  // picking one tile leaves the rest of the shelf alone.
  const { id } = props.set;
  const box = useRef<HTMLElement>(null);
  const near = useNear(box, props.first);
  // Key, drop mark and context menu sit on the `article`, so they work before the face is drawn.
  return (
    <article ref={box} className="tile" data-drop-set={id} {...draggedKey(id)} onContextMenu={itemMenuAtPointer(id)}>
      {near && <TileFace {...props} />}
    </article>
  );
});

/**
 * Kept apart from `SetTile` so that a tile far away neither asks for its cover nor works out its
 * figures.
 */
function TileFace({ set, stop, picked }: SetTileProps) {
  const cover = useCoverUrl(set);
  // Seven sources, for example, reach the thresholds 1, 3 and 6, which gives rarity 4 and lights
  // four of the five pips.
  const { year, no, date, n, rarity } = setCardStats(set);
  const name = set.meta.name || set.id;
  // Takes the same field as the `date` above. If it can't be parsed this is `NaN`, but `date` is
  // then empty and the line below leaves the time out.
  const used = Date.parse(set.meta.opened ?? set.meta.created);
  return (
    <>
      <button
        type="button"
        className="tile-open"
        data-key={set.id}
        tabIndex={stop ? 0 : -1}
        aria-pressed={picked || undefined}
        onClick={(event) => openClickedSet(set.id, event)}
      >
        <span className="tile-cover">
          <img src={cover} alt="" loading="lazy" decoding="async" draggable={false} />
          <span className="tile-print" aria-hidden>
            <span>
              {year} · {no}
            </span>
            <span className="tile-pips">
              {Array.from({ length: MOST_PIPS }, (_, pip) => (
                <i key={pip} className={pip < rarity ? 'on' : undefined} />
              ))}
            </span>
          </span>
        </span>
        <span className="tile-name" title={name}>
          {name}
        </span>
        <span className="tile-line" title={date}>
          {n === 0 ? tx('还没有原文') : tx('{n} 份原文', { n })}
          {date && ` · ${relativeTime(used)}`}
        </span>
      </button>
      <IconButton
        label={tx('更多操作')}
        className="tile-more"
        tabIndex={-1}
        aria-haspopup="menu"
        onClick={itemMenuAtButton(set.id)}
      >
        <Ellipsis size={16} aria-hidden />
      </IconButton>
    </>
  );
}
