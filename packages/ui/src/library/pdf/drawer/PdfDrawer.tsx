/*
 * Gives the reading drawer its two panels. Both are rendered whichever tab is chosen, and `shown`
 * tells each whether it is the visible one, so they can keep their state.
 */
import { type DrawerTab, ReadingDrawer } from '../../reading-tools/index.ts';
import { SearchPanel } from '../search/SearchPanel.tsx';
import { ContentsPanel } from './ContentsPanel.tsx';

interface PdfDrawerProps {
  tab: DrawerTab;
  onTab: (tab: DrawerTab) => void;
  onClose: () => void;
}

/** Contents and search beside the pages. */
export const PdfDrawer = (props: PdfDrawerProps) => (
  <ReadingDrawer {...props}>
    <ContentsPanel shown={props.tab === 'contents'} />
    <SearchPanel shown={props.tab === 'search'} />
  </ReadingDrawer>
);
