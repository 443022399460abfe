import { tx } from '@lumivane/core/i18n';
import { ContentsRow, type DrawerTab, ReadingDrawer } from '../../reading-tools/index.ts';
import type { TocItem } from '../sections/source-doc.ts';
import { useDocState, useReading } from './reader.ts';
import { SourceSearchDrawer } from './SourceSearchDrawer.tsx';
import { HEADING, reachTarget, scrollTo } from './scrolling.ts';
import { goToHit, searchFor, useMatches } from './searching.ts';

interface TocRowProps {
  item: TocItem;
  /** 0 for the top level. */
  depth: number;
  /** The entry of what is being read. */
  active?: TocItem;
  onGoto: (section: number, target?: string, at?: number) => void;
}

/** An entry of the contents with those below it. */
const TocRow = ({ onGoto, ...row }: TocRowProps) => (
  <ContentsRow {...row} onGoto={({ section, target, at }) => onGoto(section, target, at)} />
);

/** Contents and search beside the text. */
export function DocDrawer({ tab }: { tab: DrawerTab }) {
  const reading = useReading();
  const { store } = reading;
  const doc = useDocState((state) => state.doc);
  const active = useDocState((state) => state.entry);
  const search = useDocState((state) => state.search);
  useMatches();
  const goto = (section: number, target?: string, at?: number) => {
    const found = reachTarget(reading, { section, target, at }) ?? reachTarget(reading, { section });
    if (found) scrollTo(reading, found, HEADING);
  };
  return (
    <ReadingDrawer
      tab={tab}
      onTab={(drawer) => store.setState({ drawer })}
      onClose={() => store.setState({ drawer: null })}
    >
      <div className="read-contents" hidden={tab !== 'contents'}>
        {doc?.toc.length === 0 && <p className="read-none">{tx('这篇没有小标题')}</p>}
        <ul>
          {doc?.toc.map((item, index) => (
            <TocRow key={index} item={item} depth={0} active={active} onGoto={goto} />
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
