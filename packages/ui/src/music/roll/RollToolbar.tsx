/*
 * Draws the piano roll's toolbar from the shared `usePianoRoll` store and writes each choice back:
 * the tool straight into the store, the grid, quantise settings and toggles through
 * `setRollPrefs`. The quantise button acts through the current controller and does nothing if
 * there is none. A resize observer finds the widths at which the bar overflows; there the toggles
 * leave the bar and become items of a popup menu. Both menus share one piece of state, so opening
 * one replaces the other.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { AudioLines, ChevronDown, Ellipsis, Eraser, MousePointer2, Pencil, SquareArrowRight } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { painted } from '../../frame/app/index.ts';
import { IconButton, type MenuItem, Picker, PopupMenu, Segments } from '../../kit/controls/index.ts';
import { bindingOf, formatShortcut } from '../../kit/shortcuts/index.ts';
import { toolbarOverflows } from '../panels/index.ts';
import { rollTools } from '../places/index.ts';
import {
  QUANTIZE_DIVISIONS,
  ROLL_SNAPS,
  type RollSnap,
  STRENGTHS,
  setRollPrefs,
  usePianoRoll,
} from '../state/index.ts';
import { rollController } from './current.ts';

/**
 * Without a binding the bare label is used, so that no title ends in empty brackets.
 */
const withKey = (label: string, id: string) => {
  const binding = bindingOf(id);
  return binding ? `${label} (${formatShortcut(binding)})` : label;
};

/**
 * A function, so that the labels are translated at each render and not once when the module loads.
 */
const tools = () => [
  { value: 'pointer' as const, label: tx('指针'), icon: <MousePointer2 size={14} aria-hidden /> },
  { value: 'pencil' as const, label: tx('铅笔'), icon: <Pencil size={14} aria-hidden /> },
  { value: 'eraser' as const, label: tx('橡皮'), icon: <Eraser size={14} aria-hidden /> },
];

/**
 * The snaps that don't read as a plain fraction of their own value. Functions again, to translate
 * at the time of use.
 */
const SNAP_NAMES: Partial<Record<RollSnap, () => string>> = {
  smart: () => tx('自动'),
  bar: () => tx('小节'),
  half: () => '1/2',
  off: () => tx('关'),
};
/**
 * A snap without an entry is read as a fraction: 16 would give `1/16`, while `half` takes its
 * `1/2` from the table.
 */
const snapName = (snap: RollSnap) => SNAP_NAMES[snap]?.() ?? `1/${snap}`;

/**
 * These divisions get two entries in the menu, so 8 yields the ids `8` and `8t`; the others get
 * the straight one alone.
 */
const hasTriplet = (div: number) => div === 8 || div === 16;

/**
 * Reads the store once, without subscribing: the check marks are those of the moment the menu is
 * opened.
 */
function quantizeItems(): MenuItem[] {
  const { quant, strength } = usePianoRoll.getState();
  const grids = QUANTIZE_DIVISIONS.flatMap((div) =>
    (hasTriplet(div) ? [false, true] : [false]).map((triplet) => ({ div, triplet })),
  );
  return [
    { heading: tx('对齐到') },
    ...grids.map(
      (grid): MenuItem => ({
        id: `${grid.div}${grid.triplet ? 't' : ''}`,
        label: grid.triplet ? tx('1/{div} 三连音', { div: grid.div }) : `1/${grid.div}`,
        checked: quant.div === grid.div && quant.triplet === grid.triplet,
        radio: true,
        // Division and triplet are set together, as one entry stands for both.
        run: () => setRollPrefs({ quant: grid }),
      }),
    ),
    { separator: true },
    { heading: tx('强度') },
    ...STRENGTHS.map(
      (share): MenuItem => ({
        id: `s${share}`,
        label: percentText(share * 100),
        checked: strength === share,
        radio: true,
        // The share is a fraction, shown as a percentage: 0.5 reads as 50. The `s` in the id keeps
        // it apart from the ids of the grids.
        run: () => setRollPrefs({ strength: share }),
      }),
    ),
  ];
}

interface Place {
  x: number;
  y: number;
}

/**
 * In coordinates of the window, as `getBoundingClientRect` gives them, with a gap of two pixels
 * under the button.
 */
const below = (element: Element): Place => {
  const { left, bottom } = element.getBoundingClientRect();
  return { x: left, y: bottom + 2 };
};

/** Follows once the notes are drawn: to lay out the toolbar in the same frame would keep them waiting. */
function useSelectedCount(): number {
  // Starts at 0, so the first render shows nothing selected until the effect has read the store.
  const [count, setCount] = useState(0);
  useEffect(() => {
    const show = () => setCount(usePianoRoll.getState().selCount);
    // A subscription reports later changes only, so the present count is taken by hand.
    show();
    return usePianoRoll.subscribe((now, before) => {
      // `show` reads the store when it runs, not the `now` of this call, so several changes before
      // a paint all end at the latest count.
      if (now.selCount !== before.selCount) void painted().then(show);
    });
  }, []);
  return count;
}

/**
 * A component of its own, so that a change of the selection renders this button again and not the
 * whole toolbar.
 */
function QuantizeButton() {
  const { div, triplet } = usePianoRoll((roll) => roll.quant);
  const hasNotes = useSelectedCount() > 0;
  return (
    <button
      type="button"
      className="btn sm"
      disabled={!hasNotes}
      title={withKey(tx('量化'), 'music.roll.quantize')}
      onClick={() => rollController()?.edits.quantize()}
    >
      {tx('量化')} 1/{div}
      {triplet ? 'T' : ''}
    </button>
  );
}

function SelectedCount() {
  const n = useSelectedCount();
  return n > 0 && <output className="mu-roll-count">{tx('选中 {n} 个音符', { n })}</output>;
}

/** Tools, grid and quantising. What finds no room goes into a menu. */
export function RollToolbar({ project, trackId }: { project: ProjectClient; trackId: string | null }) {
  // The selector builds a new object each time; `useShallow` compares its fields, so that only a
  // real change renders.
  const { tool, snap, triplet, follow, hear } = usePianoRoll(
    // Not its place and zoom, which change with every frame of a scroll.
    useShallow((roll) => ({
      tool: roll.tool,
      snap: roll.snap,
      triplet: roll.triplet,
      follow: roll.follow,
      hear: roll.hear,
    })),
  );
  // Null while closed. The items are a snapshot from the click that opened the menu.
  const [menu, setMenu] = useState<(Place & { items: MenuItem[]; label: string }) | null>(null);
  const bar = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(0);
  /** The bar has overflown at this width. */
  const tight = useRef(0);
  // Suppose the bar overflows at 600: it is compact at 600 and below and full again from 601.
  // Width 0 means not measured yet and counts as full.
  const compact = width > 0 && width <= tight.current;
  useEffect(() => {
    const element = bar.current;
    if (!element) return;
    const observer = new ResizeObserver(() => {
      // The mark is raised before `setWidth`, because changing a ref renders nothing: the render
      // that follows compares with the new value. It never sinks while the toolbar lives.
      if (element.clientWidth > tight.current && toolbarOverflows(element)) tight.current = element.clientWidth;
      setWidth(element.clientWidth);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  // One list for the buttons and the menu, so that a toggle does the same in either place.
  const toggles = [
    {
      id: 'follow',
      label: tx('跟随播放线'),
      on: follow,
      icon: <SquareArrowRight size={15} aria-hidden />,
      run: () => setRollPrefs({ follow: !follow }),
    },
    {
      id: 'hear',
      label: tx('编辑时试听'),
      on: hear,
      icon: <AudioLines size={15} aria-hidden />,
      run: () => setRollPrefs({ hear: !hear }),
    },
  ];
  // The items are built at the click, so they show the settings as they are then.
  const openQuantize = (element: Element) => setMenu({ ...below(element), items: quantizeItems(), label: tx('量化') });
  const more: MenuItem[] = toggles.map(({ id, label, on, run }) => ({ id, label, checked: on, run }));
  return (
    <div
      ref={bar}
      className={compact ? 'mu-roll-bar compact' : 'mu-roll-bar'}
      role="toolbar"
      aria-label={tx('钢琴卷帘')}
    >
      <Segments
        label={withKey(tx('工具⟨音乐⟩'), 'music.roll.tool')}
        value={tool}
        options={tools()}
        onChange={(next) => usePianoRoll.setState({ tool: next })}
      />
      <Picker
        title={tx('网格')}
        value={snap}
        options={['smart' as const, ...ROLL_SNAPS.filter((each) => each !== 'smart')].map((each) => ({
          value: each,
          label: tx('网格 {value}', { value: snapName(each) }),
        }))}
        onChange={(next) => setRollPrefs({ snap: next })}
      />
      <IconButton
        label={tx('三连音')}
        pressed={triplet}
        disabled={snap === 'smart' || snap === 'bar' || snap === 'off'}
        onClick={() => setRollPrefs({ triplet: !triplet })}
      >
        <span className="mu-roll-three">3</span>
      </IconButton>
      <span className="mu-roll-quant">
        <QuantizeButton />
        <IconButton label={tx('量化设置')} aria-haspopup="menu" onClick={(event) => openQuantize(event.currentTarget)}>
          <ChevronDown size={13} aria-hidden />
        </IconButton>
      </span>
      {!compact &&
        toggles.map(({ id, label, on, icon, run }) => (
          <IconButton key={id} label={label} pressed={on} onClick={run}>
            {icon}
          </IconButton>
        ))}
      {trackId !== null &&
        rollTools.all().map(({ id, component: Tool }) => <Tool key={id} project={project} trackId={trackId} />)}
      {compact && (
        <IconButton
          label={tx('更多')}
          aria-haspopup="menu"
          onClick={(event) => setMenu({ ...below(event.currentTarget), items: more, label: tx('更多') })}
        >
          <Ellipsis size={15} aria-hidden />
        </IconButton>
      )}
      <span className="mu-roll-gap" />
      <SelectedCount />
      {menu && <PopupMenu {...menu} onClose={() => setMenu(null)} />}
    </div>
  );
}
