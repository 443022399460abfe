/*
 * Shows one map of the library in a pane tab, or the chooser when the tab has none. The tab's
 * `arg` holds the key of the map, and picking another map rewrites it in place. The canvas works
 * on the window's current map, so ShownMap makes its own map current before anything is selected
 * or edited, but not merely because it is shown. A request on the tab can also ask for a node,
 * which is then selected and revealed once.
 */
import { type MindMap, mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { setOf } from '@lumivane/core/library';
import { BookOpen, ChevronDown, Library, Network } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { nextNonce, setAppMode, useAppStore, useRead } from '../../../frame/app/index.ts';
import { IconButton, PaneWaiting, PopupMenu } from '../../../kit/controls/index.ts';
import { MindMapView } from '../../../library/map/index.ts';
import { type PaneTabProps, updatePaneTab } from '../../pane-tabs/index.ts';
import { MapChooser, setsWithMaps, titleOf } from './MapChooser.tsx';
import './maps.css';
import { lastViewedMap, showMapInLibrary } from './open-map.ts';

const app = useAppStore.getState;

interface MapPickMenuProps {
  icon: ReactNode;
  label: string;
  /** Asked for while the menu is open. */
  items: () => { id: string; name: string }[];
  current: string;
  onPick: (id: string) => void;
}

function MapPickMenu({ icon, label, items, current, onPick }: MapPickMenuProps) {
  const [at, setAt] = useState<DOMRect>();
  // Runs after the menu has been rendered, since it needs the menu's element to size it and to
  // scroll the checked entry into view.
  useEffect(() => {
    const menu = at && document.querySelector<HTMLElement>('.map-pick-menu');
    if (!menu) return;
    // The menu is at least as wide as its button, within limits: a button of 120 pixels gives 180,
    // one of 220 gives 220, and one of 400 gives 260.
    menu.style.minWidth = `${Math.min(260, Math.max(180, at.width))}px`;
    menu.querySelector('[aria-checked="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [at]);
  return (
    <>
      <button
        type="button"
        className="pane-button"
        title={label}
        aria-haspopup="menu"
        aria-expanded={at !== undefined}
        onClick={(event) => setAt(event.currentTarget.getBoundingClientRect())}
      >
        {icon}
        <span>{label}</span>
        <ChevronDown size={13} aria-hidden />
      </button>
      {at && (
        <PopupMenu
          x={Math.max(8, Math.min(at.left, window.innerWidth - 268))}
          y={at.bottom + 4}
          className="map-pick-menu"
          items={items().map(({ id, name }) => ({
            id,
            label: name,
            checked: id === current,
            // Picking the checked entry changes nothing. Without this test, choosing the current
            // set again would jump from the map on show to the set's first one.
            run: () => id !== current && onPick(id),
          }))}
          onClose={() => setAt(undefined)}
        />
      )}
    </>
  );
}

/** The requests that a map has followed, so that coming back to its tab does not select the node again. */
const answered = new Set<number>();

function ShownMap({ tab, map, onPick }: Pick<PaneTabProps, 'tab'> & { map: MindMap; onPick: (map: MindMap) => void }) {
  // MapTab renders this only with a map it found in the vault, so there is a vault here.
  const vault = useAppStore((state) => state.vault!);
  const key = mapKey(map);
  // The canvas selects and edits in the window's current map. Merely showing this one leaves the reading place alone.
  const makeCurrent = () => {
    // showMapInLibrary clears the selected node, card and multiple selection. It is therefore
    // skipped when this map is already current, or each click in the canvas would lose the
    // selection; only the map viewed last is noted then.
    if (app().map !== key || app().set !== map.set) showMapInLibrary(map.set, key);
    else lastViewedMap.set({ set: map.set, map: key });
  };
  // An effect event sees the latest map without being a dependency, so a change of map alone does
  // not run the effect for the request again.
  const select = useEffectEvent((node: string) => {
    // Has to come before selectNode, because making the map current sets the node to null.
    makeCurrent();
    app().selectNode(node);
    app().patch({ reveal: { node, nonce: nextNonce() } });
  });
  useEffect(() => {
    if (!tab.request?.target || answered.has(tab.request.nonce)) return;
    // Marked before selecting, and in a set outside the component, as the component's own state
    // would be lost when the tab is unmounted.
    answered.add(tab.request.nonce);
    select(tab.request.target);
  }, [tab.request]);
  const openInLibrary = () => {
    // The map becomes current first, so that the library's map view opens on this one and not on
    // the map used there before.
    makeCurrent();
    app().patch({ screen: 'set', view: 'map' });
    setAppMode('reading');
  };
  return (
    <>
      <div className="pane-toolbar">
        <MapPickMenu
          icon={<Library size={14} aria-hidden />}
          label={vault.sets.get(map.set)?.meta.name ?? map.set}
          items={() => setsWithMaps(vault)}
          current={map.set}
          onPick={(set) => onPick(vault.mapsOf(set)[0]!)}
        />
        <MapPickMenu
          icon={<Network size={14} aria-hidden />}
          label={titleOf(map)}
          items={() => vault.mapsOf(map.set).map((each) => ({ id: mapKey(each), name: titleOf(each) }))}
          current={key}
          onPick={(picked) => onPick(vault.map(picked)!)}
        />
        <span className="pane-toolbar-text" />
        <IconButton label={tx('在书库里打开')} onClick={openInLibrary}>
          <BookOpen size={15} aria-hidden />
        </IconButton>
      </div>
      <div className="pane-map" onPointerDownCapture={makeCurrent} onFocusCapture={makeCurrent}>
        <MindMapView map={key} floating slot={tab.id} />
      </div>
    </>
  );
}

/** A map of the library, to be edited beside the chat; without one the list of maps. */
export default function MapTab({ tab, chatKey }: PaneTabProps) {
  const map = useAppStore(({ vault }) => vault?.map(tab.arg ?? ''));
  const isRead = useRead(tab.arg && setOf(tab.arg));
  // Makes the picked map current at once, unlike a map that is merely shown, and then points this
  // same tab at it instead of opening another.
  const pick = (picked: MindMap) => {
    showMapInLibrary(picked.set, mapKey(picked));
    updatePaneTab(chatKey, tab.id, { arg: mapKey(picked) });
  };
  // Tested before the map: while the set is still being read the map may be missing for that
  // reason alone, and the chooser would flash up.
  if (!isRead) return <PaneWaiting />;
  return map ? <ShownMap tab={tab} map={map} onPick={pick} /> : <MapChooser onPick={pick} />;
}
