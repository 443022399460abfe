/*
 * Turns the plans of a song's strips into running strips and carries each block of sound along
 * them until the sum stands in the master. `update` takes over the plans, keeps the strips that
 * stay and lets those that are gone fade; `arrange` then sorts them so that sources run first, and
 * `listen` tells them whether a solo hushes them. For a block, `clear` comes first, then the
 * inputs are filled, then `process` runs the strips in that order. Plans are compared by identity,
 * so a strip that has not changed must come as the same object to keep its preview.
 */
import { MASTER, type StripPreview } from '@lumivane/core/music';
import { BLOCK } from '../effects/index.ts';
import type { StripPlan } from '../plan/index.ts';
import { Strip } from './strip.ts';

const MASTER_PLAN: StripPlan = {
  id: MASTER,
  kind: 'master',
  faderDb: 0,
  pan: 0,
  mute: false,
  solo: false,
  inserts: [],
  sends: [],
  lanes: [],
  meter: 'sample_peak',
};

/** A strip that was taken out of the song fades for so long. */
const FADE_BLOCKS = 24;

/** What of a strip says where its sound goes, and whether it is soloed. */
export type Route = Pick<StripPlan, 'id' | 'solo' | 'output' | 'gathers'> & { sends: readonly { bus: string }[] };

/** Where a strip's sound goes: a bus that is gone leads to the master. */
export const outputOf = (plan: Route, strips: ReadonlyMap<string, unknown>): string | undefined => {
  if (plan.id === MASTER || plan.gathers) return undefined;
  return plan.output && strips.has(plan.output) && plan.output !== plan.id ? plan.output : MASTER;
};

/** Those that sound while others are soloed: the soloed ones, what feeds them, and the way out. */
export function audibleStrips(plans: readonly Route[]): Set<string> {
  const all = new Map(plans.map((plan) => [plan.id, plan]));
  const soloed = plans.filter((plan) => plan.solo && plan.id !== MASTER).map(({ id }) => id);
  if (soloed.length === 0) return new Set(all.keys());
  const targets = (plan: Route) => [outputOf(plan, all), ...plan.sends.map(({ bus }) => bus)];
  // The master is let in here but not put into `feeding`: otherwise whatever leads to it would
  // count as feeding a solo, and nothing would be hushed.
  const audible = new Set([MASTER, ...soloed]);
  const feeding = [...soloed];
  // Climbs along main outputs only, so a strip that merely sends to a soloed bus is not let in.
  for (let bus = feeding.pop(); bus !== undefined; bus = feeding.pop()) {
    for (const plan of plans) {
      if (audible.has(plan.id) || outputOf(plan, all) !== bus) continue;
      audible.add(plan.id);
      feeding.push(plan.id);
    }
  }
  const onwards = [...audible];
  // Descends along outputs and sends. If `a` is soloed and both `a` and `b` send to `hall`, then
  // `a` brings in `hall`, and `b` stays out.
  for (let id = onwards.pop(); id !== undefined; id = onwards.pop()) {
    const plan = all.get(id);
    for (const target of plan ? targets(plan) : []) {
      if (target === undefined || audible.has(target)) continue;
      audible.add(target);
      onwards.push(target);
    }
  }
  return audible;
}

/** Every strip after all that feeds it. */
function inOrder(plans: readonly StripPlan[]): string[] {
  const all = new Map(plans.map((plan) => [plan.id, plan]));
  const sources = new Map<string, string[]>();
  const feed = (from: string, to: string | undefined) => {
    if (to === undefined || !all.has(to)) return;
    sources.set(to, [...(sources.get(to) ?? []), from]);
  };
  for (const plan of plans) {
    feed(plan.id, outputOf(plan, all));
    for (const { bus } of plan.sends) feed(plan.id, bus);
    // A side chain reads what the other strip kept of this block, so that strip has to run first.
    for (const { sidechain } of plan.inserts) if (sidechain) feed(sidechain.strip, plan.id);
  }
  const order: string[] = [];
  const seen = new Set<string>();
  const visit = (id: string) => {
    if (seen.has(id)) return;
    // Marked before its sources are visited, so strips that feed each other in a ring do not
    // recurse without end.
    seen.add(id);
    for (const source of sources.get(id) ?? []) visit(source);
    // A side chain may name a strip that is not there; it is visited but gets no place.
    if (all.has(id)) order.push(id);
  };
  for (const { id } of plans) if (id !== MASTER) visit(id);
  visit(MASTER);
  return order;
}

/** All strips of a song. Fill the inputs of tracks, call `process`, and take the sum from `master`. */
export class Mixer {
  readonly sampleRate: number;
  private readonly strips = new Map<string, Strip>();
  private plans: StripPlan[] = [];
  private order: Strip[] = [];
  /**
   * Solos held by `preview`. With `null`, or without an entry, the plan decides.
   */
  private readonly solos = new Map<string, boolean | null>();
  private readonly leaving = new Map<string, number>();
  private readonly stripOf = (id: string) => this.strips.get(id);

  constructor(sampleRate: number) {
    this.sampleRate = sampleRate;
  }

  get master(): Strip {
    // There is a master only after the first `update`.
    return this.strips.get(MASTER)!;
  }

  get ids(): string[] {
    return this.plans.map(({ id }) => id);
  }

  strip(id: string): Strip | undefined {
    return this.strips.get(id);
  }

  update(given: readonly StripPlan[]): void {
    const plans = given.some(({ id }) => id === MASTER) ? [...given] : [...given, MASTER_PLAN];
    for (const plan of plans) {
      const strip = this.strips.get(plan.id);
      // Has to come before `strip.update`, which replaces `strip.plan` and would hide the change.
      if (strip && strip.plan !== plan) this.solos.delete(plan.id);
      if (strip) strip.update(plan);
      else this.strips.set(plan.id, new Strip(plan, this.sampleRate));
    }
    const ids = new Set(plans.map(({ id }) => id));
    for (const [id, strip] of this.strips) {
      if (ids.has(id)) continue;
      // Only the first update without the strip starts the count; later ones do not prolong the
      // fade.
      if (!strip.leaves) this.leaving.set(id, FADE_BLOCKS);
      strip.leaves = true;
    }
    this.plans = plans;
    this.arrange();
  }

  private arrange(): void {
    // Takes the strips and not `plans`, so those that fade still run and reach their outputs.
    const all = [...this.strips.values()].map(({ plan }) => plan);
    this.order = inOrder(all).map((id) => this.strips.get(id)!);
    this.listen();
  }

  /** Takes out those that have faded. */
  private forget(): void {
    for (const [id, blocks] of this.leaving) {
      // The count goes from 24 to 0 in 24 blocks, and the strip is dropped after the 25th. One
      // that came back in the meantime only loses its entry.
      if (this.strips.get(id)?.leaves && blocks > 0) {
        this.leaving.set(id, blocks - 1);
        continue;
      }
      this.leaving.delete(id);
      if (this.strips.get(id)?.leaves) this.strips.delete(id);
      this.arrange();
    }
  }

  private listen(): void {
    const audible = audibleStrips(this.plans.map((plan) => ({ ...plan, solo: this.solos.get(plan.id) ?? plan.solo })));
    for (const strip of this.order) strip.audible = audible.has(strip.plan.id);
  }

  /** Holds until the strip itself is changed. */
  preview(id: string, { solo, ...values }: StripPreview): void {
    const strip = this.strips.get(id);
    if (!strip) return;
    strip.hold(values);
    if (solo === undefined) return;
    this.solos.set(id, solo);
    this.listen();
  }

  /** Empties all inputs for the next block. */
  clear(): void {
    for (const strip of this.order) {
      strip.left.fill(0);
      strip.right.fill(0);
      strip.fed = false;
    }
  }

  get sounds(): boolean {
    return this.order.some(({ sounds }) => sounds);
  }

  process(tick: number): void {
    for (const strip of this.order) {
      strip.process(tick, this.stripOf);
      const output = outputOf(strip.plan, this.strips);
      const to = output === undefined ? undefined : this.strips.get(output);
      if (to) add(strip, to);
    }
    if (this.leaving.size > 0) this.forget();
  }
}

function add(from: Strip, to: Strip): void {
  // A strip at rest does not mark its target as fed, so the target can come to rest too.
  if (!from.sounds) return;
  for (let i = 0; i < BLOCK; i++) {
    to.left[i] += from.left[i];
    to.right[i] += from.right[i];
  }
  to.fed = true;
}
