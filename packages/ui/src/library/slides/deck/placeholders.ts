import { attribute, child, descendants, type Maybe } from '../xml/xml.ts';

/** What every kind of shape has first: its name, its text for the blind, its role in the layout. */
export const nonVisual = (shape: Element, ...path: string[]): Element | undefined =>
  child(shape.firstElementChild, ...path);

export const placeholderOf = (shape: Element): Element | undefined => nonVisual(shape, 'nvPr', 'ph');

const typeOf = (ph: Element): string => attribute(ph, 'type') ?? 'body';

/** The type of a placeholder, as a master knows it. */
export function roleOf(ph: Element): string {
  const type = typeOf(ph);
  if (type === 'ctrTitle') return 'title';
  return type === 'subTitle' || type === 'obj' ? 'body' : type;
}

export function isTitle(shape: Element): boolean {
  const ph = placeholderOf(shape);
  return ph !== undefined && roleOf(ph) === 'title';
}

/** Date, footer and number, which stand on every slide and are no part of what it says. */
export function isFurniture(shape: Element): boolean {
  const ph = placeholderOf(shape);
  return ph !== undefined && ['dt', 'ftr', 'hdr', 'sldNum'].includes(typeOf(ph));
}

/**
 * The shape of a layout or master that a placeholder inherits from. A master numbers its placeholders in its own way:
 * its second one is the date, while a slide's is its second column.
 */
export function findLayoutPlaceholder(layout: Maybe, ph: Element): Element | undefined {
  const all = descendants(layout, 'ph');
  const index = layout?.localName === 'sldMaster' ? undefined : attribute(ph, 'idx');
  const found =
    all.find((other) => index !== undefined && attribute(other, 'idx') === index) ??
    all.find((other) => typeOf(other) === typeOf(ph)) ??
    all.find((other) => roleOf(other) === roleOf(ph));
  return found?.parentElement?.parentElement?.parentElement ?? undefined;
}
