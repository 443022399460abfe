import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type BoardItem, type BoardRect, roundRect } from '@lumivane/core/ink';
import type { ComponentType } from 'react';
import { COLOR_NAMES } from '../../kit/appearance/index.ts';
import { INK_UNITS } from '../reading/index.ts';

/** A widget or web page as a conversation shows it. */
export interface WidgetRecord {
  v?: number;
  id: string;
  title?: string;
  /** Words that stand for it where it can't run. */
  fallback?: string;
  spec?: unknown;
  html?: string;
  /** What the user has set in it. */
  state?: unknown;
  /** The height of its content, in pixels. */
  h?: number;
}

export interface WidgetViewProps {
  snap: WidgetRecord;
  /** Its state has changed. */
  onSave: (snap: WidgetRecord) => void;
  onEnlarge: () => void;
}

export type WidgetComponent = ComponentType<WidgetViewProps>;

const KIND_NAMES: Record<BoardItem['kind'], () => string> = {
  sticky: () => tx('便签'),
  text: () => tx('文字'),
  frame: () => tx('框'),
  shape: () => tx('图形'),
  image: () => tx('图片'),
  widget: () => tx('组件'),
  html: () => tx('网页'),
  file: () => tx('文件'),
};

export const newItem = (kind: BoardItem['kind'], rect: BoardRect, z: number, data: BoardItem['data']): BoardItem => ({
  id: newId(),
  kind,
  ...roundRect(rect),
  z,
  updatedAt: Date.now(),
  data,
});

/** A text of the item's data; a file may hold anything there. */
export const field = ({ data }: BoardItem, name: string): string => (typeof data[name] === 'string' ? data[name] : '');

export const displayName = (item: BoardItem): string =>
  field(item, 'title') ||
  field(item, 'name') ||
  field(item, 'text').trim().split('\n', 1)[0]!.slice(0, 40) ||
  KIND_NAMES[item.kind]();

export const isLive = ({ kind }: BoardItem): boolean => kind === 'widget' || kind === 'html';

/** Whether a title stands above it. */
export const hasHead = (item: BoardItem): boolean => item.kind === 'frame' || isLive(item);

/** The field that is typed in; none for an item without words of its own. */
export const wordsField = ({ kind }: BoardItem): string | undefined =>
  kind === 'frame' ? 'title' : kind === 'sticky' || kind === 'text' ? 'text' : undefined;

/** The style variable that holds the colour of a sticky note or shape. */
export function colorVariable(item: BoardItem): string {
  const name = COLOR_NAMES.find((known) => known === item.data.color);
  return name ? `--c-${name}` : item.kind === 'sticky' ? '--c-yellow' : '--text';
}

export const widgetOf = (item: BoardItem): WidgetRecord => {
  const { out: _, ...record } = item.data;
  const html = field(item, 'html') || undefined;
  return { ...record, id: field(item, 'id'), title: field(item, 'title'), fallback: field(item, 'fallback'), html };
};

export const stacked = (items: readonly BoardItem[] = []): BoardItem[] => items.toSorted((a, b) => a.z - b.z);

const scaled = ({ x, y, w, h }: BoardRect, by: number): BoardRect => ({ x: x * by, y: y * by, w: w * by, h: h * by });
export const inPixels = (rect: BoardRect): BoardRect => scaled(rect, INK_UNITS);
export const inUnits = (rect: BoardRect): BoardRect => scaled(rect, 1 / INK_UNITS);

export function placeStyle(rect: BoardRect) {
  const { x, y, w, h } = inPixels(rect);
  return { left: x, top: y, width: w, height: h };
}
