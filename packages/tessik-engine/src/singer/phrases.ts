import {
  type AutomationTarget,
  type BarMap,
  barStartTick,
  type CurvePoint,
  type NoteRow,
  type TrackRow,
} from '@lumivane/core/music';
import { effortOf, isNetworkBank } from './networks/index.ts';
import { LEAD, type PhraseLane, type SungNote, type SungPhrase, TAIL } from './phrase.ts';
import { REST } from './spans.ts';

export interface PlacedPhrase {
  /** That of its first note, and so its name as long as that is there. */
  id: string;
  /** Where several sing at once: which of them. */
  voice: number;
  startTick: number;
  endTick: number;
  /** Seconds by which the phrase begins before that, with a breath. */
  ahead: number;
  phrase: SungPhrase;
  /** The song's own notes in it: a breath may have been added. */
  notes: { id: string; startTick: number; endTick: number }[];
}

/** Whoever sings longer without a rest gets one: an edit would have to sing all of it anew. */
const LONGEST = 30;
/** Of the shorter of two notes: who shares more sings beside the other, who shares less follows it. */
const MOST_SHARED = 0.5;
const BREATH = { longest: 0.35, rest: 0.3, ofNote: 0.35, beforeNote: 0.12 };
/** Rooms differ by steps, so that a slightly longer note before a phrase doesn't renew it. */
const ROOM_STEP = 0.05;

type SecondsOf = (tick: number) => number;

/** A note at its place in the song. */
interface Timed {
  note: Omit<NoteRow, 'clipId' | 'bar' | 'onsetTickInBar' | 'durationTicks'>;
  startTick: number;
  endTick: number;
  on: number;
  off: number;
}

/** Notes that sound together are sung by as many voices. */
function voicesOf(notes: readonly Timed[]): Timed[][] {
  const voices: Timed[][] = [];
  for (const note of notes) {
    const follows = (before: Timed) =>
      before.on < note.on && before.off - note.on <= MOST_SHARED * Math.min(before.off - before.on, note.off - note.on);
    const voice = voices.find((one) => follows(one.at(-1)!));
    if (!voice) {
      voices.push([note]);
      continue;
    }
    const before = voice.at(-1)!;
    voice[voice.length - 1] = { ...before, off: Math.min(before.off, note.on) };
    voice.push(note);
  }
  return voices;
}

const breath = (on: number, off: number, velocity: number): Timed => ({
  note: { id: '', velocity, lyric: { text: 'AP' } },
  startTick: Number.NaN,
  endTick: Number.NaN,
  on,
  off,
});

const isBreath = ({ note }: Timed) => note.id === '';

/** Where a word is followed by a breath, that lies before the next one. Without a rest the word gives it some time. */
function withBreaths(voice: readonly Timed[]): Timed[] {
  return voice.flatMap((one, index) => {
    const next = voice[index + 1];
    if (!one.note.lyric?.breathAfter || !next) return one;
    const { on, off } = one;
    const taken = Math.max(0, Math.min(BREATH.rest - (next.on - off), BREATH.ofNote * (off - on)));
    const free = next.on - off + taken;
    const end = next.on - Math.min(BREATH.beforeNote, free / 3);
    return [{ ...one, off: off - taken }, breath(Math.max(off - taken, end - BREATH.longest), end, one.note.velocity)];
  });
}

function cut(voice: readonly Timed[]): Timed[][] {
  const phrases: Timed[][] = [];
  for (const note of voice) {
    const phrase = phrases.at(-1);
    const before = phrase?.at(-1);
    const goesOn = before && (isBreath(before) || note.on - before.off < REST) && note.on - phrase![0].on < LONGEST;
    if (goesOn) phrase!.push(note);
    else phrases.push([note]);
  }
  return phrases;
}

/** Times as phrases carry them: the same wherever the phrase lies. */
const exact = (seconds: number) => Math.round(seconds * 1e5) / 1e5;

type TimedPoint = CurvePoint & { seconds: number };

/** What of a lane is heard from one moment to another. Nothing goes over a gap. */
function stretchOf(points: readonly TimedPoint[], start: number, from: number, to: number): PhraseLane[] {
  const isGap = (index: number) => points[index]?.interp === 'gap';
  const first = points.findLastIndex(({ seconds }) => seconds <= from);
  const found = points.findIndex(({ seconds }) => seconds >= to);
  const end = found < 0 ? points.length : found;
  const beginsSilent = first < 0 || isGap(first);
  if (end === first + 1) {
    if (beginsSilent) return [];
    // It says the same wherever the phrase lies.
    const { value, interp } = points[first];
    if (found < 0 || interp === 'step') return [{ seconds: -LEAD, value, interp: 'step' }];
  }
  // How a smooth curve runs depends on one more point on either side.
  const before = beginsSilent ? first + 1 : Math.max(0, first - (isGap(first - 1) ? 0 : 1));
  const heard = points.slice(before, isGap(end - 1) ? end : end + 2);
  return heard.map(({ seconds, value, interp }) => ({ seconds: exact(seconds - start), value, interp }));
}

/** Who sings a track, and how. `bank` is the folder of its voice. */
export const singerOf = ({ vocal }: Pick<TrackRow, 'vocal'>, bank?: string, language?: string): Score['singer'] => ({
  ...(bank && { bank }),
  ...(vocal?.speaker && { speaker: vocal.speaker }),
  ...(bank && isNetworkBank(bank) && { effort: effortOf(vocal) }),
  ...(language && { language }),
});

/** A vocal track with all that its sound depends on. */
export interface Score {
  notes: readonly NoteRow[];
  lanes: readonly { target: AutomationTarget; points: readonly CurvePoint[] }[];
  bars: BarMap;
  secondsOf: SecondsOf;
  singer: Pick<SungPhrase, 'bank' | 'speaker' | 'language' | 'effort'>;
}

function sungNote({ note, on, off, startTick }: Timed, start: number, secondsOf: SecondsOf): SungNote {
  const { midiPitch, velocity, lyric, vocalMode = 'normal', flow, phonemes, phonemeOffsets } = note;
  return {
    on: exact(on - start),
    off: exact(off - start),
    ...(midiPitch !== undefined && { pitch: midiPitch }),
    text: lyric?.text ?? '',
    ...(lyric?.lang && { lang: lyric.lang }),
    velocity,
    mode: vocalMode,
    ...(vocalMode === 'rap' && flow?.stress && { stress: flow.stress }),
    ...(phonemes?.length && { phonemes }),
    ...(phonemeOffsets?.some((ticks) => ticks !== 0) && {
      phonemeOffsets: phonemeOffsets.map((ticks) => exact(secondsOf(startTick + ticks) - on)),
    }),
  };
}

/** What is sung in one breath each, in the order of time. Words that are spoken need no pitch, all others do. */
export function phrasesOf({ notes, lanes, bars, secondsOf, singer }: Score): PlacedPhrase[] {
  const timed = notes
    .filter(({ midiPitch, vocalMode }) => midiPitch !== undefined || vocalMode === 'rap')
    .map((note): Timed => {
      const startTick = barStartTick(bars, note.bar) + note.onsetTickInBar;
      const endTick = startTick + note.durationTicks;
      return { note, startTick, endTick, on: secondsOf(startTick), off: secondsOf(endTick) };
    })
    .filter(({ on, off }) => off > on)
    .sort((a, b) => a.on - b.on || (b.note.midiPitch ?? 0) - (a.note.midiPitch ?? 0));
  const timedLanes = lanes.flatMap(({ target, points }) => {
    if (target.kind !== 'expression') return [];
    return { param: target.param, points: points.map((point) => ({ ...point, seconds: secondsOf(point.tick) })) };
  });
  const phrases = voicesOf(timed).flatMap((notesOfVoice, voice) => {
    let before = 0;
    return cut(withBreaths(notesOfVoice)).map((own): PlacedPhrase => {
      const start = own[0].on;
      const end = own.at(-1)!.off;
      const room = Math.min(Math.max(0, start - before), LEAD);
      before = end;
      const heard = timedLanes
        .map(({ param, points }) => [param, stretchOf(points, start, start - LEAD, end + TAIL)] as const)
        .filter(([, points]) => points.length > 0);
      const written = own.filter((one) => !isBreath(one));
      return {
        id: written[0].note.id,
        voice,
        startTick: written[0].startTick,
        endTick: written.at(-1)!.endTick,
        ahead: written[0].on - start,
        phrase: {
          ...singer,
          notes: own.map((note) => sungNote(note, start, secondsOf)),
          lanes: Object.fromEntries(heard),
          room: exact(Math.floor(room / ROOM_STEP + 1e-6) * ROOM_STEP),
        },
        notes: written.map(({ note, startTick, endTick }) => ({ id: note.id, startTick, endTick })),
      };
    });
  });
  return phrases.sort((a, b) => a.startTick - b.startTick);
}
