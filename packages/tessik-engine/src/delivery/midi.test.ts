/*
 * Checks midiFile by writing its result to disk and reading it back with midicsv, a separate
 * program, so a mistake shared by writer and reader can't hide. The tests build a song from
 * commands, turn its file into rows of text and compare those: the tempo map as elapsed time, the
 * port, channel and program of tracks, and the values of controllers.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Command, InstrumentSetting } from '@lumivane/core/music';
import { expect, test } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { songWith } from '../document/testing.ts';
import { midiFile } from './midi.ts';

/** The records of a song's MIDI file, as another program reads them. */
function recordsOf(midicsv: string, folder: string, commands: Command[]): string[][] {
  // Asset paths are located within the test's own folder, which is how a kit of samples is found
  // there.
  const { song } = songWith(commands);
  const file = join(folder, 'song.mid');
  writeFileSync(
    file,
    midiFile(song.tables, ({ path }) => join(folder, path)),
  );
  // A row holds track, tick and record name, then the values. Text containing the separator would
  // be split too, but the tests only read records made of numbers.
  return execFileSync(midicsv, [file], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.split(', '));
}

test('notes of a MIDI file keep the song’s time over a ramp of its tempo, in any meter', (context) => {
  const midicsv = needPeer(context, 'midicsv');
  for (const [numerator, denominator] of [
    [4, 4],
    [4, 2],
    [7, 8],
  ]) {
    // The ramp runs from the start of bar 1 to the start of bar 17, so it spans sixteen whole
    // bars.
    const records = recordsOf(midicsv, folderWith({}), [
      { cmd: 'setTotalBars', totalBars: 17 },
      { cmd: 'setMeters', changes: [{ bar: 1, numerator, denominator }] },
      {
        cmd: 'setTempo',
        points: [
          { position: { bar: 1 }, bpm: 60, curve: 'linear' },
          { position: { bar: 17 }, bpm: 180 },
        ],
      },
    ]);
    // The fourth column of a Tempo record is microseconds for each quarter note.
    const tempos = records
      .filter(([, , name]) => name === 'Tempo')
      .map(([, tick, , beat]) => [Number(tick), Number(beat)]);
    // The ramp's length in ticks, at 960 for a quarter note: 61440 in 4/4, 122880 in 4/2, 53760 in
    // 7/8.
    const end = (16 * 4 * 960 * numerator) / denominator;
    // Each tempo lasts until the next one, and the last is cut off at the end of the ramp, so that
    // bar 17 adds nothing.
    const seconds = tempos.reduce((sum, [tick, beat], index) => {
      const next = Math.min(end, tempos[index + 1]?.[0] ?? end);
      return sum + ((next - tick) * beat) / 960 / 1e6;
    }, 0);
    // In 4/4 these are 64 quarter notes, which take 64 × 60 × ln 3 / 120, about 35.16 seconds.
    // Were beats taken from the denominator, the other two meters would fail.
    const beats = end / 960;
    // The integral of 1 / tempo along the ramp.
    expect(seconds).toBeCloseTo((beats * 60 * Math.log(3)) / 120, 3);
  }
});

test('each track of a MIDI file keeps its own sound, and kits of samples are drums', (context) => {
  const midicsv = needPeer(context, 'midicsv');
  const folder = folderWith({ 'kit/kick.wav': '', 'kit/snare.wav': '', 'kit/hat.wav': '' });
  // Seventeen melodic programs are two more than one port has room for beside its drum channel.
  const instruments: InstrumentSetting[] = [
    { engine: 'one_shot', asset: { path: 'kit' } },
    ...Array.from({ length: 17 }, (_, program) => ({ engine: 'synth', program }) as const),
    { engine: 'synth', program: 0, bank: 128 },
    { engine: 'synth', program: 25, bank: 128 },
  ];
  const records = recordsOf(
    midicsv,
    folder,
    instruments.map((instrument) => ({ cmd: 'addTrack', track: { kind: 'instrument', instrument } })),
  );
  const places = instruments.map((_, index) => {
    // midicsv counts tracks from 1, and the first holds tempo and meters, so instrument 0 is on
    // track 2.
    const own = records.filter(([track]) => Number(track) === index + 2);
    // A track on the first port has no port record.
    const port = own.find(([, , name]) => name === 'MIDI_port')?.[3] ?? '0';
    const [, , , channel, program] = own.find(([, , name]) => name === 'Program_c')!;
    return [port, channel, program].map(Number);
  });
  const [kit, ...others] = places;
  expect(kit).toEqual([0, 9, 0]);
  // The drum preset with program 0 shares its place with the kit of samples, which is written as
  // program 0 too. Program 25 is a second kit and needs the drum channel of another port.
  expect(others.slice(-2)).toEqual([
    [0, 9, 0],
    [1, 9, 25],
  ]);
  const melodic = others.slice(0, -2);
  expect(melodic.map(([, , program]) => program)).toEqual(melodic.map((_, index) => index));
  expect(new Set(melodic.map(([port, channel]) => `${port}/${channel}`)).size).toBe(17);
  expect(melodic.some(([, channel]) => channel === 9)).toBe(false);
});

test('where a lane says nothing, a MIDI file has the pedal up and the brightness in its middle', (context) => {
  const midicsv = needPeer(context, 'midicsv');
  // Between the two points lies a gap, where the lane has no value of its own.
  const points = [
    { tick: 0, value: 127, interp: 'gap' },
    { tick: 960, value: 127, interp: 'step' },
  ] as const;
  const records = recordsOf(midicsv, folderWith({}), [
    { cmd: 'addTrack', track: { id: 'a', kind: 'instrument' } },
    ...['cc67', 'cc74'].map(
      (controller): Command => ({
        cmd: 'addPoints',
        target: { kind: 'controller', trackId: 'a', controller },
        points: [...points],
      }),
    ),
  ]);
  const valuesOf = (number: string) =>
    records.flatMap(([, , name, , cc, value]) => (name === 'Control_c' && cc === number ? Number(value) : []));
  // The lane's value at the start, the controller's default once the gap begins, then the lane's
  // again at tick 960. Repeated values are not written, hence three for each controller.
  expect([valuesOf('67'), valuesOf('74')]).toEqual([
    [127, 0, 127],
    [127, 64, 127],
  ]);
});
