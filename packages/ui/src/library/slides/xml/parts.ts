import { tx } from '@lumivane/core/i18n';
import { decodeAddress } from '@lumivane/core/text';
import type { Package } from '../../office-files/index.ts';
import { attribute, children, parseXml } from './xml.ts';

/** The files of a deck's package. */
export interface Entries {
  has(path: string): boolean;
  read(path: string): Uint8Array | undefined;
  text(path: string): string | undefined;
}

/** Parsing more at once would stop the window for seconds; the parts of real decks are far smaller. */
const LARGEST_PART = 32 * 2 ** 20;

/** The files of a package, in which a damaged one counts as missing. */
export function entriesOf(files: Package): Entries {
  const isTooLarge = (path: string) => files.size(path) > LARGEST_PART;
  if (files.names.some((path) => /\.(?:xml|rels)$/i.test(path) && isTooLarge(path)))
    throw new Error(tx('文件解压后大得不正常，没有打开'));
  const orMissing = <T>(read: () => T): T | undefined => {
    try {
      return read();
    } catch {
      return undefined;
    }
  };
  return {
    has: files.has,
    read: (path) => orMissing(() => files.read(path)),
    text: (path) => (isTooLarge(path) ? undefined : orMissing(() => files.text(path))),
  };
}

export interface Relationship {
  /** A path in the package, or the address of an external target as it is written. */
  target: string;
  type: string;
  external: boolean;
}

export type Relationships = Map<string, Relationship>;

/** An XML file of the package with what it refers to. */
export interface Part {
  path: string;
  root: Element;
  rels: Relationships;
}

function resolve(folder: string, target: string): string {
  const steps: string[] = [];
  for (const step of (target.startsWith('/') ? target : folder + target).split('/')) {
    if (step === '..') steps.pop();
    else if (step !== '' && step !== '.') steps.push(step);
  }
  return steps.join('/');
}

/** What a part refers to; the empty path stands for the package itself. */
export function readPartRels(entries: Entries, path: string): Relationships {
  const folder = path.slice(0, path.lastIndexOf('/') + 1);
  const root = parseXml(entries.text(`${folder}_rels/${path.slice(folder.length)}.rels`));
  const rels: Relationships = new Map();
  for (const rel of children(root, 'Relationship')) {
    const external = attribute(rel, 'TargetMode') === 'External';
    const written = attribute(rel, 'Target') ?? '';
    let target = external ? written : resolve(folder, written);
    if (!external && !entries.has(target)) target = decodeAddress(target);
    rels.set(attribute(rel, 'Id') ?? '', { target, type: attribute(rel, 'Type') ?? '', external });
  }
  return rels;
}

/** The path of the first related part of a type, such as "theme". */
export const relatedPath = (rels: Relationships | undefined, type: string): string | undefined =>
  [...(rels?.values() ?? [])].find((rel) => !rel.external && rel.type.endsWith(`/${type}`))?.target;

export function readPart(entries: Entries, path: string | undefined): Part | undefined {
  const root = path === undefined ? undefined : parseXml(entries.text(path));
  return root && path ? { path, root, rels: readPartRels(entries, path) } : undefined;
}
