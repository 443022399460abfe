import type { BriefGroup } from './brief.ts';
import type { Command } from './commands.ts';
import type { ErrorRecord, Issue } from './errors.ts';
import type { PrepareState, RecordingReport } from './events.ts';
import type { PackedTables } from './packed-tables.ts';
import type { AutomationTarget, RowName, Tables, TrackKind } from './rows.ts';
import type {
  AutoFeed,
  AutoRunConfig,
  AutoStep,
  BriefCheck,
  BriefSeedReply,
  CallRecord,
  HistoryView,
  NeutralMessage,
  ReplyView,
  RoundEnd,
  StageAction,
  StageBegin,
  StageBeginOptions,
} from './stages.ts';

/** What the engine says of itself. Every field may be missing in an older one. */
export interface EngineInfo {
  version?: string;
  pid?: number;
  ppq?: number;
  /** All that it answers, and no other. */
  methods?: string[];
  tools?: string[];
  features?: string[];
  clockMs?: number;
}

/** Stand-ins for the catalogue of sounds, in development only. */
export interface LibraryDevOptions {
  catalogDir?: string;
  /** Addresses to be replaced, each as `prefix=prefix`, with commas between them. */
  fetchRewrite?: string;
  trustedKeys?: string[];
}

/** What the host is started with. */
export interface HostOptions {
  nativePath: string;
  pluginWorker?: string;
  libraryRoot: string;
  library?: { locationDirName?: string; protectedPaths?: string[] };
  lang?: 'zh' | 'en';
  libraryDev?: LibraryDevOptions;
  idleExitMs: number;
  maxOutputGainDb?: number;
  allowCrash?: boolean;
  /** The program that writes FLAC and Opus, where the application has one of its own. */
  ffmpeg?: string;
}

export interface OpenProject {
  /** The handle by which later requests name the project. */
  project: string;
  path: string;
  title?: string;
  version?: number;
  canUndo: boolean;
  canRedo: boolean;
}

export interface ProjectSnapshot {
  version: number;
  tables: Tables;
  canUndo: boolean;
  canRedo: boolean;
}

/** The same between processes, for those who ask with `packed`. */
export type PackedSnapshot = Omit<ProjectSnapshot, 'tables'> & { packed: PackedTables };

/** A song that opens, without its notes: they are most of it, and its lanes can be shown before they are read. */
export type SongOutline = OpenProject & { version: number; packed: PackedTables };

export interface Actor {
  kind: 'human' | 'agent';
  /** The turn's mark of an agent; null for the user. */
  user: string | null;
}

export interface Commit {
  version: number;
  baseVersion: number;
  kind: 'edit';
  actor: Actor;
  label: string;
  group: string | null;
  resync: boolean;
  issues: Issue[];
  /** One for each command. */
  outputs: { created: RowName[]; deleted: RowName[] }[];
}

export interface Flags {
  canUndo: boolean;
  canRedo: boolean;
}

export interface Transacted extends Flags {
  /** Null when nothing changed. */
  commit: Commit | null;
  version: number;
}

export interface HistoryItem {
  label: string;
  actor: Actor;
  undone: boolean;
  /** Milliseconds since 1970. */
  time: number;
}

export interface TransportState {
  playing: boolean;
  position: { tick: number; sample: number };
  loop: [number, number] | null;
  loopTicks: [number, number] | null;
  metronome: { on: boolean; gainDb: number };
  version: number;
  sampleRate: number;
  latency: number;
  prepare: PrepareState;
  stats: { lastError?: string; late: number };
}

export interface AudioDevice {
  id: string;
  name: string;
  default: boolean;
  channels: number;
}

/** What is heard of a strip before it is stored. Null lets go of a value: the strip sounds as it is again. */
export interface StripPreview {
  faderDb?: number | null;
  pan?: number | null;
  mute?: boolean | null;
  solo?: boolean | null;
  /** By bus. */
  sends?: Record<string, { levelDb?: number; pan?: number }> | null;
  /** By insert, the values of its parameters. */
  inserts?: Record<string, Record<string, number>> | null;
}

export interface PeakTile {
  start: number;
  frames: number;
  samplesPerBin: number;
  /** Equal as long as the sound is. */
  key: string;
  offset: number;
  bins: number;
}

export interface AutomatableParam {
  target: AutomationTarget;
  name: { zh: string; en: string };
  min: number;
  max: number;
  default: number;
  unit: string;
  curve?: 'linear' | 'log';
}

export interface Asset {
  name: string;
  type: 'sf2' | 'sfz' | 'one_shot' | 'loop' | 'ir' | 'amp' | 'synth' | 'utau' | 'diffsinger';
  path?: string;
  absolutePath?: string;
  pack?: { id: string; entry: string };
  asset?: { packId?: string; path: string; type: string };
  program?: number;
  bank?: number;
  family?: string;
  /** Of a recorded voice. */
  languages?: string[];
  capabilities?: { vocal: object; speakers: object[] };
}

export interface ExportOptions {
  bitDepth?: 16 | 24 | '32f';
  dither?: boolean;
}

export interface RecordingStatus {
  phase: 'off' | 'count_in' | 'recording' | 'finishing';
  engine: { liveTracks: { trackId: string; kind: TrackKind }[] };
  /** Recordings that the song never got, because the engine died or the disk was full. */
  recover: { count: number };
  /** From the project's folder. */
  folder: string;
}

/** The answer to one request. */
export type Reply = { ok: true; result: unknown; bin?: Uint8Array } | { ok: false; error: ErrorRecord };

export interface ReferenceListening {
  /** `mix`, or the id of the reference that is heard. */
  listening: string;
  /** By how much the reference is changed to be as loud as the mix. */
  gainDb: number;
}

export interface MidiStep {
  trackId: string;
  atTick: number;
  stepTicks: number;
  /** 1 to 127. */
  velocity?: number;
  pitches?: number[];
  tie?: boolean;
}

export interface LibraryRequest {
  args?: Record<string, unknown>;
  project?: string;
  actor?: string;
}

type Project<Params = object> = { project: string } & Params;

/**
 * Requests with their parameters and replies. The `library.` verbs have a table of their own, `LibraryVerbs`: they all
 * take `args`, `project` and `actor`, and answer a `LibraryReply`.
 */
export interface Requests {
  'host.ping': [object, { clockMs: number }];
  'host.subscribe': [Project<{ topics: string[] }>, object];
  'host.unsubscribe': [Project<{ topics: string[] }>, object];
  'engine.toolSpecs': [{ lang?: string }, ToolSpecs];
  'engine.setLang': [{ lang: string }, object];

  'project.open': [{ path: string; outline?: boolean }, OpenProject];
  'project.create': [
    {
      path: string;
      new: { title: string; bpm: number; timeSignature: [number, number]; bars: number; primaryLanguage?: string };
      overwrite?: boolean;
    },
    OpenProject,
  ];
  /** With `notes`, only those: the rest of an outline. */
  'project.snapshot': [
    Project<{ version?: number; packed?: boolean; notes?: boolean }>,
    ProjectSnapshot | PackedSnapshot,
  ];
  'project.info': [Project, OpenProject];
  /** What can't be heard, since its files are gone or hold no sound. */
  'project.missing': [
    Project,
    {
      recordings: string[];
      instruments: { track: string; files: string[] }[];
      /** Sounds that instruments want generated, such as `*sine`, and that stay silent. */
      unmade?: { track: string; sounds: string[] }[];
      /** Tracks that keep their own voice though they are given that of a model. */
      voices?: { track: string; issue: Issue }[];
    },
  ];
  'project.close': [Project, object];
  'project.save': [Project, { path: string }];
  'project.saveCopy': [Project<{ path: string }>, { path: string }];
  'project.transact': [
    Project<{ commands: Command[]; actor?: string; label?: string; expectedVersion?: number }>,
    Transacted,
  ];
  'project.undo': [Project<{ actor?: string }>, Flags];
  'project.redo': [Project<{ actor?: string }>, Flags];
  'project.history': [Project, { items: HistoryItem[] }];
  'project.view': [
    Project<{ level?: 'L0'; scope?: { trackIds?: string[]; bars?: [number, number] } }>,
    { json: { tracks: Record<string, unknown> }; text: string },
  ];
  'project.tool': [
    Project<{ name: string; args: Record<string, unknown>; actor?: string; confinePaths?: boolean }>,
    unknown,
  ];
  'project.audioTransients': [
    Project<{ trackIds?: string[] }>,
    {
      tracks: { trackId: string; hits: { clipId: string; tick: number; strength: number; peak: number }[] }[];
      skipped: { trackId: string; reason: string }[];
    },
  ];
  'project.importUstx': [
    Project<{ path: string; actor?: string }>,
    { trackIds: string[]; notes: number; issues: Issue[] },
  ];
  /** What the singer of a track will do otherwise than it is written. */
  'project.lintLyrics': [Project<{ track: string; bars?: [number, number]; lang?: string }>, { issues: Issue[] }];
  'lyrics.split': [{ text: string; lang?: string }, { tokens: { text: string; lang: string }[] }];

  /** From then on the client hears how separations go. */
  'separate.subscribe': [object, object];

  'audio.start': [
    Project<{ deviceId?: string | null; startPlaying?: boolean }>,
    { alreadyRunning: boolean; prepare: PrepareState; silent?: string },
  ];
  'audio.stop': [Project, object];
  'audio.devices': [object, { outputs: AudioDevice[]; inputs: AudioDevice[] }];
  'audio.setOutputDevice': [Project<{ deviceId: string | null }>, object];

  'transport.play': [Project, object];
  'transport.stop': [Project, object];
  'transport.seekTick': [Project<{ tick: number }>, object];
  'transport.seekSample': [Project<{ sample: number }>, object];
  'transport.seekBar': [Project<{ bar: number }>, object];
  'transport.setLoopTicks': [Project<{ region: [number, number] | null }>, object];
  'transport.setLoopBars': [Project<{ region: [number, number] | null }>, object];
  'transport.setMetronome': [Project<{ on: boolean; gainDb?: number }>, object];
  'transport.setOutputGain': [Project<{ db: number }>, object];
  'transport.waitLive': [Project<{ timeoutMs: number }>, { live: boolean }];
  'transport.position': [Project, unknown];
  'transport.state': [Project, TransportState];
  'transport.previewStrip': [Project<{ strip: string } & StripPreview>, object];
  'transport.audition': [
    Project<{ track: string; midiPitch: number; on?: boolean; velocity?: number; durationMs?: number }>,
    object,
  ];
  'transport.setSpectrum': [Project<{ strip: string | null; fftSize?: number; hz?: number }>, { on: boolean }];
  /** Plays a reference in the place of the mix, or the mix again; without `listen` it only tells what is heard. */
  'transport.referenceAb': [
    Project<{
      listen?: string;
      matchBy?: 'integrated' | 'region' | 'off';
      tap?: 'post_master' | 'pre_master';
      regionId?: string;
    }>,
    ReferenceListening,
  ];

  'peaks.track': [
    Project<{ track: string; start: number; end: number; samplesPerPixel: number }>,
    { tiles: PeakTile[] },
  ];
  'peaks.audioClip': [
    Project<{ audioClip: string; start: number; end: number; samplesPerPixel: number }>,
    { tiles: PeakTile[] },
  ];
  'params.automatable': [Project<{ strip: string }>, AutomatableParam[]];
  'plugins.status': [Project, { effects: { node: unknown; name: { zh: string; en: string } }[] }];
  'assets.list': [Project<{ args: { dirs?: string[]; builtin?: boolean; types?: string[] } }>, { assets: Asset[] }];
  'instrument.noteNames': [Project<{ track: string }>, { names: Record<string, string> }];

  'record.start': [
    Project<{
      args: {
        countInBars?: number;
        preRollBars?: number;
        midiMode?: 'replace' | 'overdub' | 'takes';
        punchTicks?: [number, number];
        loopTicks?: [number, number];
      };
    }>,
    { recordFromSample: number },
  ];
  'record.stop': [Project<{ args?: { keepPlaying?: boolean } }>, RecordingReport];
  /** Plays test tones; they must reach the input by a cable or through the air. */
  'record.calibrate': [Project, object];
  /** `pending` while it still listens for the test tones. */
  'record.calibrationResult': [Project, { result: { latencyMs: number } | null; pending?: boolean }];
  'record.status': [Project, RecordingStatus];
  'record.recover': [Project<{ restore: boolean }>, { restored: number; left: number }];
  /** `taken` are keyboards that another program holds; a `devices` event tells when that changes. */
  'midi.start': [Project, { inputs: string[]; taken?: string[]; error?: string }];
  /** `key` is a physical key's code; `down` false ends its note. */
  'midi.key': [Project<{ key: string; down: boolean; octave?: number; velocity?: number; track?: string }>, object];
  /** Writes one step: a note, a chord, a rest without pitches, or more length for what ends there. */
  'midi.step': [Project<{ args: MidiStep; actor?: string }>, { nextTick: number }];
  'midi.captureLast': [
    Project<{ track: string; seconds: number; atTick: number; actor?: string }>,
    { ok: boolean; error?: string },
  ];

  /** `clips` when parts are louder than the file can hold; `missing` names tracks whose instruments lack files. */
  'export.mix': [
    Project<{ path: string; options?: ExportOptions }>,
    { path: string; clips?: boolean; missing?: { track: string; files: string[] }[] },
  ];
  'export.midi': [Project<{ path: string }>, { path: string }];
  'export.credits': [Project<{ path: string; lang?: string }>, { path: string }];
  'export.ustx': [Project<{ path: string }>, { path: string }];
  'export.dawproject': [Project<{ path: string }>, { path: string }];

  /** As `engine.toolSpecs`, with the two tools that the stages add. */
  'agent.specs': [{ lang?: string }, ToolSpecs];
  /** The reply depends on the action: `StageStatus`, `BriefState`, `BriefView`, or a `prompt` or `sections`. */
  'agent.stage': [Project<{ args: StageAction; actor?: string }>, Record<string, unknown>];
  'agent.stageBegin': [Project<StageBeginOptions>, StageBegin];
  'agent.view': [
    {
      tool: string;
      result: unknown;
      args?: Record<string, unknown>;
      /** Groups what one reply of the model has called. */
      round?: string;
      project?: string;
      prefs?: { voiceNotes: unknown };
      lean?: boolean;
    },
    ReplyView,
  ];
  'agent.historyView': [
    { messages: NeutralMessage[]; keep?: number; apply?: boolean },
    { ok: boolean; view: HistoryView },
  ];
  /** The song in a few lines. No text in the first stage, whose song is still nothing to tell of. */
  'agent.compactL0': [
    Project<{ lean?: boolean }>,
    { ok: boolean; text: string | null; chars: number; fullChars: number; skipped?: string },
  ];
  'agent.roundEnd': [
    Project<{ stage: string; roundId: string; calls: CallRecord[]; text?: string; reset?: boolean }>,
    RoundEnd,
  ];
  'agent.harnessRunOpen': [Project<AutoRunConfig>, { ok: boolean; runId?: string; error?: string }];
  'agent.harnessNext': [Project<{ runId: string }>, AutoStep];
  'agent.harnessFeed': [Project<{ runId: string } & AutoFeed>, AutoStep];
  'agent.harnessClose': [Project<{ runId: string }>, object];
  'agent.briefSchema': [object, { groups: readonly BriefGroup[] }];
  'agent.validateBrief': [{ brief: object; assets?: unknown }, BriefCheck];
  'agent.briefSeed': [
    { analysis: unknown; measure?: unknown; styleBrief?: unknown; referenceDir?: string; lang?: string },
    BriefSeedReply,
  ];
}

export type Method = keyof Requests;
export type Params<M extends Method> = Requests[M][0];
export type Result<M extends Method> = Requests[M][1];

export type ToolCategory = 'read' | 'edit' | 'heavy';

export interface Texts {
  zh: string;
  en: string;
}

/** An engine tool, as agents are told of it. */
export interface ToolSpec {
  name: string;
  category: ToolCategory;
  label: Texts;
  description: Texts;
  /** JSON schema. */
  parameters: Record<string, unknown>;
  /** Arguments that name files or folders: `outDir`, or `references[].path` for a field of every record of a list. */
  pathParams?: string[];
}

export interface ToolSpecs {
  tools: ToolSpec[];
  categories: Record<ToolCategory, string[]>;
}
