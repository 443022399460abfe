import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Band, Fold } from '@lumivane/core/ink';
import { INK_BAND_DEFAULTS, setInkActive } from '../../ink/index.ts';
import { type Extent, snapToLineGap, textExtents } from '../document/line-gaps.ts';
import { pageText } from '../document/page-text.ts';
import type { Segment } from '../state/excerpt.ts';
import type { Reader } from '../state/reader.ts';

/** How far a band and the edge of a fold move to lie between two lines, in shares of the page's height. */
const BAND_RADIUS = 0.025;
const FOLD_RADIUS = 0.012;
const FIRST_HEIGHT = { text: 0.12, ink: 0.22 };

/** A page whose text can't be read has no lines to keep clear of. */
async function extentsOn({ store }: Reader, page: number): Promise<Extent[]> {
  const { opened } = store.getState();
  return opened ? pageText(opened, page).then(textExtents, () => []) : [];
}

/** Opens a band near a height of a page, ready to be written in. */
export async function placeBand(reader: Reader, kind: Band['kind'], page: number, y: number): Promise<void> {
  const at = snapToLineGap(await extentsOn(reader, page), y, BAND_RADIUS);
  const band: Band = { id: newId(), page, at, h: FIRST_HEIGHT[kind], kind, ...(kind === 'ink' && INK_BAND_DEFAULTS) };
  reader.annotate((doc) => ({ ...doc, bands: [...doc.bands, band] }), kind === 'ink' ? tx('手写留白') : tx('留白'));
  reader.store.setState({ tool: null, editedBand: kind === 'text' ? band.id : null });
  if (kind === 'ink') setInkActive(true);
}

/** Folds the stretches that an area covers. */
export async function placeFolds(reader: Reader, segments: Segment[]): Promise<void> {
  const folds: Fold[] = [];
  for (const { page, rect } of segments) {
    const extents = await extentsOn(reader, page);
    const y0 = snapToLineGap(extents, rect[1], FOLD_RADIUS);
    const y1 = snapToLineGap(extents, Math.min(1, rect[1] + rect[3]), FOLD_RADIUS);
    if (y1 > y0) folds.push({ id: newId(), page, y0, y1 });
  }
  if (folds.length === 0) return;
  reader.annotate((doc) => ({ ...doc, folds: [...doc.folds, ...folds] }), tx('折页'));
  reader.store.setState({ tool: null });
}

export const unfold = (reader: Reader, ids: string[]): void =>
  reader.annotate((doc) => ({ ...doc, folds: doc.folds.filter(({ id }) => !ids.includes(id)) }), tx('展开折页'));

export const removeBand = (reader: Reader, band: Band): void =>
  reader.annotate((doc) => ({ ...doc, bands: doc.bands.filter(({ id }) => id !== band.id) }), tx('删除留白'));

/** Changes a band as it is by now. */
export const changeBand = (reader: Reader, id: string, change: (band: Band) => Band, label: string): void =>
  reader.annotate((doc) => ({ ...doc, bands: doc.bands.map((band) => (band.id === id ? change(band) : band)) }), label);
