/** The tables of a song: what the engine keeps, sends to every client, and writes to disk. A field without a value is absent. */
export const TABLES = [
  'project',
  'tracks',
  'strips',
  'clips',
  'notes',
  'audioClips',
  'lanes',
  'controlPoints',
  'fxTransitions',
  'sections',
  'motifs',
] as const;

export type TableName = (typeof TABLES)[number];

/** The id of the one row of table `project`. */
export const PROJECT_ROW = '_';

export const DEFAULT_PPQ = 960;
export const DEFAULT_SAMPLE_RATE = 48_000;

export interface MeterChange {
  bar: number;
  numerator: number;
  denominator: number;
}

export interface TempoPoint {
  position: { bar: number; tickInBar?: number };
  bpm: number;
  /** `linear` ramps to the next point. */
  curve?: 'linear' | 'step';
}

export interface Timeline {
  totalBars: number;
  meterChanges: MeterChange[];
  tempoAutomation: TempoPoint[];
}

export interface ReferenceRegion {
  id: string;
  name: string;
  startSec: number;
  endSec: number;
  mixBars?: { startBar: number; endBar: number };
}

export interface Reference {
  id: string;
  name: string;
  /** Relative to the project's folder, or absolute outside of it. */
  path: string;
  regions?: ReferenceRegion[];
}

export const METER_KINDS = [
  'sample_peak',
  'vu',
  'ppm_din',
  'ppm_bbc',
  'ppm_nordic',
  'ppm_ebu',
  'k12',
  'k14',
  'k20',
  'lufs',
] as const;

export type MeterKind = (typeof METER_KINDS)[number];
export type AutomationMode = 'off' | 'read';

export interface Folder {
  id: string;
  name: string;
  parent?: string;
  members: string[];
  collapsed?: boolean;
}

export interface MixerState {
  strips?: Record<
    string,
    {
      frozen?: boolean;
      /** What plays in the place of a frozen track. */
      frozenPath?: string;
      automation?: AutomationMode;
      meter?: MeterKind;
      sends?: Record<string, { pan?: number }>;
    }
  >;
  folders?: Record<string, Folder>;
  groups?: Record<string, { members: string[] }>;
  defaultMeter?: MeterKind;
  automationFollowsClips?: boolean;
}

/** How a player leans on the beat. */
export interface Groove {
  /** Where the beat's second half begins: 50 is even, 67 a triplet. */
  swingPercent: number;
  /** By how many ticks of a 960th quarter note each sixteenth of the bar comes late. */
  offsets: number[];
}

export interface ProjectRow {
  metadata: {
    title: string;
    ppq: number;
    sampleRate: number;
    primaryLanguage?: string;
    references?: Reference[];
  };
  timelineMap: Timeline;
  trackOrder: string[];
  mixer?: MixerState;
  /** By name. */
  grooves?: Record<string, Groove>;
}

export type TrackKind = 'audio' | 'instrument' | 'vocal';

export interface AssetReference {
  packId?: string;
  path: string;
}

export interface InstrumentSetting {
  /** `synth` names a program of the built-in bank by `preset`. */
  engine: 'synth' | 'sf2' | 'sfz' | 'one_shot' | 'sampler';
  preset?: string;
  asset?: AssetReference;
  program?: number;
  bank?: number;
  /** What the quick sampler and the slicer keep of their material. */
  sampler?: SamplerSetting;
}

export interface SamplerZone {
  path: string;
  startSeconds: number;
  endSeconds: number;
  rootKey: number;
  lowKey: number;
  highKey: number;
  oneShot?: boolean;
  /** So many beats it lasts, stretched to the tempo; without it as long as it was recorded. */
  beats?: number;
  /** It fades in, and out right after its end: slices that follow each other join without a click. */
  fadeMs?: number;
  loop?: { startSeconds: number; endSeconds: number };
}

export interface SamplerSetting {
  zones: SamplerZone[];
  attackMs?: number;
  decayMs?: number;
  /** Share of the full level at which a held note stays. */
  sustain?: number;
  releaseMs?: number;
  gainDb?: number;
  /** How much higher than its root key the material sounds. */
  tuneCents?: number;
  /** False: every key sounds alike. */
  pitchTrack?: boolean;
  /** A low-pass. */
  cutoffHz?: number;
  resonanceDb?: number;
}

export type Monitoring = 'off' | 'direct' | 'fx';

export interface TrackRecord {
  armed?: boolean;
  monitor?: Monitoring;
  inputDevice?: string;
  inputChannels?: number[];
}

export interface TrackRow {
  id: string;
  name: string;
  role?: string;
  kind: TrackKind;
  voicing?: 'mono' | 'poly';
  colorSlot?: number;
  instrument?: InstrumentSetting;
  vocalBackend?: string;
  vocal?: {
    voicebank?: { packId?: string; path?: string; assetId?: string };
    speaker?: string;
    /** Of a singer of trained networks: steps for its sound and for its pitch, and how lively that is (0 to 2). */
    diffsinger?: { steps?: number; predictorSteps?: number; pitchExpr?: number };
  };
  voiceConversion?: Record<string, unknown>;
  record?: TrackRecord;
}

/** The effects of an insert. */
export type EffectNode =
  | {
      type: 'filter';
      kind: 'highPass' | 'lowPass' | 'peak' | 'lowShelf' | 'highShelf';
      freq: number;
      q?: number;
      gainDb?: number;
    }
  | { type: 'delay'; samples: number; feedback?: number; mix?: number }
  | {
      type: 'dynamics';
      kind: 'compressor' | 'limiter' | 'gate';
      thresholdDb: number;
      ratio?: number;
      attackMs?: number;
      releaseMs?: number;
      makeupDb?: number;
    }
  | { type: 'reverb'; seconds: number; damping?: number; mix?: number }
  /** Below `freq` left and right become the same. */
  | { type: 'bassMono'; freq: number; slopeDbPerOct?: 12 | 24 }
  | { type: 'custom'; kind: 'hal.convolutionReverb' | 'tessik.cabSim'; irPath: string; mix?: number }
  /** A guitar amp by its trained model. */
  | { type: 'custom'; kind: 'tessik.nam'; assetPath: string; inputDb?: number; outputDb?: number };

/** The file that an effect is made of: a recorded response or a trained model. */
export function fileOfEffect(node: EffectNode): string | undefined {
  if (node.type !== 'custom') return undefined;
  return node.kind === 'tessik.nam' ? node.assetPath : node.irPath;
}

export interface Insert {
  id: string;
  node: EffectNode;
  /** What a tool noted about the block that it built; a change of the node drops it. */
  record?: Record<string, unknown>;
  bypass?: boolean;
  /** `input` lies before the other strip's effects, `pre` after them, `post` after its fader. */
  sidechain?: { strip: string; tap: 'input' | 'pre' | 'post' };
}

export interface Send {
  id: string;
  bus: string;
  levelDb: number;
  mute?: boolean;
  tap?: 'post' | 'pre';
}

export const MASTER = 'master';

export interface StripRow {
  id: string;
  kind: 'track' | 'aux' | 'folder' | 'master';
  name?: string;
  faderDb: number;
  pan?: number;
  mute?: boolean;
  solo?: boolean;
  output?: 'master' | { bus: string };
  inserts?: Insert[];
  sends?: Send[];
}

/** Clips of one track never overlap; both bars belong to the clip. */
export interface ClipRow {
  id: string;
  trackId: string;
  startBar: number;
  endBar: number;
  motifRef?: MotifReference;
}

export interface Lyric {
  text: string;
  lang?: string;
  breathAfter?: boolean;
}

export interface Flow {
  stress?: number;
  nudge?: number;
  sub?: number;
  slot?: number;
  tie?: boolean;
}

export type VocalMode = 'normal' | 'rap' | 'growl' | 'whisper';

export interface NoteRow {
  id: string;
  clipId: string;
  bar: number;
  onsetTickInBar: number;
  /** May reach past the bar and past the clip's end. */
  durationTicks: number;
  /** Absent: unpitched. */
  midiPitch?: number;
  velocity: number;
  lyric?: Lyric;
  vocalMode?: VocalMode;
  flow?: Flow;
  phonemes?: string[];
  /** Ticks from the note's start to each phoneme's. */
  phonemeOffsets?: number[];
}

export interface Take {
  id: string;
  path: string;
  sampleRate: number;
  offsetSamples: number;
  lengthSamples: number;
  startTick: number;
  name?: string;
}

/** What is changed of one sung note, or of another stretch of a recording. Times are seconds of the source. */
export interface Retuning {
  startSeconds: number;
  endSeconds: number;
  cents?: number;
  /** 0 to 1: how much of its vibrato and drift is evened out. */
  steady?: number;
  gainDb?: number;
  /** How long it takes to reach its pitch. */
  glideMs?: number;
  /** It slides over from the note right before. Without, the pitch goes home in between. */
  legato?: boolean;
}

/** How the notes that are heard in a recording are told apart and played. Times are seconds of the source. */
export interface NoteMarks {
  /** Where a note is cut in two. */
  cuts?: number[];
  /** Where a note begins that belongs to the one before. */
  joins?: number[];
  /** Where notes begin that are built anew from their periods when they are moved, and so keep their colour. */
  resynth?: number[];
}

export interface AudioClipRow {
  id: string;
  trackId: string;
  startTick: number;
  /** Both in samples of the source. */
  offsetSamples: number;
  lengthSamples: number;
  source: { path: string; sampleRate: number };
  loopMode?: { sourceBpm: number; followTempo: boolean };
  gainDb?: number;
  tuning?: Retuning[];
  noteMarks?: NoteMarks;
  /**
   * Seconds of the source and those at which they are heard instead, in order; even between, and as recorded outside.
   * Offset and length then count what is heard.
   */
  timing?: [source: number, heard: number][];
  takes?: Take[];
  /** Which take sounds from which tick on. */
  comp?: { tick: number; takeId: string }[];
}

export type StripParam = 'fader_db' | 'pan' | 'mute';

/** What a lane moves. `controller` is a key such as `sustain`, `pitch_bend`, `mod_wheel`, `aftertouch` or `cc11`. */
export type AutomationTarget =
  | { kind: 'strip'; stripId: string; param: StripParam }
  | { kind: 'send' | 'sendPan' | 'sendMute'; stripId: string; bus: string }
  | { kind: 'insert'; stripId: string; insertId: string; param: string }
  | { kind: 'expression'; trackId: string; param: string }
  | { kind: 'controller'; trackId: string; controller: string };

export interface LaneRow {
  id: string;
  target: AutomationTarget;
  off?: boolean;
}

export type Interpolation = 'gap' | 'step' | 'linear' | 'smooth';

export interface ControlPointRow {
  id: string;
  laneId: string;
  tick: number;
  value: number;
  interp: Interpolation;
}

export type SectionType = 'intro' | 'verse' | 'prechorus' | 'chorus' | 'bridge' | 'solo' | 'break' | 'outro';

export interface Chord {
  bar: number;
  onsetTickInBar: number;
  durationTicks: number;
  roman: string;
  symbol: string;
}

export interface SectionRow {
  id: string;
  type: SectionType;
  startBar: number;
  endBar: number;
  keySignature?: { root: string; scale: string };
  targetEnergy?: number;
  chordProgression?: Chord[];
}

export interface MotifEvent {
  /** From the motif's start. */
  offsetTicks: number;
  durationTicks: number;
  /** 1 is the key's root in the motif's octave, 8 the one above; absent: unpitched. */
  scaleDegree?: number;
  /** Semitones added to the degree. */
  chromaticAlter?: number;
  /** 0 to 1, else 0.5. */
  accentWeight?: number;
}

/** A short idea in steps of the scale, which sounds in the key of the place where it lands. Its id is also its name. */
export interface MotifRow {
  id: string;
  role?: string;
  events: MotifEvent[];
  lengthTicks: number;
  baseOctave?: number;
  /** What is done to it when it is heard, and wherever it is placed next. */
  transforms?: MotifTransform[];
}

export type MotifTransform =
  | { op: 'transpose_diatonic'; steps: number }
  | { op: 'invert'; pivotDegree: number }
  | { op: 'rhythmic_scale'; factor: number }
  | { op: 'apply_groove'; grooveId: string; strength?: number }
  | { op: 'answer'; endDegree: number }
  | { op: 'tension'; steps: number };

export interface MotifReference {
  motifId: string;
  transforms?: MotifTransform[];
}

export interface TransitionRow {
  id: string;
  atBar: number;
  type: string;
  style?: string;
  audioClipId?: string;
}

export interface Rows {
  project: ProjectRow;
  tracks: TrackRow;
  strips: StripRow;
  clips: ClipRow;
  notes: NoteRow;
  audioClips: AudioClipRow;
  lanes: LaneRow;
  controlPoints: ControlPointRow;
  fxTransitions: TransitionRow;
  sections: SectionRow;
  motifs: MotifRow;
}

/** A row and what it belongs to: without that it would be nowhere. */
export const ROW_OWNERS: Partial<Record<TableName, [field: string, table: TableName]>> = {
  clips: ['trackId', 'tracks'],
  audioClips: ['trackId', 'tracks'],
  notes: ['clipId', 'clips'],
  controlPoints: ['laneId', 'lanes'],
};

export type Tables = { [T in TableName]: Record<string, Rows[T]> };

/** One change of one row. `set` without a value (null) removes the field. */
export type RowPatch =
  | { table: TableName; id: string; op: 'insert'; row: Record<string, unknown> }
  | { table: TableName; id: string; op: 'delete' }
  | { table: TableName; id: string; op: 'set'; field: string; value: unknown };

export interface RowName {
  table: TableName;
  id: string;
}
