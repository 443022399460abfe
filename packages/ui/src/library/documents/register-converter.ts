import { tx } from '@lumivane/core/i18n';
import type { SourceEntry, SourceKind } from '@lumivane/core/library';
import { registerReader } from '../reading/index.ts';
import { prepareSourceDoc } from './converters/load-source.ts';
import { converters, type LoadConverter } from './converters/registry.ts';

/**
 * Has the document reader, or a reader built on it, show kinds of sources. `viewOf` tells in which of the converter's
 * views that will be, so that a source is converted while its reader is on the way.
 */
export function registerConverter(
  kinds: SourceKind[],
  load: LoadConverter,
  loadReader: Parameters<typeof registerReader>[2] = () => import('./reader/DocReader.tsx'),
  viewOf?: (source: SourceEntry) => string | undefined,
): void {
  for (const kind of kinds) converters.set(kind, load);
  registerReader(
    kinds,
    () => tx('阅读器'),
    () => {
      // The reader needs it next, and tells of a failure then.
      load().catch(() => {});
      return loadReader();
    },
    undefined,
    viewOf && ((source) => prepareSourceDoc(source.set, source.path, viewOf(source))),
  );
}
