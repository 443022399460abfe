import { sampleOfTick, type TimeMap } from '@lumivane/core/music';
import { type Material, MaterialReader } from '../../material/index.ts';
import { BLOCK, glide } from '../effects/index.ts';

/** A finished recording that is heard in the place of the mix. */
export interface ReferencePlan {
  material: Material;
  /** This frame of it is heard at this tick of the song. */
  frame: number;
  tick: number;
  gain: number;
}

/** Fades between the mix and a reference, which runs with the playhead. */
export class Reference {
  private readonly left = new Float32Array(BLOCK);
  private readonly right = new Float32Array(BLOCK);
  private reader: MaterialReader | undefined;
  private plan: ReferencePlan | undefined;
  private wanted: ReferencePlan | undefined;
  private share = 0;
  private stood = true;

  change(plan: ReferencePlan | null): void {
    this.wanted = plan ?? undefined;
  }

  private open(): void {
    if (this.plan?.material.file !== this.wanted?.material.file) {
      this.reader?.close();
      this.reader = this.wanted && new MaterialReader(this.wanted.material);
    }
    this.plan = this.wanted;
  }

  /** Changes a block that began at `position`; keys played by hand are heard while the song stands. */
  process(left: Float32Array, right: Float32Array, position: number | undefined, time: TimeMap): void {
    if (this.wanted && (this.plan?.material.file === this.wanted.material.file || this.share === 0)) this.open();
    const { plan, reader } = this;
    const target = this.wanted === plan && plan && position !== undefined ? 1 : 0;
    const begins = this.stood && position !== undefined;
    this.stood = position === undefined;
    if (target === 0 && this.share === 0) return;
    const before = this.share;
    this.share = begins || Math.abs(target - before) < 0.001 ? target : glide(before, target);
    if (plan && position !== undefined) {
      const from = position + plan.frame - Math.round(sampleOfTick(time, plan.tick));
      reader?.read(from, this.left, this.right, 0, BLOCK);
    }
    const gain = plan?.gain ?? 0;
    for (let i = 0; i < BLOCK; i++) {
      const share = before + ((this.share - before) * i) / BLOCK;
      left[i] += share * (this.left[i] * gain - left[i]);
      right[i] += share * (this.right[i] * gain - right[i]);
    }
  }

  close(): void {
    this.reader?.close();
  }
}
