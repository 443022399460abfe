import type { AssetReference, InstrumentSetting } from '@lumivane/core/music';
import { patchOf } from './patches.ts';

/** The names of a kit's keys, by the sounds on them. */
export function keyNames(
  instrument: InstrumentSetting,
  locate: (asset: AssetReference) => string,
): Record<string, string> {
  const named = (patchOf(instrument, locate)?.regions ?? []).filter(
    ({ name, lowKey, highKey }) => name && lowKey === highKey,
  );
  return Object.fromEntries(named.map(({ lowKey, name }) => [lowKey, name!]));
}

/** Whether each key has a drum or another sound of its own; undefined for an instrument that plays a sound font. */
export function isKit(instrument: InstrumentSetting, locate: (asset: AssetReference) => string): boolean | undefined {
  const regions = patchOf(instrument, locate)?.regions;
  return (
    regions && regions.length > 1 && regions.every(({ lowKey, highKey, oneShot }) => lowKey === highKey && oneShot)
  );
}
