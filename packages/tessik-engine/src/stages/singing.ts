/*
 * Judges how well the vocal tracks of a song can be sung, from pitch, timing and note lengths.
 * singability turns the notes of a track into seconds for range, leaps and breath, and takes their
 * ticks for rhythm. Its warnings are advice; a monotonous tune alone also blocks, and that only in
 * composition.
 */
import {
  barStartTick,
  DEFAULT_PPQ,
  type NoteRow,
  PROJECT_ROW,
  pitchName,
  type StageName,
  type StageStatus,
  secondsAt,
  type Texts,
  type TrackRow,
  tempoSegments,
} from '@lumivane/core/music';
import type { Facts } from './facts.ts';

/** So long a singer can go on before the next breath, and so long a rest has to be for one. */
const BREATH_SECONDS = 10;
const REST_SECONDS = 0.15;
const WIDEST_LEAP = 12;
const WIDEST_RANGE = 24;
/** A tune has to be this long to have a rhythm of its own, and so few of its notes may be as long as all the others. */
const TUNE_NOTES = 24;
/**
 * Of 24 notes 5% is 1.2, so one note of another length still leaves the tune monotonous, and two
 * don't.
 */
const LEAST_OTHERS = 0.05;
/** In beats. */
const SHORT_NOTE = 0.5;
const LEAST_SHORT = 0.05;

interface Warning {
  code: string;
  message: Texts;
  fixHint?: Texts;
}

interface Sung {
  note: NoteRow;
  from: number;
  to: number;
}

/**
 * Notes without a pitch are dropped, which is why later code may read midiPitch as a number. The
 * order by start is what the leap and breath checks rely on, as they compare neighbours.
 */
function sungNotes({ song, notesOf }: Facts, track: TrackRow): Sung[] {
  const { timelineMap, metadata } = song.tables.project[PROJECT_ROW];
  const tempo = tempoSegments(timelineMap, song.bars);
  return notesOf(track)
    .filter(({ midiPitch }) => midiPitch !== undefined)
    .map((note) => {
      // Both ends are converted through the tempo map, so a note across a tempo change gets its
      // true length in seconds.
      const start = barStartTick(song.bars, note.bar) + note.onsetTickInBar;
      const [from, to] = [start, start + note.durationTicks].map((tick) => secondsAt(tempo, tick, metadata.ppq));
      return { note, from, to };
    })
    .sort((a, b) => a.from - b.from);
}

/** Nearly all notes of a tune are equally long. */
function isMonotonous(notes: readonly NoteRow[]): boolean {
  const lengths = Map.groupBy(notes, ({ durationTicks }) => durationTicks);
  // The leading 0 keeps the maximum finite for a track without notes.
  const most = Math.max(0, ...[...lengths.values()].map((same) => same.length));
  return notes.length >= TUNE_NOTES && notes.length - most <= notes.length * LEAST_OTHERS;
}

/** Vocal tracks that nobody would want to sing for their rhythm. */
export const monotonousVoices = ({ vocals, notesOf }: Facts): TrackRow[] =>
  vocals.filter((track) => isMonotonous(notesOf(track)));

function rhythmWarnings(notes: readonly NoteRow[], ppq: number): Warning[] {
  // Half a beat itself counts as short: at 480 ticks per beat, 240 is short and 241 isn't.
  const short = notes.filter(({ durationTicks }) => durationTicks <= SHORT_NOTE * ppq);
  const warnings: Warning[] = [];
  if (isMonotonous(notes))
    warnings.push({
      code: 'sing.rhythm',
      message: { zh: '几乎所有的音都一样长', en: 'Nearly all notes are equally long' },
      fixHint: { zh: '长短音交替，句尾留长音', en: 'Mix short and long notes, and end phrases on long ones' },
    });
  if (notes.length >= TUNE_NOTES && short.length < notes.length * LEAST_SHORT)
    warnings.push({
      code: 'sing.few_short_notes',
      message: { zh: '几乎没有短音', en: 'There are hardly any short notes' },
      fixHint: { zh: '在句子中间用一些八分音符', en: 'Use some eighth notes within the phrases' },
    });
  return warnings;
}

function warningsOf(sung: readonly Sung[]): Warning[] {
  const warnings: Warning[] = [];
  const pitches = sung.map(({ note }) => note.midiPitch as number);
  const lowest = Math.min(...pitches);
  const highest = Math.max(...pitches);
  if (highest - lowest > WIDEST_RANGE) {
    const range = `${pitchName(lowest)}–${pitchName(highest)}`;
    warnings.push({
      code: 'sing.range',
      message: { zh: `音域太宽：${range}`, en: `A very wide range: ${range}` },
      fixHint: { zh: '控制在两个八度以内', en: 'Keep it within two octaves' },
    });
  }
  // Finds the first leap only. An octave exactly, 12 semitones, passes, and 13 don't, unless a
  // rest of 0.15 seconds lies between. Overlapping notes have a negative gap and so count as
  // joined.
  const leap = sung.find(({ note, from }, index) => {
    const before = sung[index - 1];
    const step = Math.abs((note.midiPitch as number) - (before?.note.midiPitch ?? (note.midiPitch as number)));
    return before && from - before.to < REST_SECONDS && step > WIDEST_LEAP;
  });
  if (leap)
    warnings.push({
      code: 'sing.leap',
      message: {
        zh: `第 ${leap.note.bar} 小节有超过八度的大跳`,
        en: `A leap of more than an octave in bar ${leap.note.bar}`,
      },
    });
  // The note at which the singer last drew breath. Sung from 0 to 6 and 6 to 11 seconds without a
  // rest, the second note ends 11 seconds after it and is reported; a rest of 0.2 seconds before
  // that note would start the count anew there.
  let breath = sung[0];
  for (const [index, one] of sung.entries()) {
    if (index > 0 && one.from - sung[index - 1].to >= REST_SECONDS) breath = one;
    if (one.to - breath.from <= BREATH_SECONDS) continue;
    const { bar } = breath.note;
    warnings.push({
      code: 'sing.breath',
      message: { zh: `从第 ${bar} 小节起没有换气的地方`, en: `From bar ${bar} on there is no place to breathe` },
      fixHint: { zh: '在句尾留一个短休止', en: 'Leave a short rest at the end of a phrase' },
    });
    // One warning per track is enough; without this, the notes that follow in the same breath
    // would repeat it.
    break;
  }
  return warnings;
}

/** What makes the vocal tracks hard to sing; nothing for songs without any. */
export function singability(facts: Facts, stage: StageName, lang: keyof Texts): StageStatus['singability'] {
  if (facts.vocals.length === 0) return undefined;
  const ppq = facts.song.tables.project[PROJECT_ROW].metadata.ppq || DEFAULT_PPQ;
  const tracks = facts.vocals.flatMap((track) => {
    const sung = sungNotes(facts, track);
    // Rhythm is judged on all notes of the track, even those that sungNotes leaves out for want of
    // a pitch.
    const warnings = [...(sung.length > 0 ? warningsOf(sung) : []), ...rhythmWarnings(facts.notesOf(track), ppq)];
    if (warnings.length === 0) return [];
    const told = warnings.map(({ code, message, fixHint }) => ({
      code,
      message: message[lang],
      ...(fixHint && { fixHint: fixHint[lang] }),
    }));
    return { trackId: track.id, warnings: told };
  });
  // One monotonous voice is enough to block, however good the others are.
  const blocks = stage === 'composition' && monotonousVoices(facts).length > 0;
  return { tracks, blocking: blocks ? ['sing.rhythm'] : [] };
}
