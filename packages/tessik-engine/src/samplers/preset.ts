/*
 * Builds a preset for the synthesiser from zones whose material is already at hand. Each channel
 * of a zone becomes an instrument zone of its own, with a sample that reads its audio on demand
 * and with generators translated from seconds, levels and hertz into SoundFont units. Gain is
 * worked into the audio itself, while pan, envelope, loop mode and filter go through the
 * generators.
 */
import {
  BasicInstrument,
  BasicPreset,
  BasicSample,
  BasicSoundBank,
  GeneratorTypes,
  SampleTypes,
} from 'spessasynth_core';
import { MaterialReader } from '../material/index.ts';
import { gainOf } from '../signal/index.ts';
import type { Sampled, Zone } from './zones.ts';

/** One channel of a zone's sample, read when its first note sounds. */
class LazySample extends BasicSample {
  private readonly zone: Zone;
  private readonly channel: 0 | 1;

  constructor(zone: Zone, channel: 0 | 1) {
    const { material, rootKey, tune = 0, loop, start, end } = zone;
    // The sample begins at the zone's `start`, so loop points are counted from there and kept
    // inside. With a zone from 1000 to 5000, a loop from 2000 to 6000 becomes 1000 to 4000;
    // without a loop the points are 0 and 4000.
    const inside = (frame: number) => Math.min(Math.max(frame - start, 0), end - start);
    super(
      'sample',
      material.sampleRate,
      rootKey,
      tune,
      SampleTypes.monoSample,
      inside(loop?.start ?? start),
      inside(loop?.end ?? end),
    );
    this.zone = zone;
    this.channel = channel;
  }

  override getAudioData(): Float32Array {
    // What is kept already has its gain, so later calls must not scale it again.
    if (this.audioData) return this.audioData;
    const { material, start, end, gainDb = 0 } = this.zone;
    // The reader fills both sides at once; only the one of this channel is kept.
    const sides = [new Float32Array(end - start), new Float32Array(end - start)];
    try {
      const reader = new MaterialReader(material, Math.min(end - start, 65_536));
      reader.read(start, sides[0], sides[1], 0, end - start);
      reader.close();
    } catch {
      // The cache was emptied: silent until the song is planned anew.
    }
    const gain = gainOf(gainDb);
    this.audioData = sides[this.channel].map((value) => value * gain);
    return this.audioData;
  }
}

/**
 * One second is 0, half a second -1200, two seconds 1200. Zero seconds would be minus infinity and
 * becomes -12,000; the upper limit of 8000 still has room for 100 seconds, at 7973.
 */
const timecents = (seconds: number) => Math.round(Math.min(8000, Math.max(-12_000, 1200 * Math.log2(seconds))));
/** So slow that nothing is heard of the release before the sample ends. */
const RINGS_ON_SECONDS = 100;
/**
 * Both the standard and the least: a release of 0 also becomes 10 ms.
 */
const SHORTEST_RELEASE = 0.01;

function generatorsOf(zone: Zone, pan: number): [type: number, value: number][] {
  const { attack, hold, decay, sustain, release = SHORTEST_RELEASE, oneShot, loop, choke, cutoffHz } = zone;
  // Mode 1 loops throughout, mode 3 until the key is let go and then plays on to the end. A loop
  // of one frame or less counts as none.
  const looping = loop && loop.end - loop.start > 1 ? (loop.untilRelease ? 3 : 1) : 0;
  const released = oneShot ? RINGS_ON_SECONDS : Math.max(release, SHORTEST_RELEASE);
  // An attack, hold or decay of 0 is left out like an absent one, but a sustain of 0 has a
  // meaning: it is raised to 1e-5 and gives 1000, which is 100 dB down, where 0.5 gives 60. The
  // filter counts cents from 8.176 Hz, so 1000 Hz is 8321.
  const found: [number, number | undefined][] = [
    [GeneratorTypes.pan, Math.round(Math.min(Math.max(pan, -1), 1) * 500)],
    [GeneratorTypes.sampleModes, looping],
    [GeneratorTypes.releaseVolEnv, timecents(released)],
    [GeneratorTypes.attackVolEnv, attack ? timecents(attack) : undefined],
    [GeneratorTypes.holdVolEnv, hold ? timecents(hold) : undefined],
    [GeneratorTypes.decayVolEnv, decay ? timecents(decay) : undefined],
    // In tenths of a decibel below the full level.
    [
      GeneratorTypes.sustainVolEnv,
      sustain === undefined ? undefined : Math.round(-200 * Math.log10(Math.max(sustain, 1e-5))),
    ],
    [GeneratorTypes.exclusiveClass, choke],
    [GeneratorTypes.scaleTuning, zone.fixedPitch ? 0 : undefined],
    [GeneratorTypes.initialFilterFc, cutoffHz && Math.round(1200 * Math.log2(cutoffHz / 8.176))],
    [GeneratorTypes.initialFilterQ, cutoffHz && Math.round(10 * (zone.resonanceDb ?? 0))],
  ];
  // Generators left out here keep the synthesiser's own defaults.
  return found.filter((entry): entry is [number, number] => entry[1] !== undefined);
}

/** The instrument as a sound of the synthesiser. */
export function presetOf({ zones }: Sampled): BasicPreset {
  const bank = new BasicSoundBank();
  const instrument = new BasicInstrument();
  for (const zone of zones) {
    const sides = zone.material.channels === 2 ? ([0, 1] as const) : ([0] as const);
    for (const side of sides) {
      const made = instrument.createZone(new LazySample(zone, side));
      made.keyRange = { min: zone.lowKey, max: zone.highKey };
      made.velRange = { min: zone.lowVelocity ?? 0, max: zone.highVelocity ?? 127 };
      // Stereo sides lie at -1 and 1, mono at 0, and the zone's pan is added: at 0.5 the sides
      // come to -0.5 and 1.5, which are limited and scaled to -250 and 500.
      const width = sides.length === 2 ? side * 2 - 1 : 0;
      for (const [type, value] of generatorsOf(zone, width + (zone.pan ?? 0)))
        made.setGenerator(type as (typeof GeneratorTypes)['pan'], value);
    }
  }
  const preset = new BasicPreset(bank);
  preset.createZone(instrument);
  // `every` is true for an empty list, so an instrument without zones needs the check of its
  // length not to count as drums.
  preset.isGMGSDrum = zones.length > 0 && zones.every(({ oneShot }) => oneShot);
  return preset;
}
