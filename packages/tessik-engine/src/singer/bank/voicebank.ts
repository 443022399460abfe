import { OWN_VOICE } from '../own/index.ts';
import type { Curves, SungPhrase } from '../phrase.ts';
import type { Reading, Syllable } from '../syllable.ts';
import type { Voice } from '../voice.ts';
import { Aliases } from './aliases.ts';
import { breathe, breathsOf, findRecording, layOut, type Sources } from './course.ts';
import { readBankFolder, versionOfVoice } from './folder.ts';
import { Recordings } from './recordings.ts';
import { singParts } from './sing.ts';

/** A voice of recorded syllables, ready to sing. */
export class Voicebank implements Voice {
  /** The semitone at which it was recorded; the middle one of several. */
  readonly centre: number;
  readonly lowest: number;
  readonly highest: number;
  private readonly sources: Sources;

  constructor(sources: Sources, pitches: readonly number[]) {
    this.sources = sources;
    const semitones = pitches.map((hz) => 69 + 12 * Math.log2(hz / 440));
    this.centre = semitones[semitones.length >> 1];
    this.lowest = semitones[0];
    this.highest = semitones.at(-1)!;
  }

  knows(syllable: Syllable): boolean {
    return this.sources.aliases.knows(syllable);
  }

  /** What is heard for a syllable that the voice has no recording of. */
  soundsLike(syllable: Syllable): string | undefined {
    return this.sources.aliases.soundsLike(syllable);
  }

  /** False where the recording is broken. */
  async hasSound(syllable: Syllable, pitch?: number): Promise<boolean> {
    const pieces = this.sources.aliases.piecesOf(syllable);
    const found = await Promise.all(pieces.map((piece) => findRecording(this.sources, piece, undefined, pitch)));
    return found.every((recording) => recording !== undefined);
  }

  async sing(phrase: SungPhrase, readings: Reading[], curves: Curves, sampleRate: number): Promise<Float32Array> {
    const words = await layOut(phrase, readings, this.sources);
    const breaths = breathsOf(phrase, readings, words);
    const recorded = await breathe(breaths, this.sources);
    const sound = singParts([...words, ...(recorded ?? [])], curves, sampleRate);
    if (recorded) return sound;
    // Few voices were recorded breathing: ours does it for them.
    const notes = { ...phrase, notes: breaths };
    const air = await OWN_VOICE.sing(
      notes,
      breaths.map(() => ({ kind: 'breath' })),
      curves,
      sampleRate,
    );
    return sound.map((value, index) => value + (air[index] ?? 0));
  }
}

/** Those that sang last, each with up to 60 MB of sound. */
const MOST_OPEN = 3;
const open = new Map<string, { version: string; voicebank: Promise<Voicebank | undefined> }>();

async function load(path: string): Promise<Voicebank | undefined> {
  const folder = await readBankFolder(path);
  if (!folder) return undefined;
  const sources = { aliases: new Aliases(folder), recordings: new Recordings(folder) };
  const pitches = sources.aliases.isReadable ? await sources.recordings.pitches() : [];
  return pitches.length > 0 ? new Voicebank(sources, pitches) : undefined;
}

/** Reads it anew when it sings again. */
export const closeVoicebank = (path: string): boolean => open.delete(path);

/** The voice in a folder. Undefined where there is none, or one whose names or sounds nobody can read. */
export function openVoicebank(path: string): Promise<Voicebank | undefined> {
  const version = versionOfVoice(path) ?? '';
  const known = open.get(path);
  const voicebank = known?.version === version ? known.voicebank : load(path);
  open.delete(path);
  open.set(path, { version, voicebank });
  voicebank.catch(() => open.delete(path));
  for (const first of open.keys()) if (open.size > MOST_OPEN) open.delete(first);
  return voicebank;
}
