import { buildTimeMap, type Rows } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { songWith } from '../document/testing.ts';
import type { Session } from './session.ts';
import { audioCommands } from './takes.ts';

it('records into the middle of a clip, and leaves what stands out on both sides as it sounded', () => {
  const rate = 48_000;
  const old = { path: 'old.wav', sampleRate: rate, lengthSamples: 8 * rate, gainDb: -3 };
  const tuning = [{ startSeconds: 6, endSeconds: 7, cents: 100 }];
  const { song } = songWith([
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'voice', id: 'old', startTick: 0, ...old, tuning },
  ]);
  const { timelineMap } = song.tables.project._;
  const session: Session = {
    id: 's',
    song: 'Song',
    pid: 0,
    sampleRate: rate,
    latencyMs: 0,
    midiMode: 'overdub',
    range: [2 * rate, 4 * rate],
    passes: [{ from: 0, to: 6 * rate, round: 1, zeroMs: 0 }],
    files: [],
    instruments: [],
    notes: [],
  };
  const file = { trackId: 'voice', path: 'new.wav', channels: 1, startMs: 0 };
  song.transact(audioCommands(song, buildTimeMap(timelineMap, song.bars, rate), session, file, 6 * rate));
  const clips = Object.values(song.tables.audioClips).sort((a, b) => a.startTick - b.startTick);
  const shown = ({ source, offsetSamples, lengthSamples, gainDb, tuning: bent }: Rows['audioClips']) =>
    [source.path, offsetSamples / rate, lengthSamples / rate, gainDb, bent?.length].join(' ');
  expect(clips.map(shown)).toEqual(['old.wav 0 2 -3 1', 'new.wav 2 2  ', 'old.wav 4 4 -3 1']);
  // What lay beneath can be chosen again.
  expect(clips[1].takes?.map(({ path }) => path)).toEqual(['old.wav', 'new.wav']);
});
