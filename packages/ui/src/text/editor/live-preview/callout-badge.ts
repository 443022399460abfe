/*
 * Shows the icon and label of a callout in place of its marker; equal type and label let the
 * editor keep the element.
 */
import { WidgetType } from '@codemirror/view';
import { type CalloutType, iconHtml } from '../../markdown/index.ts';

export class CalloutBadge extends WidgetType {
  readonly type: CalloutType;
  readonly label: string;

  constructor(type: CalloutType, label: string) {
    super();
    this.type = type;
    this.label = label;
  }

  override eq(other: CalloutBadge): boolean {
    return other.type === this.type && other.label === this.label;
  }

  override toDOM(): HTMLElement {
    const badge = document.createElement('span');
    badge.className = 'cm-callout-badge';
    badge.dataset.callout = this.type;
    badge.innerHTML = iconHtml(this.type);
    // Appended as text, so markup in a label shows as written.
    badge.append(this.label);
    return badge;
  }

  override ignoreEvent(): boolean {
    return false;
  }
}
