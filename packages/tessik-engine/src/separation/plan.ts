import { REFUSALS } from '@lumivane/core/music';
import Type, { type Static } from 'typebox';
import { oneOf, refusal } from '../engine/index.ts';
import type { Model } from './models/model.ts';

const { Optional: optional } = Type;
const reference = Type.Object({ sha256: Type.String() });
const wrapped = Type.Object({ model: reference });

/** Which models work, and in what order. */
export const planFields = {
  preset: optional(oneOf('single', 'vocal_split', 'deverb_vocals')),
  presetArgs: optional(
    Type.Object({
      model: optional(reference),
      main: optional(wrapped),
      splitter: optional(wrapped),
      deverber: optional(reference),
    }),
  ),
  chain: optional(
    Type.Array(Type.Object({ modelRef: reference, keep: optional(Type.String()) }), { minItems: 1, maxItems: 8 }),
  ),
};
type Wanted = Static<Type.TObject<typeof planFields>>;

export interface Stage {
  model: Model & { recipe: NonNullable<Model['recipe']> };
  /** The stem that goes into the next stage. */
  passes?: string;
  /** What its stems are called in the result. */
  names: string[];
}

export const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

const missing = (what: string) =>
  refusal(REFUSALS.badRequest, `没有说用哪个模型：${what}`, `No model was named: ${what}`);

interface Step {
  sha256: string | undefined;
  keep?: string | undefined;
  /** What lead and choir are called once they are parted. */
  voices?: string[];
}

function stepsOf({ preset, presetArgs = {}, chain }: Wanted): Step[] {
  const { model, main, splitter, deverber } = presetArgs;
  if (chain) return chain.map(({ modelRef, keep }) => ({ sha256: modelRef.sha256, keep: keep?.trim() || undefined }));
  if (preset === 'single') return [{ sha256: model?.sha256 }];
  const voice = { sha256: main?.model.sha256, keep: 'Vocals' };
  if (preset === 'vocal_split')
    return [voice, { sha256: splitter?.model.sha256, voices: ['Lead Vocals', 'Backing Vocals'] }];
  if (preset === 'deverb_vocals') return [voice, { sha256: deverber?.sha256 }];
  throw missing('preset, chain');
}

/** The stages of a separation. Refuses models that are gone or can't run, and stems that they don't have. */
export async function stagesOf(wanted: Wanted, find: (sha256: string) => Promise<Model | undefined>): Promise<Stage[]> {
  const steps = stepsOf(wanted);
  const stages: Stage[] = [];
  for (const [index, { sha256, keep, voices }] of steps.entries()) {
    if (!sha256) throw missing(`${index + 1}`);
    const model = await find(sha256);
    if (!model)
      throw refusal(
        REFUSALS.notFound,
        '这个分离模型已经不在了，请重新扫描',
        'This separation model no longer exists: look for models anew',
      );
    const { recipe, name, stems, primaryStem, notes } = model;
    if (!recipe)
      throw refusal(
        REFUSALS.notAvailable,
        `「${name}」还不能用：${notes.map(({ zh }) => zh).join('；')}`,
        `“${name}” can’t be used yet: ${notes.map(({ en }) => en).join('; ')}`,
      );
    const isLast = index === steps.length - 1;
    const passes = stems.find((stem) => isSame(stem, keep ?? primaryStem));
    if (keep && !passes)
      throw refusal(
        REFUSALS.badRequest,
        `「${keep}」不在 ${name} 的茎里，它的茎是：${stems.join(' / ')}`,
        `${name} gives no “${keep}”. Its stems are: ${stems.join(' / ')}`,
      );
    // Such a model calls the lead voice "Vocals", and what remains of a voice is the choir.
    const names = voices ? stems.map((stem) => (isSame(stem, 'Vocals') ? voices[0] : voices[1])) : stems;
    stages.push({ model: { ...model, recipe }, names, ...(!isLast && passes && { passes }) });
  }
  return stages;
}
