/*
 * Frames the contents panel and the search panel with a header that switches between them and
 * closes the drawer. The drawer holds no state of its own: the tab comes from the parent, and a
 * choice goes back through `onTab`. Both panels are rendered each time, and `shown` tells them
 * which one is wanted.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { type SyntheticEvent, useRef } from 'react';
import { IconButton, Segments, useOutsideClick } from '../../controls/index.ts';
import type { DrawerTab } from '../reader/reader.ts';
import { SearchPanel } from '../search/SearchPanel.tsx';
import { ContentsPanel } from './ContentsPanel.tsx';

interface PdfDrawerProps {
  tab: DrawerTab;
  onTab: (tab: DrawerTab) => void;
  onClose: () => void;
}

/**
 * Stops presses inside the drawer from reaching the React handlers of the elements around it;
 * clicks still bubble.
 */
const keep = (event: SyntheticEvent) => event.stopPropagation();

/** Contents and search beside the pages. Both stay built, so that a search outlives a look at the contents. */
export function PdfDrawer({ tab, onTab, onClose }: PdfDrawerProps) {
  const drawer = useRef<HTMLElement>(null);
  useOutsideClick(drawer, true, onClose);
  const tabs = [
    { value: 'contents' as const, label: tx('目录') },
    { value: 'search' as const, label: tx('搜索') },
  ];
  return (
    <aside ref={drawer} className="pdf-drawer" aria-label={tx('目录 / 大纲')} onMouseDown={keep} onPointerDown={keep}>
      <header>
        <Segments label={tx('目录 / 大纲')} value={tab} options={tabs} onChange={onTab} />
        <IconButton label={tx('关闭（Esc）')} onClick={onClose}>
          <X size={16} aria-hidden />
        </IconButton>
      </header>
      <ContentsPanel shown={tab === 'contents'} />
      <SearchPanel shown={tab === 'search'} />
    </aside>
  );
}
