import type { Texts } from './requests.ts';

export type PackState =
  'available' | 'installed' | 'partial' | 'update' | 'manual' | 'unavailable' | 'user' | 'mounted';
export type SoundRestriction = 'non-commercial' | 'share-alike' | 'custom-terms';
export type Tier = 1 | 2 | 3;

/** One playable entry of a pack. */
export interface LibraryInstrument {
  pack: string;
  entry: string;
  name: string;
  type: 'sfz' | 'sf2' | 'drums' | 'utau' | 'diffsinger';
  family: string;
  tags?: string[];
  range: { low: number; high: number } | null;
  articulations: string[];
  velocityLayers: number | null;
  gmProgram: number | null;
  bank?: number;
  quality: 'final' | 'draft';
  size: number;
  installableAlone: boolean;
  installed: boolean;
  preview: { method: 'render-phrase' | 'none'; available: boolean };
  /** Relative to the pack; absent for what comes with the engine. */
  path?: string;
}

export interface LibraryPack {
  id: string;
  name: string;
  names: Texts;
  description?: string;
  kind: 'instrument' | 'drumkit' | 'voicebank';
  tier: Tier;
  license: string;
  family: string[];
  /** Of recorded voices. */
  languages?: string[];
  tags?: string[];
  quality?: 'final' | 'draft';
  installSize: number | null;
  downloadSize: number;
  instrumentCount: number;
  source: { owner: string; hosted: 'official-mirror' | 'original-author'; available: boolean; verified: boolean };
  homepage: string | null;
  favorite: boolean;
  restrictions: SoundRestriction[];
  status: {
    state: PackState;
    installed: boolean;
    /** Null also while its disk is away. */
    installedVersion?: string | null;
    installedInstruments?: string[];
    update: 'version' | 'mapping' | null;
    location: string | null;
  };
  /** A folder of the user's own, used where it lies. */
  userSupplied?: true;
  path?: string | null;
  /** Packs with terms of their own that a folder of the user's looks like. */
  resembles?: Resemblance[];
}

export interface Resemblance {
  pack: string;
  name: Texts;
  tier: Tier;
  license: string;
}
