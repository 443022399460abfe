import type { LoopFacts } from '@lumivane/core/music';
import { chromaOf, findOnsets, findTempo, keyOf, sumOf } from '../../signal/index.ts';
import type { Sound } from './read.ts';
import { monoOf } from './read.ts';

/** Longer material is a take or a song, and keeps its speed. */
const MOST_BARS = 32;
const SHORTEST_LOOP_SECONDS = 0.9;
/** How far a cut may miss the beat, in beats. */
const SLACK = 0.06;
const BEATS = [2, 3, 4, 6, 8, 12, 16, 24, 32, 48, 64, 96, 128];

/** What a file's name says of its tempo, as makers of loops write it. */
function tempoInName(name: string): number | undefined {
  const [, before, after] = /(?<![\d.])(\d{2,3}(?:\.\d+)?)[ _-]?bpm|bpm[ _-]?(\d{2,3})(?!\d)/i.exec(name) ?? [];
  const bpm = Number(before ?? after);
  return bpm >= 40 && bpm <= 250 ? bpm : undefined;
}

/** Quick to fade and without lasting tones: drums. */
function isPercussive(mono: Float32Array, sampleRate: number, keyConfidence: number): boolean {
  const step = Math.round(sampleRate / 100);
  const levels: number[] = [];
  for (let start = 0; start + step <= mono.length; start += step) {
    let power = 0;
    for (let i = start; i < start + step; i++) power += mono[i] * mono[i];
    levels.push(Math.sqrt(power / step));
  }
  levels.sort((a, b) => a - b);
  const middle = levels[levels.length >> 1] ?? 0;
  const loud = levels[Math.floor(levels.length * 0.97)] ?? 0;
  return middle < loud * 0.25 && keyConfidence < 0.35;
}

/** What a piece of sound is good for: whether it goes round, how fast, in which key. */
export function factsOf(sound: Sound, name: string): LoopFacts {
  const { sampleRate, seconds } = sound;
  const mono = monoOf(sound.channels);
  const key = keyOf(sumOf(chromaOf(mono, sampleRate).steps));
  const percussive = isPercussive(mono, sampleRate, key?.confidence ?? 0);
  const keyed = !percussive && key && key.confidence >= 0.15 ? { key: key.name } : {};
  const told = tempoInName(name);
  const plain = { seconds, percussive, ...keyed, tempoCandidates: [] };
  if (seconds < SHORTEST_LOOP_SECONDS) return { ...plain, kind: 'oneshot' };
  const onsets = findOnsets(mono, sampleRate);
  if (onsets.length < 2 && told === undefined) return { ...plain, kind: seconds < 6 ? 'oneshot' : 'sound' };

  const heard = findTempo(mono, sampleRate);
  const candidates = (heard?.candidates ?? []).filter(({ confidence }) => confidence >= 0.1);
  /** A loop is cut on the beat: then its length tells the tempo exactly. */
  const fitting = (bpm: number): number | undefined => {
    const beats = (seconds * bpm) / 60;
    const whole = BEATS.find((one) => Math.abs(one - beats) <= SLACK + beats * 0.002);
    return whole && (60 * whole) / seconds;
  };
  const clear = heard && heard.confidence >= 0.3 ? [heard.bpm, heard.bpm * 2, heard.bpm / 2] : [];
  const exact =
    told === undefined
      ? clear
          .filter((bpm) => bpm >= 60 && bpm <= 200)
          .map(fitting)
          .find(Boolean)
      : told;
  const tempoCandidates = [
    ...(exact ? [{ bpm: Math.round(exact * 100) / 100, confidence: 1 }] : []),
    ...candidates.filter(({ bpm }) => !exact || Math.abs(bpm - exact) > 0.5),
  ];
  const bars = exact && (seconds * exact) / 240;
  if (!exact || !bars || bars > MOST_BARS) return { ...plain, tempoCandidates, kind: 'sound' };
  return { ...plain, tempoCandidates, kind: 'loop', bpm: tempoCandidates[0].bpm, bars: Math.round(bars * 100) / 100 };
}
