/*
 * Draws the row of tabs above the pane's body, with its buttons for a new tab, the overview and
 * collapsing. The order and the active tab live in the pane store; a tab only calls store actions
 * by id and keeps no state but the place of its open context menu. Mouse, drag and keyboard all
 * end in those same actions.
 */
import { tx } from '@lumivane/core/i18n';
import { Plus, X } from 'lucide-react';
import { type DragEvent, type KeyboardEvent, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { IconButton, type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import {
  activatePaneTab,
  closePaneTab,
  movePaneTab,
  openPaneTab,
  type PaneTab,
  paneOf,
  paneTabKind,
  paneTabLabel,
  usePaneStore,
} from '../pane-tabs/index.ts';
import { CollapseButton, OverviewButton } from './PaneButtons.tsx';

/**
 * A type of its own lets a tab tell a dragged tab from dragged files or text.
 */
const TAB_DRAG_TYPE = 'application/x-lumivane-pane-tab';
/**
 * Stands in for kinds without a subscription. Being one constant function, it does not make
 * useSyncExternalStore subscribe anew on each render.
 */
const never = () => () => {};

function paneTabIcon(tab: PaneTab) {
  const kind = paneTabKind(tab);
  return kind && (kind.iconOf?.(tab) || <kind.icon size={15} aria-hidden />);
}

function menuItems(chatKey: string, { id }: PaneTab): MenuItem[] {
  const { tabs } = paneOf(chatKey);
  const closing = (label: string, closed: PaneTab[]) => ({
    id: label,
    label,
    disabled: closed.length === 0,
    // Closes by id, because indexes shift as tabs go.
    run: () => {
      for (const tab of closed) closePaneTab(chatKey, tab.id);
    },
  });
  // For the tabs A, B, C and a menu on B, the entries close B, then A and C, then C. On C the last
  // list is empty, so that entry is disabled.
  const index = tabs.findIndex((tab) => tab.id === id);
  return [
    closing(tx('关闭标签页'), tabs.slice(index, index + 1)),
    closing(tx('关闭其他标签页'), tabs.toSpliced(index, 1)),
    closing(tx('关闭右侧标签页'), tabs.slice(index + 1)),
  ];
}

function Tab({ chatKey, tab, index, active }: { chatKey: string; tab: PaneTab; index: number; active: boolean }) {
  const project = usePaneStore((state) => state.project);
  // The label can change without the tab changing, so it is read again whenever the kind reports a
  // change.
  const label = useSyncExternalStore(paneTabKind(tab)?.subscribe ?? never, () => paneTabLabel(tab, project));
  const [menuAt, setMenuAt] = useState<{ x: number; y: number }>();
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = box.current;
    if (!active || !element) return;
    // An observer also reports once when it starts, so a tab that becomes active scrolls into view
    // at once, and again when it or the strip changes size.
    const watching = new ResizeObserver(() => element.scrollIntoView({ block: 'nearest', inline: 'nearest' }));
    watching.observe(element);
    watching.observe(element.parentElement!);
    return () => watching.disconnect();
  }, [active]);

  const close = () => closePaneTab(chatKey, tab.id);
  const onKeyDown = (event: KeyboardEvent) => {
    const { tabs } = paneOf(chatKey);
    // Both arrows wrap around. Left of the first tab is -1, which at() takes as the last; at()
    // does not wrap past the end, hence the remainder: with 3 tabs, 2 + 1 gives 0.
    const to = { ArrowLeft: index - 1, ArrowRight: (index + 1) % tabs.length, Home: 0, End: -1 }[event.key];
    if (event.key === 'Delete') close();
    else if (to !== undefined) activatePaneTab(chatKey, tabs.at(to)!.id);
    else return;
    // Reached only for keys handled above; the rest keep their default effect.
    event.preventDefault();
    // Waits a frame so that the new state is rendered, then focuses the tab that is active by
    // then, also after a deletion.
    requestAnimationFrame(() => document.getElementById(`pane-tab-${paneOf(chatKey).active}`)?.focus());
  };
  // During a dragover the browser reveals only the types, not the data, so the check cannot look
  // at the id.
  const carriesTab = (event: DragEvent) => event.dataTransfer.types.includes(TAB_DRAG_TYPE);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons do the same for the keyboard
    <div
      ref={box}
      className={active ? 'pane-tab on' : 'pane-tab'}
      draggable
      onDragStart={(event) => event.dataTransfer.setData(TAB_DRAG_TYPE, tab.id)}
      onDragOver={(event) => carriesTab(event) && event.preventDefault()}
      onDrop={(event) => movePaneTab(chatKey, event.dataTransfer.getData(TAB_DRAG_TYPE), index)}
      onAuxClick={(event) => event.button === 1 && close()}
      onContextMenu={(event) => {
        event.preventDefault();
        setMenuAt({ x: event.clientX, y: event.clientY });
      }}
    >
      <button
        type="button"
        role="tab"
        id={`pane-tab-${tab.id}`}
        aria-selected={active}
        tabIndex={active ? 0 : -1}
        title={tab.kind === 'file' ? (tab.arg ?? label) : label}
        onClick={() => activatePaneTab(chatKey, tab.id)}
        onKeyDown={onKeyDown}
      >
        {paneTabIcon(tab)}
        <span>{label}</span>
      </button>
      <IconButton label={tx('关闭标签页')} tabIndex={-1} onClick={close}>
        <X size={13} aria-hidden />
      </IconButton>
      {menuAt && <PopupMenu {...menuAt} items={menuItems(chatKey, tab)} onClose={() => setMenuAt(undefined)} />}
    </div>
  );
}

export function TabStrip({ chatKey }: { chatKey: string }) {
  const { tabs, active } = usePaneStore((state) => paneOf(chatKey, state));
  return (
    <header className="vp-head pane-head">
      <div
        className="pane-tabs"
        role="tablist"
        aria-label={tx('标签页')}
        onWheel={(event) => event.currentTarget.scrollBy({ left: event.deltaY })}
      >
        {tabs.map((tab, index) => (
          <Tab key={tab.id} chatKey={chatKey} tab={tab} index={index} active={tab.id === active} />
        ))}
      </div>
      <IconButton label={tx('新标签页')} onClick={() => openPaneTab({ kind: 'new', chatKey })}>
        <Plus size={16} aria-hidden />
      </IconButton>
      <div className="vp-buttons">
        <OverviewButton chatKey={chatKey} />
        <CollapseButton chatKey={chatKey} />
      </div>
    </header>
  );
}
