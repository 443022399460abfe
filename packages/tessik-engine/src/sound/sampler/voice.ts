import type { Material } from '../../material/index.ts';
import type { Fade, Region } from '../../samplers/index.ts';
import { gainOf } from '../../signal/index.ts';
import { Colour } from './colour.ts';
import { between, type Controls, type Struck } from './controls.ts';
import { Envelope } from './envelope.ts';
import { chance } from './history.ts';
import { interpolate, TAPS } from './interpolation.ts';
import { Lfo } from './lfo.ts';
import { type Loop, type Pages, SampleReader } from './pages.ts';

/** What moves a sound is looked at once in so many frames, counted from its own beginning. */
const STEP = 32;
/** Four octaves above its root, and of twice the song's sample rate. */
const HIGHEST_STEP = 32;
const BEFORE = TAPS / 2 - 1;
/** How fast a sound ends that another one cuts off. */
const CHOKE_SECONDS = 0.03;

/** Shared by all sounds of a thread: nothing in them outlives one step. */
const window = [
  new Float32Array(STEP * HIGHEST_STEP + TAPS + 2),
  new Float32Array(STEP * HIGHEST_STEP + TAPS + 2),
] as const;

function faded({ by, in: rise, out: fall, straight }: Fade, controls: Controls, note: Struck): number {
  const at = by === 'key' ? note.key : by === 'velocity' ? Math.round(note.velocity * 127) : controls.at(by, note);
  const share = ([low, high]: [number, number]) => {
    if (at >= high) return 1;
    return at <= low ? 0 : (at - low) / (high - low);
  };
  const shaped = (value: number) => (straight ? value : Math.sqrt(value));
  return (rise ? shaped(share(rise)) : 1) * (fall ? shaped(at <= fall[0] ? 1 : 1 - share(fall)) : 1);
}

/** What the velocity comes to: the square of its share, when nothing else is said. */
function velocityGain({ velocityTrack = 1, velocityCurve }: Region, controls: Controls, note: Struck): number {
  const { velocity } = note;
  const track = Math.min(Math.max(controls.valueOf(velocityTrack, note), -1), 1);
  const full = velocityCurve ? between(velocityCurve, velocity * 127) : velocity * velocity;
  return track < 0 ? -track * (1 - full) : 1 - track * (1 - full);
}

/** Where in a sample a region begins and ends, in its frames. */
function placesOf(region: Region, material: Material, controls: Controls, note: Struck) {
  const { frames, sampleRate } = material;
  const scale = region.unit === 'seconds' ? sampleRate : 1;
  const place = (value: number) => Math.round(Math.min(Math.max(value * scale, 0), frames));
  const random = (region.startRandom ?? 0) * chance(note.number, 1);
  const start = Math.min(place(controls.valueOf(region.start, note) + random), Math.max(frames - 1, 0));
  const end = Math.max(start + 1, place(region.end ?? Number.MAX_SAFE_INTEGER));
  const own = region.ownLoop && material.loop;
  const wanted = own ? { start: own.start / scale, end: own.end / scale } : region.loop;
  const loop = wanted && { start: place(wanted.start), end: Math.min(place(wanted.end), end) };
  return { start, end, loop: loop && loop.end - loop.start > 1 && start < loop.end ? loop : undefined };
}

/** One sample while it sounds. */
export class Voice {
  readonly region: Region;
  readonly note: Struck;
  /** Its key is let go, but a pedal holds it. */
  isHeld = false;
  private readonly controls: Controls;
  private readonly sampleRate: number;
  private readonly reader: SampleReader;
  private readonly envelope: Envelope;
  private readonly pitchEnvelope: Envelope | undefined;
  private readonly filterEnvelope: Envelope | undefined;
  private readonly lfos: Lfo[];
  private readonly colour: Colour | undefined;
  private readonly end: number;
  /** Frames of the sample over which it fades at its end. */
  private readonly tail: number;
  private loop: Loop | undefined;
  private readonly rate: number;
  private place: number;
  private wait: number;
  /** From each side of the sample to each side of the sound, at the last step's end and at this one's. */
  private gains: Float64Array<ArrayBuffer> | undefined;
  private nextGains = new Float64Array(4);
  private readonly fixedGain: number;
  private readonly left = new Float32Array(STEP);
  private readonly right = new Float32Array(STEP);
  private used = STEP;
  private isOver = false;
  private seen = -1;
  private cents = 0;
  private gain = 0;
  private pan = 0;
  private width = 1;

  constructor(
    region: Region,
    material: Material,
    note: Struck,
    { controls, pages, sampleRate, gain = 1 }: { controls: Controls; pages: Pages; sampleRate: number; gain?: number },
  ) {
    this.region = region;
    this.note = note;
    this.controls = controls;
    this.sampleRate = sampleRate;
    this.reader = new SampleReader(material, pages);
    this.envelope = new Envelope(region.envelope, controls, note);
    this.pitchEnvelope = region.pitchEnvelope && new Envelope(region.pitchEnvelope, controls, note);
    this.filterEnvelope = region.filterEnvelope && new Envelope(region.filterEnvelope, controls, note);
    this.lfos = (region.lfos ?? []).map((lfo) => new Lfo(lfo, controls, note));
    this.colour = region.filters || region.equalisers ? new Colour(region, note, sampleRate) : undefined;
    const { start, end, loop } = placesOf(region, material, controls, note);
    this.place = start;
    this.rate = material.sampleRate / sampleRate;
    this.tail = Math.min((region.tail ?? 0) * material.sampleRate, material.frames - end);
    // A step more, since it has to be silent when the last one begins.
    this.end = this.tail > 0 ? end + this.tail + STEP * this.rate : end;
    this.loop = loop;
    this.wait = Math.round(Math.min(Math.max(controls.valueOf(region.delay, note), 0), 100) * sampleRate);
    const { randomDb = 0, keyDb } = region;
    const own = randomDb * chance(note.number, 2) + (keyDb ? keyDb.perKey * (note.key - keyDb.center) : 0);
    this.fixedGain = gain * gainOf(own) * velocityGain(region, controls, note);
  }

  get ended(): boolean {
    return this.isOver;
  }

  get released(): boolean {
    return this.envelope.isReleased;
  }

  /** How loud it is about now, to find the one that is missed the least. */
  get loudness(): number {
    return this.envelope.level * this.gain;
  }

  /** The key is let go, and no pedal holds it. */
  release(): void {
    if (!this.region.oneShot) this.fade();
  }

  /** Ends in its own time, or in so many seconds when that is sooner. */
  fade(seconds?: number): void {
    this.envelope.end(seconds);
    this.pitchEnvelope?.end();
    this.filterEnvelope?.end();
    if (this.region.loop?.untilRelease) this.loop = undefined;
  }

  /** Another sound of its group takes its place. */
  choke(): void {
    const { off = CHOKE_SECONDS } = this.region;
    this.envelope.end(off === 'release' ? undefined : off);
  }

  private follow(): void {
    const { region, controls, note } = this;
    if (this.seen >= 0) this.envelope.follow();
    this.seen = controls.version;
    const { keyCents = 100, rootKey, velocityCents = 0, randomCents = 0, bend = [200, -200] } = region;
    const wheel = controls.bend;
    this.cents =
      keyCents * (note.key - rootKey) +
      controls.valueOf(region.tune, note) +
      velocityCents * note.velocity +
      randomCents * (2 * chance(note.number, 3) - 1) +
      (wheel < 0 ? -wheel * bend[1] : wheel * bend[0]);
    let gain = this.fixedGain * gainOf(Math.min(controls.valueOf(region.gainDb, note), 60));
    for (const factor of region.amplitudes ?? []) gain *= Math.max(0, controls.valueOf(factor, note));
    for (const fade of region.fades ?? []) gain *= faded(fade, controls, note);
    this.gain = gain;
    this.pan = controls.valueOf(region.pan, note);
    this.width = Math.min(Math.max(controls.valueOf(region.width, note, 1), -1), 1);
  }

  /** The frames of the sample for each frame of the sound. */
  private advance(): number {
    const { controls, note, lfos, pitchEnvelope, filterEnvelope, region } = this;
    if (this.seen !== controls.version) this.follow();
    const seconds = STEP / this.sampleRate;
    let { cents, gain, pan } = this;
    let colour = 0;
    for (const lfo of lfos) {
      const { setting } = lfo;
      lfo.advance(seconds, controls);
      cents += lfo.value * controls.valueOf(setting.pitch, note);
      if (setting.gainDb !== undefined) gain *= gainOf(lfo.value * controls.valueOf(setting.gainDb, note));
      pan += lfo.value * controls.valueOf(setting.pan, note);
      colour += lfo.value * controls.valueOf(setting.cutoff, note);
    }
    if (pitchEnvelope) cents += pitchEnvelope.advance(seconds) * controls.valueOf(region.pitchEnvelope?.cents, note);
    if (filterEnvelope)
      colour += filterEnvelope.advance(seconds) * controls.valueOf(region.filterEnvelope?.cents, note);
    this.colour?.tune(controls, lfos, colour);

    const speed = Math.min(this.rate * 2 ** (cents / 1200), HIGHEST_STEP - 1);
    const share = this.tail > 0 ? Math.min(1, Math.max(0, (this.end - this.place - 2 * STEP * speed) / this.tail)) : 1;
    this.gains ??= this.spread(new Float64Array(4), gain * this.envelope.level, pan);
    this.spread(this.nextGains, share * gain * this.envelope.advance(seconds), pan);
    return speed;
  }

  /** Whatever its place, both sides together keep their power; in the middle each is as recorded. */
  private spread(target: Float64Array<ArrayBuffer>, level: number, pan: number): Float64Array<ArrayBuffer> {
    const angle = ((Math.min(Math.max(pan, -1), 1) + 1) * Math.PI) / 4;
    const left = level * Math.SQRT2 * Math.cos(angle);
    const right = level * Math.SQRT2 * Math.sin(angle);
    const own = (1 + this.width) / 2;
    target[0] = left * own;
    target[1] = left * (1 - own);
    target[2] = right * (1 - own);
    target[3] = right * own;
    return target;
  }

  /** Makes the next frames. */
  private step(): void {
    const { left, right, reader } = this;
    const speed = this.advance();
    const gains = this.gains!;
    const { nextGains } = this;
    const frame = Math.floor(this.place);
    const count = Math.ceil(STEP * speed) + TAPS + 1;
    reader.read(frame - BEFORE, count, this.end, this.loop, window[0], window[1]);
    const place = this.place - frame + BEFORE;
    interpolate(window, place, speed, [left, right], STEP);
    this.colour?.apply(left, right, STEP);
    for (let i = 0; i < STEP; i++) {
      const share = (i + 1) / STEP;
      const a = left[i];
      const b = right[i];
      left[i] = a * (gains[0] + (nextGains[0] - gains[0]) * share) + b * (gains[1] + (nextGains[1] - gains[1]) * share);
      right[i] =
        a * (gains[2] + (nextGains[2] - gains[2]) * share) + b * (gains[3] + (nextGains[3] - gains[3]) * share);
    }
    this.gains = nextGains;
    this.nextGains = gains;
    this.place += STEP * speed;
    const { loop } = this;
    if (loop && this.place >= loop.end) this.place = loop.start + ((this.place - loop.end) % (loop.end - loop.start));
    this.isOver = this.envelope.isOver || (!loop && this.place - TAPS >= this.end);
  }

  /** Adds to the buffers. */
  render(left: Float32Array, right: Float32Array, at: number, count: number): void {
    const waited = Math.min(this.wait, count);
    this.wait -= waited;
    for (let done = waited; done < count; ) {
      if (this.used === STEP) {
        if (this.isOver) return;
        this.step();
        this.used = 0;
      }
      const run = Math.min(STEP - this.used, count - done);
      for (let i = 0; i < run; i++) {
        left[at + done + i] += this.left[this.used + i];
        right[at + done + i] += this.right[this.used + i];
      }
      this.used += run;
      done += run;
    }
  }
}
