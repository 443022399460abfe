/*
 * Shows the contents and the search of a document in one drawer with two tabs. The open tab and
 * the query's results live in the reading's store, so the drawer only reads them and passes
 * actions on. Both panels stay mounted while the other is shown, the contents merely hidden.
 */
import { tx } from '@lumivane/core/i18n';
import { memo } from 'react';
import { useGrowing } from '../../../kit/controls/index.ts';
import { ContentsRow, type DrawerTab, ReadingDrawer } from '../../reading-tools/index.ts';
import type { TocItem } from '../sections/source-doc.ts';
import { onceShown, sectionElement, useDocState, useReading } from './reader.ts';
import { SourceSearchDrawer } from './SourceSearchDrawer.tsx';
import { findTarget, HEADING, scrollTo } from './scrolling.ts';
import { goToHit, searchFor, useMatches } from './searching.ts';

interface TocRowProps {
  item: TocItem;
  /** The entry of what is being read. */
  active?: TocItem;
}

/** An entry of the contents with those below it. */
const TocRow = memo(({ item, active }: TocRowProps) => {
  const reading = useReading();
  // Takes the entry as an argument, because one row also stands for the entries nested below it.
  const goto = (entry: TocItem) =>
    onceShown(reading, entry.section, () => {
      // Looked up only once the section is shown. An entry whose target is not found leads to its
      // section instead.
      const found = findTarget(reading, entry) ?? sectionElement(reading, entry.section);
      if (found) scrollTo(reading, found, HEADING);
    });
  return <ContentsRow item={item} depth={0} active={active} onGoto={goto} />;
});

/** Contents and search beside the text. */
export function DocDrawer({ tab }: { tab: DrawerTab }) {
  const reading = useReading();
  const { store } = reading;
  const doc = useDocState((state) => state.doc);
  const active = useDocState((state) => state.entry);
  const search = useDocState((state) => state.search);
  // Called here rather than in the search panel, so it runs whichever tab is open.
  useMatches();
  // Limits how many top entries are rendered; nested ones are not counted.
  const shown = useGrowing(doc?.toc.length ?? 0);
  return (
    <ReadingDrawer
      tab={tab}
      onTab={(drawer) => store.setState({ drawer })}
      onClose={() => store.setState({ drawer: null })}
    >
      <div className="read-contents" hidden={tab !== 'contents'}>
        {doc?.toc.length === 0 && <p className="read-none">{tx('这篇没有小标题')}</p>}
        <ul>
          {doc?.toc.slice(0, shown).map((item, index) => (
            <TocRow key={index} item={item} active={active} />
          ))}
        </ul>
      </div>
      {doc && (
        <SourceSearchDrawer
          doc={doc}
          search={search}
          shown={tab === 'search'}
          onQuery={(query) => void searchFor(reading, query)}
          onCurrent={(index, byKey) => goToHit(reading, index, byKey)}
        />
      )}
    </ReadingDrawer>
  );
}
