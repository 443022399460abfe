/*
 * Gives a sound its slow movement: each advance() sets `value` from the wave at the present phase,
 * scaled by the fade, for others to read. Delay and fade are fixed when the note begins, while the
 * speed follows the controllers.
 */
import type { Lfo as Setting, Wave } from '../../samplers/index.ts';
import type { Controls, Struck } from './controls.ts';
import { chance } from './history.ts';

const WAVES: Record<Exclude<Wave, 'random'>, (phase: number) => number> = {
  // Begins at 0 and rises, as the sine does: 1 at a phase of 0.25, -1 at 0.75.
  triangle: (phase) => 4 * Math.abs(((phase + 0.75) % 1) - 0.5) - 1,
  sine: (phase) => Math.sin(2 * Math.PI * phase),
  square: (phase) => (phase < 0.5 ? 1 : -1),
  ramp: (phase) => 2 * phase - 1,
  saw: (phase) => 1 - 2 * phase,
};

/** A slow wave that moves a sound's pitch, loudness and colour. */
export class Lfo {
  readonly setting: Setting;
  /** From -1 to 1, with its fade. */
  value = 0;
  private readonly note: Struck;
  private readonly delay: number;
  private readonly fade: number;
  private phase: number;
  private time = 0;

  constructor(setting: Setting, controls: Controls, note: Struck) {
    this.setting = setting;
    this.note = note;
    this.phase = setting.phase ?? 0;
    this.delay = Math.max(0, controls.valueOf(setting.delay, note));
    this.fade = Math.max(0, controls.valueOf(setting.fade, note));
  }

  advance(seconds: number, controls: Controls): void {
    const { setting, note } = this;
    this.time += seconds;
    if (this.time < this.delay) return;
    const { phase } = this;
    const place = phase - Math.floor(phase);
    // The whole part of the phase picks the number, so it holds for one cycle and comes out the
    // same at each playing.
    const wave =
      setting.wave === 'random' ? 2 * chance(Math.floor(phase), note.number) - 1 : WAVES[setting.wave](place);
    this.value = wave * (this.fade > 0 ? Math.min(1, (this.time - this.delay) / this.fade) : 1);
    this.phase += seconds * Math.max(0, controls.valueOf(setting.hz, note));
  }
}
