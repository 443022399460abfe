/*
 * Builds the bar of controls over an open PDF from the reader's store. Each control reads its
 * state through a selector and writes back to the store or calls a navigation function, so the
 * pages and the bar stay in step without passing props. A typed page number takes a longer way: it
 * is held as text, becomes a wish when the field loses focus, and is cleared once scrolling to it
 * succeeds. Source and user rights decide whether the tools that write are offered.
 */
import { tx } from '@lumivane/core/i18n';
import { Minus, MoveHorizontal, Plus, Scan, Search, TableOfContents } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore, useMayDo } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { useInkToggle } from '../../ink/index.ts';
import { ReadingBar, type ToolbarTool } from '../../reading-tools/index.ts';
import { useInsertTools } from '../inserts/tools.tsx';
import { PAGE } from '../navigation/follow-jump.ts';
import { scrollToPlace } from '../navigation/scrolling.ts';
import { LEAST_ZOOM, MOST_ZOOM, stepZoom, zoomTo } from '../navigation/zoom.ts';
import { useReader, useReaderState } from '../state/reader.ts';
import { TranslateButtons, usePictureTranslation } from '../translation/tools.tsx';

export function PdfToolbar() {
  const reader = useReader();
  const { store } = reader;
  const drawer = useReaderState((state) => state.drawer);
  const zoom = useReaderState((state) => state.zoom);
  const areaMode = useReaderState((state) => state.areaMode);
  const mayWrite = useMayDo('operate');
  // A file that was opened outside of the library has no place for annotations.
  const isReadOnly = useAppStore((app) => app.vault?.fs.isReadOnly) || !mayWrite;
  // Both hooks run even when the source is read-only, because hooks must be called in the same
  // order on every render; their tools are left out of the list below instead.
  const [inserts, ink] = [useInsertTools(), useInkToggle()];
  const tools: ToolbarTool[] = [
    ...usePictureTranslation(),
    ...(isReadOnly ? [] : inserts),
    {
      id: 'fit',
      icon: <MoveHorizontal size={17} aria-hidden />,
      label: tx('适合宽度'),
      disabled: zoom === 1,
      onClick: () => zoomTo(reader, 1),
    },
    {
      id: 'smaller',
      icon: <Minus size={17} aria-hidden />,
      label: tx('缩小'),
      disabled: zoom <= LEAST_ZOOM,
      onClick: () => stepZoom(reader, -1),
    },
    {
      id: 'larger',
      icon: <Plus size={17} aria-hidden />,
      label: tx('放大'),
      disabled: zoom >= MOST_ZOOM,
      onClick: () => stepZoom(reader, 1),
    },
    {
      id: 'search',
      icon: <Search size={17} aria-hidden />,
      label: tx('搜索'),
      on: drawer === 'search',
      // The search and the contents share the one `drawer` field, so opening either closes the
      // other, and a second click on the same button closes the drawer.
      onClick: () => store.setState({ drawer: drawer === 'search' ? null : 'search' }),
    },
    ...(isReadOnly ? [] : [ink]),
    {
      id: 'area',
      icon: <Scan size={17} aria-hidden />,
      label: tx('框选'),
      title: tx('框选（或按住 ⌥ 拖动；可以跨页）'),
      on: areaMode,
      // Switching the mode either way also drops a chosen insert tool, so a press on a page is not
      // claimed by both.
      onClick: () => store.setState({ areaMode: !areaMode, tool: null }),
    },
  ];
  return (
    <ReadingBar view={reader.view} tools={tools} end={<TranslateButtons />} place={<PagePlace />}>
      <IconButton
        label={tx('目录 / 大纲')}
        pressed={drawer === 'contents'}
        onClick={() => store.setState({ drawer: drawer === 'contents' ? null : 'contents' })}
      >
        <TableOfContents size={17} aria-hidden />
      </IconButton>
      <PageNumber />
    </ReadingBar>
  );
}

/**
 * Gives `false` until the page sizes are there, which React renders as nothing.
 */
function PagePlace() {
  const page = useReaderState((state) => state.page);
  const count = useReaderState((state) => state.sizes.length);
  return count > 0 && `${page} / ${count}`;
}

/** The page being read; another one can be typed. */
function PageNumber() {
  const reader = useReader();
  const page = useReaderState((state) => state.page);
  const count = useReaderState((state) => state.sizes.length);
  const layout = useReaderState((state) => state.layout);
  // Null means that nothing is being typed, whereas an empty string is a field that was cleared.
  // The field shows the typed text first, then the wanted page, then the page being read.
  const [typed, setTyped] = useState<string | null>(null);
  const [wanted, want] = useState<number | null>(null);
  // Of a book just opened, pages further on are measured a little later.
  // biome-ignore lint/correctness/useExhaustiveDependencies: tried again with every new layout
  useEffect(() => {
    // The wish is kept while the scroll reports no success, and each new layout tries again.
    // Clearing it afterwards lets the field follow the reading, and keeps later layouts from
    // pulling the view back.
    if (wanted !== null && scrollToPlace(reader, wanted, 0, PAGE)) want(null);
  }, [reader, wanted, layout]);
  // Must stay below the hooks, whose number may not change between renders.
  if (count === 0) return null;
  // Runs on blur, which Enter causes by moving the focus to the view. Of 300 pages, "12.6" leads
  // to 13 and "500" to 300; "0", blanks and letters lead nowhere. After Escape `typed` is null, so
  // leaving the field does not move the pages.
  const go = () => {
    const number = Math.round(Number(typed));
    if (typed?.trim() && number >= 1) want(Math.min(count, number));
    setTyped(null);
  };
  return (
    <label className="pdf-page-number">
      <input
        className="text-input"
        inputMode="numeric"
        aria-label={tx('页码')}
        value={typed ?? wanted ?? page}
        style={{ width: `${String(count).length + 3}ch` }}
        onFocus={(event) => event.currentTarget.select()}
        onChange={(event) => setTyped(event.currentTarget.value)}
        onBlur={go}
        onKeyDown={(event) => {
          // From here on the keys scroll the pages again.
          if (event.key === 'Enter') reader.view.current?.focus({ preventScroll: true });
          else if (event.key === 'Escape') setTyped(null);
        }}
      />
      <span>/ {count}</span>
    </label>
  );
}
