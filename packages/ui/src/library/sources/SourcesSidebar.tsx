/*
 * Puts together the sidebar of the open set: its header with import, new and sort, the list of
 * rows, further sections, one popup menu and the dialogs. The set, its folders, the chosen order
 * and the closed folders are turned into a flat list of rows on each render, and the rows are
 * drawn from that with their depth. The header's menus and the rows don't call each other; they
 * write to the shared sidebar and dialog stores, and this component reads the naming state to
 * place the field for a new folder.
 */
import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { ArrowDownWideNarrow, FileDown, Plus } from 'lucide-react';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { useAppStore, useMayDo } from '../../frame/app/index.ts';
import { ErrorBoundary, IconButton, type MenuItem, PopupMenu, useGrowing } from '../../kit/controls/index.ts';
import { useIsImporting } from '../cards/index.ts';
import { canRead } from '../reading/index.ts';
import { moveFocus } from './arrow-keys.ts';
import { FolderRow } from './FolderRow.tsx';
import { InlineNameInput } from './InlineNameInput.tsx';
import { pickAndImport } from './import-readable.ts';
import { orderedSources, type SourceSort, sidebarRows, sourceSort } from './list-order.ts';
import { SourceDialogs } from './SourceDialogs.tsx';
import { SourceRow } from './SourceRow.tsx';
import { createFolder, nameSomething } from './sidebar-commands.ts';
import { sidebarSections } from './sidebar-sections.ts';
import { askName, useSidebarState } from './sidebar-state.ts';
import { askAboutSource } from './source-dialog.ts';

/** The open set's sources, in their folders, and the ways to more of them. */
export function SourcesSidebar() {
  // The value is not used, but the subscription is needed: it draws the sidebar again when `rev`
  // changes, also when the selector below still gives the same set object.
  useAppStore((app) => app.rev);
  const set = useAppStore((app) => app.vault?.sets.get(app.set ?? ''));
  // The key makes React start afresh for another set, so an open menu, the busy mark and the
  // remembered scroll target don't carry over.
  return set ? <SourcesOf key={set.id} set={set} /> : null;
}

/**
 * Both header menus share this one state, so opening one replaces the other.
 */
interface Menu {
  x: number;
  y: number;
  items: MenuItem[];
  label: string;
}

/**
 * The labels are functions so that `tx` runs when the menu is built and not once when the module
 * loads.
 */
const sorts: { by: SourceSort; label: () => string }[] = [
  { by: 'custom', label: () => tx('自己排的顺序') },
  { by: 'name', label: () => tx('按名字') },
  { by: 'added', label: () => tx('最近添加的在前') },
];

function SourcesOf({ set }: { set: SetEntry }) {
  const by = sourceSort.use();
  const closed = useSidebarState((state) => state.closed);
  const naming = useSidebarState((state) => state.naming);
  const [menu, setMenu] = useState<Menu | null>(null);
  const [busy, setBusy] = useState(false);
  const importing = useIsImporting(set.id);
  const mayWrite = useMayDo('operate');
  // Closed folders are stored as set and folder joined by a slash, while the rows go by the folder
  // alone. For the set `Bio`, `Bio/Week 1` is cut after 3 + 1 characters and gives `Week 1`.
  const rows = sidebarRows(
    orderedSources(set, by),
    set.folders,
    new Set([...closed].map((key) => key.slice(set.id.length + 1))),
  );
  const shown = useGrowing(rows.length);
  const list = useRef<HTMLDivElement>(null);
  const open = useAppStore((app) => app.source);
  const inView = useRef<string | null>(null);
  // Its row may come later: the list grows, and folders are closed.
  useEffect(() => {
    // The effect has no dependency list and runs after each render, so this check is what keeps it
    // from scrolling again for a source that was already dealt with.
    if (inView.current === open) return;
    // A path may hold quotes or backslashes, which would break the selector without `CSS.escape`.
    const row = open && list.current?.querySelector(`[data-source="${CSS.escape(open)}"]`);
    // Leaves `inView` untouched, so a later render tries again once the row is there.
    if (!row) return;
    const [place, view] = [row.getBoundingClientRect(), list.current!.getBoundingClientRect()];
    if (place.top < view.top || place.bottom > view.bottom) row.scrollIntoView({ block: 'center' });
    // Noted even when no scrolling was needed. Otherwise the next render would pull the list back
    // after the user has scrolled away.
    inView.current = open;
  });
  // Called while rendering, it gives the click handler; the items are put into the state at the
  // click and the menu opens 4 pixels below the button.
  const openMenu = (label: string, items: MenuItem[]) => (event: MouseEvent) => {
    const { left, bottom } = event.currentTarget.getBoundingClientRect();
    setMenu({ x: left, y: bottom + 4, items, label });
  };
  const add = async () => {
    setBusy(true);
    await pickAndImport(set.id);
    setBusy(false);
  };
  // An empty `newIn` stands for the top level, and the list then shows the name field above its
  // first row. For a folder inside another, the field is passed to that `FolderRow` as its child.
  const more: MenuItem[] = [
    { id: 'folder', label: tx('新建文件夹'), run: () => askName({ newIn: '' }) },
    { id: 'inkbook', label: tx('新建手写笔记'), run: () => askAboutSource({ kind: 'inkbook', set: set.id }) },
    { id: 'inkcanvas', label: tx('新建手写画布'), run: () => askAboutSource({ kind: 'inkcanvas', set: set.id }) },
    ...(canRead('web')
      ? [{ id: 'web', label: tx('添加网页链接…'), run: () => askAboutSource({ kind: 'link', set: set.id }) }]
      : []),
  ];
  return (
    <section className="sources-side" aria-label={tx('原文')}>
      <header>
        {mayWrite && (
          <>
            <button type="button" className="btn s sources-add" disabled={busy} onClick={() => void add()}>
              <FileDown size={15} aria-hidden />
              <span>{tx('导入原文')}</span>
            </button>
            <IconButton label={tx('新建')} aria-haspopup="menu" onClick={openMenu(tx('新建'), more)}>
              <Plus size={16} aria-hidden />
            </IconButton>
          </>
        )}
        <IconButton
          label={tx('排序')}
          aria-haspopup="menu"
          onClick={openMenu(
            tx('排序'),
            sorts.map((sort) => ({
              id: sort.by,
              label: sort.label(),
              checked: sort.by === by,
              run: () => sourceSort.set(sort.by),
            })),
          )}
        >
          <ArrowDownWideNarrow size={16} aria-hidden />
        </IconButton>
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons inside */}
      <div ref={list} className="source-list" onKeyDown={(event) => void moveFocus(event, '.source-open')}>
        {naming && 'newIn' in naming && naming.newIn === '' && <NewFolder set={set.id} parent="" depth={0} />}
        {rows.slice(0, shown).map((row) =>
          row.kind === 'source' ? (
            <SourceRow key={row.source.path} source={row.source} depth={row.depth} />
          ) : (
            <FolderRow key={`${row.folder}/`} set={set.id} {...row}>
              {naming && 'newIn' in naming && naming.newIn === row.folder && (
                <NewFolder set={set.id} parent={row.folder} depth={row.depth + 1} />
              )}
            </FolderRow>
          ),
        )}
        {rows.length === 0 && !naming && !importing && (
          <p className="source-none">{tx('把文件拖进来，或点上面的按钮导入。')}</p>
        )}
      </div>
      {sidebarSections.map((section) => (
        <ErrorBoundary key={section.id} label={section.label()}>
          <section.component set={set.id} />
        </ErrorBoundary>
      ))}
      {menu && <PopupMenu {...menu} onClose={() => setMenu(null)} />}
      <SourceDialogs />
    </section>
  );
}

/**
 * Indented like a row of the given depth. The parent goes to `createFolder` as it is, with '' for
 * the top level.
 */
function NewFolder({ set, parent, depth }: { set: string; parent: string; depth: number }) {
  return (
    <div className="source-naming" style={{ paddingInlineStart: 8 + depth * 14 }}>
      <InlineNameInput
        placeholder={tx('文件夹的名字')}
        onDone={nameSomething((name) => createFolder(set, name, parent))}
      />
    </div>
  );
}
