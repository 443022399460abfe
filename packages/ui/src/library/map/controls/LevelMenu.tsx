/*
 * Builds the menu that folds a map by depth. Each folding item carries a rule that says for a
 * depth whether nodes there are collapsed, and running it applies the rule to the whole map as one
 * edit under the item's label.
 */
import { tx } from '@lumivane/core/i18n';
import { setCollapsedByDepth } from '@lumivane/core/library';
import { Layers } from 'lucide-react';
import { useAppStore } from '../../../frame/app/index.ts';
import { type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { Pill } from './Pill.tsx';

/**
 * The most levels that get an item of their own.
 */
const MOST = 8;

export interface LevelMenuProps {
  /** Key of the map. */
  mk: string;
  /** The map's deepest level. */
  depth: number;
  /** Whether subtrees keep to bands of their own. */
  spread?: { on: boolean; set: (on: boolean) => void };
}

/** Folds and unfolds the whole map by levels. */
export function LevelMenu({ mk, depth, spread }: LevelMenuProps) {
  // Returns the action without running it; the node itself is ignored, only its depth counts.
  const fold = (label: string, rule: (depth: number) => boolean) => () =>
    void useAppStore.getState().edit(label, (overlay) => setCollapsedByDepth(overlay, mk, (_, at) => rule(at)));
  const item = (id: string, label: string, rule: (depth: number) => boolean, keys?: string): MenuItem => ({
    id,
    label,
    keys,
    run: fold(label, rule),
  });
  // A depth of 12 gives levels 1 to 8, and a depth of 0 still gives level 1.
  const levels = Array.from({ length: Math.max(1, Math.min(depth, MOST)) }, (_, at) => at + 1);
  // For n = 2, nodes at depth 2 and deeper are collapsed and those above are opened.
  const items: MenuItem[] = [
    item('all', tx('全部展开'), () => false),
    item('none', tx('全部收起'), () => true),
    { separator: true },
    ...levels.map((n) => item(`level-${n}`, tx('展开到第 {n} 层', { n }), (at) => at >= n, `${n}`)),
  ];
  if (spread) {
    items.push(
      { separator: true },
      { id: 'spread', label: tx('分开排列'), checked: spread.on, run: () => spread.set(!spread.on) },
    );
  }
  return (
    <Pill className="brief" text={tx('层级')} title={tx('展开 / 收起层级')} icon={<Layers size={14} aria-hidden />}>
      {(place) => <PopupMenu {...place} className="map-levels" items={items} />}
    </Pill>
  );
}
