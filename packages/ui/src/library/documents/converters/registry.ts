import { tx } from '@lumivane/core/i18n';
import type { SourceKind } from '@lumivane/core/library';
import { registerReader } from '../../reading/index.ts';
import type { SourceDoc } from '../document/source-doc.ts';

/** Turns a file into a document for reading. `name` is the file's; `view` asks for another form than the usual one. */
export type DocConverter = (bytes: Uint8Array, name: string, view?: string) => SourceDoc | Promise<SourceDoc>;

const converters = new Map<SourceKind, () => Promise<{ convert: DocConverter }>>();

/**
 * Has the document reader, or a reader built on it, show kinds of sources. The converter's module is loaded when the
 * first such source is.
 */
export function registerConverter(
  kinds: SourceKind[],
  load: () => Promise<{ convert: DocConverter }>,
  loadReader: Parameters<typeof registerReader>[2] = () => import('../reader/DocReader.tsx'),
): void {
  for (const kind of kinds) converters.set(kind, load);
  registerReader(kinds, () => tx('阅读器'), loadReader);
}

export const converterFor = async (kind: SourceKind): Promise<DocConverter | undefined> =>
  (await converters.get(kind)?.())?.convert;
