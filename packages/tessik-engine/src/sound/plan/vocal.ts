import { existsSync } from 'node:fs';
import { type BarMap, type NoteRow, sampleOfTick, type TimeMap, type TrackRow } from '@lumivane/core/music';
import { EDGE_SECONDS } from '../../signal/index.ts';
import { LEAD, type PlacedPhrase, phrasesOf, type SungSound, singerOf, soundOfPhrase } from '../../singer/index.ts';
import type { FindSound, Locate } from './planner.ts';
import type { ClipPlan, Lane, TrackPlan } from './types.ts';

/** Where a phrase is sung: by ticks, as the tempo may change under it. */
type Place = Pick<PlacedPhrase, 'voice' | 'startTick' | 'endTick' | 'ahead'>;
type Sung = Place & Pick<ClipPlan, 'material'>;

export interface Score {
  track: TrackRow;
  notes: readonly NoteRow[];
  lanes: readonly Lane[];
  bars: BarMap;
  time: TimeMap;
  language: string | undefined;
}

export type SungPlan = Pick<TrackPlan, 'program' | 'clips' | 'singing' | 'unsung' | 'missing'>;

interface Voice {
  rows: readonly unknown[];
  phrases: (Place & { sound: SungSound })[];
  /** The folder of the recorded voice that sings them. */
  bank?: string;
  missing?: string[];
}

/** Keys played by hand: words need time, a choir answers at once. */
const CHOIR = { program: 52 };

const shareTime = (a: Place, b: Place) => a.voice === b.voice && a.startTick < b.endTick && a.endTick > b.startTick;

export const isSung = ({ singing }: Pick<TrackPlan, 'singing'>): boolean => !singing || singing.done === singing.total;

/** The voices of a song. A phrase that is not ready yet sounds as it did before. */
export class Singers {
  private readonly find: FindSound;
  private readonly locate: Locate;
  private readonly playhead: () => number;
  private readonly voices = new Map<string, Voice>();
  private readonly heard = new Map<string, Sung[]>();

  /** `playhead` tells the tick at which it is. */
  constructor(find: FindSound, locate: Locate, playhead: () => number) {
    this.find = find;
    this.locate = locate;
    this.playhead = playhead;
  }

  /** What other tracks than these were to sing needn't be sung any more. */
  keepOnly(tracks: readonly string[]): void {
    for (const id of this.voices.keys()) if (!tracks.includes(id)) this.voices.delete(id);
  }

  /** Nobody waits any more for what is still to be sung. */
  end(): void {
    this.voices.clear();
  }

  /** With the same rows the score is still the same. */
  plan(score: Score, rows: readonly unknown[]): SungPlan {
    const { track, time } = score;
    let voice = this.voices.get(track.id);
    const isLost = voice?.bank && !existsSync(voice.bank);
    if (!voice || isLost || voice.rows.length !== rows.length || voice.rows.some((row, index) => row !== rows[index])) {
      voice = { rows, ...this.read(score) };
      this.voices.set(track.id, voice);
    }
    const { phrases, missing } = voice;
    const ready: Sung[] = [];
    const waiting: Place[] = [];
    const failed: Place[] = [];
    for (const phrase of phrases) {
      const material = phrase.sound.hasFailed ? undefined : this.find(phrase.sound);
      if (!material) (phrase.sound.hasFailed ? failed : waiting).push(phrase);
      else if (material !== 'missing') ready.push({ ...phrase, material });
    }
    const silent = [...waiting, ...failed];
    const former = (this.heard.get(track.id) ?? []).filter(
      (one) => silent.some((place) => shareTime(one, place)) && !ready.some((place) => shareTime(one, place)),
    );
    const heard = [...ready, ...former];
    this.heard.set(track.id, heard);
    return {
      program: CHOIR,
      clips: heard.map((one) => clipOf(one, time)),
      ...(phrases.length > 0 && { singing: { done: phrases.length - waiting.length, total: phrases.length } }),
      ...(missing && { missing }),
      ...(failed.length > 0 && { unsung: failed.length }),
    };
  }

  /** A voice that was gone may be there again, and one that couldn't sing may have got what it lacked. */
  lookAgain(): void {
    for (const [id, { missing, phrases }] of this.voices)
      if (missing || phrases.some(({ sound }) => sound.hasFailed)) this.voices.delete(id);
  }

  /** Until the playhead is at a phrase; below 0 behind it. */
  private secondsAhead({ startTick, endTick }: Place, time: TimeMap): number {
    const tick = this.playhead();
    const until = (sampleOfTick(time, startTick) - sampleOfTick(time, tick)) / time.sampleRate;
    return tick < endTick ? Math.max(0, until) : Math.min(-1, until);
  }

  private read({ track, notes, lanes, bars, time, language }: Score): Omit<Voice, 'rows'> {
    const { voicebank } = track.vocal ?? {};
    const bank = voicebank?.path && this.locate({ ...voicebank, path: voicebank.path });
    const isGone = bank && !existsSync(bank);
    const phrases = phrasesOf({
      notes,
      lanes,
      bars,
      secondsOf: (tick) => sampleOfTick(time, tick) / time.sampleRate,
      singer: singerOf(track, isGone ? undefined : bank, language),
    });
    return {
      phrases: phrases.map(({ id, phrase, ...place }) => ({
        ...place,
        sound: soundOfPhrase(phrase, `${track.id}/${id}`, time.sampleRate, {
          isWritten: (key) => this.voices.get(track.id)?.phrases.some(({ sound }) => sound.key === key) ?? false,
          secondsAhead: () => this.secondsAhead(place, time),
        }),
      })),
      ...(bank && (isGone ? { missing: [bank] } : { bank })),
    };
  }
}

function clipOf({ startTick, ahead, material }: Sung, time: TimeMap): ClipPlan {
  const begin = Math.round(sampleOfTick(time, startTick) - (ahead + LEAD) * time.sampleRate);
  const start = Math.max(0, begin);
  const offset = start - begin;
  // Only what the song's start cuts off is not silent there.
  const fadeIn = offset > 0 ? Math.round(EDGE_SECONDS * time.sampleRate) : 0;
  return { material, start, offset, length: material.frames - offset, gain: 1, fadeIn, fadeOut: 0 };
}
