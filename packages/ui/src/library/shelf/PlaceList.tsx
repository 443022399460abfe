import { tx } from '@lumivane/core/i18n';
import { isInName } from '@lumivane/core/text';
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { isComposing } from '../../kit/controls/index.ts';
import { moveFocus } from '../sources/index.ts';

/** With more, nobody looks for a place by scrolling. */
export const MOST_AT_A_GLANCE = 15;

interface Place {
  key: string | null;
  name: string;
  depth: number;
}

interface PlaceListProps<Row extends Place> {
  /** Each after the one that it lies in. */
  rows: readonly Row[];
  children: (row: Row) => ReactNode;
}

interface PlaceFinderProps {
  text: string;
  onChange: (text: string) => void;
  onKeyDown?: (event: KeyboardEvent) => void;
}

export function PlaceFinder({ text, onChange, onKeyDown }: PlaceFinderProps) {
  return (
    <input
      className="text-input place-find"
      type="search"
      value={text}
      placeholder={tx('按名字找集合')}
      aria-label={tx('按名字找集合')}
      onChange={(event) => onChange(event.currentTarget.value)}
      onKeyDown={onKeyDown}
    />
  );
}

/** The places of that name, each below those that it lies in. */
export function placesNamed<Row extends Place>(rows: readonly Row[], name: string): { row: Row; isFound: boolean }[] {
  const shown: { row: Row; isFound: boolean }[] = [];
  let above = 0;
  for (const row of rows.toReversed()) {
    const isFound = isInName(name, row.name);
    if (!isFound && row.depth >= above) continue;
    above = row.depth;
    shown.push({ row, isFound });
  }
  return shown.reverse();
}

/** The list of a dialog that asks for a place in the library. Among many, one is found by its name. */
export function PlaceList<Row extends Place>({ rows, children }: PlaceListProps<Row>) {
  const list = useRef<HTMLDivElement>(null);
  const [text, setText] = useState('');
  const wanted = text.trim();
  const shown = wanted ? placesNamed(rows, wanted) : rows.map((row) => ({ row, isFound: true }));
  const toFirst = (event: KeyboardEvent) => {
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'ArrowDown')) return;
    event.preventDefault();
    list.current?.querySelector<HTMLElement>('[data-found] button:not(:disabled)')?.focus();
  };
  return (
    <>
      {rows.length > MOST_AT_A_GLANCE && <PlaceFinder text={text} onChange={setText} onKeyDown={toFirst} />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons inside */}
      <div ref={list} className="place-list" onKeyDown={(event) => void moveFocus(event, 'button:not(:disabled)')}>
        {shown.map(({ row, isFound }) => (
          <div key={row.key} data-found={isFound || undefined}>
            {children(row)}
          </div>
        ))}
        {wanted && shown.length === 0 && <p className="hint">{tx('没有名字里带「{text}」的集合', { text: wanted })}</p>}
      </div>
    </>
  );
}
