/*
 * Describes the insert tools and turns them into toolbar entries. Choosing one only sets `tool` in
 * the reader's state; nothing is placed in the page here.
 */
import { tx } from '@lumivane/core/i18n';
import { BetweenHorizontalStart, FoldVertical, NotebookPen } from 'lucide-react';
import { setInkActive } from '../../ink/index.ts';
import type { ToolbarTool } from '../../reading-tools/index.ts';
import { type InsertTool, useReader, useReaderState } from '../state/reader.ts';

export function toolTexts(tool: InsertTool): { label: string; title: string } {
  if (tool === 'fold') return { label: tx('折页'), title: tx('折页：上下拖出一段，把它折起来') };
  if (tool === 'ink') return { label: tx('手写留白'), title: tx('手写留白：点页面上的位置，插入一块用笔写的空白') };
  return { label: tx('文字留白'), title: tx('文字留白：点页面上的位置，插入一块写字（Markdown、图片、公式）的空白') };
}

const ICONS = [
  ['fold', FoldVertical],
  ['ink', NotebookPen],
  ['text', BetweenHorizontalStart],
] as const;

/** The toolbar's tools that fold a page or open a band in it. */
export function useInsertTools(): ToolbarTool[] {
  const { store } = useReader();
  const active = useReaderState((state) => state.tool);
  // Both the annotations and the document must be loaded before a tool can be chosen.
  const ready = useReaderState((state) => state.annotations !== null && state.opened !== null);
  return ICONS.map(([tool, Icon]) => ({
    id: `insert-${tool}`,
    icon: <Icon size={17} aria-hidden />,
    ...toolTexts(tool),
    on: active === tool,
    disabled: !ready,
    // Writing with the pen and area mode are switched off on each click. A second click on the
    // active tool puts it away: with `fold` active, `fold` gives null and `ink` gives `ink`.
    onClick: () => {
      setInkActive(false);
      store.setState({ tool: active === tool ? null : tool, areaMode: false });
    },
  }));
}
