import type { Texts } from './requests.ts';

export interface DeliveryOutput {
  format: 'wav' | 'flac' | 'opus';
  /** The song's own where none is given. */
  sampleRate?: number | null;
  bitDepth?: 16 | 24 | '32f';
  bitRateKbps?: number;
  /** `shaped` moves the noise to where the ear hears less of it. */
  dither?: 'none' | 'tpdf' | 'shaped';
}

export interface DeliveryPreset {
  id: string;
  name: Texts;
  outputs: DeliveryOutput[];
  /** What is louder than the target may have a ceiling of its own. */
  loudness: { targetLufs?: number; maxTruePeakDbtp?: number; maxTruePeakIfLouderDbtp?: number };
  /** Where its figures were published. */
  sources: string[];
}

/** Targets of particular platforms are not among them: their figures change, and need a checked source. */
export const DELIVERY_PRESETS: DeliveryPreset[] = [
  {
    id: 'master',
    name: { zh: '母带（WAV 24 bit）', en: 'Master (WAV 24 bit)' },
    outputs: [{ format: 'wav', bitDepth: 24 }],
    loudness: {},
    sources: [],
  },
  {
    id: 'cd',
    name: { zh: 'CD（WAV 16 bit，44.1 kHz）', en: 'CD (WAV 16 bit, 44.1 kHz)' },
    outputs: [{ format: 'wav', bitDepth: 16, sampleRate: 44_100, dither: 'tpdf' }],
    loudness: {},
    sources: [],
  },
  {
    id: 'share',
    name: { zh: '分享（FLAC + Opus）', en: 'To share (FLAC and Opus)' },
    outputs: [
      { format: 'flac', bitDepth: 24 },
      { format: 'opus', sampleRate: 48_000, bitRateKbps: 160 },
    ],
    loudness: {},
    sources: [],
  },
];

/** The tags of a release, and the path of its picture. */
export interface ReleaseMetadata {
  cover?: string;
  title?: string;
  artist?: string;
  album?: string;
  composer?: string;
  genre?: string;
  date?: string;
  track?: string;
  copyright?: string;
  comment?: string;
  isrc?: string;
}
