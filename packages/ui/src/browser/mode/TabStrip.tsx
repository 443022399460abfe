/*
 * Draws the row of tabs with their group chips, and turns clicks, keys, drags and long presses
 * into calls on the tab store. The strip reads tabs, groups and the active tab from that store and
 * keeps only the open menu and the group being renamed as its own state. Menus are built when
 * asked for and are given the setter that opens the rename dialog. Arrow keys are handled once, on
 * the list, for tabs and chips alike.
 */
import { tx } from '@lumivane/core/i18n';
import { Pin, Plus, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { IconButton, PopupMenu, PromptDialog } from '../../kit/controls/index.ts';
import { SiteIcon } from '../addresses/index.ts';
import { Spinner, useLongPress } from '../controls/index.ts';
import {
  activateTab,
  type BrowserTab,
  collapseGroup,
  groupColor,
  leaveTabs,
  moveTab,
  openTab,
  patchGroup,
  type TabGroup,
  tabLabel,
  useTabs,
} from '../tabs/index.ts';
import { groupMenu, tabMenu } from './tab-menus.tsx';

/**
 * A type of its own tells a dragged tab from files or text dragged over the strip.
 */
const TAB_TYPE = 'application/x-lumivane-tab';

type Point = { x: number; y: number };

interface TabItemProps {
  tab: BrowserTab;
  isActive: boolean;
  group?: TabGroup;
  onMenu(at: Point): void;
}

function TabItem({ tab, isActive, group, onMenu }: TabItemProps) {
  const { id, url, loading, ai } = tab;
  const row = useRef<HTMLDivElement>(null);
  const [isTarget, setTarget] = useState(false);
  useEffect(() => {
    if (!isActive) return;
    const own = row.current!;
    // An observer also reports once when it starts, so this brings a newly active tab into view as
    // well as one pushed out when the strip is resized.
    const strip = new ResizeObserver(() => own.scrollIntoView({ block: 'nearest', inline: 'nearest' }));
    strip.observe(own.parentElement!);
    return () => strip.disconnect();
  }, [isActive]);
  const label = tabLabel(tab);
  return (
    <div
      ref={row}
      className={['web-tab', group && 'grouped', isTarget && 'target'].filter(Boolean).join(' ')}
      style={group && groupColor(group.color)}
      role="tab"
      aria-selected={isActive}
      aria-label={label}
      tabIndex={isActive ? 0 : -1}
      title={`${label}\n${url}`.trim()}
      draggable
      {...useLongPress(onMenu)}
      onClick={() => activateTab(id)}
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={({ button }) => button === 1 && void leaveTabs(id)}
      onKeyDown={({ key }) => {
        if (key === 'Enter' || key === ' ') activateTab(id);
        if (key === 'Delete') void leaveTabs(id);
      }}
      onDragStart={({ dataTransfer }) => dataTransfer.setData(TAB_TYPE, id)}
      onDragOver={(event) => {
        // During a drag the browser reveals the types but not the data, so the check goes by type.
        // Without preventDefault the tab would refuse the drop.
        if (!event.dataTransfer.types.includes(TAB_TYPE)) return;
        event.preventDefault();
        setTarget(true);
      }}
      onDragLeave={() => setTarget(false)}
      onDrop={({ dataTransfer }) => {
        setTarget(false);
        moveTab(dataTransfer.getData(TAB_TYPE), id);
      }}
    >
      {loading ? <Spinner size={14} /> : <SiteIcon url={url} size={14} />}
      <span className="web-tab-label">{label}</span>
      {ai && (
        <b className="web-ai" title={tx('Zarize 开的标签页')}>
          AI
        </b>
      )}
      <IconButton
        label={tx('关闭标签页')}
        tabIndex={-1}
        onClick={(event) => {
          // Otherwise the click would reach the row too and activate the tab that is being closed.
          event.stopPropagation();
          void leaveTabs(id);
        }}
      >
        <X size={13} aria-hidden />
      </IconButton>
    </div>
  );
}

/**
 * The count covers all tabs of the group and shows only while it is collapsed, when tabs are
 * hidden.
 */
function GroupChip({ group, count, onMenu }: { group: TabGroup; count: number; onMenu(at: Point): void }) {
  const { id, name, color, fixed, collapsed } = group;
  return (
    <span className="web-group" style={groupColor(color)} {...useLongPress(onMenu)}>
      <button
        type="button"
        aria-label={name || tx('未命名的组')}
        aria-expanded={!collapsed}
        onClick={() => collapseGroup(id, !collapsed)}
      >
        {fixed && <Pin size={11} aria-hidden />}
        {name && <span>{name}</span>}
        {collapsed && <small>{count}</small>}
      </button>
    </span>
  );
}

function moveFocus({ key, currentTarget }: KeyboardEvent<HTMLElement>): void {
  // Any other key gives undefined, and the focus stays where it is.
  const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
  const stops = [...currentTarget.querySelectorAll<HTMLElement>('[role=tab], .web-group button')];
  // Wraps at both ends. With four stops, right from the last gives 4 % 4 = 0, the first; left from
  // the first gives -1, which at() reads as the last.
  if (step) stops.at((stops.indexOf(document.activeElement as HTMLElement) + step) % stops.length)?.focus();
}

export function TabStrip() {
  const { tabs, active, groups } = useTabs();
  const [menu, setMenu] = useState<Point & { items: ReturnType<typeof tabMenu> }>();
  const [namedId, rename] = useState<string>();
  // Looked up on each render, so the dialog goes away if its group does.
  const named = groups.find(({ id }) => id === namedId);
  return (
    <div className="web-strip">
      <div
        role="tablist"
        aria-label={tx('标签页')}
        onKeyDown={moveFocus}
        onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
      >
        {tabs.flatMap((tab, at) => {
          const group = groups.find(({ id }) => id === tab.group);
          // A chip stands before a tab whose left neighbour isn't in the same group, so a group's
          // tabs must lie side by side to get a single chip. A collapsed group hides its tabs
          // except the active one, which stays visible.
          return [
            group && tabs[at - 1]?.group !== group.id && (
              <GroupChip
                key={group.id}
                group={group}
                count={tabs.filter((other) => other.group === group.id).length}
                onMenu={(point) => setMenu({ ...point, items: groupMenu(group, rename) })}
              />
            ),
            (!group?.collapsed || tab.id === active) && (
              <TabItem
                key={tab.id}
                tab={tab}
                isActive={tab.id === active}
                group={group}
                onMenu={(point) => setMenu({ ...point, items: tabMenu(tab, rename) })}
              />
            ),
          ];
        })}
      </div>
      <IconButton label={tx('新标签页')} onClick={() => openTab()}>
        <Plus size={16} aria-hidden />
      </IconButton>
      {menu && <PopupMenu {...menu} onClose={() => setMenu(undefined)} />}
      {named && (
        <PromptDialog
          title={tx('标签页组的名字')}
          initial={named.name}
          ok={tx('完成')}
          onDone={(name) => {
            // Closes the dialog whatever the answer. The name is patched only when it isn't null,
            // so an empty name is still stored, and the chip then shows no name.
            rename(undefined);
            if (name !== null) patchGroup(named.id, { name });
          }}
        />
      )}
    </div>
  );
}
