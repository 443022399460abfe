import { MaterialReader } from '../../material/index.ts';
import { EDGE_SECONDS } from '../../signal/index.ts';
import { BLOCK } from '../effects/index.ts';
import type { ClipPlan } from '../plan/index.ts';

/** Next to a sound that begins, what is so much softer right before it isn't heard to break off. */
const QUIET_BEFORE = 0.1;

/** One clip while it sounds. */
class Voice {
  readonly clip: ClipPlan;
  private readonly reader: MaterialReader;
  private readonly left = new Float32Array(BLOCK);
  private readonly right = new Float32Array(BLOCK);
  /** The next frame, counted from the clip's start. */
  private frame: number;
  /** Grows from 0 to 1 where the playhead has entered the clip, and falls when it leaves. */
  private level: number;
  private readonly step: number;
  private leaves = false;

  constructor(clip: ClipPlan, frame: number) {
    this.clip = clip;
    this.reader = new MaterialReader(clip.material);
    this.frame = frame;
    this.step = 1 / (EDGE_SECONDS * clip.material.sampleRate);
    this.level = (frame === 0 && clip.fadeIn > 0) || this.beginsAt(clip.offset + frame) ? 1 : 0;
  }

  /** Whether a sound begins at a frame of the recording: it must be heard whole, and hides what breaks off before it. */
  private beginsAt(frame: number): boolean {
    if (frame <= 0) return true;
    const loudest = (from: number) => {
      this.reader.read(from, this.left, this.right, 0, BLOCK);
      return this.left.reduce((most, one, i) => Math.max(most, Math.abs(one), Math.abs(this.right[i])), 0);
    };
    return loudest(frame - BLOCK) < QUIET_BEFORE * loudest(frame);
  }

  leave(): void {
    // What would begin only now is not to be heard at all.
    if (!this.leaves && this.beginsAt(this.clip.offset + this.frame)) this.level = 0;
    this.leaves = true;
  }

  get leaving(): boolean {
    return this.leaves;
  }

  get ended(): boolean {
    return this.frame >= this.clip.length || (this.leaves && this.level <= 0);
  }

  render(left: Float32Array, right: Float32Array, at: number, count: number): void {
    const { clip } = this;
    const frames = Math.min(count, clip.length - this.frame);
    this.reader.read(clip.offset + this.frame, this.left, this.right, 0, frames);
    for (let i = 0; i < frames; i++) {
      const after = clip.length - this.frame;
      let gain = clip.gain * this.level;
      if (this.frame < clip.fadeIn) gain *= (this.frame + 1) / (clip.fadeIn + 1);
      if (after <= clip.fadeOut) gain *= after / (clip.fadeOut + 1);
      left[at + i] += this.left[i] * gain;
      right[at + i] += this.right[i] * gain;
      this.frame++;
      if (this.leaves) this.level = Math.max(0, this.level - this.step);
      else if (this.level < 1) this.level = Math.min(1, this.level + this.step);
    }
  }

  close(): void {
    this.reader.close();
  }
}

const sameSound = (a: ClipPlan, b: ClipPlan) =>
  a.material.file === b.material.file &&
  a.start === b.start &&
  a.offset === b.offset &&
  a.length === b.length &&
  a.gain === b.gain;

/** The recordings of one track. Whatever begins or ends in the middle of a sound fades over 3 ms. */
export class ClipPlayer {
  private clips: ClipPlan[] = [];
  private voices: Voice[] = [];
  private readonly lost = new Set<string>();

  /** Clips that stay as they are play on; what has changed under the playhead fades over. */
  update(clips: ClipPlan[]): void {
    this.clips = clips;
    this.lost.clear();
    for (const voice of this.voices) if (!clips.some((clip) => sameSound(clip, voice.clip))) voice.leave();
  }

  /** Lets everything fade; what lies at the next position begins anew. */
  leave(): void {
    for (const voice of this.voices) voice.leave();
  }

  private start(position: number, count: number): void {
    for (const clip of this.clips) {
      if (clip.start >= position + count) break;
      if (clip.start + clip.length <= position) continue;
      const plays = this.voices.some((voice) => !voice.leaving && sameSound(voice.clip, clip));
      if (plays || this.lost.has(clip.material.file)) continue;
      try {
        this.voices.push(new Voice(clip, Math.max(0, position - clip.start)));
      } catch {
        // The cache was emptied: the clip is silent until its sound is made again.
        this.lost.add(clip.material.file);
      }
    }
  }

  /** Adds to the buffers; without a position only what still fades. */
  render(left: Float32Array, right: Float32Array, at: number, count: number, position?: number): boolean {
    if (position !== undefined && this.clips.length > 0) this.start(position, count);
    if (this.voices.length === 0) return false;
    for (const voice of this.voices) {
      const late = voice.leaving || position === undefined ? 0 : Math.max(0, voice.clip.start - position);
      voice.render(left, right, at + late, count - late);
    }
    if (!this.voices.some((voice) => voice.ended)) return true;
    for (const voice of this.voices) if (voice.ended) voice.close();
    this.voices = this.voices.filter((voice) => !voice.ended);
    return true;
  }

  close(): void {
    for (const voice of this.voices) voice.close();
    this.voices = [];
  }
}
