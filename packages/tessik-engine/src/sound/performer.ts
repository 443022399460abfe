import { sampleOfTick, tickOfSample } from '@lumivane/core/music';
import { arrive, BLOCK } from './effects/index.ts';
import { clicksBefore, Metronome } from './metronome.ts';
import { Mixer } from './mixer/index.ts';
import type { SongPlan } from './plan/index.ts';
import { type Banks, Track } from './tracks/index.ts';

/**
 * Makes a song's sound, block by block: the same for whoever listens and for whoever renders a file. It knows no
 * clock and no device.
 */
export class Performer {
  readonly mixer: Mixer;
  readonly metronome: Metronome;
  /** The last block: the mix, and with the metronome what is heard. */
  readonly left = new Float32Array(BLOCK);
  readonly right = new Float32Array(BLOCK);
  /** In samples; a loop's end is no part of it. */
  loop: [start: number, end: number] | undefined;
  playing = false;
  position = 0;
  /** Grows at each jump of the playhead. */
  jumps = 0;
  private readonly banks: Banks;
  /** Clicks of this block and the next ones: they wait for a mix that is late. */
  private readonly clicks = [new Float32Array(BLOCK * 8), new Float32Array(BLOCK * 8)];
  private readonly tracks = new Map<string, Track>();
  /** Clicks, if any, before the song runs, and how many frames of them are left. */
  private countIn: { clicks: Metronome; done: number; frames: number } | undefined;
  private plan: SongPlan | undefined;

  constructor(sampleRate: number, banks: Banks) {
    this.banks = banks;
    this.mixer = new Mixer(sampleRate);
    this.metronome = new Metronome(sampleRate);
  }

  /** Whether the playhead will come to the loop's end. */
  get turns(): boolean {
    return this.loop !== undefined && this.position < this.loop[1];
  }

  get song(): SongPlan | undefined {
    return this.plan;
  }

  get tick(): number {
    return this.plan ? tickOfSample(this.plan.time, this.position) : 0;
  }

  update(plan: SongPlan): void {
    const before = this.plan;
    // The playhead stays in its bar when the tempo changes.
    if (before && before.time !== plan.time) this.move(before, plan);
    this.plan = plan;
    this.metronome.beats = plan.beats;
    this.mixer.update(plan.strips);
    for (const track of plan.tracks) this.track(track.id).update(track, this.banks, this.position, this.playing);
    const ids = new Set(plan.tracks.map(({ id }) => id));
    for (const [id, track] of this.tracks) if (!ids.has(id)) track.leave();
  }

  private move(before: SongPlan, plan: SongPlan): void {
    const tick = tickOfSample(before.time, this.position);
    this.position = Math.round(sampleOfTick(plan.time, tick));
    this.jumps++;
  }

  track(id: string): Track {
    let track = this.tracks.get(id);
    if (!track) {
      track = new Track(this.mixer.sampleRate);
      this.tracks.set(id, track);
    }
    return track;
  }

  /** The playhead stands, and will run after the last click. */
  get counting(): boolean {
    return this.countIn !== undefined;
  }

  /** Sound must be ready in time: of the song, or of the clicks before it. */
  get running(): boolean {
    return this.playing || this.counting;
  }

  play(countInBars = 0): void {
    if (this.playing || this.countIn) return;
    const { song, position, metronome, mixer } = this;
    const beats = countInBars > 0 && song ? clicksBefore(song.beats, position, countInBars) : undefined;
    if (!beats && !mixer.sounds) {
      this.begin();
      return;
    }
    const clicks = new Metronome(mixer.sampleRate);
    clicks.on = beats !== undefined;
    clicks.gainDb = metronome.gainDb;
    if (beats) clicks.beats = beats;
    // While something still dies away, what was muted a moment ago needs a block to be so.
    this.countIn = { clicks, done: 0, frames: beats?.samples.at(-1) ?? BLOCK };
  }

  private begin(): void {
    this.playing = true;
    for (const track of this.tracks.values()) track.enter(this.position);
  }

  /** What sounds dies away. */
  stop(): void {
    this.playing = false;
    this.countIn = undefined;
    for (const track of this.tracks.values()) track.leave();
  }

  seek(position: number): void {
    this.jumps++;
    for (const track of this.tracks.values()) track.leave();
    this.position = Math.max(0, Math.round(position));
    if (this.playing) for (const track of this.tracks.values()) track.enter(this.position);
  }

  /** Makes the next block, into `left` and `right`. What `inject` adds to strips is mixed with it. */
  block(inject?: () => void): void {
    const { mixer, metronome, clicks, tick } = this;
    mixer.clear();
    for (const [id, track] of this.tracks) {
      if (mixer.strip(id)) track.control(tick);
      else this.forget(id, track);
    }
    for (const channel of clicks) channel.copyWithin(0, BLOCK).fill(0, -BLOCK);
    const late = Math.min(mixer.master.latency, BLOCK * 7);
    const isLastBefore = this.countIn !== undefined && this.countIn.frames <= BLOCK;
    for (let done = 0; done < BLOCK; ) {
      const wraps = this.playing && this.turns;
      const left = wraps ? this.loop![1] - this.position : (this.countIn?.frames ?? BLOCK);
      const count = Math.min(BLOCK - done, left);
      const position = this.playing ? this.position : undefined;
      for (const [id, track] of this.tracks) {
        const strip = mixer.strip(id)!;
        if (track.render(strip.left, strip.right, done, count, position)) strip.fed = true;
      }
      done += count;
      if (this.countIn) this.countDown(this.countIn, late + done - count, count);
      if (position === undefined) continue;
      metronome.render(clicks[0], clicks[1], late + done - count, count, this.position);
      this.position += count;
      if (wraps && this.position === this.loop![1]) this.seek(this.loop![0]);
    }
    inject?.();
    if (isLastBefore) arrive(() => mixer.process(tick));
    else mixer.process(tick);
    const { master } = mixer;
    for (let i = 0; i < BLOCK; i++) {
      this.left[i] = master.left[i] + clicks[0][i];
      this.right[i] = master.right[i] + clicks[1][i];
    }
  }

  private countDown(countIn: NonNullable<typeof this.countIn>, at: number, count: number): void {
    const [left, right] = this.clicks;
    countIn.clicks.render(left, right, at, count, countIn.done);
    countIn.done += count;
    countIn.frames -= count;
    if (countIn.frames > 0) return;
    this.countIn = undefined;
    this.begin();
  }

  private forget(id: string, track: Track): void {
    track.close();
    this.tracks.delete(id);
  }

  close(): void {
    for (const track of this.tracks.values()) track.close();
    this.tracks.clear();
  }
}
