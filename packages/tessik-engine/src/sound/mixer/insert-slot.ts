import type { EffectNode } from '@lumivane/core/music';
import { readAll } from '../../material/index.ts';
import {
  arrive,
  BLOCK,
  createEffect,
  type Effect,
  fadeStep,
  latencyOf,
  levelled,
  parametersOf,
} from '../effects/index.ts';
import type { InsertPlan } from '../plan/index.ts';

/** An effect comes and goes over this many blocks. */
const FADE_BLOCKS = 8;

const dryLeft = new Float32Array(BLOCK);
const dryRight = new Float32Array(BLOCK);

/** What makes it another effect, and not the same with other values. */
export function keyOf({ id, node, response, amp }: InsertPlan): string {
  return [id, node.type, 'kind' in node ? node.kind : '', response?.file ?? amp?.key ?? ''].join('|');
}

type Values = Record<string, number>;

/** All that can be set on an effect, also where the song leaves it as it usually is. */
const valuesOf = (node: EffectNode): Values =>
  Object.fromEntries([
    ...parametersOf(node).map(({ param, default: usual }) => [param, usual]),
    ...Object.entries(node).filter(([, value]) => typeof value === 'number'),
  ]);

/** One effect in a strip's chain, with the fade by which it appears, is bypassed and goes. */
export class InsertSlot {
  readonly key: string;
  plan: InsertPlan;
  private readonly sampleRate: number;
  private readonly isMaster: boolean;
  private readonly ranges: Map<string, { min: number; max: number }>;
  private effect: Effect | undefined;
  /** As it was set by hand. */
  private fixed: Values;
  /** As lanes have it at the moment. */
  private values: Values;
  private level = 0;
  private leaves = false;

  constructor(plan: InsertPlan, sampleRate: number, isMaster: boolean) {
    this.isMaster = isMaster;
    this.key = keyOf(plan);
    this.plan = plan;
    this.ranges = new Map(parametersOf(plan.node, sampleRate).map((range) => [range.param, range]));
    this.fixed = valuesOf(plan.node);
    this.values = { ...this.fixed };
    this.sampleRate = sampleRate;
  }

  update(plan: InsertPlan): void {
    this.plan = plan;
    this.leaves = false;
    this.fixed = valuesOf(plan.node);
    this.values = { ...this.fixed };
    for (const [param, value] of Object.entries(this.fixed)) this.effect?.set(param, value);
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
    // A lane may hold any number, and name anything, even the effect's kind.
    const range = this.ranges.get(param);
    if (!range) return;
    const wanted = value === undefined ? this.fixed[param] : Math.min(Math.max(value, range.min), range.max);
    this.values[param] = wanted;
    this.effect?.set(param, wanted);
  }

  private get target(): 0 | 1 {
    return this.leaves || this.plan.bypass ? 0 : 1;
  }

  /** Before a sound that follows silence: it meets the effect as it was last set. */
  wake(): void {
    this.level = this.target;
    arrive(() => this.effect?.process(dryLeft.fill(0), dryRight.fill(0)));
  }

  process(left: Float32Array, right: Float32Array, keyLeft?: Float32Array, keyRight?: Float32Array): void {
    const { target } = this;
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
    const next = Math.min(Math.max(this.level + (target === 1 ? 1 : -1) * fadeStep(FADE_BLOCKS), 0), 1);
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
    return createEffect({ ...node, ...this.values } as EffectNode, this.sampleRate, {
      isMaster: this.isMaster,
      ...(response && { response: levelled(readAll(response)) }),
      ...(amp && { amp }),
    });
  }
}
