export const SHOW_WIDGET = 'show_widget';
export const READ_WIDGET_GUIDE = 'read_widget_guide';

/** Also under the name by which an outside agent calls it through the hub. */
export const isShowWidget = (name: unknown): boolean =>
  typeof name === 'string' && /^(?:mcp__lumivane_kvr[A-Za-z0-9]+__)?show_widget$/.test(name);

/** Stands in a message's text where a widget is drawn. The group is the widget's id. */
export const W_MARK_RE = /\uE000gw:([\w-]+)\uE001/g;

export const widgetMarker = (id: string): string => `\uE000gw:${id}\uE001`;

/** The runs of text that are not blank and the widgets between them, in order. */
export const splitAtWidgetMarkers = (text: string): (string | { id: string })[] =>
  text
    .split(W_MARK_RE)
    .map((piece, index) => (index % 2 ? { id: piece } : piece))
    .filter((piece) => typeof piece !== 'string' || piece.trim());

/** The text to copy, export, search or name a conversation by. */
export function stripWidgetMarkers(text: string): string {
  if (!text.includes('\uE000gw:')) return text;
  return splitAtWidgetMarkers(text)
    .filter((piece) => typeof piece === 'string')
    .map((piece) => piece.replace(/^\n+/, '').trimEnd())
    .join('\n\n');
}
