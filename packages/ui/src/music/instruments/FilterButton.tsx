/*
 * Builds the sort and filter menu of the instrument library from the shared store and writes each
 * choice back there. The button holds only the menu's position; the items are computed from the
 * store on each render with the menu open, so check marks follow the current filter. Their
 * handlers all end in one setter that merges fields into the filter.
 */
import { tx } from '@lumivane/core/i18n';
import type { Tier } from '@lumivane/core/music';
import { ListFilter } from 'lucide-react';
import { useState } from 'react';
import { IconButton, type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { languageLabel } from '../sounds/index.ts';
import { type Filter, hasCatalog, isFiltered, NO_FILTERS, useInstrumentBrowser } from './browser.ts';
import { tierText } from './rights.tsx';

const { getState: get, setState: set } = useInstrumentBrowser;

/**
 * Puts a new filter object in the store instead of changing the old one, because LibraryPanel
 * compares filters by identity to decide on a reload. An open detail view closes, so the narrowed
 * list is what shows.
 */
const change = (fields: Partial<Filter>) => set(({ filter }) => ({ filter: { ...filter, ...fields }, detail: null }));

interface Choice<T> {
  value: T;
  label: string;
}

/** Of several choices, one or none. */
const oneOf = <K extends 'status' | 'quality'>(key: K, choices: readonly Choice<Filter[K]>[]): MenuItem[] =>
  choices.map(({ value, label }) => {
    // Running the checked choice again sets the key to null, which is how a group gets back to no
    // choice.
    const checked = get().filter[key] === value;
    return { id: `${key}-${value}`, label, checked, run: () => change({ [key]: checked ? null : value }) };
  });

/** Of several choices, any number. */
function someOf<T extends string | number>(
  key: 'tiers' | 'languages' | 'tags',
  heading: string,
  choices: readonly Choice<T>[],
): MenuItem[] {
  const chosen: readonly unknown[] = get().filter[key];
  const items = choices.map(({ value, label }): MenuItem => {
    const checked = chosen.includes(value);
    // With tiers [1, 3] chosen, picking 3 stores [1] and picking 2 stores [1, 3, 2]; the stored
    // array itself is never changed.
    const next = checked ? chosen.filter((one) => one !== value) : [...chosen, value];
    return { id: `${key}-${value}`, label, checked, run: () => change({ [key]: next }) };
  });
  // Without choices the heading is dropped too, so no empty section appears.
  return items.length > 0 ? [{ heading }, ...items] : [];
}

const same = (value: string): Choice<string> => ({ value, label: value });

function menuItems(): MenuItem[] {
  const { filter, packs, tab } = get();
  const all = Object.values(packs);
  // Packs may lack the list. The Set merges repeats: ['piano'] and ['pad', 'piano'] give ['pad',
  // 'piano'].
  const values = (of: 'languages' | 'tags') => [...new Set(all.flatMap((pack) => pack[of] ?? []))].sort();
  const languages = values('languages').map((value) => ({ value, label: languageLabel(value) }));
  const tiers = ([1, 2, 3] as const).map((value): Choice<Tier> => ({ value, label: tierText(value) }));
  const sorts: Choice<Filter['sort']>[] = [
    { value: 'relevance', label: tx('相关度') },
    { value: 'name', label: tx('名称') },
    { value: 'size', label: tx('体积') },
    { value: 'recent', label: tx('最近使用') },
  ];
  const order = sorts.map(({ value, label }) => ({
    ...{ id: `sort-${value}`, label, checked: filter.sort === value, radio: true },
    run: () => change({ sort: value }),
  }));
  const narrowing = [
    { separator: true as const },
    ...oneOf('status', [
      { value: 'installed', label: tx('已安装') },
      { value: 'available', label: tx('可安装') },
      { value: 'update', label: tx('有更新') },
    ]),
    ...someOf('tiers', tx('许可'), tiers),
    { heading: tx('质量') },
    ...oneOf('quality', [
      { value: 'final', label: tx('成品级') },
      { value: 'draft', label: tx('草稿级') },
    ]),
    ...(tab === 'inst' ? [] : someOf('languages', tx('语言'), languages)),
    ...someOf('tags', tx('标签'), values('tags').map(same)),
  ];
  const clear = { id: 'clear', label: tx('清除筛选'), run: () => change(NO_FILTERS) };
  // The way to clear does not depend on the catalog, so a filter still set without one can be
  // undone.
  return [
    ...order,
    ...(hasCatalog(get()) ? narrowing : []),
    ...(isFiltered(filter) ? [{ separator: true as const }, clear] : []),
  ];
}

/** The order of the packs and, where some can be downloaded, which of them show. */
export function FilterButton() {
  const filter = useInstrumentBrowser((state) => state.filter);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  return (
    <>
      <IconButton
        label={tx('排序与筛选')}
        pressed={filter.sort !== 'relevance' || isFiltered(filter)}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          setMenu({ x: left, y: bottom + 2 });
        }}
      >
        <ListFilter size={15} aria-hidden />
      </IconButton>
      {menu && <PopupMenu {...menu} items={menuItems()} label={tx('排序与筛选')} onClose={() => setMenu(null)} />}
    </>
  );
}
