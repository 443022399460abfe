/*
 * A blank tab shows quick sites as tiles, pinned tab groups, and the first bookmarks. Opening a
 * site goes through the `onOpen` callback, whereas a group is opened directly with `openTabGroup`.
 * Editing and importing only set `dialog` or `panel` in the view store, and the surrounding tab
 * view draws what they name. The one dialog kept here is the confirmation before a group is
 * deleted.
 */
import { tx } from '@lumivane/core/i18n';
import { Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { ConfirmDialog, IconButton } from '../../kit/controls/index.ts';
import { isWebAddress } from '../addresses/index.ts';
import { type EditedSite, type QuickSite, useBookmarks, useQuickSites } from '../bookmarks/index.ts';
import { type OpenSite, SiteRow, siteClicks, useLongPress } from '../controls/index.ts';
import {
  GROUP_COLORS,
  groupColor,
  openTabGroup,
  type SharedGroup,
  sharedGroups,
  tabLabel,
  unshareGroup,
} from '../tabs/index.ts';
import { useViewStore } from './view-store.ts';

/**
 * The button that opens the full list appears only above this number: 12 bookmarks are all shown
 * here, while 30 show 12 and a button with the count 30.
 */
const MOST_BOOKMARKS = 12;

/**
 * `quick` with a site edits that tile, `quick: null` adds a new one, and `bookmark` names a
 * bookmark by its address.
 */
const edit = (edited: EditedSite) => useViewStore.setState({ dialog: { edited } });

function Tile({ site, onOpen }: { site: QuickSite; onOpen: OpenSite }) {
  // The colour depends on the address alone, so a tile keeps it across renders and after a new
  // name. For "ab" the sum is 97 + 98 = 195, and the remainder by the number of colours is the
  // index.
  const sum = [...site.url].reduce((sum, letter) => sum + letter.codePointAt(0)!, 0);
  // A site whose address cannot be opened has its main button disabled, but the pencil still
  // works, so the entry can be corrected. The letter is taken by code point, so an emoji at the
  // start of a name is not cut in half.
  return (
    <div className="web-tile" {...useLongPress(() => edit({ quick: site }))}>
      <button type="button" title={site.url} disabled={!isWebAddress(site.url)} {...siteClicks(site.url, onOpen)}>
        <i style={groupColor(GROUP_COLORS[sum % GROUP_COLORS.length]!)} aria-hidden>
          {[...site.name][0]?.toUpperCase()}
        </i>
        <span>{site.name}</span>
      </button>
      <IconButton label={tx('编辑常用网站')} onClick={() => edit({ quick: site })}>
        <Pencil size={12} aria-hidden />
      </IconButton>
    </div>
  );
}

function PinnedGroups() {
  // Entries marked `del` can still be in the shared list, so they are filtered out here along with
  // groups that have no tabs.
  const groups = sharedGroups.use().filter(({ del, tabs }) => !del && tabs.length > 0);
  // The group that awaits confirmation; while it is set, the dialog is open.
  const [doomed, setDoomed] = useState<SharedGroup>();
  if (groups.length === 0) return null;
  return (
    <section>
      <h2>{tx('固定的标签页组')}</h2>
      <div className="web-columns">
        {groups.map((group) => (
          <div key={group.id} className="web-row">
            <button type="button" className="web-row-main" onClick={() => openTabGroup(group)}>
              <i className="web-dot" style={groupColor(group.color)} />
              <span className="web-row-text">
                <span>{group.name || tx('未命名的组')}</span>
                <small>{group.tabs.map(tabLabel).join(' · ')}</small>
              </span>
            </button>
            <IconButton label={tx('删除这个组')} className="web-rare" onClick={() => setDoomed(group)}>
              <Trash2 size={14} aria-hidden />
            </IconButton>
          </div>
        ))}
      </div>
      {doomed && (
        <ConfirmDialog
          title={tx('删除这个组')}
          message={tx('「{name}」会从所有设备上删除。', { name: doomed.name || tx('未命名的组') })}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            // The dialog closes on either answer. `doomed` in this closure still holds the group,
            // so its id can be read after the state is cleared.
            setDoomed(undefined);
            if (confirmed) unshareGroup(doomed.id);
          }}
        />
      )}
    </section>
  );
}

export function NewTabPage({ onOpen }: { onOpen: OpenSite }) {
  // The key of each tile joins position and address, so two tiles with the same address do not
  // clash.
  const sites = useQuickSites();
  const bookmarks = useBookmarks();
  return (
    <div className="web-start">
      <section>
        <h2>{tx('常用网站')}</h2>
        <div className="web-tiles">
          {sites.map((site, at) => (
            <Tile key={`${at} ${site.url}`} site={site} onOpen={onOpen} />
          ))}
          <div className="web-tile">
            <button type="button" aria-label={tx('添加常用网站')} onClick={() => edit({ quick: null })}>
              <i>
                <Plus size={18} aria-hidden />
              </i>
              <span>{tx('添加')}</span>
            </button>
          </div>
        </div>
      </section>
      <PinnedGroups />
      <section>
        <h2>
          {tx('书签')}
          {bookmarks.length > MOST_BOOKMARKS && (
            <button type="button" onClick={() => useViewStore.setState({ panel: 'bookmarks' })}>
              {tx('全部 {n} 个', { n: bookmarks.length })}
            </button>
          )}
          <button type="button" onClick={() => useViewStore.setState({ dialog: { importing: true } })}>
            {tx('导入书签')}
          </button>
        </h2>
        <div className="web-columns">
          {bookmarks.slice(0, MOST_BOOKMARKS).map(({ url, title }) => (
            <SiteRow key={url} url={url} title={title} onOpen={onOpen}>
              <IconButton label={tx('编辑书签')} className="web-rare" onClick={() => edit({ bookmark: url })}>
                <Pencil size={14} aria-hidden />
              </IconButton>
            </SiteRow>
          ))}
        </div>
        {bookmarks.length === 0 && (
          <p className="web-note">{tx('还没有书签。点地址栏里的星星，或者从别的浏览器导入。')}</p>
        )}
      </section>
    </div>
  );
}
