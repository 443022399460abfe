export type Maybe = Element | null | undefined;

/** The root element of a part; nothing when it is no XML, or declares entities, as no deck does. */
export function parseXml(text: string | undefined): Element | undefined {
  if (!text || text.includes('<!DOCTYPE')) return undefined;
  const parsed = new DOMParser().parseFromString(text, 'application/xml');
  return parsed.getElementsByTagName('parsererror').length > 0 ? undefined : parsed.documentElement;
}

/** The children of an element, or those of one name. Names are local ones: the format has two sets of namespaces. */
export function children(parent: Maybe, name?: string): Element[] {
  const found: Element[] = [];
  for (let next = parent?.firstElementChild; next; next = next.nextElementSibling)
    if (name === undefined || next.localName === name) found.push(next);
  return found;
}

/** The element at the end of a path of names, each a child of the one before. */
export function child(parent: Maybe, ...path: string[]): Element | undefined {
  let found = parent;
  for (const name of path) {
    found = found?.firstElementChild;
    while (found && found.localName !== name) found = found.nextElementSibling;
  }
  return found ?? undefined;
}

export const descendants = (parent: Maybe, name: string): Element[] =>
  parent ? [...parent.getElementsByTagNameNS('*', name)] : [];

export const descendant = (parent: Maybe, name: string): Element | undefined =>
  parent?.getElementsByTagNameNS('*', name)[0];

export const attribute = (element: Maybe, name: string): string | undefined => element?.getAttribute(name) ?? undefined;

/** An attribute as a finite number. Strict files write "50%" for 50000. */
export function numberOf(element: Maybe, name: string): number | undefined {
  const written = element?.getAttribute(name);
  if (!written) return undefined;
  const value = Number.parseFloat(written) * (written.endsWith('%') ? 1000 : 1);
  return Number.isFinite(value) ? value : undefined;
}

export function flagOf(element: Maybe, name: string): boolean | undefined {
  const written = attribute(element, name);
  return written === undefined ? undefined : written === '1' || written === 'true';
}

/** The id of the relationship that an attribute such as `r:embed` names. */
export const relationshipId = (element: Maybe, name: string): string =>
  [...(element?.attributes ?? [])].find((one) => one.localName === name && one.prefix !== null)?.value ?? '';

/** The record without its undefined members, so that it can be laid over an inherited one. */
export const defined = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;

/** A number for a style or a drawing. */
export const rounded = (value: number): number => (Number.isFinite(value) ? Number(value.toFixed(3)) : 0);
