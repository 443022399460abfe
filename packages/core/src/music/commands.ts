import type {
  AudioClipRow,
  AutomationMode,
  AutomationTarget,
  Chord,
  EffectNode,
  Flow,
  Folder,
  Groove,
  Insert,
  Interpolation,
  Lyric,
  MeterChange,
  MeterKind,
  MotifReference,
  MotifRow,
  Reference,
  SectionRow,
  Send,
  StripRow,
  TempoPoint,
  TrackKind,
  TrackRecord,
  TrackRow,
  TransitionRow,
  VocalMode,
} from './rows.ts';

/** A note as a bar holds it. Pieces with the same `tie` are one note that crosses bar lines. */
export interface BarNote {
  /** Given by whoever needs to know it afterwards, else by the engine. */
  id?: string;
  onsetTickInBar: number;
  durationTicks: number;
  midiPitch?: number;
  velocity?: number;
  lyric?: Lyric;
  vocalMode?: VocalMode;
  flow?: Flow;
  tie?: string;
}

export interface Bar {
  barNumber: number;
  notes: BarNote[];
}

export interface NoteProps {
  velocity?: number;
  durationTicks?: number;
  /** Null takes the value away. */
  midiPitch?: number | null;
  lyric?: Lyric | null;
  vocalMode?: VocalMode | null;
  flow?: Flow | null;
}

export interface NewPoint {
  tick: number;
  value: number;
  interp: Interpolation;
}

type Changes<Row, Fields extends keyof Row> = { [F in Fields]?: Row[F] | null };

export type TrackCommand =
  | {
      cmd: 'addTrack';
      track: Partial<Omit<TrackRow, 'kind'>> & { kind: TrackKind };
      before?: string;
    }
  | { cmd: 'removeTrack'; trackId: string }
  | ({ cmd: 'updateTrack'; trackId: string } & Changes<TrackRow, Exclude<keyof TrackRow, 'id' | 'record'>>)
  | { cmd: 'moveTrack'; trackId: string; before?: string }
  | ({ cmd: 'setTrackRecord'; trackId: string } & Changes<TrackRecord, keyof TrackRecord>);

export type ClipCommand =
  | {
      cmd: 'writeBarClip';
      trackId: string;
      startBar: number;
      endBar: number;
      /** All notes of the clip. Left out, a new clip is empty, and one that is there keeps its notes. */
      bars?: Bar[];
      motifRef?: MotifReference;
      clipId?: string;
    }
  | { cmd: 'moveClips'; clipIds: string[]; deltaBars: number; toTrackId?: string }
  | { cmd: 'duplicateClips'; clipIds: string[]; deltaBars: number; toTrackId?: string }
  | { cmd: 'splitClip'; clipId: string; atBar: number }
  | { cmd: 'mergeClips'; clipIds: string[] }
  | { cmd: 'deleteClips'; clipIds: string[] }
  /** Makes the notes of clips that follow a motif their own, so that they can be edited. */
  | { cmd: 'realizeClips'; clipIds: string[] };

export type NoteCommand =
  | { cmd: 'addNotes'; trackId: string; startBar: number; endBar: number; bars: Bar[] }
  | { cmd: 'moveNotes'; noteIds: string[]; deltaTicks: number; deltaPitch: number; copy?: boolean }
  | { cmd: 'resizeNotes'; noteIds: string[]; edge: 'start' | 'end'; deltaTicks: number }
  | ({ cmd: 'setNoteProps'; noteIds: string[] } & NoteProps)
  | { cmd: 'setNotes'; edits: ({ noteId: string; tick?: number } & NoteProps)[] }
  | { cmd: 'deleteNotes'; noteIds: string[] }
  | { cmd: 'setPhonemeOverride'; noteId: string; phonemes: string[] | null; offsets?: number[] | null };

export type AudioCommand =
  /** What is left out is read from the file. Sound from outside of the project's folder is copied into it. */
  | ({
      cmd: 'addAudioClip';
      trackId: string;
      startTick: number;
      path: string;
      id?: string;
      sampleRate?: number;
    } & Partial<
      Pick<
        AudioClipRow,
        'offsetSamples' | 'lengthSamples' | 'loopMode' | 'gainDb' | 'tuning' | 'noteMarks' | 'timing' | 'takes' | 'comp'
      >
    >)
  | ({ cmd: 'updateAudioClip'; audioClipId: string } & Changes<AudioClipRow, Exclude<keyof AudioClipRow, 'id'>>)
  | { cmd: 'duplicateAudioClips'; audioClipIds: string[]; deltaTicks: number; toTrackId?: string }
  | { cmd: 'splitAudioClip'; audioClipId: string; atTick: number }
  | { cmd: 'deleteAudioClips'; audioClipIds: string[] };

export type SongCommand =
  | { cmd: 'setMetadata'; title?: string; primaryLanguage?: string; references?: Reference[] }
  | { cmd: 'setTempo'; points: TempoPoint[] }
  | { cmd: 'setMeters'; changes: MeterChange[] }
  | { cmd: 'setTotalBars'; totalBars: number }
  | { cmd: 'addSection'; section: Omit<SectionRow, 'id'> & { id?: string } }
  | ({ cmd: 'updateSection'; sectionId: string } & Changes<SectionRow, Exclude<keyof SectionRow, 'id'>>)
  | { cmd: 'deleteSection'; sectionId: string }
  | { cmd: 'setChords'; sectionId: string; bars: { startBar: number; endBar: number }; chords: Chord[] }
  | { cmd: 'setMotif'; motif: Omit<MotifRow, 'id'> & { id?: string }; replace?: boolean }
  | { cmd: 'deleteMotif'; motifId: string }
  | { cmd: 'setGroove'; grooveId: string; groove: Groove; replace?: boolean }
  | { cmd: 'deleteGroove'; grooveId: string }
  | { cmd: 'addTransition'; transition: Omit<TransitionRow, 'id'> & { id?: string } }
  /** Their sound goes with them. */
  | { cmd: 'removeTransitions'; ids: string[] };

export type MixerOperation =
  | { op: 'setRecordArm'; stripId: string; on: boolean; ungrouped?: boolean }
  /** Makes the folder if need be; fields that are left out stay. */
  | ({ op: 'setFolder'; id: string } & Changes<Folder, 'name' | 'parent' | 'collapsed'> & { members?: string[] })
  | { op: 'removeFolder'; id: string }
  /** Without members the group is gone. */
  | { op: 'setGroup'; id: string; members: string[] }
  /** Without a strip for all that have no kind of their own. */
  | { op: 'setMeter'; stripId?: string; kind: MeterKind | null }
  /** Plays a rendered file in place of the track, which then refuses edits; null thaws it. */
  | { op: 'setFrozen'; stripId: string; path: string | null }
  | { op: 'setAutomationMode'; stripId: string; mode: AutomationMode }
  | { op: 'setAutomationFollowsClips'; on: boolean };

export type StripChanges = Changes<StripRow, 'name' | 'faderDb' | 'pan' | 'mute' | 'solo' | 'output'>;

export type MixerCommand =
  | ({ cmd: 'setStrip'; stripId: string; ungrouped?: boolean } & StripChanges)
  | {
      cmd: 'addInsert';
      stripId: string;
      insert: Omit<Insert, 'id'> & { id?: string };
      index?: number;
    }
  | ({ cmd: 'updateInsert'; stripId: string; insertId: string; node?: EffectNode } & Changes<
      Insert,
      'record' | 'bypass' | 'sidechain'
    >)
  | { cmd: 'removeInsert'; stripId: string; insertId: string }
  | { cmd: 'moveInsert'; stripId: string; insertId: string; index: number }
  | ({ cmd: 'setSend'; stripId: string; bus: string; pan?: number } & Partial<Pick<Send, 'levelDb' | 'mute' | 'tap'>>)
  | { cmd: 'removeSend'; stripId: string; bus: string }
  | { cmd: 'addBus'; id?: string; name: string; kind: 'send' | 'group' | 'reverb' }
  | { cmd: 'removeBus'; stripId: string }
  | { cmd: 'mixer'; op: MixerOperation };

export type AutomationCommand =
  | { cmd: 'addPoints'; target: AutomationTarget; points: NewPoint[] }
  | { cmd: 'updatePoints'; edits: { pointId: string; tick?: number; value?: number }[] }
  | { cmd: 'deletePoints'; pointIds: string[] }
  | { cmd: 'replaceLaneRange'; target: AutomationTarget; startTick: number; endTick: number; points: NewPoint[] }
  | { cmd: 'setLane'; laneId: string; off: boolean }
  | { cmd: 'deleteLane'; laneId: string };

/** Every change of a song. A transaction is a list of them: all or nothing, and one step of undo. */
export type Command =
  TrackCommand | ClipCommand | NoteCommand | AudioCommand | SongCommand | MixerCommand | AutomationCommand;

export type CommandName = Command['cmd'];
