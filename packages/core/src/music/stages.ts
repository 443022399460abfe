import type { BriefIssue } from './brief.ts';
import type { Texts } from './requests.ts';
import type { VoiceMetrics } from './voice-quality.ts';

/** The stages of a song's production, in their order. */
export const STAGES = [
  'blueprint',
  'composition',
  'lyric',
  'arrangement',
  'vocal_synth',
  'vocal_surgery',
  'mixing',
  'mastering',
] as const;

export type StageName = (typeof STAGES)[number];

export const STAGE_NAMES: Record<StageName, Texts> = {
  blueprint: { zh: '蓝图', en: 'Blueprint' },
  composition: { zh: '作曲', en: 'Composition' },
  lyric: { zh: '作词', en: 'Lyrics' },
  arrangement: { zh: '编曲', en: 'Arrangement' },
  vocal_synth: { zh: '人声合成', en: 'Singing' },
  vocal_surgery: { zh: '人声修音', en: 'Vocal tuning' },
  mixing: { zh: '混音', en: 'Mixing' },
  mastering: { zh: '母带', en: 'Mastering' },
};

/** One thing that a stage has to reach. `warn` marks what only asks for attention: the stage may end without it. */
export interface ExitItem {
  /** Begins with the stage's name and a point. */
  code: string;
  ok: boolean;
  warn: boolean;
  message: string;
  fixHint?: string;
}

/** Codes by which the stages refuse. */
export const FLOW_REFUSALS = { notReady: 'flow.not_ready', notStarted: 'flow.not_started' } as const;

export interface StagePolicy {
  /** The user's consent that full auto passes a stage which it can't finish. Only the user gives it. */
  unattendedStall: boolean;
}

export interface SingabilityWarning {
  code: string;
  message: string;
  fixHint?: string;
}

/** What somebody who listened to a sung track has to say of it. */
export interface VoiceReport {
  metrics: VoiceMetrics;
  warnings: SingabilityWarning[];
  /** What the singer has left out. */
  renderWarnings: SingabilityWarning[];
}

/** With `problems` it can't end before the user has accepted them, or somebody has mended them. */
export const SINGING_VERDICTS = ['clean', 'fixed', 'problems'] as const;
export type SingingVerdict = (typeof SINGING_VERDICTS)[number];

/** What an agent says in the end of how a song is sung; `by` is the user's once they have accepted it. */
export interface SingingConclusion {
  verdict: SingingVerdict;
  note: string;
  by: string;
  version: number;
}

/** What the mix is to come close to. */
export interface MixGoals {
  label?: string;
  vocalRelLu?: number;
  spectralTiltDbPerOct?: number;
  lraLu?: number;
  mixingNotes?: string[];
  masteringNotes?: string[];
}

/** How far the production of a song is; the reply of `status`, and of every action that changes it. */
export interface StageStatus {
  started: boolean;
  /** Null before the start. Stays at the last one when all are done. */
  stage: StageName | null;
  complete: boolean;
  policy: StagePolicy;
  /** Whether the current stage could end now; null before the start. */
  exitCheck: { ok: boolean; items: ExitItem[] } | null;
  /** For songs with vocal tracks. `blocking` lists codes that keep the stage from ending. */
  singability?: { tracks: { trackId: string; warnings: SingabilityWarning[] }[]; blocking: string[] };
  /** How often agents have listened to the singers and changed how they sing, and what came of it. */
  vocalSynth?: {
    diagnoses: number;
    edits: number;
    renderWarnings: SingabilityWarning[];
    conclusion?: SingingConclusion;
  };
  /** Each sung track as it was heard last, at which version of the song. */
  voiceQuality?: ({ trackId: string; version: number } & Pick<VoiceReport, 'metrics' | 'warnings'>)[];
  reference?: { goals: MixGoals };
  /** The user has sent the song back to this stage, from the one where `hand_back` returns to. */
  takenOver?: { stage: StageName; from: StageName; reason?: string };
  /** Stages that full auto has passed without all checks, with the user's consent. */
  forced: StageName[];
}

/**
 * What `agent.stage` takes as `args`, and agents by the tool `tessik_stage`. An agent may neither `set_policy`,
 * `take_over`, `hand_back` nor `arbitrate`: that is `flow.user_only`.
 */
export type StageAction =
  | { action: 'status' }
  | { action: 'prompt'; lang?: string }
  /** Begins at the first stage that the song doesn't pass yet. */
  | { action: 'start' }
  /** Ends the current stage if its checks allow. */
  | { action: 'advance' }
  | ({ action: 'set_policy' } & Partial<StagePolicy>)
  | { action: 'take_over'; stage: string; reason?: string }
  | { action: 'hand_back' }
  /** Ends the work on the singers. `regressionNote` says why one is worse than at first. */
  | { action: 'conclude'; verdict: string; note: string; regressionNote?: string }
  /** The user accepts a conclusion that tells of problems, or sends the singers back. */
  | { action: 'arbitrate'; decision: 'accept' | 'reject'; reason?: string }
  | { action: 'brief' }
  /**
   * Replaces what the user has written; `provenance` marks what a reference has brought. An agent only fills what the
   * user has left open.
   */
  | { action: 'set_brief'; brief: Record<string, unknown>; provenance?: Record<string, ProvenanceMark> }
  | { action: 'brief_view'; stage?: string; lang?: string }
  | { action: 'mix_handbook'; topic?: string; lang?: string }
  | ({ action: 'set_reference_goals' } & MixGoals);

export type ProvenanceMark = 'user' | 'agent' | 'described' | 'measured' | 'default' | 'annotated';

/** The reply of `brief` and `set_brief`. */
export interface BriefState {
  hasBrief: boolean;
  started: boolean;
  /** The whole: what the user has written, and what agents and a reference have added. */
  brief: Record<string, unknown>;
  userWritten: Record<string, unknown>;
  /** By the dotted path of each field that is set. */
  provenance: Record<string, ProvenanceMark>;
  briefRev: number;
  /** The last revisions, the newest last. */
  changes: { rev: number; by: ProvenanceMark; fields: string[] }[];
}

/** The reply of `brief_view`: what the agents of a stage read of the brief. */
export interface BriefView {
  stage: StageName;
  view: string;
  briefRev: number;
}

export interface BriefSeed {
  brief: Record<string, unknown>;
  provenance: Record<string, ProvenanceMark>;
  contradictions: { field: string; note: string }[];
  unmapped: { from: string; reason: string }[];
  notes: string[];
}

export type BriefSeedReply = { ok: true; seed: BriefSeed } | { ok: false; error: string };
export interface BriefCheck {
  ok: boolean;
  issues: BriefIssue[];
}

/** What an agent needs to begin a stage. */
export interface StageBegin {
  ok: boolean;
  stage?: StageName;
  system?: { sections: { name: string; text: string }[] };
  first?: { stageSummary?: string };
  tools?: {
    names: string[];
    describeTool: string | null;
    toolDecl?: 'auto';
    /** The stage's own tools in full, others as one sentence without parameters. */
    declare?: ToolDeclaration[];
  };
  policy?: { keepRounds: number };
}

export interface ToolDeclaration {
  name: string;
  description: string;
  parameters: Record<string, unknown>;
}

export interface StageBeginOptions {
  lang?: string;
  stageSummary?: boolean;
  /** Sentences that stand in the place of the engine's own about its host. */
  prefs?: { overrides?: Record<string, string> };
  toolDecl?: 'auto';
  briefDigest?: boolean;
  leanReplies?: boolean;
}

/** A clip to be heard by a model that can; the path is relative to the project's folder. */
export interface ListeningClip {
  path: string;
  kind: string;
  seconds: number;
}

/** What the model gets of a tool's reply. */
export interface ReplyView {
  ok: boolean;
  forModel: unknown;
  attach?: ListeningClip[];
  /** The tool's full description was added, as the call's arguments were wrong. */
  healed?: boolean;
}

/** A message of a conversation in the engine's own form, which no provider's looks like. */
export interface NeutralMessage {
  role: 'user' | 'model' | 'tool';
  text?: string;
  tool_calls?: { id: string; name: string; args: Record<string, unknown> }[];
  /** The provider's own content of an earlier reply, sent back as it was. */
  native?: unknown;
  results?: { id: string; name: string; result: unknown }[];
  meta?: { fails?: unknown[] };
  audio?: unknown;
}

/** What a later request leaves out; the keys are `MESSAGE.RESULT`, both counted from 0. */
export interface HistoryView {
  replace: Record<string, { digest: unknown }>;
  shortenNotes?: number[];
  dropAudio?: number[];
  stats?: Record<string, number>;
}

export interface CallRecord {
  id: string;
  name: string;
  action?: string;
  args: Record<string, unknown>;
  ok: boolean;
}

export interface RoundEnd {
  ok: boolean;
  decision?: { decision: 'continue' | 'nudge' | 'stage_done' | 'stop'; reason?: string; message?: string };
  note?: { kind: 'nudge' | 'host_note' | 'continue'; text: string };
}

/** How a full-auto run begins. There is no `grant`: an engine that gets one answers `flow.fixture_only`. */
export interface AutoRunConfig {
  /** What the user wants. Left out with `resume`. */
  utterance?: string;
  resume?: boolean;
  mode: 'unattended';
  lang?: string;
  uiLang?: string;
  prefs?: StageBeginOptions['prefs'];
  storeBrief?: boolean;
  historyCompress?: boolean;
  stageSummary?: boolean;
  lean?: boolean;
}

/** One request to a model, which the host carries out for the engine. */
export interface AutoModelRequest {
  /** `brief`, or `stage:` and the stage. */
  purpose: string;
  system: string;
  messages: NeutralMessage[];
  tools: ToolDeclaration[] | null;
  stage: StageName | null;
  round: string;
  /** Relative to the project's folder. */
  audio?: string[];
  compression?: Record<string, number>;
  timeoutSecs?: number;
}

export type AutoEffect =
  | { type: 'call'; tool: string; args: Record<string, unknown>; reply: unknown }
  | { type: 'event'; kind: string; fields: Record<string, unknown> }
  | { type: 'record'; name: string; fields?: Record<string, unknown> };

/** What comes next in a full-auto run. */
export interface AutoStep {
  ok: boolean;
  do?: 'model' | 'done';
  request?: AutoModelRequest;
  stopReason?: string;
  /** Begins with the code in brackets, such as `[flow.policy_required]`. */
  error?: string;
  /** What the engine has done since the last step. */
  effects: AutoEffect[];
}

export interface AutoFeed {
  reply: {
    text: string;
    toolCalls: { id: string; name: string; args: Record<string, unknown> }[];
    usage?: Record<string, number>;
  };
  message: NeutralMessage;
}
