import { createHash } from 'node:crypto';
import type { TrackRow } from '@lumivane/core/music';
import { type Context, Refusal, type Remark } from '../engine/index.ts';
import { isSystemFault, type MadeSound, type Material, type Piece, versionOf } from '../material/index.ts';
import { ENDLESS, patienceFor } from '../networks/index.ts';
import { RankedJobs } from '../threads/index.ts';
import { Collection, type Voice } from './collection.ts';
import { conversionOf, isConverted } from './conversion.ts';
import { failedVoice, goneVoice, missingEncoder, notAgreed } from './problems.ts';
import { newConverter } from './process.ts';
import type { Converting } from './tasks.ts';

/** Grows with each change of how anything sounds. */
const VERSION = 2;
/** Whoever still moves a slider wants nothing of what lies between. */
const REST_MS = 400;

/** Where a piece is heard. */
export interface PieceUse {
  place: string;
  /** Whether the song still has it there. */
  isPlayed(key: string): boolean;
  /** Until it is heard; what is small comes first. */
  wait(): number;
}

/** The voice of a model, for a track that has been given one. */
export interface OtherVoice {
  /** Another one whenever the track may sound otherwise. */
  key: string;
  /** Why the track keeps its own voice, or some of it. */
  problem?: Remark;
  /** Absent where nothing can be had; gives nothing for a piece that has failed. */
  convert?(source: Material, piece: Piece, use: PieceUse): MadeSound | undefined;
}

/** What went wrong with a voice, and the pieces that are not tried again since. */
interface Failure {
  sha256: string;
  remark: Remark;
  pieces: Set<string>;
}

const digestOf = (...about: unknown[]) => createHash('sha256').update(JSON.stringify(about)).digest('hex').slice(0, 32);

/** Gives tracks the voices of the user's models. */
class Voices {
  readonly collection: Collection;
  private readonly converter = newConverter();
  private readonly jobs = new RankedJobs<Converting, Material>(
    { ask: (task) => this.run(task), stop: () => this.converter.stop() },
    REST_MS,
  );
  private readonly failures = new Map<string, Failure>();
  private readonly listeners = new Set<() => void>();
  private isOver = false;

  constructor(context: Context) {
    this.collection = new Collection(context, () => this.tellChange());
  }

  /** Hears whenever some track may sound otherwise, though no song has changed. */
  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private tellChange(): void {
    for (const listener of this.listeners) listener();
  }

  /** Undefined for a track that is to sound with its own voice. */
  of(track: Pick<TrackRow, 'voiceConversion'>): OtherVoice | undefined {
    const conversion = conversionOf(track);
    if (!conversion || conversion.bypass) return undefined;
    const { modelHash, model, consent } = conversion;
    const none = (problem: Remark): OtherVoice => ({ key: problem.message.en, problem });
    const voice = this.collection.known(modelHash);
    if (!voice) return none(goneVoice(model));
    if (!consent || !this.collection.isAgreed(modelHash)) return none(notAgreed(voice.name));
    const encoder = this.collection.encoderFor(voice);
    if (!encoder) return none(missingEncoder(voice.form));

    const files = { voice: voice.path, encoder, ...(voice.table && { table: voice.table }) };
    const version = digestOf(voice.sha256, ...[encoder, voice.table].map((file) => file && [file, versionOf(file)]));
    const { speakerId, ...others } = conversion.numbers;
    const numbers = { ...others, speakerId: speakerId ?? voice.speakers[0]?.id ?? 0 };
    if (this.collection.isEndless(version) && !this.failures.has(version)) this.fail(version, voice, ENDLESS);
    const failure = this.failures.get(version);
    return {
      key: digestOf(version, numbers, failure !== undefined),
      ...(failure && { problem: failure.remark }),
      convert: (source, { from, to, key: content }, { place, isPlayed, wait }) => {
        const key = digestOf(VERSION, content, version, numbers);
        if (this.failures.get(version)?.pieces.has(key)) return undefined;
        const isDue = () => isPlayed(key) && !this.failures.has(version);
        return {
          key,
          place,
          make: async (stem, isWanted) => {
            const task = { source, piece: { from, to }, ...files, numbers, stem };
            const made = await this.jobs
              .ask(
                task,
                () => -wait(),
                () => isWanted() && isDue(),
              )
              .catch((error: Error) => {
                if (isSystemFault(error) || this.isOver) throw error;
                // The process is ended when the song is closed for which it works.
                if (isPlayed(key)) this.fail(version, voice, error);
                return undefined;
              });
            if (!made) this.failures.get(version)?.pieces.add(key);
            return made;
          },
        };
      },
    };
  }

  private run(task: Converting): Promise<Material> {
    const { source, piece } = task;
    const limitMs = patienceFor((piece.to - piece.from) / source.sampleRate);
    return this.converter.ask('convert', task, { signal: new AbortController().signal, limitMs });
  }

  private fail(version: string, { sha256, name }: Voice, error: Error): void {
    const { message } = error;
    const texts = error instanceof Refusal ? error.texts : { zh: message, en: message };
    if (error === ENDLESS) this.collection.noteEndless(version);
    this.failures.set(version, { sha256, remark: failedVoice(name, texts), pieces: new Set() });
  }

  /** Lets a voice that has failed try again, but for one that never ends. */
  retry(sha256: string): void {
    const failed = [...this.failures].filter(
      ([version, failure]) => failure.sha256 === sha256 && !this.collection.isEndless(version),
    );
    for (const [version] of failed) this.failures.delete(version);
    if (failed.length > 0) this.tellChange();
  }

  /** The voices of models with which tracks sound. */
  usedIn(tracks: readonly TrackRow[]): { trackId: string; voice: Voice }[] {
    return tracks.flatMap((track) => {
      const voice = isConverted(track) && this.collection.known(conversionOf(track)!.modelHash);
      return voice ? [{ trackId: track.id, voice }] : [];
    });
  }

  /** Ends what no song needs any more. */
  dropOutdated(): Promise<void> {
    return this.jobs.dropOutdated();
  }

  stop(): Promise<void> {
    this.isOver = true;
    return this.jobs.stop();
  }
}

const shared = new WeakMap<Context['ports'], Voices>();

export function voicesOf(context: Context): Voices {
  let voices = shared.get(context.ports);
  if (!voices) {
    voices = new Voices(context);
    shared.set(context.ports, voices);
  }
  return voices;
}
