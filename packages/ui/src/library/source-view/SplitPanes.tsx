/*
 * Lays out the panes of split reading as a CSS grid, with draggable dividers drawn over its
 * tracks. Panes, focus and divider positions live in the split store, so clicks, drags and keys
 * call its functions, and the new state comes back through the subscription. Each pane shows its
 * source, or the chooser while it has none.
 */
import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { X } from 'lucide-react';
import { type KeyboardEvent, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { IconButton } from '../../kit/controls/index.ts';
import { followDrag } from '../../kit/drag/index.ts';
import {
  closeSplitPane,
  focusSplitPane,
  moveDividers,
  type SplitPane,
  showInSplit,
  useSplitStore,
} from '../reading/index.ts';
import { sourceName } from '../sources/index.ts';
import SourceChooser from './SourceChooser.tsx';
import { SourceView } from './SourceView.tsx';
import { useShownSource } from './shown-source.ts';

/**
 * `at` is the first track's share: 0.3 gives `0.3fr` and `0.7fr`. The minimum of 0 lets a track
 * get narrower than its content, which would otherwise push the divider's line out of place.
 */
const tracks = (split: boolean, at: number): string =>
  split ? `minmax(0, ${at}fr) minmax(0, ${1 - at}fr)` : 'minmax(0, 1fr)';

/** Up to four sources of a set side by side, with dividers that can be moved. */
export default function SplitPanes({ set }: { set: SetEntry }) {
  // The selector builds a new object at each call. Without the shallow comparison, a change to
  // other fields, such as the pages that panes report, would draw all panes again.
  const { layout, panes, focus, x, y } = useSplitStore(
    useShallow(({ layout, panes, focus, x, y }) => ({ layout, panes, focus, x, y })),
  );
  const grid = useRef<HTMLDivElement>(null);
  const columns = layout !== 'rows';
  // A grid with two panes left has one row; the second row starts with the third pane.
  const rows = layout === 'rows' || (layout === 'grid' && panes.length > 2);
  // Holds the paths of all panes, with null for an empty one, so that no chooser offers a source
  // twice.
  const taken = panes.map(({ source }) => source);
  return (
    <div
      className="split-panes"
      ref={grid}
      data-count={panes.length}
      style={{ gridTemplateColumns: tracks(columns, x), gridTemplateRows: tracks(rows, y) }}
    >
      {panes.map((pane) => (
        <Pane key={pane.id} set={set} pane={pane} taken={taken} focused={pane.id === focus} />
      ))}
      {columns && <Divider axis="x" at={x} grid={grid} length={panes.length === 3 ? y : 1} />}
      {rows && <Divider axis="y" at={y} grid={grid} length={1} />}
    </div>
  );
}

interface PaneProps {
  set: SetEntry;
  pane: SplitPane;
  taken: (string | null)[];
  focused: boolean;
}

function Pane({ set, pane, taken, focused }: PaneProps) {
  const source = useShownSource(set, pane.source);
  const name = source ? sourceName(source) : tx('空白窗格');
  // Called in the capture phase, so the pane has the focus before anything inside it handles the
  // click, even if that stops the event.
  const focus = () => focusSplitPane(pane.id);
  return (
    <section
      className={focused ? 'split-pane on' : 'split-pane'}
      aria-label={name}
      onPointerDownCapture={focus}
      onFocusCapture={focus}
    >
      <header>
        <span>{name}</span>
        <IconButton label={tx('关闭这一格')} onClick={() => closeSplitPane(pane.id)}>
          <X size={14} aria-hidden />
        </IconButton>
      </header>
      <div className="split-body">
        {source ? (
          <SourceView set={set.id} source={source} pane={pane.id} />
        ) : (
          <SourceChooser
            set={set}
            lost={pane.source}
            taken={taken}
            onPick={(path) => {
              // `showInSplit` fills the focused pane, so this one has to take the focus first.
              focus();
              showInSplit(path);
            }}
          />
        )}
      </div>
    </section>
  );
}

interface DividerProps {
  axis: 'x' | 'y';
  at: number;
  /** How much of the other axis it takes. */
  length: number;
  grid: { current: HTMLElement | null };
}

function Divider({ axis, at, length, grid }: DividerProps) {
  // Turns the pointer's place into a share of the grid: with left 100 and width 800, clientX 500
  // gives 0.5. The grid is measured at each move, so scrolling or resizing during a drag does no
  // harm.
  const move = ({ clientX, clientY }: PointerEvent) => {
    if (!grid.current) return;
    const { left, top, width, height } = grid.current.getBoundingClientRect();
    moveDividers(axis === 'x' ? { x: (clientX - left) / width } : { y: (clientY - top) / height }, false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const [less, more] = axis === 'x' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    if (event.key !== less && event.key !== more) return;
    event.preventDefault();
    // One press moves the divider by two hundredths of the grid, from 0.5 to 0.52 or 0.48.
    moveDividers({ [axis]: at + (event.key === more ? 0.02 : -0.02) }, true);
  };
  // With three panes the vertical divider gets `y` as its length and ends where the horizontal one
  // runs; otherwise it takes the full height.
  const place =
    axis === 'x' ? { left: `${at * 100}%`, height: `${length * 100}%` } : { top: `${at * 100}%`, width: '100%' };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      className={`split-divider ${axis}`}
      role="separator"
      aria-orientation={axis === 'x' ? 'vertical' : 'horizontal'}
      aria-label={tx('拖动调整窗格大小')}
      aria-valuenow={Math.round(at * 100)}
      tabIndex={0}
      style={place}
      onPointerDown={(event) => {
        event.preventDefault();
        if (event.button !== 0) return;
        followDrag(event, {
          element: event.currentTarget,
          move,
          done: () => moveDividers({}, true),
          // `at` is still the value from when the drag began, as this function was made then;
          // cancelling puts the divider back there.
          cancel: () => moveDividers({ [axis]: at }, true),
        });
      }}
      onDoubleClick={() => moveDividers({ [axis]: 0.5 }, true)}
      onKeyDown={onKeyDown}
    />
  );
}
