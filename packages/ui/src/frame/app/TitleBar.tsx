/*
 * Draws the top bar from the views that fit the current mode and screen, and from the store, which
 * knows the open panels and the platform. The buttons act through `patch` or shared functions, so
 * the bar keeps no open state of its own. Once it is laid out, `useCrowding` measures it and gives
 * back a level, which goes to the styles and to `ModeSwitch`.
 */
import { tx } from '@lumivane/core/i18n';
import { PanelLeft, PanelRight, Search, Settings } from 'lucide-react';
import { useRef } from 'react';
import { WinControls } from '../../kit/appearance/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { ownBindings, withKeys } from '../../kit/shortcuts/index.ts';
import { useAppStore } from './app-store.ts';
import { Boundary } from './Boundary.tsx';
import { useCrowding } from './crowding.ts';
import { toggleInspector, toggleSearch } from './global-keys.ts';
import { ModeSwitch } from './ModeSwitch.tsx';
import { AppMenu } from './menu/AppMenu.tsx';
import { Place } from './Place.tsx';
import { useSettingsPages } from './settings/registry.ts';
import { UndoButtons } from './undo/UndoButtons.tsx';
import { useViews } from './views.ts';
import { openSettings } from './window-actions.ts';

/** The bar over the page: where you are, how to get elsewhere, and what can be done here. */
export function TitleBar() {
  // The result is dropped: the call makes the bar render again when key bindings change, since
  // `withKeys` builds the labels below from them.
  ownBindings.use();
  // Only the first fitting view counts here, as for the inspector and the search. Without one,
  // `Absent` holds a panel button's place, while the search button just goes.
  const [sidebar] = useViews('sidebar');
  const [inspector] = useViews('inspector');
  const [search] = useViews('search');
  const [settings] = useSettingsPages();
  const starts = useViews('bar-start');
  const items = useViews('bar');
  const sidebarOpen = useAppStore((app) => app.sidebarOpen);
  const inspectorOpen = useAppStore((app) => app.inspectorOpen);
  const platform = useAppStore((app) => app.platform);
  const patch = useAppStore((app) => app.patch);
  const bar = useRef<HTMLElement>(null);
  // `bar` has to sit on the header itself, because its direct children are measured. At level 0
  // the `data-crowding` attribute is left out, as `0 || undefined` is undefined; from 1 on the
  // mode buttons get icons.
  const crowding = useCrowding(bar);
  // Only a literal `true` counts, so a platform that is null or lacks the feature gives false.
  const frameless = (platform?.features as { frameless?: boolean } | undefined)?.frameless === true;

  return (
    <header ref={bar} className="toolbar" data-crowding={crowding || undefined}>
      <AppMenu />
      {sidebar ? (
        <IconButton
          label={withKeys(tx('左侧栏（⌘\\）'), 'sidebar')}
          pressed={sidebarOpen}
          onClick={() => patch({ sidebarOpen: !sidebarOpen })}
        >
          <PanelLeft size={16} aria-hidden />
        </IconButton>
      ) : (
        <Absent />
      )}
      {starts.map((view) => (
        <Boundary key={view.id} view={view} />
      ))}
      <ModeSwitch iconsOnly={crowding > 0} />
      <Place />
      <div className="tb-items">
        {items.map((view) => (
          <Boundary key={view.id} view={view} />
        ))}
      </div>
      <UndoButtons />
      {search && (
        <IconButton className="tb-search" label={withKeys(tx('搜索（⌘K）'), 'search')} onClick={toggleSearch}>
          <Search size={16} aria-hidden />
        </IconButton>
      )}
      {settings && (
        <IconButton
          className="tb-settings"
          label={withKeys(tx('设置（⌘,）'), 'settings')}
          onClick={() => openSettings()}
        >
          <Settings size={16} aria-hidden />
        </IconButton>
      )}
      {inspector ? (
        <IconButton
          label={withKeys(tx('检查器（⇧⌘\\）'), 'inspector')}
          pressed={inspectorOpen}
          onClick={toggleInspector}
        >
          <PanelRight size={16} aria-hidden />
        </IconButton>
      ) : (
        <Absent />
      )}
      {frameless && platform?.winControls && <WinControls controls={platform.winControls} />}
    </header>
  );
}

/** Keeps the place of a button that the screen has no use for, so that the others don't move. */
const Absent = () => <span className="tb-absent" aria-hidden />;
