import { readAll } from '../../material/index.ts';
import { BLOCK, createEffect, type Effect, latencyOf, levelled } from '../effects/index.ts';
import type { InsertPlan } from '../plan/index.ts';

/** An effect comes and goes over this many blocks. */
const FADE_BLOCKS = 8;

const dryLeft = new Float32Array(BLOCK);
const dryRight = new Float32Array(BLOCK);

/** What makes it another effect, and not the same with other values. */
export function keyOf({ id, node, response, amp }: InsertPlan): string {
  return [id, node.type, 'kind' in node ? node.kind : '', response?.file ?? amp?.key ?? ''].join('|');
}

/** One effect in a strip's chain, with the fade by which it appears, is bypassed and goes. */
export class InsertSlot {
  readonly key: string;
  plan: InsertPlan;
  private readonly sampleRate: number;
  private readonly isMaster: boolean;
  private effect: Effect | undefined;
  private level: number;
  private leaves = false;

  constructor(plan: InsertPlan, sampleRate: number, { atOnce, isMaster }: { atOnce: boolean; isMaster: boolean }) {
    this.isMaster = isMaster;
    this.key = keyOf(plan);
    this.plan = plan;
    this.sampleRate = sampleRate;
    this.level = atOnce && !plan.bypass ? 1 : 0;
  }

  update(plan: InsertPlan): void {
    this.plan = plan;
    this.leaves = false;
    for (const [param, value] of Object.entries(plan.node)) {
      if (typeof value === 'number') this.effect?.set(param, value);
    }
  }

  leave(): void {
    this.leaves = true;
  }

  /** By how many frames the sound is late behind it. */
  get latency(): number {
    return this.leaves || this.plan.bypass ? 0 : latencyOf(this.plan.node, this.sampleRate, this.isMaster);
  }

  get gone(): boolean {
    return this.leaves && this.level === 0;
  }

  get tailSeconds(): number {
    // What follows another strip must do so while its own is silent.
    return this.plan.sidechain ? Number.POSITIVE_INFINITY : (this.effect?.tailSeconds ?? 0);
  }

  get reductionDb(): number | undefined {
    return this.level > 0 ? this.effect?.reductionDb : undefined;
  }

  /** Where its lane says nothing, the parameter has the value that was set by hand. */
  automate(param: string, value: number | undefined): void {
    const fixed: unknown = this.plan.node[param as keyof typeof this.plan.node];
    const wanted = value ?? fixed;
    if (typeof wanted === 'number') this.effect?.set(param, wanted);
  }

  process(left: Float32Array, right: Float32Array, keyLeft?: Float32Array, keyRight?: Float32Array): void {
    const target = this.leaves || this.plan.bypass ? 0 : 1;
    if (this.level === 0 && target === 0) {
      // Old echoes must not come back with it.
      this.effect = undefined;
      return;
    }
    this.effect ??= this.create();
    if (!this.effect) return;
    if (this.level === target) {
      this.effect.process(left, right, keyLeft, keyRight);
      return;
    }
    dryLeft.set(left);
    dryRight.set(right);
    this.effect.process(left, right, keyLeft, keyRight);
    const next = Math.min(Math.max(this.level + (target === 1 ? 1 : -1) / FADE_BLOCKS, 0), 1);
    const step = (next - this.level) / BLOCK;
    for (let i = 0; i < BLOCK; i++) {
      this.level += step;
      left[i] = dryLeft[i] + (left[i] - dryLeft[i]) * this.level;
      right[i] = dryRight[i] + (right[i] - dryRight[i]) * this.level;
    }
    this.level = next;
  }

  private create(): Effect | undefined {
    const { node, response, amp } = this.plan;
    return createEffect(node, this.sampleRate, {
      isMaster: this.isMaster,
      ...(response && { response: levelled(readAll(response)) }),
      ...(amp && { amp }),
    });
  }
}
