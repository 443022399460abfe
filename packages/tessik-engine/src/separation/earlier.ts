import { createHash } from 'node:crypto';
import type { Stem } from './deliver.ts';
import { versionOf } from './models/inspection.ts';
import type { KeptStem, Registry } from './models/registry.ts';
import type { Stage } from './plan.ts';

/** A stage with what an earlier run has left of it. */
export interface Planned extends Stage {
  /** The same for the same sound, models and stems on the way here. */
  key: string;
  /** All the stems that are needed of it; absent when it has to run. */
  kept?: KeptStem[];
}

const keyOf = (...parts: string[]) => createHash('sha256').update(parts.join('\n')).digest('hex');

export async function withEarlier(
  registry: Registry,
  digest: string,
  stages: readonly Stage[],
  format: string,
): Promise<Planned[]> {
  const planned: Planned[] = [];
  let before = digest;
  for (const stage of stages) {
    const key = keyOf(before, stage.model.sha256);
    planned.push({ ...stage, key });
    before = keyOf(key, stage.passes ?? '');
  }
  for (const [index, stage] of [...planned.entries()].toReversed()) {
    const found = await registry.stemsOf(stage.key);
    // The next stage reads floats, and needs them only if it runs itself.
    const kept = stage.model.stems.flatMap((name) => {
      const ending = name === stage.passes ? 'wav' : format;
      return found.find((one) => one.name === name && one.path.endsWith(`.${ending}`)) ?? [];
    });
    const isNeeded = (name: string) => name !== stage.passes || !planned[index + 1].kept;
    const has = (name: string) => kept.some((one) => one.name === name);
    if (stage.model.stems.every((name) => has(name) || !isNeeded(name))) stage.kept = kept;
  }
  return planned;
}

/** Notes where the stems of the stages lie that have run. */
export async function rememberStems(registry: Registry, stages: readonly Planned[], stems: readonly Stem[]) {
  for (const [index, { key, kept }] of stages.entries()) {
    if (kept) continue;
    const own: KeptStem[] = [];
    for (const { stage, stem, path } of stems)
      if (stage === index) own.push({ name: stem, path, version: (await versionOf(path)) ?? '' });
    const others = (await registry.stemsOf(key)).filter(({ path }) => !own.some((one) => one.path === path));
    await registry.keepStems(key, [...own, ...others]);
  }
}
