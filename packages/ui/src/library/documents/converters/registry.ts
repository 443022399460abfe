import type { SourceKind } from '@lumivane/core/library';
import type { SourceDoc } from '../sections/source-doc.ts';

/**
 * Turns a file into a document for reading. `name` is the file's; `view` asks for another form than the usual one.
 * `place` tells where it lies, for one that shows pictures from beside it.
 */
export type DocConverter = (
  bytes: Uint8Array,
  name: string,
  view?: string,
  place?: { set: string; path: string },
) => SourceDoc | Promise<SourceDoc>;

export type LoadConverter = () => Promise<{ convert: DocConverter }>;

/** The view of a text in which every line end starts a new line. */
export const AS_LINES = 'lines';

/** Loaded when the first source of the kind is. */
export const converters = new Map<SourceKind, LoadConverter>();

export const converterFor = async (kind: SourceKind): Promise<DocConverter | undefined> =>
  (await converters.get(kind)?.())?.convert;
