import { gainOf } from '../../signal/index.ts';
import { BREATHY_VOICE, GROWL, hzOf, loudnessOf, randomSource, scaleOf, TENSE } from '../expression.ts';
import { type Curves, HOP, LEAD } from '../phrase.ts';
import type { Sing } from '../voice.ts';
import { type Frame, framesOfPhrase } from './frames.ts';
import { BandPass, balanceOf, Mouth } from './resonators.ts';

/** Of the sinc that stands for one pulse. */
const PULSE_WIDTH = 16;
const FLUTTER_HZ = [12.7, 7.1, 4.7];
const FLUTTER = 0.02;
/** Above this the vocal folds lose their force. */
const TILT_HZ = 200;
/** How much weaker what tension makes bright is in a voice at ease. */
const EASE_DB = -5;
const LEVELS = { pulse: 3, noise: 0.05, breath: 4, resonators: 0.56, hiss: 0.4 };
/** Air that goes with the voice: as it is, when breathy, and in a whisper. */
const AIR = { least: 0.05, breathy: 7, whisper: 9 };

/** What leaves the lips has lost its lowest part. */
const LIPS_HZ = 230;
const RUMBLE_HZ = 40;

/** So often the mouth moves on. */
const MOVE_FRAMES = 16;

/** Adds a pulse at its exact place: whole samples would be off by some cents. */
function addPulse(target: Float32Array, place: number, level: number): void {
  const first = Math.floor(place) - PULSE_WIDTH / 2 + 1;
  for (let i = Math.max(0, first); i < Math.min(target.length, first + PULSE_WIDTH); i++) {
    const x = i - place;
    const sinc = Math.abs(x) < 1e-6 ? 1 : Math.sin(Math.PI * x) / (Math.PI * x);
    target[i] += level * sinc * (0.5 + 0.5 * Math.cos((2 * Math.PI * x) / PULSE_WIDTH));
  }
}

/** No voice stands quite still: in semitones, and never more than anybody would call out of tune. */
const flutterAt = (seconds: number) =>
  FLUTTER_HZ.reduce((sum, hz) => sum + FLUTTER * Math.sin(2 * Math.PI * hz * seconds), 0);

/** What the vocal folds do, with equal power at each pitch. */
function pulsesOf({ pitch }: Curves, growlAt: (hop: number) => number, length: number, sampleRate: number) {
  const pulses = new Float32Array(length);
  let odd = false;
  for (let place = 0; place < length; odd = !odd) {
    const at = place / sampleRate / HOP;
    const hop = Math.min(Math.floor(at), pitch.length - 2);
    const written = pitch[hop] + (pitch[hop + 1] - pitch[hop]) * Math.min(at - hop, 1);
    const period = sampleRate / hzOf(written + flutterAt(at * HOP));
    const growl = odd ? growlAt(hop) : 0;
    addPulse(pulses, place + growl * GROWL.late * period, Math.sqrt(period) * (1 - growl * (1 - GROWL.level)));
    place += period;
  }
  return pulses;
}

/** The mouth at each moment, between its frames. */
class Movement {
  private readonly frames: readonly Frame[];
  private at = 0;

  constructor(frames: readonly Frame[]) {
    this.frames = frames;
  }

  /** Moments have to come in order. */
  when(seconds: number): Frame {
    const { frames } = this;
    while (this.at + 1 < frames.length && frames[this.at + 1].at <= seconds) this.at++;
    const a = frames[this.at];
    const b = frames[this.at + 1] ?? a;
    const share = b.at > a.at ? Math.min(Math.max((seconds - a.at) / (b.at - a.at), 0), 1) : 0;
    const between = (from: number, to: number) => from + (to - from) * share;
    const three = ({ 0: x, 1: y, 2: z }: Frame['formants'], to: Frame['formants']) =>
      [between(x, to[0]), between(y, to[1]), between(z, to[2])] as const;
    // A hiss that begins or ends keeps its colour.
    const hissing = a.hiss > 0 && b.hiss > 0 ? { ...a, hissHz: between(a.hissHz, b.hissHz) } : a.hiss > 0 ? a : b;
    return {
      at: seconds,
      formants: three(a.formants, b.formants),
      widths: three(a.widths, b.widths),
      voice: between(a.voice, b.voice),
      breath: between(a.breath, b.breath),
      hiss: between(a.hiss, b.hiss),
      hissHz: hissing.hissHz,
      hissWidth: hissing.hissWidth,
      whisper: between(a.whisper, b.whisper),
      growl: between(a.growl, b.growl),
    };
  }
}

/** How much of the voice is left, and how much air goes with it. */
function voicingOf(frame: Frame, breathiness: number, voicing: number) {
  const airy = Math.max(frame.whisper, -voicing, 0);
  const breathy = Math.max(breathiness, 0);
  const air = AIR.least + (AIR.breathy - AIR.least) * breathy * (1 - airy) + (AIR.whisper - AIR.least) * airy;
  return { folds: (1 - airy) * (1 - (1 - BREATHY_VOICE) * breathy), air };
}

/** The voice that needs no recording: pulses and noise through the resonances of a mouth. */
export const singOwn: Sing = (phrase, readings, curves, sampleRate) => {
  const hops = curves.pitch.length;
  const length = Math.ceil((hops - 1) * HOP * sampleRate);
  const frames = framesOfPhrase(phrase, readings);
  if (frames.length === 0) return new Float32Array(length);
  const growls = new Movement(frames);
  const hasGrowl = frames.some(({ growl }) => growl > 0);
  const growlAt = (hop: number) => (hasGrowl ? growls.when(hop * HOP - LEAD).growl : 0);
  const sound = pulsesOf(curves, growlAt, length, sampleRate);
  const random = randomSource();
  const movement = new Movement(frames);
  const mouth = new Mouth(sampleRate);
  const band = new BandPass(sampleRate);
  let tilted = 0;
  let softened = 0;
  let before = 0;
  let low = 0;
  const lowPass = (hz: number) => 1 - Math.exp((-2 * Math.PI * hz) / sampleRate);
  const tilt = lowPass(TILT_HZ);
  const soften = lowPass(TENSE.fromHz);
  const rumble = lowPass(RUMBLE_HZ);
  const lips = 1 - lowPass(LIPS_HZ);
  let voice = 0;
  let breath = 0;
  let hiss = 0;
  for (let hop = 0, from = 0; from < length; hop++) {
    const to = Math.min(length, Math.round((hop + 1) * HOP * sampleRate));
    const frame = movement.when((hop + 1) * HOP - LEAD);
    const at = Math.min(hop + 1, hops - 1);
    const loudness = loudnessOf(curves.loudness[at]);
    const { folds, air } = voicingOf(frame, curves.breathiness[at], curves.voicing[at]);
    const pitch = hzOf(curves.pitch[at]);
    const scale = scaleOf(curves.gender[at]);
    mouth.shape(frame, pitch, scale, Math.ceil((to - from) / MOVE_FRAMES));
    if (frame.hiss > 0) band.tune(frame.hissHz, frame.hissWidth);
    const nextVoice = LEVELS.pulse * frame.voice * folds * loudness * balanceOf(frame, pitch, scale);
    const nextBreath = LEVELS.noise * (LEVELS.breath * frame.breath + frame.voice * air) * loudness;
    const nextHiss = frame.hiss * loudness;
    const sharpness = gainOf(EASE_DB + TENSE.db * curves.tension[at]);
    const steps = to - from;
    const voiceStep = (nextVoice - voice) / steps;
    const breathStep = (nextBreath - breath) / steps;
    const hissStep = (nextHiss - hiss) / steps;
    for (let i = from; i < to; i++) {
      if ((i - from) % MOVE_FRAMES === 0) mouth.move();
      voice += voiceStep;
      breath += breathStep;
      hiss += hissStep;
      tilted += tilt * (sound[i] - tilted);
      softened += soften * (tilted - softened);
      const air = random() + random();
      const folds = softened + sharpness * (tilted - softened);
      const spoken = mouth.pass(folds * voice + air * breath);
      const radiated = spoken - lips * before;
      before = spoken;
      const out = LEVELS.resonators * radiated + (hiss > 0 ? LEVELS.hiss * hiss * band.pass(air) : 0);
      low += rumble * (out - low);
      sound[i] = out - low;
    }
    voice = nextVoice;
    breath = nextBreath;
    hiss = nextHiss;
    from = to;
  }
  return sound;
};
