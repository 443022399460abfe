import { type BasicPreset, type BasicSoundBank, type MIDIController, SpessaSynthProcessor } from 'spessasynth_core';
import { BLOCK } from '../effects/index.ts';
import { controllerOf } from '../instruments/index.ts';

/** More than any hand or score asks of one instrument, with its long releases. */
const VOICES = 128;

/**
 * It moves its envelopes once for each piece that it renders. Short pieces after a note's start keep its attack the same,
 * wherever in a block it falls.
 */
const ATTACK_FRAMES = 128;
const ATTACK_PIECE = 16;

/** Plays a sound of a bank. Notes begin and end at the exact sample, whatever other tracks do. */
export class Synthesiser {
  private readonly synth: SpessaSynthProcessor;
  private readonly outputs: Float32Array[][] = [[]];
  private readonly effects = new Float32Array(BLOCK);
  private readonly sent = new Map<string, number>();
  private preset: BasicPreset | undefined;
  private keys: number[] = [];
  private attack = 0;
  private sounding = false;

  constructor(sampleRate: number) {
    this.synth = new SpessaSynthProcessor(sampleRate, {
      maxBufferSize: BLOCK,
      effectsEnabled: false,
      eventsEnabled: false,
    });
    this.synth.setSystemParameter('voiceCap', VOICES);
    this.synth.setSystemParameter('gain', 2);
  }

  get drums(): boolean {
    return this.preset?.isDrum ?? false;
  }

  play(preset: BasicPreset | undefined): void {
    if (preset === this.preset) return;
    this.preset = preset;
    this.leave(new Set());
    this.sent.clear();
    // A bank of one preset: whatever the synthesiser then looks for, it finds this one.
    if (preset) this.synth.soundBankManager.addSoundBank({ presets: [preset] } as BasicSoundBank, 'track');
  }

  noteOn(pitch: number, velocity: number): void {
    this.synth.noteOn(0, pitch, velocity);
    this.keys.push(pitch);
    this.attack = ATTACK_FRAMES;
    this.sounding = true;
  }

  noteOff(pitch: number): void {
    this.synth.noteOff(0, pitch);
    const index = this.keys.indexOf(pitch);
    if (index >= 0) this.keys.splice(index, 1);
  }

  leave(held: ReadonlySet<number>): void {
    for (const key of this.keys.filter((one) => !held.has(one))) this.noteOff(key);
    // A pedal would hold the others for ever.
    if (held.size === 0) this.synth.stopAllChannels(false);
  }

  /** Only a change costs anything. */
  control(key: string, value: number | undefined): void {
    const known = controllerOf(key);
    if (!known) return;
    const rounded = Math.round(value ?? known.default);
    if (this.sent.get(key) === rounded) return;
    this.sent.set(key, rounded);
    const inside = Math.min(Math.max(rounded, known.min), known.max);
    if (key === 'pitch_bend') this.synth.pitchWheel(0, inside + 8192);
    else if (known.number === undefined) this.synth.channelPressure(0, inside);
    else this.synth.controllerChange(0, known.number as MIDIController, inside);
  }

  render(left: Float32Array, right: Float32Array, at: number, count: number): boolean {
    if (!this.sounding || count <= 0) return false;
    this.outputs[0][0] = left;
    this.outputs[0][1] = right;
    for (let done = 0; done < count; ) {
      const run = Math.min(this.attack > 0 ? ATTACK_PIECE : count, count - done);
      this.synth.processSplit(this.outputs, this.effects, this.effects, at + done, run);
      this.attack -= run;
      done += run;
    }
    this.sounding = this.synth.voiceCount > 0;
    return true;
  }
}
