/*
 * Turns a drop target into marks on the page by changing elements it is given. `show` can be
 * called again for each new target: it moves the label from the last marked card to the next and
 * hides what doesn't apply. `clear` takes all marks away.
 */
import { tx } from '@lumivane/core/i18n';
import type { Box } from '../../pan-zoom/index.ts';
import type { PlacedNode } from '../scene/arrangement.ts';
import { linePath } from '../scene/lines.ts';
import type { MapScene } from '../scene/scene.ts';
import type { DropTarget } from './drop-target.ts';

const CHILD_GAP = 56;

/** Shows where dragged cards would land: the line between siblings, the card that takes them, the line to it. */
export class DropMarks {
  private readonly line: HTMLElement;
  private readonly path: SVGElement;
  private readonly scene: MapScene;
  private marked: HTMLElement | null = null;

  constructor(scene: MapScene, line: HTMLElement, path: SVGElement) {
    this.scene = scene;
    this.line = line;
    this.path = path;
  }

  show(target: DropTarget | null, dragged: Box, parent: PlacedNode | undefined): void {
    // Only merging and nesting name a card to mark; a reorder carries a line instead.
    const over = target && 'target' in target ? this.scene.element(target.target) : undefined;
    if (this.marked !== (over ?? null)) {
      this.marked?.removeAttribute('data-drop');
      this.marked = over ?? null;
      if (over) over.dataset.drop = target?.mode === 'merge' ? tx('合并进这张卡片') : tx('放到这张下面');
    }
    const { style } = this.line;
    if (target?.mode === 'reorder') {
      const { x, y, w } = target.line;
      style.transform = `translate(${x}px, ${y}px)`;
      style.width = `${w}px`;
    }
    style.display = target?.mode === 'reorder' ? 'block' : 'none';
    // The connecting line needs the dragged card far enough right: with a parent at x 0 and 100
    // wide, beyond 44. It is left out while a card is marked.
    if (parent && !over && dragged.x > parent.box.x + parent.box.w - CHILD_GAP)
      this.path.setAttribute('d', linePath(parent.box, dragged));
    else this.path.removeAttribute('d');
  }

  clear(): void {
    this.marked?.removeAttribute('data-drop');
    this.marked = null;
    this.line.style.display = 'none';
    this.path.removeAttribute('d');
  }
}
