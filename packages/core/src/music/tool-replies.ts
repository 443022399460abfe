import type { Texts } from './requests.ts';
import type { SamplerSetting } from './rows.ts';

/** What is heard in a sound file: whether it goes round, how fast it is, and in which key. */
export interface LoopFacts {
  seconds: number;
  kind: 'loop' | 'oneshot' | 'sound';
  bpm?: number;
  bars?: number;
  key?: string;
  percussive: boolean;
  tempoCandidates: { bpm: number; confidence: number }[];
}

/** A sound file that can be put into the song; what nobody has listened to yet has only a name. */
export interface Loop extends Partial<Omit<LoopFacts, 'tempoCandidates'>> {
  id: string;
  path: string;
  name: string;
  origin: { kind: 'project' | 'folder' | 'pack'; name: string; license?: string };
}

export interface FoundLoops {
  loops: Loop[];
  total: number;
  /** So many files are still to be listened to. */
  pending: number;
}

export interface FlowHit {
  slot: number;
  stress: number;
  /** Two syllables, the second half a slot later. */
  roll: boolean;
}

/** A rhythm for syllables that repeats after some bars. */
export interface FlowPattern {
  id: string;
  name: Texts;
  grid: '16th' | 'triplet';
  cycleBars: number;
  slotsPerBar: number;
  syllablesPerCycle: number;
  /** For each bar of the cycle. */
  slots: FlowHit[][];
  /** The slots after which there is a breath. */
  breath: number[][];
}

interface Written {
  path: string;
  format: string;
}

/** What became of a master. */
export interface DeliveryReport {
  outDir: string;
  files: (Written & { loudness?: number | undefined; truePeak?: number | undefined })[];
  loudness?: number | undefined;
  truePeak?: number | undefined;
  range?: number | undefined;
  gainDb?: number | undefined;
  /** How high its peaks may be, in dBTP. */
  maxTruePeak?: number;
  /** What kept it from becoming as loud as asked for. */
  heldBy?: string;
  clips: boolean;
  credits: {
    refs: { pack: string; trackIds: string[] }[];
    samples: { samples: { path: string; trackId: string; origin: { license: string } }[]; needsReview: number };
  };
}

export interface ReferenceFacts {
  id: string;
  durationSec?: number;
  loudness?: number | undefined;
  truePeak?: number | undefined;
  missing?: boolean;
}

interface Pair {
  mix?: number | undefined;
  ref?: number | undefined;
}

interface Band {
  mixDb?: number | undefined;
  refDb?: number | undefined;
}

/** The mix beside a reference. */
export interface ReferenceComparison {
  version: number;
  bars: { startBar: number; endBar: number };
  /** Widths are side against mid, in dB. */
  bands: ({ name: string; mixWidth?: number | undefined; refWidth?: number | undefined } & Band)[];
  spectrum: ({ hz: number } & Band)[];
  loudness: Pair;
  truePeak: Pair;
  peakToLoudness: Pair;
  crest: Pair;
  width: Pair;
  lowCorrelation: Pair;
}

/** How the stream for other programs stands. */
export interface SyncStreamStatus {
  enabled: boolean;
  /** Counts the streams that the engine has begun. */
  number?: number;
  /** With the token: only told when the stream begins. */
  url?: string;
  connections?: { id: number; subscribed?: boolean; sent: number; dropped: number }[];
  /** Since it began, over all connections. */
  counters?: { seconds: number; connections: number; refused: number; sent: number; dropped: number };
}

/** What the engine's tools answer, as far as views read it. Agents get the same. */
export interface MusicToolReplies {
  tessik_find_loops: FoundLoops;
  tessik_loop_library: FoundLoops;
  tessik_preview_loop: { previewPath: string };
  tessik_analyze_loop: LoopFacts & { path: string };
  tessik_set_loop_mode: { audioClipId?: string | undefined; trackId: string; analysis: LoopFacts; endBar?: number };
  tessik_slice_audio: {
    slices: { startSeconds: number; endSeconds: number }[];
    sourceBpm: number | null;
    /** Unless it was only a question. */
    trackId?: string;
  };
  tessik_quick_sampler: { sampler: SamplerFacts | SamplerSetting; trackId?: string };
  tessik_set_references: { references: ReferenceFacts[] };
  tessik_compare_reference: ReferenceComparison;
  tessik_sync_stream: SyncStreamStatus;
  tessik_audio_tool: { path: string; alignedPath?: string };
  tessik_align_harmony: { aligned: number; movedMs?: number; issues: unknown };
  tessik_export_master: DeliveryReport;
  tessik_export_stems: { files: { path: string; clips?: boolean }[] };
  tessik_export_sync: { files: Written[] };
  tessik_export_aaf: {
    path: string;
    tracks: { trackId: string; name: string; mode: string; why?: string }[];
    notCarried: string[];
  };
}

/** What is heard in a stretch that is to be an instrument. */
export interface SamplerFacts {
  rootKey: number;
  tuneCents: number;
  pitchTrack: boolean;
  adsr: { attack: number; decay: number; sustain: number; release: number };
  loopPoints?: { startSeconds: number; endSeconds: number };
  cutoffHz?: number;
}

/** The answer of a tool; those that aren't listed are read field by field. */
export type MusicToolReply<Name extends string> = Name extends keyof MusicToolReplies
  ? MusicToolReplies[Name]
  : Record<string, unknown>;
