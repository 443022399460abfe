import type { BoardItem } from '@lumivane/core/ink';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { isLive } from './items.ts';

interface Thumbnail {
  url: string;
  /** The item's `updatedAt` when it was taken. */
  sig: number;
  ratio: number;
  /** How wide the item was on the screen. */
  width: number;
}

const MOST_THUMBNAILS = 80;
const LEAST_SIDE = 24;
const COVERS = '.menu, .modal-backdrop, .toast, .unsaved-notice, .image-viewer, .board-float, .zoom-bar, .ink-group';

/** Screenshots of widgets and web pages by item id, the oldest first. */
export const useThumbnails = create<ReadonlyMap<string, Thumbnail>>(() => new Map());

/** An older one serves as long as the item has kept its proportions. */
export function thumbnailOf({ id, w, h }: BoardItem, all = useThumbnails.getState()): string | undefined {
  const found = all.get(id);
  return found && Math.abs(found.ratio / (w / h) - 1) < 0.02 ? found.url : undefined;
}

let capturing = false;

/** Takes a screenshot of an item that is wholly in view and uncovered. Tells whether one was stored. */
export async function captureItemThumb(
  item: BoardItem,
  element: Element,
  surface: Element,
  covers: readonly Element[],
  inset = 1,
): Promise<boolean> {
  const captureRect = useAppStore.getState().platform?.agent?.captureRect;
  if (!captureRect || capturing) return false;
  const { left, top, right, bottom, width, height } = element.getBoundingClientRect();
  const view = surface.getBoundingClientRect();
  const isInside = left >= view.left && top >= view.top && right <= view.right && bottom <= view.bottom;
  const isCovered = covers.some((cover) => {
    const box = cover.getBoundingClientRect();
    return (
      box.width > 0 && box.height > 0 && box.left < right && box.right > left && box.top < bottom && box.bottom > top
    );
  });
  if (Math.min(width, height) < LEAST_SIDE || !isInside || isCovered) return false;
  capturing = true;
  const rect = { x: left + inset, y: top + inset, width: width - 2 * inset, height: height - 2 * inset };
  const url = await captureRect(rect).catch(() => null);
  capturing = false;
  // Had it moved meanwhile, the picture would show something else.
  const now = element.getBoundingClientRect();
  if (!url || now.left !== left || now.top !== top || now.width !== width) return false;
  const others = [...useThumbnails.getState()].filter(([id]) => id !== item.id).slice(1 - MOST_THUMBNAILS);
  useThumbnails.setState(
    new Map(others).set(item.id, { url, sig: item.updatedAt, ratio: item.w / item.h, width }),
    true,
  );
  return true;
}

/** Captures the running items whose screenshot is missing, out of date or too coarse, or with `all` every one, one after another. */
export async function refreshThumbnails(items: readonly BoardItem[], surface: Element, all = false): Promise<void> {
  const elementOf = ({ id }: BoardItem) => surface.querySelector(`[data-item="${CSS.escape(id)}"]`);
  for (const item of items.filter(isLive)) {
    const element = elementOf(item)?.querySelector('.board-live');
    if (!element) continue;
    const known = useThumbnails.getState().get(item.id);
    if (!all && known?.sig === item.updatedAt && known.width * 1.25 > element.getBoundingClientRect().width) continue;
    const above = items.flatMap((other) => (other.z > item.z && elementOf(other)) || []);
    await captureItemThumb(item, element, surface, [...document.querySelectorAll(COVERS), ...above]);
  }
}
