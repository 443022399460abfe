import { create } from 'zustand';
import { KEYS } from './dimensions.ts';

/** A stretch of one sung note, of noise, or of unvoiced sound in a recording. */
export interface SungBlob {
  id: string;
  kind: 'note' | 'sibilant' | 'unvoiced';
  /** Seconds of the analysed sound. */
  t0: number;
  t1: number;
  /** Cents; a blob without it can't be moved. */
  center?: number;
  note?: string;
  drift?: number;
  vibrato?: Record<string, unknown>;
  sibilant: boolean;
  levelDb: number;
}

/** What the engine hears in a recording. */
export interface BlobView {
  trackId: string;
  clipId: string | null;
  sampleRate: number;
  lengthSeconds: number;
  /** Seconds between two samples of the pitch. */
  step: number;
  /** In cents; gaps are not finite. */
  pitch: number[];
  edited: number[] | null;
  blobs: SungBlob[];
  surgery: Record<string, unknown> | null;
  version: number;
  /** Codes of the issues that came with it. */
  codes: string[];
}

/** What the engine says of the voice into which a track is converted. */
export interface VoiceModel {
  name: string;
  owner: string;
  license: string;
  hasIndex: boolean;
  speakers: { id: number; name: string }[];
  defaultSpeaker: number | null;
  /** The engine couldn't open it. */
  unavailable: boolean;
}

/** Terms that the user must agree to before a converted voice is heard. */
export interface VoiceConsent {
  trackId: string;
  model: unknown;
  modelHash: string;
  name: string;
  owner: string;
  license: string;
  statement: string;
  text: string;
  voicebankTerms: string;
  anchor: { x: number; y: number };
}

export interface VocalEditor {
  /** Layers over the piano roll of a sung track. */
  pitchOn: boolean;
  phonOn: boolean;
  pitchSel: ReadonlySet<string>;
  /** The note whose phonemes are typed. */
  phonEdit: string | null;

  /** The sung notes of a recording. */
  blobs: BlobView | null;
  /** Names the track and the clip for which they were read. */
  blobsKey: string;
  loading: boolean;
  /** How far the engine has listened, from 0 to 1. */
  heard: number;
  /** Why there are none. */
  blobsError: string | null;
  blobSel: ReadonlySet<string>;
  blobClip: string | null;
  /** The pointer cuts notes in two. */
  cutting: boolean;
  /** Notes that are shown moved until the engine has done it. */
  preview: { ids: ReadonlySet<string>; cents: number } | null;
  pxPerTick: number;
  originTick: number;
  keyH: number;
  scrollY: number;
  width: number;
  height: number;
  narrow: boolean;

  /** By track. */
  vc: Record<string, VoiceModel>;
  consent: VoiceConsent | null;
}

const start = (): VocalEditor => ({
  pitchOn: false,
  phonOn: false,
  pitchSel: new Set(),
  phonEdit: null,
  blobs: null,
  blobsKey: '',
  loading: false,
  heard: 0,
  blobsError: null,
  blobSel: new Set(),
  blobClip: null,
  cutting: false,
  preview: null,
  pxPerTick: 0.08,
  originTick: 0,
  keyH: KEYS.vocalMin,
  scrollY: 55 * KEYS.vocalMin,
  width: 0,
  height: 0,
  narrow: false,
  vc: {},
  consent: null,
});

/** What the editors of sung notes show: curves and phonemes over the roll, and the notes in recordings. */
export const useVocalEditor = create<VocalEditor>()(start);

/** Nothing of one song shows in the next. */
export function forgetVocalEditor(): void {
  const { pitchOn, phonOn, pxPerTick, keyH, width, height, narrow } = useVocalEditor.getState();
  useVocalEditor.setState({ ...start(), pitchOn, phonOn, pxPerTick, keyH, width, height, narrow });
}
