import type { AutomationTarget, CurvePoint, EffectNode, Insert, MeterKind, TimeMap } from '@lumivane/core/music';
import type { Remark } from '../../engine/index.ts';
import type { Material } from '../../material/index.ts';
import type { StoredAmp } from '../effects/index.ts';
import type { Program } from '../instruments/index.ts';

/** Notes by their start, in samples from the song's start. */
export interface NotePlan {
  on: Float64Array;
  off: Float64Array;
  pitch: Uint8Array;
  velocity: Uint8Array;
}

export interface Lane {
  target: AutomationTarget;
  points: CurvePoint[];
}

/** A piece of decoded sound at its place, both in samples of the song. */
export interface ClipPlan {
  material: Material;
  start: number;
  length: number;
  /** Where the material begins to sound. */
  offset: number;
  gain: number;
  fadeIn: number;
  fadeOut: number;
}

/** A recording that is gone, or holds no sound, and where it would be heard. */
export interface LostClip {
  path: string;
  start: number;
  end: number;
}

export interface TrackPlan {
  id: string;
  program?: Program;
  notes: NotePlan;
  controllers: Lane[];
  clips: ClipPlan[];
  lost?: LostClip[];
  /** Of an instrument made of samples: how many are ready, of those that its notes need. */
  samples?: { done: number; total: number };
  /** Of a voice: how many phrases sound as they are written, and how many there are. */
  singing?: { done: number; total: number };
  /** How many phrases its voice couldn't sing: there sounds what did before. */
  unsung?: number;
  /** Why it sounds with its own voice, though it is given another. */
  ownVoice?: Remark;
  /** Files of its instrument that are gone or hold no sound: notes are silent, or another instrument plays them. */
  missing?: string[];
}

export interface InsertPlan {
  id: string;
  node: EffectNode;
  bypass: boolean;
  sidechain?: Insert['sidechain'];
  /** The recorded response of a convolution. */
  response?: Material;
  /** The trained model of a guitar amp. */
  amp?: StoredAmp;
  /** The file of its response or model, which is gone or can't be read: the effect does nothing. */
  missing?: string;
}

export interface SendPlan {
  bus: string;
  levelDb: number;
  pan: number;
  mute: boolean;
  tap: 'post' | 'pre';
}

export interface StripPlan {
  id: string;
  kind: 'track' | 'aux' | 'folder' | 'master';
  faderDb: number;
  pan: number;
  mute: boolean;
  solo: boolean;
  /** Absent for the master. */
  output?: string;
  inserts: InsertPlan[];
  sends: SendPlan[];
  lanes: Lane[];
  meter: MeterKind;
  /** Only gathers what other strips send: it is mixed on in another thread. */
  gathers?: true;
}

/** Where the metronome clicks. */
export interface BeatPlan {
  samples: Float64Array;
  /** 1 at the start of a bar. */
  accents: Uint8Array;
}

export interface SongPlan {
  version: number;
  sampleRate: number;
  time: TimeMap;
  beats: BeatPlan;
  /** The end of the last bar, in samples. */
  end: number;
  tracks: TrackPlan[];
  strips: StripPlan[];
}
