import type {
  CallRecord,
  HistoryView,
  ListeningClip,
  NeutralMessage,
  ReplyView,
  RoundEnd,
  StageBegin,
  StageBeginOptions,
  StageStatus,
} from '@lumivane/core/music';
import type { Clips } from '../../listening/index.ts';

/** The engine, as far as a conversation is steered by it. */
export interface HarnessEngine {
  historyView(
    messages: NeutralMessage[],
    options: { keep: number; apply: boolean },
  ): Promise<{ ok: boolean; view?: HistoryView }>;
  view(
    tool: string,
    result: unknown,
    options: { args: Record<string, unknown>; round: string; project?: string; lean?: boolean },
  ): Promise<ReplyView>;
}

/** The song that the conversation is about, open on that engine. */
export interface HarnessProject {
  handle: string;
  stageStatus(): Promise<Pick<StageStatus, 'started' | 'stage' | 'complete'>>;
  stageBegin(options: StageBeginOptions): Promise<StageBegin>;
  compactL0(options: {
    lean: boolean;
  }): Promise<{ ok: boolean; text: string | null; chars: number; fullChars: number }>;
  roundEnd(
    stage: string,
    roundId: string,
    calls: CallRecord[],
    extra: { text: string; reset: boolean },
  ): Promise<RoundEnd>;
}

export interface MusicHarnessOpts<Engine extends HarnessEngine = HarnessEngine> {
  client<T>(run: (engine: Engine) => Promise<T>): Promise<T>;
  project(engine: Engine): Promise<HarnessProject>;
  lang(): 'zh' | 'en';
  /** The mark of the message that is being answered. */
  turn(): string;
  /** Whether this request may carry listening clips. */
  audio?(): boolean;
  /** Reads and encodes the clips of a listening check. */
  clips?(listen: readonly ListeningClip[]): Promise<Clips>;
  log?(line: string): void;
  /** Whether requests are kept small. */
  slim(): boolean;
}
