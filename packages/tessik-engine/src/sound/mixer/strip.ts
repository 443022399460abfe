import { MASTER, type StripPreview, valueAtTick } from '@lumivane/core/music';
import { gainOf } from '../../signal/index.ts';
import { BLOCK, glide } from '../effects/index.ts';
import type { InsertPlan, Lane, SendPlan, StripPlan } from '../plan/index.ts';
import { InsertSlot, keyOf } from './insert-slot.ts';
import { Meter } from './meter.ts';

export type Tap = 'input' | 'pre' | 'post';

/** Equal power, and unchanged in the middle. */
const panLeft = (pan: number) => Math.SQRT2 * Math.cos(((Math.min(Math.max(pan, -1), 1) + 1) * Math.PI) / 4);
const panRight = (pan: number) => Math.SQRT2 * Math.sin(((Math.min(Math.max(pan, -1), 1) + 1) * Math.PI) / 4);

/** Softer than this nothing can click. */
const QUIET = 1e-6;

const isQuiet = (samples: Float32Array) => samples.every((sample) => Math.abs(sample) < QUIET);

/** A stereo level that glides: no fader, pan or mute is heard to click. */
class Level {
  private left = 0;
  private right = 0;
  private leftStep = 0;
  private rightStep = 0;
  private started = false;

  aim(gain: number, pan: number, atOnce: boolean): void {
    const left = gain * panLeft(pan);
    const right = gain * panRight(pan);
    if (atOnce || !this.started) {
      this.started = true;
      this.left = left;
      this.right = right;
    }
    this.leftStep = (glide(this.left, left) - this.left) / BLOCK;
    this.rightStep = (glide(this.right, right) - this.right) / BLOCK;
  }

  get closed(): boolean {
    return this.left < 1e-8 && this.right < 1e-8 && this.leftStep === 0 && this.rightStep === 0;
  }

  /** Changes the sound in place. */
  apply(left: Float32Array, right: Float32Array): void {
    this.add(left, right, left, right, 0);
  }

  /** Adds the sound to another, or puts it there when `keep` is 0. */
  add(left: Float32Array, right: Float32Array, toLeft: Float32Array, toRight: Float32Array, keep: 0 | 1 = 1): void {
    const { leftStep, rightStep } = this;
    let gainLeft = this.left;
    let gainRight = this.right;
    for (let i = 0; i < BLOCK; i++) {
      gainLeft += leftStep;
      gainRight += rightStep;
      toLeft[i] = toLeft[i] * keep + left[i] * gainLeft;
      toRight[i] = toRight[i] * keep + right[i] * gainRight;
    }
    this.left = Math.abs(gainLeft) < 1e-9 ? 0 : gainLeft;
    this.right = Math.abs(gainRight) < 1e-9 ? 0 : gainRight;
  }

  /** The way of one block, when there was nothing to change. */
  skip(): void {
    this.left += this.leftStep * BLOCK;
    this.right += this.rightStep * BLOCK;
  }
}

/** One strip of the mixer: its input, effects, fader and sends. */
export class Strip {
  plan: StripPlan;
  readonly left = new Float32Array(BLOCK);
  readonly right = new Float32Array(BLOCK);
  /** Whether anything has arrived in this block. */
  fed = false;
  /** Whether `left` and `right` hold anything after `process`. */
  sounds = false;
  /** Whether the last block was silent before the fader. */
  private quiet = true;
  /** False while another strip is soloed. */
  audible = true;
  /** It was taken out of the song, and fades. */
  leaves = false;
  /** Values in the user's hand, before they are stored. */
  private preview: Omit<StripPreview, 'solo'> = {};
  readonly meter: Meter;
  private readonly sampleRate: number;
  private slots: InsertSlot[] = [];
  private readonly level = new Level();
  private readonly sendLevels = new Map<string, Level>();
  private readonly taps = new Map<Tap, [Float32Array, Float32Array]>();
  private quietFrames = Number.POSITIVE_INFINITY;

  constructor(plan: StripPlan, sampleRate: number) {
    this.plan = plan;
    this.sampleRate = sampleRate;
    this.meter = new Meter(sampleRate);
    this.slots = plan.inserts.map((insert) => this.slotFor(insert));
  }

  private slotFor(insert: InsertPlan): InsertSlot {
    return new InsertSlot(insert, this.sampleRate, this.plan.id === MASTER);
  }

  /** By how many frames the sound is late when it leaves. */
  get latency(): number {
    return this.slots.reduce((frames, slot) => frames + slot.latency, 0);
  }

  update(plan: StripPlan): void {
    this.leaves = false;
    if (plan === this.plan) return;
    this.plan = plan;
    this.preview = {};
    const old = new Map(this.slots.map((slot) => [slot.key, slot]));
    const wanted = plan.inserts.map((insert) => {
      const slot = old.get(keyOf(insert)) ?? this.slotFor(insert);
      old.delete(slot.key);
      slot.update(insert);
      return slot;
    });
    for (const slot of old.values()) slot.leave();
    this.slots = [...wanted, ...old.values()];
  }

  /** Sounds with other values until the strip itself is changed, or they are let go of. */
  hold(values: Omit<StripPreview, 'solo'>): void {
    if (values.inserts === null) this.eachHeld((slot, param) => slot.automate(param, undefined));
    this.preview = { ...this.preview, ...values };
  }

  private eachHeld(visit: (slot: InsertSlot, param: string, value: number) => void): void {
    for (const [id, params] of Object.entries(this.preview.inserts ?? {})) {
      const slot = this.slots.find((one) => one.plan.id === id);
      if (slot) for (const [param, value] of Object.entries(params)) visit(slot, param, value);
    }
  }

  /** Keeps the sound at a place of the chain, for a side chain. */
  tap(at: Tap): [Float32Array, Float32Array] {
    let kept = this.taps.get(at);
    if (!kept) {
      kept = [new Float32Array(BLOCK), new Float32Array(BLOCK)];
      this.taps.set(at, kept);
    }
    return kept;
  }

  private keep(at: Tap): void {
    const kept = this.taps.get(at);
    if (!kept) return;
    kept[0].set(this.left);
    kept[1].set(this.right);
  }

  /** What a lane says at a tick, if there is one and it says anything. */
  private automated(kind: Lane['target']['kind'], name: string, tick: number): number | undefined {
    for (const { target, points } of this.plan.lanes) {
      if (target.kind !== kind) continue;
      if (target.kind === 'strip' ? target.param !== name : !('bus' in target) || target.bus !== name) continue;
      return valueAtTick(points, tick);
    }
    return undefined;
  }

  private automatedSwitch(kind: Lane['target']['kind'], name: string, tick: number): boolean | undefined {
    const value = this.automated(kind, name, tick);
    return value === undefined ? undefined : value >= 0.5;
  }

  /** Aims levels and effects at what the user's hand, a lane or else the strip says. */
  private aim(tick: number): void {
    const { plan, preview, quiet } = this;
    const faderDb = preview.faderDb ?? this.automated('strip', 'fader_db', tick) ?? plan.faderDb;
    const pan = preview.pan ?? this.automated('strip', 'pan', tick) ?? plan.pan;
    const mute = preview.mute ?? this.automatedSwitch('strip', 'mute', tick) ?? plan.mute;
    const open = this.audible && !mute && !this.leaves;
    this.level.aim(open ? gainOf(faderDb) : 0, pan, quiet);
    for (const send of plan.sends) {
      const held = preview.sends?.[send.bus];
      const levelDb = held?.levelDb ?? this.automated('send', send.bus, tick) ?? send.levelDb;
      const closed = !open || (this.automatedSwitch('sendMute', send.bus, tick) ?? send.mute);
      const place = held?.pan ?? this.automated('sendPan', send.bus, tick) ?? send.pan;
      this.sendLevel(send).aim(closed ? 0 : gainOf(levelDb), place, quiet);
    }
    for (const { target, points } of plan.lanes) {
      if (target.kind !== 'insert') continue;
      const slot = this.slots.find((one) => one.plan.id === target.insertId);
      slot?.automate(target.param, valueAtTick(points, tick));
    }
    this.eachHeld((slot, param, value) => slot.automate(param, value));
  }

  private sendLevel({ bus }: SendPlan): Level {
    let level = this.sendLevels.get(bus);
    if (!level) {
      level = new Level();
      this.sendLevels.set(bus, level);
    }
    return level;
  }

  /** Runs one block. `left` and `right` then hold what leaves the fader. */
  process(tick: number, stripOf: (id: string) => Strip | undefined): void {
    if (this.plan.gathers) return;
    this.aim(tick);
    this.quietFrames = this.fed ? 0 : this.quietFrames + BLOCK;
    const tail = this.slots.reduce((seconds, slot) => seconds + slot.tailSeconds, 0);
    this.meter.kind = this.plan.meter;
    const slept = !this.sounds;
    this.sounds = this.quietFrames <= tail * this.sampleRate + BLOCK;
    if (!this.sounds) {
      this.rest();
      return;
    }
    if (slept) for (const slot of this.slots) slot.wake();
    this.keep('input');
    for (const slot of this.slots) {
      const { sidechain } = slot.plan;
      const key = sidechain && stripOf(sidechain.strip)?.tap(sidechain.tap);
      slot.process(this.left, this.right, key?.[0], key?.[1]);
    }
    if (this.slots.some((slot) => slot.gone)) this.slots = this.slots.filter((slot) => !slot.gone);
    this.quiet = isQuiet(this.left) && isQuiet(this.right);
    this.keep('pre');
    this.send('pre', stripOf);
    this.level.apply(this.left, this.right);
    this.keep('post');
    this.send('post', stripOf);
    this.measure();
  }

  private rest(): void {
    this.quiet = true;
    this.level.skip();
    for (const level of this.sendLevels.values()) level.skip();
    for (const [left, right] of this.taps.values()) {
      left.fill(0);
      right.fill(0);
    }
    this.left.fill(0);
    this.right.fill(0);
    this.meter.add(this.left, this.right);
  }

  private send(tap: 'pre' | 'post', stripOf: (id: string) => Strip | undefined): void {
    for (const send of this.plan.sends) {
      if (send.tap !== tap) continue;
      const level = this.sendLevel(send);
      const bus = stripOf(send.bus);
      if (!bus || level.closed) continue;
      level.add(this.left, this.right, bus.left, bus.right);
      bus.fed = true;
    }
  }

  private measure(): void {
    this.meter.add(this.left, this.right);
    for (const { reductionDb } of this.slots) if (reductionDb !== undefined) this.meter.reduce(reductionDb);
  }
}
