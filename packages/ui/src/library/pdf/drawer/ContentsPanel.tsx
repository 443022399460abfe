import { tx } from '@lumivane/core/i18n';
import { useEffect, useMemo, useState } from 'react';
import { PAGE } from '../reader/follow-jump.ts';
import { useReader, useReaderState } from '../reader/reader.ts';
import { scrollToPlace } from '../reader/scrolling.ts';
import { OutlineRow } from './OutlineRow.tsx';
import { activeItem, type ContentsItem, pdfOutline } from './outline.ts';

/** The contents that the PDF brings with it. */
export function ContentsPanel({ shown }: { shown: boolean }) {
  const reader = useReader();
  const opened = useReaderState((state) => state.opened);
  const page = useReaderState((state) => state.page);
  const y = useReaderState((state) => state.placeY);
  const [items, setItems] = useState<ContentsItem[] | null>(null);
  useEffect(() => {
    let left = false;
    const show = (found: ContentsItem[]) => {
      if (!left) setItems(found);
    };
    if (opened) pdfOutline(opened).then(show, () => show([]));
    return () => {
      left = true;
    };
  }, [opened]);
  const active = useMemo(() => activeItem(items ?? [], page, y), [items, page, y]);
  const goto = (page: number, y = 0) => scrollToPlace(reader, page, y, PAGE);
  return (
    <div className="read-contents" hidden={!shown}>
      {items?.length === 0 && <p className="read-none">{tx('这份 PDF 没有目录')}</p>}
      <ul>
        {items?.map((item, index) => (
          <OutlineRow key={index} item={item} depth={0} active={active} onGoto={goto} />
        ))}
      </ul>
    </div>
  );
}
