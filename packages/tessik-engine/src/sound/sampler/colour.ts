/*
 * Colours one sound in place: the region's filters one after another, then its equaliser bands.
 * tune() works out frequencies, resonance and gains from controllers, the note and the LFOs;
 * apply() runs the samples through with what was tuned last. Every part keeps a state for each
 * side, so blocks must come in order and one Colour can't serve two sounds.
 */
import type { Region, RegionFilter } from '../../samplers/index.ts';
import { StateVariable } from '../effects/index.ts';
import type { Controls, Struck } from './controls.ts';
import type { Lfo } from './lfo.ts';

/** Of a filter without resonance. */
const FLAT = Math.SQRT1_2;
const OPEN_HZ = 20_000;

/** The gentlest slope, which a state variable filter doesn't have. */
class OnePole {
  private readonly isHigh: boolean;
  private readonly sampleRate: number;
  /**
   * At 1, before the first tune(), a low-pass lets everything through and a high-pass nothing.
   */
  private share = 1;
  private readonly state = new Float64Array(2);

  constructor(isHigh: boolean, sampleRate: number) {
    this.isHigh = isHigh;
    this.sampleRate = sampleRate;
  }

  tune(hz: number): void {
    // The limit of 0.49 keeps the tangent away from half the sample rate, where it has no bound.
    // At 48000 Hz, a cutoff of 12000 gives g = 1 and a share of 0.5.
    const g = Math.tan((Math.PI * Math.min(Math.max(hz, 10), this.sampleRate * 0.49)) / this.sampleRate);
    this.share = g / (1 + g);
  }

  run(samples: Float32Array, from: number, to: number, side: 0 | 1): void {
    let state = this.state[side];
    for (let i = from; i < to; i++) {
      const change = (samples[i] - state) * this.share;
      const low = state + change;
      // The state moves by twice the change, the output by once. With a share of 0.5, two samples
      // of 1 after silence give lows of 0.5 and 1.
      state = low + change;
      samples[i] = this.isHigh ? samples[i] - low : low;
    }
    // A state that fades towards zero would end in subnormal numbers, which many processors handle
    // slowly.
    this.state[side] = Math.abs(state) < 1e-20 ? 0 : state;
  }
}

interface Stage {
  filter: RegionFilter;
  parts: (StateVariable | OnePole)[];
}

function stageOf(filter: RegionFilter, sampleRate: number): Stage {
  const { kind, poles } = filter;
  if (poles === 1 && (kind === 'lowPass' || kind === 'highPass'))
    return { filter, parts: [new OnePole(kind === 'highPass', sampleRate)] };
  // Each part has two poles, so an odd number is rounded up: three poles get two parts.
  const parts = Array.from({ length: Math.ceil(poles / 2) }, () => new StateVariable(kind, sampleRate));
  return { filter, parts };
}

/** The filters and equalisers of one sound. */
export class Colour {
  private readonly region: Region;
  private readonly note: Struck;
  private readonly stages: Stage[];
  private readonly bands: StateVariable[];

  constructor(region: Region, note: Struck, sampleRate: number) {
    this.region = region;
    this.note = note;
    this.stages = (region.filters ?? []).map((filter) => stageOf(filter, sampleRate));
    this.bands = (region.equalisers ?? []).map(() => new StateVariable('peak', sampleRate));
  }

  /** `cents` moves the first filter. */
  tune(controls: Controls, lfos: readonly Lfo[], cents: number): void {
    const { note, stages, bands, region } = this;
    for (const [index, { filter, parts }] of stages.entries()) {
      const { cutoffHz, keyTrack = 0, keyCenter = 60, velocityTrack = 0 } = filter;
      const shift =
        controls.valueOf(filter.shift, note) +
        keyTrack * (note.key - keyCenter) +
        velocityTrack * note.velocity +
        (index === 0 ? cents : 0);
      // The shift is in cents: a key 12 above the centre with a keyTrack of 100 gives 1200, which
      // doubles the cutoff.
      const hz = Math.min(cutoffHz * 2 ** (shift / 1200), OPEN_HZ);
      const quality = FLAT * 10 ** (controls.valueOf(filter.resonanceDb, note) / 20);
      // Resonance goes to the first part alone; given to each, it would add up with the number of
      // poles.
      for (const [place, part] of parts.entries()) part.tune(hz, place === 0 ? quality : FLAT);
    }
    for (const [index, band] of bands.entries()) {
      const { hz, octaves, gainDb } = region.equalisers![index];
      let moved = controls.valueOf(hz, note);
      let gain = controls.valueOf(gainDb, note);
      // LFOs move the first band and no other.
      for (const { setting, value } of index === 0 ? lfos : []) {
        moved += value * controls.valueOf(setting.equaliser?.hz, note);
        gain += value * controls.valueOf(setting.equaliser?.gainDb, note);
      }
      const width = Math.min(Math.max(controls.valueOf(octaves, note), 0.01), 4);
      // Turns a width in octaves into a quality: one octave gives about 1.41. The lower limit on
      // the width keeps this from dividing by zero.
      band.tune(moved, 1 / (2 * Math.sinh((Math.LN2 / 2) * width)), Math.min(Math.max(gain, -60), 30));
    }
  }

  apply(left: Float32Array, right: Float32Array, count: number): void {
    for (const { parts } of this.stages) for (const part of parts) this.run(part, left, right, count);
    for (const band of this.bands) this.run(band, left, right, count);
  }

  private run(part: StateVariable | OnePole, left: Float32Array, right: Float32Array, count: number): void {
    part.run(left, 0, count, 0);
    part.run(right, 0, count, 1);
  }
}
