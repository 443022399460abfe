/*
 * Renders a few notes on one instrument to a WAV file and keeps that file, so the next request for
 * the same sound is answered from disk. The pack entry first becomes the source that a track would
 * have, and a hash of that source and the sound's version names the file. Only when no such file
 * exists is a phrase chosen, laid out as a two-bar song of one track, rendered, levelled and
 * saved. The size count and the clearing work on the same folder.
 */
import { createHash } from 'node:crypto';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { buildBarMap, type NoteRow, PROJECT_ROW, type Tables, type TrackRow } from '@lumivane/core/music';
import { encode, told, withRendered } from '../delivery/index.ts';
import type { Call, Context } from '../engine/index.ts';
import { measureRange, versionOfVoice } from '../singer/index.ts';
import { isSinger, PREVIEWS } from './assets.ts';
import type { Instrument, Pack } from './packs.ts';

/**
 * Eight beats at 110 bpm last about 4.4 seconds, so roughly 1.6 seconds are left for the last
 * notes to die away. The render adds no tail of its own.
 */
const SECONDS = 6;
/** Beat, length in beats, pitch. */
const TUNE = [
  [0, 1, 60],
  [1, 1, 64],
  [2, 1, 67],
  [3, 2, 72],
  [5, 3, 60],
  [5, 3, 64],
  [5, 3, 67],
] as const;
/**
 * The pitches are General MIDI drum keys: bass drum 36 on even beats, snare 38 on odd ones, and
 * closed hi-hat 42 on the beat and half a beat later. That makes three hits per beat.
 */
const BEAT = [0, 1, 2, 3, 4, 5, 6, 7].flatMap((beat) => [
  [beat, 0.5, beat % 2 ? 38 : 36] as const,
  [beat, 0.5, 42] as const,
  [beat + 0.5, 0.5, 42] as const,
]);

/** Beat, length in beats, steps from the middle of the voice. */
const SONG = [
  [0, 1, 0],
  [1, 1, 0],
  [2, 2, 2],
  [4, 1, 0],
  [5, 1, 0],
  [6, 2, 2],
] as const;
/**
 * Each character is sung on the note with the same index, so a text needs as many characters as
 * SONG has notes, here six. A language that is not listed sings "la" on each note.
 */
const WORDS: Record<string, string> = { ja: 'さくらさくら', zh: '春天来了花开' };

type Source = Pick<TrackRow, 'kind' | 'instrument' | 'vocal'>;

/** What a track is told, to play it. */
export function sourceOf({ path }: Pack, one: Instrument): Source {
  // A sound without a program carries neither number; with one, a missing bank counts as 0.
  const numbers = one.gmProgram === null ? {} : { program: one.gmProgram, bank: one.bank ?? 0 };
  if (one.path === undefined || path === null)
    return { kind: 'instrument', instrument: { engine: 'synth', ...numbers } };
  // A pack may be one file; a kit and a voice are always folders, perhaps in one of the same name.
  const isFolder = one.type === 'drums' || isSinger(one.type);
  // For a pack that is the file /lib/piano.sf2 with the entry "piano.sf2", joining would give
  // /lib/piano.sf2/piano.sf2, so the pack's own path is taken. A drum entry "kit" in the pack
  // /lib/kit does become /lib/kit/kit.
  const isWhole = one.path === '.' || (!isFolder && basename(path) === one.path);
  const file = isWhole ? path : join(path, one.path);
  if (isSinger(one.type)) return { kind: 'vocal', vocal: { voicebank: { path: file } } };
  const engine = one.type === 'drums' ? 'one_shot' : one.type;
  return { kind: 'instrument', instrument: { engine, ...numbers, asset: { path: file } } };
}

/** The octave in which most of the tune can be played. */
function octaveFor({ range }: Instrument): number {
  if (!range) return 0;
  const heard = (shift: number) =>
    TUNE.filter(([, , pitch]) => pitch + shift >= range.low && pitch + shift <= range.high).length;
  // The order of the shifts is the order of preference, since a later one wins only by reaching
  // more notes. For a range of 28 to 55, shift 0 reaches none of the seven notes, -12 reaches six
  // and -24 all seven, so -24 is taken.
  return [0, -12, 12, -24, 24, -36].reduce((best, shift) => (heard(shift) > heard(best) ? shift : best));
}

type Played = Pick<NoteRow, 'midiPitch' | 'lyric'> & { beat: number; beats: number };

/**
 * The path of a voice decides whether the phrase is sung or played. Drums are not shifted, because
 * their pitch picks the drum and not a height.
 */
async function phraseFor({ vocal }: Source, one: Instrument): Promise<Played[]> {
  const { type, family, languages } = one;
  const voice = vocal?.voicebank?.path;
  if (!voice) {
    const isKit = type === 'drums' || family === 'drums';
    const shift = isKit ? 0 : octaveFor(one);
    return (isKit ? BEAT : TUNE).map(([beat, beats, pitch]) => ({ beat, beats, midiPitch: pitch + shift }));
  }
  const lang = languages[0] ?? 'ja';
  // A voice whose range can't be measured is given 60 as its middle. With a middle of 50 the song
  // goes 50, 50, 52, 50, 50, 52.
  const { middle = 60 } = (await measureRange(voice)) ?? {};
  return SONG.map(([beat, beats, step], index) => ({
    beat,
    beats,
    midiPitch: middle + step,
    lyric: { text: WORDS[lang]?.[index] ?? 'la', lang },
  }));
}

/** A song of one track that plays a few notes. */
function songOf(source: Source, phrase: readonly Played[]): Tables {
  const timelineMap = {
    totalBars: 2,
    meterChanges: [{ bar: 1, numerator: 4, denominator: 4 }],
    tempoAutomation: [{ position: { bar: 1 }, bpm: 110 }],
  };
  // Positions are split into a bar counted from 1 and ticks within it, at 960 per beat: beat 4.5
  // becomes bar 2, tick 480. This must agree with the ppq and the 4/4 metre set in the same song.
  const notes = phrase.map(({ beat, beats, ...sung }, index) => ({
    id: `n${index}`,
    clipId: 'clip',
    bar: 1 + Math.floor(beat / 4),
    onsetTickInBar: (beat % 4) * 960,
    durationTicks: beats * 960,
    ...sung,
    velocity: 96,
  }));
  return {
    project: {
      [PROJECT_ROW]: { metadata: { title: '', ppq: 960, sampleRate: 48_000 }, timelineMap, trackOrder: ['track'] },
    },
    tracks: { track: { id: 'track', name: '', ...source } },
    strips: { master: { id: 'master', kind: 'master', faderDb: 0 }, track: { id: 'track', kind: 'track', faderDb: 0 } },
    clips: { clip: { id: 'clip', trackId: 'track', startBar: 1, endBar: 2 } },
    notes: Object.fromEntries(notes.map((note) => [note.id, note])),
    audioClips: {},
    lanes: {},
    controlPoints: {},
    fxTransitions: {},
    sections: {},
    motifs: {},
  };
}

/**
 * A folder that can't be listed, such as one that no preview has created yet, counts as 0 bytes.
 */
export async function previewsBytes({ options }: Pick<Context, 'options'>): Promise<number> {
  const folder = join(options.libraryRoot, PREVIEWS);
  const names = await readdir(folder).catch(() => []);
  const sizes = await Promise.all(names.map((name) => stat(join(folder, name)).then(({ size }) => size)));
  return sizes.reduce((sum, size) => sum + size, 0);
}

/**
 * With `force`, a folder that does not exist is no error. The next preview makes it again before
 * saving.
 */
export const clearPreviews = ({ options }: Pick<Context, 'options'>): Promise<void> =>
  rm(join(options.libraryRoot, PREVIEWS), { recursive: true, force: true });

/** A short phrase on an instrument, as a WAV file in the library's folder for previews. */
export async function previewOf(context: Context, pack: Pack, one: Instrument, call: Call) {
  const folder = join(context.options.libraryRoot, PREVIEWS);
  const source = sourceOf(pack, one);
  const file = source.instrument?.asset && (await stat(source.instrument.asset.path).catch(() => undefined));
  const voice = source.vocal?.voicebank?.path;
  // Size and modification time stand for the content of a file, so an edited file gets a new key
  // and is rendered afresh. A synth sound has no version and is told apart by its source alone.
  const version = voice ? versionOfVoice(voice) : file && [file.size, file.mtimeMs];
  const key = createHash('sha256')
    .update(JSON.stringify([source, version]))
    .digest('hex')
    .slice(0, 32);
  const path = join(folder, `${key}.wav`);
  const sampleRate = 48_000;
  const known = await stat(path).catch(() => undefined);
  if (known) return { path, cached: true, sampleRate, seconds: SECONDS };
  const tables = songOf(source, await phraseFor(source, one));
  const song = {
    folder: context.options.libraryRoot,
    tables,
    version: 1,
    bars: buildBarMap(tables.project[PROJECT_ROW].timelineMap),
  };
  return withRendered(
    context,
    song,
    call,
    () => ({
      outputs: [{ strip: 'master', tap: 'post', measure: true }],
      range: { from: 0, to: SECONDS * sampleRate, tailSeconds: 0 },
    }),
    async ({ files: [rendered], frames, loudness: [measured] }) => {
      // All about equally loud, so that they can be compared.
      const { integrated = -20, truePeak = -1 } = measured ?? {};
      // Aims at a loudness of -18 but stops where the true peak would pass -1. At loudness -30 and
      // peak -12, the choice is between 12 and 11 dB, so 11 is applied. Silence can measure as
      // minus infinity, and then the gain stays 0.
      const gainDb = Number.isFinite(integrated) ? Math.min(-18 - integrated, -1 - truePeak) : 0;
      const wav = await encode({ file: rendered, frames, sampleRate, gainDb, output: { bitDepth: 16 } }, call.signal);
      await mkdir(folder, { recursive: true });
      await context.ports.save(path, wav);
      return { path, cached: false, sampleRate, seconds: SECONDS, peak: told(truePeak + gainDb) };
    },
  );
}
