import type { StageStatus, TrackRow, VoiceReport } from '@lumivane/core/music';
import type { Context, Song } from '../engine/index.ts';
import { bankOf, canSing, lintLyrics } from '../singer/index.ts';
import { factsOf } from './facts.ts';

/** What the singers of a song do otherwise than it is written. */
export interface WordCheck {
  /** Tracks whose singer is gone, so that another sings. */
  lost: TrackRow[];
  /** By the code of the remark, the bars in which it is made, one for each note. */
  bars: Record<string, number[]>;
}

const NOTHING: WordCheck = { lost: [], bars: {} };

/** Reads the words of a song as its singers do, once for each version. */
export class WordChecks {
  private readonly context: Context;
  private readonly known = new WeakMap<Song, { version: number; words: WordCheck }>();

  constructor(context: Context) {
    this.context = context;
  }

  of = (song: Song): WordCheck => this.known.get(song)?.words ?? NOTHING;

  /** After this `of` speaks of the song as it is. */
  async read(song: Song): Promise<void> {
    while (this.known.get(song)?.version !== song.version) {
      const { version } = song;
      this.known.set(song, { version, words: await this.check(song) });
    }
  }

  private async check(song: Song): Promise<WordCheck> {
    const { vocals, notesOf } = factsOf(song);
    const words: WordCheck = { lost: [], bars: {} };
    for (const track of vocals) {
      if (notesOf(track).length === 0) continue;
      const bank = bankOf(this.context, song, track.id);
      const isLost = bank !== undefined && !(await canSing(bank));
      if (isLost) words.lost.push(track);
      if (!song.tables.tracks[track.id]) continue;
      const asked = { track: track.id, ...(bank && !isLost && { bank }) };
      for (const { code, where } of await lintLyrics(song, asked, this.context.lang())) {
        const { bar } = song.tables.notes[where?.split('/note:')[1] ?? ''] ?? {};
        if (bar !== undefined) words.bars[code] = [...(words.bars[code] ?? []), bar];
      }
    }
    return words;
  }
}

/** How a track sounded when it was last listened to. */
export type HeardVoice = VoiceReport & {
  version: number;
  /** Shares of flat notes and of those beside their pitch, as they were at first. */
  first: readonly [flat: number, off: number];
};

/** By so much more of the long notes a voice has to be worse before somebody must say why. */
const WORSE = 0.1;

/** What agents have heard of a song's voices. One that is opened anew has to be listened to again. */
export class HeardVoices {
  private readonly known = new WeakMap<Song, Map<string, HeardVoice>>();

  of = (song: Song): ReadonlyMap<string, HeardVoice> => this.known.get(song) ?? new Map();

  note(song: Song, trackId: string, version: number, report: VoiceReport): void {
    const { flatRatio, offsetRatio } = report.metrics;
    const voices = new Map(this.of(song));
    const first = voices.get(trackId)?.first ?? [flatRatio, offsetRatio];
    voices.set(trackId, { ...report, version, first });
    this.known.set(song, voices);
  }

  /** Tracks that were better before all that was done to them. */
  worse(song: Song): TrackRow[] {
    return [...this.of(song)].flatMap(([trackId, { metrics, first }]) => {
      const [flat, off] = first;
      const isWorse = metrics.flatRatio > flat + WORSE || metrics.offsetRatio > off + WORSE;
      return (isWorse && song.tables.tracks[trackId]) || [];
    });
  }

  told(song: Song): NonNullable<StageStatus['voiceQuality']> {
    return [...this.of(song)].flatMap(([trackId, { version, metrics, warnings }]) =>
      song.tables.tracks[trackId] ? { trackId, version, metrics, warnings } : [],
    );
  }
}
