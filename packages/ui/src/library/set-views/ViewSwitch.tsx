/*
 * Draws the control that switches an open set between its views. The choice lives in the app
 * store: the current view is read from there and a press patches it, so a change made elsewhere
 * moves the control too. On a narrow window 'split' is not offered.
 */
import { tx } from '@lumivane/core/i18n';
import { BookOpen, LayoutPanelLeft, type LucideIcon, Network, NotebookText } from 'lucide-react';
import { type ReadingView, useAppStore } from '../../frame/app/index.ts';
import { useNarrow } from '../../kit/appearance/index.ts';
import { Segments } from '../../kit/controls/index.ts';

/**
 * Labels are functions, so tx runs at each render and not once when the module loads.
 */
const views: { value: ReadingView; label: () => string; icon: LucideIcon }[] = [
  { value: 'read', label: () => tx('只看原文'), icon: BookOpen },
  { value: 'split', label: () => tx('原文和脑图'), icon: LayoutPanelLeft },
  { value: 'map', label: () => tx('只看脑图'), icon: Network },
  { value: 'note', label: () => tx('笔记'), icon: NotebookText },
];

/** What an open set shows: its source, its map, both side by side, or its cards as text. */
export function ViewSwitch() {
  const view = useAppStore((app) => app.view);
  const patch = useAppStore((app) => app.patch);
  const narrow = useNarrow();
  return (
    <Segments
      className="view-switch"
      label={tx('视图')}
      value={view}
      options={views
        .filter(({ value }) => !narrow || value !== 'split')
        .map(({ value, label, icon: Icon }) => ({ value, label: label(), icon: <Icon size={16} aria-hidden /> }))}
      onChange={(next) => patch({ view: next })}
    />
  );
}
