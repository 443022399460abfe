/*
 * Builds the music tables that a test plays, entirely in memory: one project row, a master strip,
 * then for each track an instrument row, a strip, one clip over the whole song and its notes.
 */
import { type InstrumentSetting, PROJECT_ROW, type StripRow, type Tables } from '@lumivane/core/music';

export interface TestTrack {
  id: string;
  instrument?: InstrumentSetting;
  /** Beat, length in beats, pitch. */
  notes?: [beat: number, beats: number, pitch: number][];
  strip?: Partial<StripRow>;
}

/** The tables of a small song in 4/4. */
export function testSong({ bpm = 120, bars = 2, tracks = [] as TestTrack[], strips = [] as StripRow[] }): Tables {
  const tables: Tables = {
    project: {
      [PROJECT_ROW]: {
        metadata: { title: 'Test', ppq: 960, sampleRate: 48_000 },
        timelineMap: {
          totalBars: bars,
          meterChanges: [{ bar: 1, numerator: 4, denominator: 4 }],
          tempoAutomation: [{ position: { bar: 1 }, bpm }],
        },
        trackOrder: tracks.map(({ id }) => id),
      },
    },
    tracks: {},
    strips: { master: { id: 'master', kind: 'master', faderDb: 0 } },
    clips: {},
    notes: {},
    audioClips: {},
    lanes: {},
    controlPoints: {},
    fxTransitions: {},
    sections: {},
    motifs: {},
  };
  // These go in before the tracks, so a strip with the id `master` replaces the default one, while
  // a track's own strip overwrites any given here under the same id.
  for (const strip of strips) tables.strips[strip.id] = strip;
  for (const { id, instrument, notes = [], strip } of tracks) {
    tables.tracks[id] = { id, name: id, kind: 'instrument', ...(instrument && { instrument }) };
    tables.strips[id] = { id, kind: 'track', faderDb: 0, output: 'master', ...strip };
    tables.clips[`${id}-clip`] = { id: `${id}-clip`, trackId: id, startBar: 1, endBar: bars };
    for (const [index, [beat, beats, midiPitch]] of notes.entries()) {
      // Beats count from 0 and bars from 1: beat 5.5 falls in bar 2 at tick 1.5 * 960 = 1440. The
      // index in the id keeps equal notes apart.
      tables.notes[`${id}-${index}`] = {
        id: `${id}-${index}`,
        clipId: `${id}-clip`,
        bar: 1 + Math.floor(beat / 4),
        onsetTickInBar: (beat % 4) * 960,
        durationTicks: beats * 960,
        midiPitch,
        velocity: 100,
      };
    }
  }
  return tables;
}
