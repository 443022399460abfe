import model from './model.json' with { type: 'json' };

type Kind =
  | 'int'
  | 'record'
  | 'weak'
  | 'strong'
  | 'set'
  | 'enum'
  | 'list'
  | 'array'
  | 'string'
  | 'names'
  | 'rename'
  | 'character'
  | 'stream'
  | 'indirect'
  | 'opaque';

/** Its id, its kind, and what that kind is made of. */
type TypeEntry = [id: string, kind: Kind, of?: unknown, more?: unknown];
/** `o` marks what may be absent, `u` what tells the members of a set apart. */
type PropertyEntry = [number: number, id: string, type: string, flags: string];
type ClassEntry = [id: string, parent: string | null, concrete: 0 | 1, properties: Record<string, PropertyEntry>];

/** The types and classes of the format. Every file brings them along, and they tell how it is written. */
export const TYPES = model.types as unknown as Record<string, TypeEntry>;
export const CLASSES = model.classes as unknown as Record<string, ClassEntry>;

/** A class and those it comes from. */
export function ancestryOf(name: string): ClassEntry[] {
  const found: ClassEntry[] = [];
  for (let at: string | null = name; at !== null; at = found.at(-1)![1]) found.push(CLASSES[at]);
  return found;
}

export function propertyOf(className: string, property: string): PropertyEntry {
  const entry = ancestryOf(className).find(([, , , properties]) => properties[property])?.[3][property];
  if (!entry) throw new Error(`AAF: ${className} has no ${property}`);
  return entry;
}
