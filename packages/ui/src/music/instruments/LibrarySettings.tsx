/*
 * Builds the settings page for stored instruments from one usage snapshot kept in the library
 * storage store. Mounting the page starts the instrument library and loads the snapshot; until it
 * arrives, or while the store holds an error, one short section stands in for the whole page.
 * After that the same snapshot feeds the summary, the location rows with their menus, the pack
 * list and the disk usage. Buttons and menu entries never edit the snapshot here: they call the
 * storage functions, and the page redraws when the store changes.
 */
import './instruments.css';
import { tx } from '@lumivane/core/i18n';
import type { LibraryUsage, UsedLocation } from '@lumivane/core/music';
import { Ellipsis, HardDrive, House, Library } from 'lucide-react';
import { useEffect, useState } from 'react';
import { switchMode, useAppStore } from '../../frame/app/index.ts';
import { sizeText } from '../../frame/updates/index.ts';
import { IconButton, type MenuItem, PopupMenu, Row, Section } from '../../kit/controls/index.ts';
import { useMusicSession } from '../session/index.ts';
import { showPanelPage } from '../state/index.ts';
import { hasCatalog, useInstrumentBrowser } from './browser.ts';
import { CatalogSettings } from './CatalogSettings.tsx';
import { DiskUsage } from './DiskUsage.tsx';
import { DropCards } from './DropCards.tsx';
import { addFolders } from './drops.ts';
import { libraryErrorText } from './errors.ts';
import { LibraryDialogs } from './LibraryDialogs.tsx';
import { startInstrumentLibrary } from './library.ts';
import { PackPlaces, UnfinishedMoves } from './PackPlaces.tsx';
import { libraryBridge, revealLabel } from './port.ts';
import { SettingsHero } from './SettingsHero.tsx';
import { addPlace, changeStorage, loadStorage, useLibraryStorage } from './storage.ts';

/**
 * In bytes, since it is compared with freeBytes. The comparison is strict, so a disk with exactly
 * 5,000,000,000 bytes free gets no warning.
 */
const LOW_SPACE = 5e9;

/**
 * Entries that can't be used stay in the menu, disabled, and their labels say why: already the
 * default, the primary place, or packs still inside.
 */
function locationItems(location: UsedLocation): MenuItem[] {
  const { id, path, primary, available, packs } = location;
  // With three packs inside, the label tells the user to move 3 packs away first; the same length
  // check disables the entry below, so label and state agree.
  const removal = packs.length > 0 ? tx('移除（里面还有 {n} 个包，先移走）', { n: packs.length }) : tx('移除');
  return [
    {
      id: 'default',
      label: location.default ? tx('已是默认（新装的乐器放这里）') : tx('设为默认（新装的乐器放这里）'),
      disabled: location.default || !available,
      // A place that is not available can't become the default, as newly installed packs go there.
      run: () => void changeStorage('setDefaultLocation', { id }),
    },
    { id: 'reveal', label: revealLabel(), disabled: !available, run: () => void libraryBridge()?.reveal(path) },
    {
      id: 'remove',
      label: primary ? tx('移除（主位置不能移除）') : removal,
      danger: true,
      disabled: primary || packs.length > 0,
      // Reached only for a place that is not primary and holds no packs, so no installed pack
      // loses its location through this entry.
      run: () => void changeStorage('removeLocation', { id }),
    },
  ];
}

function LocationRow({ location }: { location: UsedLocation }) {
  const { id, path, primary, available, freeBytes, packs } = location;
  // Holds the click position while the menu is open; null means closed. The position is spread
  // into PopupMenu as x and y.
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // Free space may be null when it isn't known, and an unavailable place gets its own chip, so
  // neither case counts as low.
  const isLow = available && freeBytes !== null && freeBytes < LOW_SPACE;
  // An unknown free space leaves false in the first slot, which the filter removes before joining,
  // so the note then shows just the pack count.
  const facts = [freeBytes !== null && tx('剩余 {n}', { n: sizeText(freeBytes) }), tx('{n} 个包', { n: packs.length })];
  const Icon = primary ? House : HardDrive;
  return (
    <div className={available ? undefined : 'mu-lib-away'} data-location={id}>
      <Row
        label={
          <span className="mu-lib-place" title={path}>
            <Icon size={14} aria-hidden />
            {path}
          </span>
        }
        note={facts.filter(Boolean).join(' · ')}
      >
        {location.default && <span className="mu-lib-chip">{tx('默认')}</span>}
        {!available && <span className="mu-lib-chip warn">{tx('未连接')}</span>}
        {isLow && <span className="mu-lib-chip warn">{tx('空间不足')}</span>}
        <IconButton label={tx('更多')} onClick={({ clientX, clientY }) => setMenu({ x: clientX, y: clientY })}>
          <Ellipsis size={15} aria-hidden />
        </IconButton>
        {menu && <PopupMenu {...menu} items={locationItems(location)} label={path} onClose={() => setMenu(null)} />}
      </Row>
    </div>
  );
}

/**
 * Closes the settings first, since they would otherwise stay open over the music mode and the
 * library page that the next two calls bring up.
 */
function openLibrary(): void {
  useAppStore.getState().patch({ settingsOpen: false });
  switchMode('music');
  showPanelPage('library', 'library');
}

/** How much is installed, and the way to more. */
function Summary({ usage }: { usage: LibraryUsage }) {
  // Only changes the button's wording: with nothing installed and a catalog at hand it invites to
  // install, otherwise it just opens the library.
  const canInstall = useInstrumentBrowser(hasCatalog);
  const { locations, totalBytes } = usage;
  // Adds up packs over all locations: two places with 2 and 3 packs give 5. Zero switches the
  // status text, the tone and perhaps the button label.
  const count = locations.reduce((sum, { packs }) => sum + packs.length, 0);
  // No default location and a default with unknown free space both end up as null, and the room
  // text is then left out.
  const free = locations.find((location) => location.default)?.freeBytes ?? null;
  const installed =
    count > 0 ? tx('已装 {n} 个乐器包，共占 {s}', { n: count, s: sizeText(totalBytes) }) : tx('还没有安装乐器');
  // An empty array rather than an empty string, so that the join below leaves no dangling
  // separator.
  const room = free === null ? [] : [tx('盘上还剩 {n}', { n: sizeText(free) })];
  return (
    <SettingsHero
      id="library"
      icon={<Library size={22} />}
      title={tx('资源库')}
      status={[installed, ...room].join(' · ')}
      tone={count > 0 ? 'ok' : 'idle'}
      action={
        <button type="button" className="btn s" onClick={openLibrary}>
          {count === 0 && canInstall ? tx('去资源库安装') : tx('打开资源库')}
        </button>
      }
    />
  );
}

/** Where sounds lie on this computer, and what they take up. */
export default function LibrarySettings() {
  const usage = useLibraryStorage((state) => state.usage);
  const error = useLibraryStorage((state) => state.error);
  // Read together with hasSong to decide at the end of the page whether to mount LibraryDialogs;
  // with a song open in music mode they are already on screen and would appear twice.
  const isOverSong = useAppStore((app) => app.mode) === 'music';
  const hasSong = useMusicSession((session) => session.project !== null);
  // Runs once per mount. The usage is loaded anew each time the page opens, so changes made
  // elsewhere in between show up.
  useEffect(() => {
    startInstrumentLibrary();
    void loadStorage();
  }, []);

  // Checked before usage, so an error replaces the page even when an older snapshot is still in
  // the store.
  if (error) return <Section title={tx('资源库')} note={libraryErrorText(error)} />;
  if (!usage) return <Section title={tx('资源库')} note={tx('正在查看…')} />;
  const { locations, mounts } = usage;
  return (
    <>
      <Summary usage={usage} />
      <Section title={tx('我的音色文件夹')} note={tx('文件留在原处，音乐工程直接从那里读。')}>
        {mounts.map(({ id, name, path }) => (
          <Row key={id} label={name} note={path}>
            <button type="button" className="btn s" onClick={() => void changeStorage('unmount', { id })}>
              {tx('卸下')}
            </button>
          </Row>
        ))}
        <Row label={tx('SF2、SFZ 或采样')}>
          <button type="button" className="btn s" onClick={() => void addFolders().then(loadStorage)}>
            {tx('添加音色文件夹…')}
          </button>
        </Row>
        <DropCards />
      </Section>
      <Section title={tx('存放位置')} note={tx('放进这个文件夹的音色也会自己出现在资源库里。')}>
        {locations.map((location) => (
          <LocationRow key={location.id} location={location} />
        ))}
        <Row label={tx('其他硬盘或文件夹')}>
          <button type="button" className="btn s" onClick={() => void addPlace()}>
            {tx('添加位置…')}
          </button>
        </Row>
      </Section>
      <UnfinishedMoves locations={locations} />
      <PackPlaces locations={locations} />
      <DiskUsage usage={usage} />
      <CatalogSettings />
      {/* The song's own screen shows them too. */}
      {!(isOverSong && hasSong) && <LibraryDialogs />}
    </>
  );
}
