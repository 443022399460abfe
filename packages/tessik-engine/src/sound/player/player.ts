/*
 * Turns messages into sound and reports. `hear` applies a message to the performer, the inputs or
 * the reference and pumps at once; `pump`, called again and again, makes chunks until enough lies
 * ahead of the device's clock. Each block first notes its place in the song under its device
 * frame, and position reports look back through these notes for the frame that is heard now.
 * Nothing is made before the first plan, nor at rest until a message ends it.
 */
import { playheadTick, sampleOfTick } from '@lumivane/core/music';
import { gainOf, testTone } from '../../signal/index.ts';
import { arrive, BLOCK, glide } from '../effects/index.ts';
import { Performer } from '../performer.ts';
import type { SongPlan } from '../plan/index.ts';
import type { Banks } from '../tracks/index.ts';
import type { FromPlayer, PlanChange, Position, ToPlayer } from './messages.ts';
import { Monitor } from './monitor.ts';
import { Preparation } from './preparation.ts';
import { Reference } from './reference.ts';
import type { Sink } from './sink.ts';
import { Spectrum } from './spectrum.ts';
import { Timeline } from './timeline.ts';

/** Frames handed to the device at once. */
const CHUNK = BLOCK * 4;
/**
 * The lead to begin with, 2880 frames at 48 kHz. Only lateness changes it, and only upwards.
 */
const AHEAD_MS = 60;
/** While only keys are played, they answer sooner. */
const KEYS_AHEAD_MS = 40;
/**
 * Repeated lateness takes the lead from 60 to 100, 140, 180 and then 200 ms, where it stays.
 */
const LATE_STEP_MS = 40;
const MOST_AHEAD_MS = 200;
/** Stopped and quiet for so long, it rests until something is to be heard. */
const REST_SECONDS = 2;
/** A stopped song tells so soon that its newest version would play. */
const VERSION_MS = 100;
const QUIET = 1e-6;
const BEEP_LOOKS = 40;

/** Plays a song to a device: keeps a little ahead of it, and reports what is heard. */
export class Player {
  private readonly performer: Performer;
  private readonly banks: Banks;
  private readonly sampleRate: number;
  private readonly say: (message: FromPlayer, transfer?: ArrayBuffer[]) => void;
  private readonly preparation: Preparation;
  private sink: Sink;
  private plan: SongPlan | undefined;
  private timeline = new Timeline();
  /** The next frame that the device gets. */
  private frame = 0;
  private aheadMs = AHEAD_MS;
  private late = 0;
  private lateMaxMs = 0;
  private quietFrames = 0;
  /** Whether the last block was silent: then no change of the volume can click. */
  private silent = true;
  private command = 0;
  /**
   * Kept in ticks, so that a new tempo can lay the loop anew and a loop set before the first plan
   * is not lost.
   */
  private loopTicks: [number, number] | null = null;
  private outputGain = 1;
  private outputTarget = 1;
  private readonly releases: { track: string; pitch: number; frames: number }[] = [];
  private readonly reference = new Reference();
  private readonly monitor: Monitor;
  private endless = false;
  private beep: { frame: number | undefined; tMs: number; looks: number } | undefined;
  private spectrum: Spectrum | undefined;
  private reported = 0;
  /** The version that the last report named. */
  private told = -1;
  private wasResting = true;

  constructor(
    sampleRate: number,
    banks: Banks,
    sink: Sink,
    say: (message: FromPlayer, transfer?: ArrayBuffer[]) => void,
  ) {
    this.sampleRate = sampleRate;
    this.performer = new Performer(sampleRate, banks);
    this.banks = banks;
    this.sink = sink;
    this.say = say;
    this.monitor = new Monitor(sampleRate, (reason) => say({ is: 'unmonitored', reason }));
    this.preparation = new Preparation(banks, (state, version) => say({ is: 'prepare', state, version }));
  }

  /** The device takes over from the last one where that stood. */
  use(sink: Sink): void {
    // What was muted a moment ago still fades on the old device, and never begins on the new one.
    const { plan } = this;
    if (plan) arrive(() => this.chunk(plan));
    // Only after the chunk above, which still goes to the old device. Frames then count from 0
    // again, so the old notes of the timeline would no longer fit.
    this.sink = sink;
    this.timeline = new Timeline();
    this.frame = 0;
  }

  hear(message: ToPlayer): void {
    const { performer } = this;
    if ('command' in message) this.command = message.command;
    switch (message.do) {
      case 'plan':
        this.change(message.change);
        break;
      case 'samples':
        this.banks.grow(message.key, message.materials);
        break;
      case 'play':
        performer.play(message.countInBars);
        break;
      case 'endless':
        this.endless = message.on;
        // Whoever recorded beyond the song's end has nothing more to hear.
        if (!message.on && performer.playing && !performer.turns && this.plan && performer.position >= this.plan.end)
          performer.stop();
        break;
      case 'reference':
        this.reference.change(message.reference);
        break;
      case 'monitor':
        this.monitor.change(message.inputs);
        break;
      case 'beep':
        // The next chunk fills in `frame`; the infinite time lets the first look win.
        this.beep = { frame: undefined, tMs: Number.POSITIVE_INFINITY, looks: 0 };
        break;
      case 'stop':
        performer.stop();
        break;
      case 'seek':
        // The count never goes back: for jump 5, a count of 2 becomes 4 before the seek, and one
        // of 7 stays.
        performer.jumps = Math.max(performer.jumps, message.jump - 1);
        performer.seek(message.sample);
        break;
      case 'loop':
        this.loopTicks = message.ticks;
        this.layLoop();
        break;
      case 'metronome':
        performer.metronome.on = message.on;
        performer.metronome.gainDb = message.gainDb;
        break;
      case 'gain':
        this.outputTarget = gainOf(message.db);
        if (this.silent) this.outputGain = this.outputTarget;
        break;
      case 'preview':
        performer.mixer.preview(message.strip, message.values);
        break;
      case 'key':
        this.key(message);
        break;
      case 'spectrum':
        this.spectrum =
          message.strip === null
            ? undefined
            : new Spectrum(message.strip, message.fftSize, message.hz, this.sampleRate);
        break;
    }
    // An edit alone is nothing to hear: one quiet chunk takes its version along.
    this.quietFrames = message.do === 'plan' ? Math.min(this.quietFrames, REST_SECONDS * this.sampleRate) : 0;
    this.pump();
  }

  /**
   * Merges by id, where the newer track wins; the id lists then give the order and drop what is
   * gone. With a and b known, a changed b and the ids b, a, the plan holds the new b and the old
   * a. The first change must bring `time` and `beats`, as there is no earlier plan to take them
   * from.
   */
  private change({ tracks, strips, trackIds, stripIds, ...rest }: PlanChange): void {
    const before = this.plan;
    const newTracks = new Map([...(before?.tracks ?? []), ...tracks].map((track) => [track.id, track]));
    const newStrips = new Map([...(before?.strips ?? []), ...strips].map((strip) => [strip.id, strip]));
    const plan: SongPlan = {
      ...before,
      ...rest,
      time: rest.time ?? before!.time,
      beats: rest.beats ?? before!.beats,
      tracks: trackIds.map((id) => newTracks.get(id)!),
      strips: stripIds.map((id) => newStrips.get(id)!),
    };
    this.plan = plan;
    this.performer.update(plan);
    this.layLoop();
    this.preparation.add(tracks, plan.version);
  }

  /**
   * A loop shorter than one block, or one that ends before it starts, is left out, and the
   * playhead runs straight on.
   */
  private layLoop(): void {
    const { plan, loopTicks, performer } = this;
    performer.loop = undefined;
    if (!plan || !loopTicks) return;
    const start = Math.round(sampleOfTick(plan.time, loopTicks[0]));
    const end = Math.round(sampleOfTick(plan.time, loopTicks[1]));
    if (end - start >= BLOCK) performer.loop = [start, end];
  }

  private key({ track, pitch, down, velocity, seconds }: Extract<ToPlayer, { do: 'key' }>): void {
    const player = this.performer.track(track);
    // A release still due for this key goes first, or the end of an earlier short note would cut
    // off the new one. It runs backwards because `splice` moves later entries down.
    for (let index = this.releases.length - 1; index >= 0; index--) {
      const release = this.releases[index];
      if (release.track === track && release.pitch === pitch) this.releases.splice(index, 1);
    }
    if (!down) {
      player.keyUp(pitch);
      return;
    }
    player.keyDown(pitch, velocity);
    if (seconds !== undefined) this.releases.push({ track, pitch, frames: seconds * this.sampleRate });
  }

  private endKeys(): void {
    for (let index = this.releases.length - 1; index >= 0; index--) {
      const release = this.releases[index];
      // Counted after the block was made, so a key is held for its length rounded up to whole
      // blocks.
      release.frames -= BLOCK;
      if (release.frames > 0) continue;
      this.performer.track(release.track).keyUp(release.pitch);
      this.releases.splice(index, 1);
    }
  }

  /**
   * At 48 kHz this takes more than 96,000 quiet frames. A plan sets the count back to 96,000 at
   * most, so a little more silence brings rest again; other messages start it from 0. An open
   * input prevents rest.
   */
  get resting(): boolean {
    return !this.performer.running && !this.monitor.active && this.quietFrames > REST_SECONDS * this.sampleRate;
  }

  /** Makes sound until enough lies ahead of the device. Call it every few milliseconds. */
  pump(): void {
    const now = this.sink.now();
    const missing = now - this.frame;
    if (missing > 0) {
      // Nothing was missed when there was nothing to hear.
      if (this.frame > 0 && this.performer.running && !this.wasResting) this.noteLate(missing);
      // Goes on 5 ms ahead of the device, 240 frames at 48 kHz. Only the device frame leaps; the
      // song continues where it was.
      this.frame = Math.ceil(now + this.sampleRate * 0.005);
    }
    // Set only after the check above, which needs the state of the last pump: waking from rest is
    // no lateness.
    this.wasResting = this.resting;
    const aheadMs = this.performer.running ? this.aheadMs : Math.min(this.aheadMs, KEYS_AHEAD_MS);
    const until = now + (aheadMs * this.sampleRate) / 1000;
    while (this.plan && this.frame < until && !this.resting) this.chunk(this.plan);
    this.listenForBeep();
    this.report();
  }

  /** The device tells the time in steps, so several looks are needed. */
  private listenForBeep(): void {
    const { beep, sink } = this;
    if (beep?.frame === undefined) return;
    // Frames since the tone's start left the loudspeaker; 480 at 48 kHz mean 10 ms ago. A clock
    // that moves in steps lags between them, which makes the estimate too late, so the earliest of
    // the looks is kept.
    const after = sink.now() - sink.latency - beep.frame;
    if (after < 0) return;
    beep.tMs = Math.min(beep.tMs, performance.timeOrigin + performance.now() - (after * 1000) / this.sampleRate);
    if (++beep.looks < BEEP_LOOKS) return;
    this.beep = undefined;
    this.say({ is: 'beeped', tMs: beep.tMs });
  }

  private noteLate(frames: number): void {
    this.late++;
    this.lateMaxMs = Math.max(this.lateMaxMs, (frames * 1000) / this.sampleRate);
    this.aheadMs = Math.min(this.aheadMs + LATE_STEP_MS, MOST_AHEAD_MS);
  }

  private readonly feedInputs = () => this.monitor.feed(this.performer.mixer);

  private chunk({ time }: SongPlan): void {
    const left = new Float32Array(CHUNK);
    const right = new Float32Array(CHUNK);
    for (let at = 0; at < CHUNK; at += BLOCK) {
      // The order matters: the place is noted and read before the block moves it, the reference
      // needs the finished mix, and direct inputs come after the reference, so that it does not
      // touch them.
      this.note(this.frame + at);
      this.endAtEnd();
      const position = this.performer.playing ? this.performer.position : undefined;
      this.performer.block(this.feedInputs);
      this.reference.process(this.performer.left, this.performer.right, position, time);
      this.monitor.feedDirect(this.performer.left, this.performer.right);
      this.endKeys();
      this.output(left, right, at);
      this.watchSpectrum();
    }
    if (this.beep && this.beep.frame === undefined) {
      // The tone starts with this chunk and is added after the volume, which therefore does not
      // change it.
      this.beep.frame = this.frame;
      for (const [i, value] of testTone(this.sampleRate).subarray(0, CHUNK).entries()) {
        left[i] += value;
        right[i] += value;
      }
    }
    this.sink.write(left, right, this.frame);
    this.frame += CHUNK;
  }

  /** At the song's end the playhead stops, and what sounds dies away. */
  private endAtEnd(): void {
    const { performer, plan } = this;
    if (!plan || !performer.playing || performer.turns || this.endless) return;
    // Looked at once a block, so the playhead overshoots the end by less than one block; put
    // behind the end, it stops before it moves.
    if (performer.position >= plan.end) performer.stop();
  }

  private note(frame: number): void {
    const { performer, plan } = this;
    if (!plan) return;
    // The tick is left at 0, as `heard` works it out from the sample. Counting in is noted as
    // playing too.
    this.timeline.add({
      frame,
      sample: performer.position,
      tick: 0,
      jump: performer.jumps,
      playing: performer.playing || performer.counting,
      ...(performer.counting && { counting: true }),
      command: this.command,
      loop: performer.loop ?? null,
      version: plan.version,
    });
  }

  private output(left: Float32Array, right: Float32Array, at: number): void {
    const { performer } = this;
    const gain = glide(this.outputGain, this.outputTarget);
    // A straight ramp over the block: from 0.5 to 0.7, each sample gets 0.2 / BLOCK more.
    const step = (gain - this.outputGain) / BLOCK;
    let loudest = 0;
    for (let i = 0; i < BLOCK; i++) {
      this.outputGain += step;
      left[at + i] = performer.left[i] * this.outputGain;
      right[at + i] = performer.right[i] * this.outputGain;
      // Measured before the volume, so a song turned down to nothing still counts as sounding.
      loudest = Math.max(loudest, Math.abs(performer.left[i]), Math.abs(performer.right[i]));
    }
    this.outputGain = gain;
    this.silent = loudest <= QUIET;
    this.quietFrames = !this.silent || performer.running ? 0 : this.quietFrames + BLOCK;
  }

  private watchSpectrum(): void {
    const { spectrum } = this;
    const strip = spectrum && this.performer.mixer.strip(spectrum.strip);
    const bins = strip && spectrum.add(strip.left, strip.right);
    if (bins) this.say({ is: 'spectrum', strip: spectrum.strip, fftSize: spectrum.fftSize, bins }, [bins.buffer]);
  }

  private report(): void {
    const { plan, late, lateMaxMs } = this;
    const now = performance.now();
    const past = now - this.reported + 1;
    // Some 33 ms apart while awake, 500 at rest. A version not yet told is tried every 100 ms,
    // without levels, until a block noted with it is heard.
    const isDue = past >= (this.performer.running || !this.resting ? 1000 / 30 : 500);
    if (!plan || !(isDue || (past >= VERSION_MS && this.told < plan.version))) return;
    this.reported = now;
    const at = this.heard();
    if (at) this.say({ is: 'position', at, late, lateMaxMs });
    this.told = at?.version ?? this.told;
    if (isDue) this.reportLevels();
  }

  /** What leaves the loudspeaker at this moment. */
  private heard(): Position | undefined {
    // Both delays lie between making a block and hearing it: with 960 and 240 frames, the place
    // noted for 1200 frames ago is the one heard now.
    const late = this.sink.latency + this.performer.mixer.master.latency;
    const found = this.timeline.at(this.sink.now() - late);
    if (!found || !this.plan) return undefined;
    const { frame, ...stretch } = found.stretch;
    const tMs = performance.timeOrigin + performance.now();
    return { ...stretch, tMs, sample: found.sample, tick: playheadTick(this.plan.time, found.sample) };
  }

  private reportLevels(): void {
    const { mixer } = this.performer;
    const strips = mixer.ids;
    // Four values for each strip, then three for each: of two strips, the second has indexes 4 to
    // 7 and 11 to 13 of 14.
    const levels = new Float32Array(strips.length * 7);
    const kinds = strips.map((id, index) => {
      const strip = mixer.strip(id)!;
      const meter = strip.meter.take();
      levels.set([meter.peakLeft, meter.peakRight, meter.rmsLeft, meter.rmsRight], index * 4);
      levels.set([meter.ballisticLeft, meter.ballisticRight, meter.reductionDb], strips.length * 4 + index * 3);
      return strip.plan.meter;
    });
    // The levels belong to the newest block, which is heard only once the device has played what
    // lies before it.
    const aheadMs = ((this.frame - this.sink.now() + this.sink.latency) * 1000) / this.sampleRate;
    const tMs = performance.timeOrigin + performance.now() + Math.max(0, aheadMs);
    this.say({ is: 'meters', strips, kinds, tMs, levels }, [levels.buffer]);
  }

  /** One small piece of what would otherwise be done at the first note. False when all is ready. */
  prepare(): boolean {
    return this.preparation.step();
  }

  /**
   * The sink is not closed here; that is left to whoever handed it over.
   */
  close(): void {
    this.performer.close();
    this.reference.close();
    this.monitor.close();
  }
}
