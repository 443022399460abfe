/*
 * Picks the singers out of loosely typed records and gives them a fixed shape. `vocalAssetsOf`
 * gathers the entries of the record's lists, and reads the range of each singer and speaker
 * through `readVocalRange`; `rangeText` makes such a range readable.
 */
import { pitchName } from '@lumivane/core/music';
import { fieldsOf, listOf, numberOf, textOf } from '../session/index.ts';

/** How low and how high a voice sings, as MIDI pitches; declared by its maker, or measured. */
export interface VocalRange {
  low: number | null;
  high: number | null;
  lowName: string | null;
  highName: string | null;
  /**
   * Also 'unknown' when either end is missing, whatever the record claims.
   */
  source: 'declared' | 'measured' | 'unknown';
}

export interface VocalAsset {
  name: string;
  /** The first of `paths`. */
  path: string;
  paths: string[];
  type: string;
  range: VocalRange | null;
  speakers: { name: string; range: VocalRange | null }[];
}

const SOURCES = ['declared', 'measured'] as const;

export function readVocalRange(value: unknown): VocalRange | null {
  const range = fieldsOf(value);
  if (!range) return null;
  const low = numberOf(range.low);
  const high = numberOf(range.high);
  const isKnown = low !== null && high !== null;
  // A source counts only for a full range: a low of 48 with no high stays 'unknown' even if marked
  // as declared.
  const source = (isKnown && SOURCES.find((one) => one === range.source)) || 'unknown';
  return { low, high, lowName: textOf(range.lowName) || null, highName: textOf(range.highName) || null, source };
}

/** The singers among the lists of a record, such as the engine's answer when it is asked for its sounds. */
export function vocalAssetsOf(record: unknown): VocalAsset[] {
  const assets = Object.values(fieldsOf(record) ?? {}).flatMap(listOf);
  return assets.flatMap((asset): VocalAsset[] => {
    const { vocal, speakers } = fieldsOf(asset.capabilities) ?? {};
    const capability = fieldsOf(vocal);
    const paths = [asset.absolutePath, asset.path, asset.asset].map(textOf).filter(Boolean);
    // Without a vocal capability it isn't a singer, and without a path there is nothing to refer
    // to it by.
    if (!capability || paths.length === 0) return [];
    const [path] = paths;
    // The first array wins, even an empty one; the three places are never merged.
    const given = [asset.speakers, capability.speakers, speakers].find(Array.isArray) ?? [];
    const named = given.map((speaker: unknown) => {
      const fields = fieldsOf(speaker);
      return fields
        ? { name: textOf(fields.name) || textOf(fields.id), range: readVocalRange(fields.range) }
        : { name: textOf(speaker), range: null };
    });
    return [
      {
        name: textOf(asset.name) || path.split(/[\\/]/).at(-1) || path,
        path,
        paths,
        type: textOf(asset.type),
        range: readVocalRange(capability.range),
        speakers: named.filter(({ name }) => name !== ''),
      },
    ];
  });
}

/**
 * Compares with null because pitch 0 is a real one and must not count as missing.
 */
export const rangeText = ({ low, high }: Pick<VocalRange, 'low' | 'high'>): string =>
  low === null || high === null ? '' : `${pitchName(low)}–${pitchName(high)}`;
