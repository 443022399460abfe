import type { Entries, Relationships } from '../xml/parts.ts';
import { child, type Maybe, relationshipId } from '../xml/xml.ts';

/** What a page can show, by the first bytes of the file. */
const SIGNATURES: [start: RegExp, type: string][] = [
  [/^\x89PNG/, 'image/png'],
  [/^\xff\xd8/, 'image/jpeg'],
  [/^GIF8/, 'image/gif'],
  [/^BM/, 'image/bmp'],
  [/^RIFF....WEBP/s, 'image/webp'],
];

/** The pictures of one document, each read once. */
export class Pictures {
  /** The object addresses given out so far, which the document frees. */
  readonly urls: string[] = [];
  readonly #entries: Entries;
  readonly #known = new Map<string, string | undefined>();

  constructor(entries: Entries) {
    this.#entries = entries;
  }

  /** The address of a picture fill's image. Images that a deck only links to are not fetched. */
  address(blipFill: Maybe, rels: Relationships): string | undefined {
    const rel = rels.get(relationshipId(child(blipFill, 'blip'), 'embed'));
    if (!rel || rel.external) return undefined;
    if (!this.#known.has(rel.target)) this.#known.set(rel.target, this.#read(rel.target));
    return this.#known.get(rel.target);
  }

  #read(path: string): string | undefined {
    const bytes = this.#entries.read(path);
    if (!bytes) return undefined;
    const start = String.fromCharCode(...bytes.subarray(0, 12));
    const type = SIGNATURES.find(([signature]) => signature.test(start))?.[1];
    if (type) {
      const url = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }));
      this.urls.push(url);
      return url;
    }
    // Under an object address, a drawing that is opened by itself would run its scripts as one of our pages.
    return /\.svg$/i.test(path) ? svgAddress(new TextDecoder().decode(bytes)) : undefined;
  }
}

/** An address that holds a drawing; it can stand in `url()` and in attributes as it is. */
export const svgAddress = (svg: string): string =>
  `data:image/svg+xml,${encodeURIComponent(svg).replace(/['()]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)}`;
