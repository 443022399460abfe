/*
 * Connects the reading's state to the shared reading bar: search, contents, translation,
 * typography, and the place as a percentage. Search and contents share one drawer field in the
 * store, so opening one replaces the other. The buttons only write that field; the reader that
 * renders the drawer reacts to it.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { Search, TableOfContents } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { type DrawerTab, ReadingBar } from '../../reading-tools/index.ts';
import { TypographyButton } from '../typography/TypographyButton.tsx';
import { typography } from '../typography/typography.ts';
import { DocTranslation } from './DocTranslation.tsx';
import { useDocState, useReading } from './reader.ts';

export function DocToolbar({ controls }: { controls?: ReactNode }) {
  const { view, store } = useReading();
  const drawer = useDocState((state) => state.drawer);
  // Stays undefined while there is no entry, which leaves the heading empty.
  const heading = useDocState((state) => state.entry?.title);
  const percent = useDocState((state) => state.percent);
  const value = typography.use();
  // Pressing the button of the open tab closes the drawer: with 'search' open, 'search' gives null
  // and 'contents' switches over.
  const toggle = (tab: DrawerTab) => store.setState({ drawer: drawer === tab ? null : tab });
  const search = {
    id: 'search',
    icon: <Search size={17} aria-hidden />,
    label: tx('搜索'),
    on: drawer === 'search',
    onClick: () => toggle('search'),
  };
  return (
    <ReadingBar
      view={view}
      tools={[search]}
      end={
        <>
          <DocTranslation />
          <TypographyButton value={value} onChange={(changed) => typography.set({ ...value, ...changed })} />
        </>
      }
      place={percentText(percent)}
    >
      <IconButton label={tx('目录 / 大纲')} pressed={drawer === 'contents'} onClick={() => toggle('contents')}>
        <TableOfContents size={17} aria-hidden />
      </IconButton>
      {controls}
      <span className="doc-heading">{heading}</span>
    </ReadingBar>
  );
}
