/*
 * Draws the reader's toolbar and turns its clicks into changes of the reader's state, zoom or
 * scroll position. Most tools are entries of one list, which `useToolOverflow` divides: an entry
 * whose id is in the returned set goes to the menu, the others become buttons in the bar. The page
 * number is a component of its own that subscribes to the page itself, so scrolling to another
 * page does not by itself redraw the whole toolbar.
 */
import { tx } from '@lumivane/core/i18n';
import { Minus, MoveHorizontal, Plus, Scan, Search, TableOfContents } from 'lucide-react';
import { useRef, useState } from 'react';
import { IconButton } from '../../controls/index.ts';
import { PAGE } from '../reader/follow-jump.ts';
import { useReader, useReaderState } from '../reader/reader.ts';
import { scrollToPlace } from '../reader/scrolling.ts';
import { LEAST_ZOOM, MOST_ZOOM, stepZoom, zoomTo } from '../reader/zoom.ts';
import { MoreMenu } from './MoreMenu.tsx';
import { type ToolbarTool, useToolOverflow } from './tool-overflow.ts';

export function PdfToolbar() {
  const reader = useReader();
  const { store } = reader;
  const drawer = useReaderState((state) => state.drawer);
  const zoom = useReaderState((state) => state.zoom);
  const areaMode = useReaderState((state) => state.areaMode);
  const bar = useRef<HTMLDivElement>(null);
  // Only the tools listed here can move to the menu; the contents button and the page number are
  // written directly into the bar and stay there.
  const tools: ToolbarTool[] = [
    {
      id: 'fit',
      icon: <MoveHorizontal size={17} aria-hidden />,
      label: tx('适合宽度'),
      disabled: zoom === 1,
      // Zoom 1 is the fitted width: the room less 16 pixels on either side, at most 880. A room of
      // 600 pixels gives pages of 568.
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
      // The search and the contents share the one `drawer` field, so opening either replaces the
      // other, and a second press closes it.
      onClick: () => store.setState({ drawer: drawer === 'search' ? null : 'search' }),
    },
    {
      id: 'area',
      icon: <Scan size={17} aria-hidden />,
      label: tx('框选'),
      title: tx('框选（或长按拖动、按住 ⌥ 拖动；可以跨页）'),
      on: areaMode,
      onClick: () => store.setState({ areaMode: !areaMode }),
    },
  ];
  // Both filters below use this same set, so a tool shows either in the bar or in the menu and not
  // in both.
  const away = useToolOverflow(bar, tools);
  return (
    <div className="pdf-bar read-bar">
      <div ref={bar} className="pdf-tools" role="toolbar" aria-label={tx('阅读工具条')}>
        <IconButton
          label={tx('目录 / 大纲')}
          pressed={drawer === 'contents'}
          onClick={() => store.setState({ drawer: drawer === 'contents' ? null : 'contents' })}
        >
          <TableOfContents size={17} aria-hidden />
        </IconButton>
        <PageNumber />
        <span className="pdf-room" />
        {tools
          .filter(({ id }) => !away.has(id))
          .map(({ id, icon, label, title, on, disabled, onClick }) => (
            <IconButton key={id} label={title ?? label} pressed={on} disabled={disabled} onClick={onClick}>
              {icon}
            </IconButton>
          ))}
        <MoreMenu tools={tools.filter(({ id }) => away.has(id))} />
      </div>
    </div>
  );
}

/** The page being read; another one can be typed. */
function PageNumber() {
  const reader = useReader();
  const page = useReaderState((state) => state.page);
  const count = useReaderState((state) => state.sizes.length);
  // Null means that nobody is typing and the field follows the page being read. A string, even an
  // empty one, is kept against page changes until the field is left or Escape is pressed.
  const [typed, setTyped] = useState<string | null>(null);
  if (count === 0) return null;
  const go = () => {
    // Text that is no number becomes NaN and fails the comparison below, so it leads nowhere;
    // "2.6" becomes page 3.
    const wanted = Math.round(Number(typed));
    // Too high a number goes to the last page: 99 in a document of 12 pages scrolls to 12. Leaving
    // the field without typing does not scroll, as `typed` is still null.
    if (typed?.trim() && wanted >= 1) scrollToPlace(reader, Math.min(count, wanted), 0, PAGE);
    setTyped(null);
  };
  return (
    <label className="pdf-page-number">
      <input
        className="text-input"
        inputMode="numeric"
        aria-label={tx('页码')}
        value={typed ?? page}
        style={{ width: `${String(count).length + 3}ch` }}
        onFocus={(event) => event.currentTarget.select()}
        onChange={(event) => setTyped(event.currentTarget.value)}
        onBlur={go}
        onKeyDown={(event) => {
          // Enter only leaves the field, and `onBlur` does the jump, so both ways of finishing
          // share one path and jump once. Escape drops the text first, so a later blur has nothing
          // to follow.
          if (event.key === 'Enter') event.currentTarget.blur();
          else if (event.key === 'Escape') setTyped(null);
        }}
      />
      <span>/ {count}</span>
    </label>
  );
}
