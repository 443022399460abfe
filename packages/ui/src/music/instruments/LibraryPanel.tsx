/*
 * Lays out the library panel: tabs, search and filters, the list or the details of one spot, and
 * the install queue as a second view. The controls only write to the shared store; a subscription
 * in LibraryPanel notices a new tab, family or filter and reloads the list, after a short pause
 * while the user types. Files dropped anywhere on the panel are turned into paths and passed on to
 * be identified.
 */
import './instruments.css';
import { tx } from '@lumivane/core/i18n';
import { Download, FolderPlus, Search, X } from 'lucide-react';
import { type DragEvent, useEffect, useState } from 'react';
import { IconButton, Picker, Segments } from '../../kit/controls/index.ts';
import { useMissingCapability } from '../session/index.ts';
import { familyLabel } from '../sounds/index.ts';
import { SINGERS, usePanelPages } from '../state/index.ts';
import {
  FAVORITES,
  hasCatalog,
  hasEnded,
  isFiltered,
  NO_FILTERS,
  RECENT,
  type Tab,
  useInstrumentBrowser,
} from './browser.ts';
import { DropCards } from './DropCards.tsx';
import { addFolders, identifyDrops } from './drops.ts';
import { FilterButton } from './FilterButton.tsx';
import { InstallQueue } from './InstallQueue.tsx';
import { LibraryList } from './LibraryList.tsx';
import { loadList, startInstrumentLibrary } from './library.ts';
import { MissingInstrumentsButton } from './MissingInstruments.tsx';
import { PackDetailsView } from './PackDetailsView.tsx';
import { libraryBridge } from './port.ts';

const { setState: set } = useInstrumentBrowser;
/**
 * How long typing must rest before the list reloads.
 */
const TYPING_MS = 120;

function Tabs() {
  const tab = useInstrumentBrowser((state) => state.tab);
  const view = useInstrumentBrowser((state) => state.view);
  const canInstall = useInstrumentBrowser(hasCatalog);
  // Counts what still needs attention: two requests and three jobs, one of which has ended, give
  // 4. The queue button stays enabled while this is above 0, even without a catalog.
  const count = useInstrumentBrowser(
    ({ jobs, requests }) => requests.length + Object.values(jobs).filter((job) => !hasEnded(job)).length,
  );
  // The empty value has no option of its own. It is passed while the queue shows, so that no tab
  // looks selected, and the change handler ignores it.
  const options: { value: Tab | ''; label: string }[] = [
    { value: 'inst', label: tx('乐器') },
    { value: 'vocal', label: tx('歌手') },
    { value: 'mine', label: tx('我的') },
  ];
  return (
    <div className="mu-lib-tabs">
      <Segments
        label={tx('资源库')}
        value={view === 'queue' ? '' : tab}
        options={options}
        onChange={(next) => next && set({ tab: next, view: 'browse', detail: null })}
      />
      <IconButton
        label={canInstall ? tx('安装队列') : tx('安装队列：还没有可以下载乐器的地方')}
        pressed={view === 'queue'}
        disabled={!canInstall && count === 0}
        onClick={() => set({ view: view === 'queue' ? 'browse' : 'queue', detail: null })}
      >
        <Download size={15} aria-hidden />
        {count > 0 && <span className="mu-lib-badge">{count}</span>}
      </IconButton>
    </div>
  );
}

function Filters() {
  const query = useInstrumentBrowser(({ filter }) => filter.query);
  const family = useInstrumentBrowser((state) => state.family);
  const families = useInstrumentBrowser((state) => state.families);
  const tab = useInstrumentBrowser((state) => state.tab);
  // The text is stored on each keystroke so the input stays in step; only the reload waits.
  const search = (next: string) => set(({ filter }) => ({ filter: { ...filter, query: next }, detail: null }));
  // Favorites and recent sounds share one field with the real families, so their values must not
  // equal a family id. The empty value stands for null, meaning no family.
  const options = [
    { value: '', label: tx('全部音色') },
    { value: FAVORITES, label: tx('收藏') },
    { value: RECENT, label: tx('最近使用') },
    ...families.map((id) => ({ value: id, label: familyLabel(id) })),
  ];
  return (
    <div className="mu-lib-filters">
      <label className="mu-lib-search">
        <Search size={14} aria-hidden />
        <input
          type="search"
          value={query}
          placeholder={tx('搜索乐器')}
          aria-label={tx('搜索乐器')}
          onChange={(event) => search(event.currentTarget.value)}
          onKeyDown={(event) => {
            // Leads from the search box into the list, whose focus is needed for its keys. While
            // details or the empty hint replace the list, there is nothing to focus.
            if (event.key !== 'ArrowDown') return;
            event.preventDefault();
            document.querySelector<HTMLElement>('.mu-lib-list')?.focus();
          }}
        />
        {query && (
          <button type="button" className="mu-lib-clear" aria-label={tx('清除筛选')} onClick={() => search('')}>
            <X size={13} aria-hidden />
          </button>
        )}
      </label>
      <div className="mu-lib-narrow">
        {tab !== 'vocal' && (
          <Picker
            title={tx('类别')}
            value={family ?? ''}
            options={options}
            onChange={(next) => set({ family: next === '' ? null : next, detail: null })}
          />
        )}
        <FilterButton />
      </div>
    </div>
  );
}

function EmptyList() {
  const tab = useInstrumentBrowser((state) => state.tab);
  // A query of spaces alone does not count as narrowing, so the hint about adding folders still
  // shows.
  const isNarrowed = useInstrumentBrowser(
    ({ filter, family }) => filter.query.trim() !== '' || family !== null || isFiltered(filter),
  );
  const noSinging = useMissingCapability('singing');
  // The query is reset by name next to NO_FILTERS; filter fields that neither one names keep their
  // value.
  const clear = () =>
    set(({ filter }) => ({ family: null, filter: { ...filter, ...NO_FILTERS, query: '' }, detail: null }));
  if (tab === 'vocal' && noSinging) return <p className="mu-hint">{noSinging}</p>;
  if (!isNarrowed) return <p className="mu-hint">{tx('把装着 SF2、SFZ 或采样的文件夹拖到这里，就能用里面的音色。')}</p>;
  return (
    <div className="mu-hint">
      <p>{tx('没有找到')}</p>
      <button type="button" className="btn s" onClick={clear}>
        {tx('清除筛选')}
      </button>
    </div>
  );
}

/**
 * During a drag the browser reveals the types but not yet the files, so the type list is what can
 * be tested.
 */
const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

/** The sounds that tracks can play: hear them, and put them on a track. */
export function LibraryPanel() {
  const view = useInstrumentBrowser((state) => state.view);
  const detail = useInstrumentBrowser((state) => state.detail);
  const ready = useInstrumentBrowser((state) => state.ready);
  // Waiting for ready keeps the empty hint from flashing up before the first load is done.
  const isEmpty = useInstrumentBrowser((state) => state.ready && state.order.length === 0);
  const [isOver, setOver] = useState(false);
  const missing = useMissingCapability('library');

  useEffect(() => {
    if (missing) return;
    startInstrumentLibrary();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = useInstrumentBrowser.subscribe((now, before) => {
      // Compared by identity, which works because every setter here replaces the filter object.
      if (now.tab === before.tab && now.family === before.family && now.filter === before.filter) return;
      clearTimeout(timer);
      // Each change cancels the pending reload. Typing 'pad' quickly thus loads once, 120 ms after
      // the last letter, while a change that leaves the query alone needs no pause. If it comes
      // amid typing, it takes over the wait and loads at once with the new text.
      timer = setTimeout(() => void loadList(), now.filter.query === before.filter.query ? 0 : TYPING_MS);
    });
    return () => {
      // A pending reload must not fire after the panel is gone.
      clearTimeout(timer);
      stop();
    };
  }, [missing]);

  const wished = usePanelPages((pages) => pages.library);
  // A wish for the singers is used up: the page is set back first, so the same wish can be noticed
  // again later, and then the tab is switched.
  useEffect(() => {
    if (wished !== SINGERS) return;
    usePanelPages.setState({ library: 'library' });
    set({ tab: 'vocal', view: 'browse', detail: null });
  }, [wished]);

  // This return stands after all the hooks, since React needs them to run in the same order on
  // each render.
  if (missing) return <p className="mu-hint">{missing}</p>;
  const drop = (event: DragEvent) => {
    // Drags without files are left to other handlers.
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    setOver(false);
    // Without a bridge, or for a file that has no path, the fallback adds nothing to the list.
    const paths = [...event.dataTransfer.files].flatMap((file) => libraryBridge()?.pathFor(file) ?? []);
    void identifyDrops(paths);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button below does what a drop does
    <div
      className={isOver ? 'mu-lib over' : 'mu-lib'}
      data-keys="library"
      aria-busy={!ready}
      onDragOver={(event) => {
        if (!carriesFiles(event)) return;
        // The browser allows a drop only where dragover is cancelled.
        event.preventDefault();
        event.stopPropagation();
        event.dataTransfer.dropEffect = 'copy';
        // Dragover keeps firing, so the mark comes back after a leave event from a child element
        // has cleared it.
        setOver(true);
      }}
      onDragLeave={() => setOver(false)}
      onDrop={drop}
    >
      <Tabs />
      {isOver && <p className="mu-lib-dropzone">{tx('拖入安装')}</p>}
      {view === 'queue' ? (
        <InstallQueue />
      ) : (
        <>
          <Filters />
          <MissingInstrumentsButton />
          <DropCards />
          {detail && <PackDetailsView key={`${detail.pack}#${detail.entry}`} spot={detail} />}
          {!detail && (isEmpty ? <EmptyList /> : <LibraryList />)}
          <button type="button" className="mu-lib-add" onClick={() => void addFolders()}>
            <FolderPlus size={15} aria-hidden />
            {tx('添加音色文件夹…')}
          </button>
        </>
      )}
    </div>
  );
}
