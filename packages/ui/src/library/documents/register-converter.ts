import { tx } from '@lumivane/core/i18n';
import type { SourceKind } from '@lumivane/core/library';
import { registerReader } from '../reading/index.ts';
import { converters, type LoadConverter } from './converters/registry.ts';

/** Has the document reader, or a reader built on it, show kinds of sources. */
export function registerConverter(
  kinds: SourceKind[],
  load: LoadConverter,
  loadReader: Parameters<typeof registerReader>[2] = () => import('./reader/DocReader.tsx'),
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
  );
}
