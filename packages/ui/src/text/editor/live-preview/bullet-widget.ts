/*
 * Draws a list bullet; all bullets count as equal, so the editor can keep the elements it has.
 */
import { WidgetType } from '@codemirror/view';

export class BulletWidget extends WidgetType {
  override eq(): boolean {
    return true;
  }

  override toDOM(): HTMLElement {
    const bullet = document.createElement('span');
    bullet.className = 'cm-bullet';
    return bullet;
  }

  override ignoreEvent(): boolean {
    return false;
  }
}
