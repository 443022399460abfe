// Plays SFZ instruments note by note, and compares what sounds with what should.
//   npm run bench -- sfz-instruments.ts FOLDER SOUNDS [WORD]     only instruments with WORD in their path
// FOLDER/expected.tsv names instrument, key, velocity, pitch, level in dB, and the samples that should sound, each with its
// gain. FOLDER/samples/PACK.tsv names each sample's file, and further on its pitch. SOUNDS holds the packs, with their samples.
// With SFZ_NOTES=1 it tells of each note.
import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { promisify } from 'node:util';
import type { Command } from '@lumivane/core/music';
import { decodeWhole } from '../packages/tessik-engine/src/material/index.ts';
import { type Patch, patchOf, type RegionFilter } from '../packages/tessik-engine/src/samplers/index.ts';
import { findRoot } from '../packages/tessik-engine/src/signal/index.ts';
import { startMusicEngine } from '../tests/harness/music-engine.ts';
import { peakMemory } from './measuring.ts';

const RATE = 48_000;
/** A note every so many seconds, held for as long. */
const APART = 5;
const HELD = 3;
/** Where its level and pitch are measured, after what a filter makes of the first moment. */
const MEASURED = [0.05, 0.4] as const;

/** A chorus of several samples is heard somewhere between them. */
const MOST_CENTS = 15;
const MOST_DB = 1;

interface Expected {
  key: number;
  velocity: number;
  pitch: number;
  level: number;
  /** Relative to the instrument. */
  samples: string[];
}

interface Heard {
  note: Expected;
  level: number;
  cents: number;
  isCut: boolean;
}

interface Row {
  silent: number;
  cents: number;
  /** Between soft and loud, against what is written. */
  dynamics: number;
  /** Of the whole instrument. */
  level: number;
  cut: number;
  seconds: number;
  megabytes: number;
}

const linesOf = (path: string) =>
  readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .slice(1)
    .map((line) => line.split('\t'));

function expectedIn(folder: string): Map<string, Expected[]> {
  const notes = linesOf(join(folder, 'expected.tsv')).map(([instrument, key, velocity, pitch, level, samples]) => ({
    instrument,
    key: Number(key),
    velocity: Number(velocity),
    pitch: Number(pitch),
    level: Number(level),
    samples: samples.split('; ').map((one) => one.replace(/ -?[\d.]+$/, '')),
  }));
  return Map.groupBy(notes, ({ instrument }) => instrument);
}

const levelOf = (samples: Float32Array) =>
  10 * Math.log10(samples.reduce((sum, value) => sum + value * value, 1e-15) / Math.max(samples.length, 1));

/** Some instruments play their samples an octave higher than their keys. */
const withinOctave = (cents: number) => cents - 1200 * Math.round(cents / 1200);

/** Each note on a track of its own, so that each is the first one of a fresh instrument. */
async function play(path: string, notes: Expected[]): Promise<Float32Array> {
  const { call, edit, folder, stop } = await startMusicEngine();
  try {
    const instrument = { engine: 'sfz', asset: { path } } as const;
    const commands = notes.flatMap(({ key, velocity }, index): Command[] => {
      const id = `t${index}`;
      const barNumber = 1 + index * APART;
      const note = { onsetTickInBar: 0, durationTicks: HELD * 960, midiPitch: key, velocity };
      const clip = { trackId: id, startBar: barNumber, endBar: barNumber + APART - 1 };
      return [
        { cmd: 'addTrack', track: { id, kind: 'instrument', name: id, instrument } },
        { cmd: 'writeBarClip', ...clip, bars: [{ barNumber, notes: [note] }] },
      ];
    });
    await edit(
      { cmd: 'removeTrack', trackId: 'flute' },
      { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 60 }] },
      { cmd: 'setMeters', changes: [{ bar: 1, numerator: 1, denominator: 4 }] },
      { cmd: 'setTotalBars', totalBars: notes.length * APART },
      ...commands,
    );
    const options = { bitDepth: '32f' };
    const written = await call<{ path: string }>('export.mix', { path: join(folder, 'all.wav'), options });
    return new Float32Array(Uint8Array.from((await readFile(written.path)).subarray(58)).buffer);
  } finally {
    await stop();
  }
}

/** What a filter leaves of a tone, in dB, by the textbook. */
function filteredDb({ kind, poles, cutoffHz, shift, ...filter }: RegionFilter, patch: Patch, note: Expected): number {
  const velocity = note.velocity / 127;
  const by = typeof shift === 'object' ? shift.by : [];
  const moved = by.reduce((sum, { cc, depth, curve }) => {
    const at = cc === 131 ? velocity : (patch.controllers[cc] ?? 0);
    const own = patch.curves?.[curve ?? -1]?.findLast(([place]) => place <= at)?.[1];
    return sum + depth * (own ?? (curve === 2 ? 1 - at : at));
  }, 0);
  const tracked =
    (filter.keyTrack ?? 0) * (note.key - (filter.keyCenter ?? 60)) + (filter.velocityTrack ?? 0) * velocity;
  const cutoff = Math.min(cutoffHz * 2 ** ((moved + tracked) / 1200), 20_000);
  const ratio = (440 * 2 ** ((note.pitch - 69) / 12)) / cutoff;
  return -10 * Math.log10(1 + (kind === 'highPass' ? 1 / ratio : ratio) ** (2 * poles));
}

/** The loudest of a note's samples, and what its filters take from it. */
function filtersOf(place: string, patch: Patch, note: Expected): number {
  const [path] = note.samples.map((sample) => join(place, sample));
  const region = patch.regions.find(
    ({ lowKey, highKey, lowVelocity = 0, highVelocity = 127, ...one }) =>
      one.path === path &&
      note.key >= lowKey &&
      note.key <= highKey &&
      note.velocity >= lowVelocity &&
      note.velocity <= highVelocity,
  );
  return (region?.filters ?? []).reduce((sum, filter) => sum + filteredDb(filter, patch, note), 0);
}

async function measure(folder: string, sounds: string, instrument: string): Promise<Row> {
  const notes = expectedIn(folder).get(instrument)!;
  const path = join(sounds, instrument);
  const start = performance.now();
  const stereo = await play(path, notes);
  const seconds = (performance.now() - start) / 1000;
  const megabytes = peakMemory();

  const [pack] = instrument.split('/');
  const pitches = new Map(linesOf(join(folder, 'samples', `${pack}.tsv`)).map((cells) => [cells[0], Number(cells[7])]));
  const patch = patchOf({ engine: 'sfz', asset: { path } }, (asset) => asset.path)!;
  const heard: Heard[] = [];
  for (const [index, note] of notes.entries()) {
    const from = Math.round(index * APART * RATE) * 2;
    const part = (begin: number, end: number) =>
      stereo.subarray(from + Math.round(begin * RATE) * 2, from + Math.round(end * RATE) * 2);
    const all = part(...MEASURED);
    const mono = Float32Array.from({ length: all.length / 2 }, (_, frame) => all[frame * 2] + all[frame * 2 + 1]);
    const files = note.samples.map((sample) => join(dirname(path), sample));
    const decoded = await Promise.all(files.map(decodeWhole));
    const lasts = decoded.some(
      ({ channelData, sampleRate, loop }) => loop || channelData[0].length > HELD * sampleRate,
    );
    // The expected pitch takes a sample for as high as its key, but none is quite in tune.
    const offs = decoded.flatMap(({ channelData: [samples], sampleRate }, at) => {
      const pitch = pitches.get(relative(join(sounds, pack), files[at]))!;
      const root = findRoot(samples, sampleRate);
      return root === undefined ? [] : withinOctave(root - Math.round(pitch) * 100);
    });
    const off = offs.reduce((sum, one) => sum + one, 0) / offs.length;
    const level = levelOf(all);
    heard.push({
      note: { ...note, level: note.level + filtersOf(dirname(path), patch, note) },
      level,
      cents: withinOctave((findRoot(mono, RATE) ?? Number.NaN) - note.pitch * 100 - off),
      isCut: lasts && levelOf(part(HELD - 0.3, HELD - 0.1)) < level - 50,
    });
  }
  const sounding = heard.filter(({ level }) => level > -110);
  const offsets = sounding.map(({ level, note }) => level - note.level).sort((a, b) => a - b);
  const differences = heard.flatMap((soft) => {
    const loud = heard.find(({ note }) => note.key === soft.note.key && note.velocity > soft.note.velocity);
    return loud ? loud.level - soft.level - (loud.note.level - soft.note.level) : [];
  });
  if (process.env.SFZ_NOTES)
    for (const { note, level, cents, isCut } of heard)
      console.error(
        note.key,
        note.velocity,
        level.toFixed(1),
        note.level.toFixed(1),
        cents.toFixed(0),
        isCut,
        note.samples,
      );
  const worst = (values: number[]) => values.reduce((most, one) => (Math.abs(one) <= Math.abs(most) ? most : one), 0);
  return {
    silent: heard.length - sounding.length,
    cents: worst(sounding.map(({ cents }) => cents)),
    dynamics: worst(differences),
    level: offsets[offsets.length >> 1] ?? Number.NaN,
    cut: heard.filter(({ isCut }) => isCut).length,
    seconds,
    megabytes,
  };
}

const isRight = ({ silent, cents, dynamics, cut }: Row) =>
  silent === 0 && Math.abs(cents) < MOST_CENTS && Math.abs(dynamics) < MOST_DB && cut === 0;

async function table(folder: string, sounds: string, word: string): Promise<void> {
  const run = promisify(execFile);
  const instruments = [...expectedIn(folder).keys()].filter((path) => path.includes(word));
  let right = 0;
  console.log('\tsilent\tcents\tdynamics\tlevel\tcut\ts\tMB');
  for (const instrument of instruments) {
    // In a process of its own, for its memory.
    const { stdout, stderr } = await run(process.execPath, [import.meta.filename, folder, sounds, word, instrument]);
    process.stderr.write(stderr);
    const row = JSON.parse(stdout) as Row;
    const { silent, cents, dynamics, level, cut, seconds, megabytes } = row;
    const numbers = [
      cents.toFixed(),
      dynamics.toFixed(1),
      level.toFixed(1),
      cut,
      seconds.toFixed(1),
      megabytes.toFixed(),
    ];
    if (isRight(row)) right++;
    console.log([isRight(row) ? 'right' : 'WRONG', silent, ...numbers, instrument].join('\t'));
  }
  console.log(`${right} of ${instruments.length} play as written`);
  process.exitCode = right === instruments.length ? 0 : 1;
}

const [folder, sounds, word = '', instrument] = process.argv.slice(2);
if (instrument) console.log(JSON.stringify(await measure(folder, sounds, instrument)));
else await table(folder, sounds, word);
