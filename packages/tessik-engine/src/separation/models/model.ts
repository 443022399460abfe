/*
 * Joins what was found in a file with the tables of parameters, and gives either a model or the
 * reason why it is none. `modelOf` picks the name and the numbers; `networkOf` checks them against
 * the form of the inputs and outputs, and gives a recipe only when they agree. A model that is
 * recognised but can't run yet is still returned, with `lacks` and a note.
 */
import type { Texts } from '@lumivane/core/music';
import type { Inspected, Recipe } from '../tasks.ts';
import { formOf, shapesOf } from './forms.ts';
import { counterpartOf, type Parameters, parametersIn, plainName, type Tables } from './parameters.ts';

type Family = 'mdx' | 'demucs' | 'vr' | 'mdxc';

const FAMILY_LABELS: Record<Family, string> = {
  mdx: 'MDX-Net',
  demucs: 'Demucs',
  vr: 'VR',
  mdxc: 'MDX23C / Roformer',
};

/** Models that are kept in a form which only their own program can run. */
const BY_ENDING: Record<string, Family> = { pth: 'vr', ckpt: 'mdxc', th: 'demucs' };

/**
 * The order counts, as a model gets the first four or all six: 4 ends with Vocals, 6 adds Guitar
 * and Piano.
 */
const DEMUCS_STEMS = ['Drums', 'Bass', 'Other', 'Vocals', 'Guitar', 'Piano'];

export interface Model {
  sha256: string;
  path: string;
  name: string;
  family: Family;
  familyLabel: string;
  stems: string[];
  primaryStem: string;
  notes: Texts[];
  /** Absent while the engine can't run it. */
  recipe?: Recipe;
  /**
   * Set just where `recipe` is absent; `issuesOf` groups by it.
   */
  lacks?: 'parameters' | 'conversion';
}

/** Factors that the transform can take. */
const isSmooth = (size: number): boolean => {
  // 6144 is 2^11 * 3 and ends at 1, while 7168 ends at 7 and is refused. A 0 would never leave the
  // loop, so `fits` asks only once `size` is known to be at least twice a positive `bins`.
  let rest = size;
  for (const factor of [2, 3, 5]) while (rest % factor === 0) rest /= factor;
  return rest === 1;
};

/**
 * Where the network leaves its frames open, any number from the table passes. With 3072 bins the
 * size must be at least 6144.
 */
const fits = ({ size, bins, frames }: Parameters, form: { bins: number; frames?: number }): boolean =>
  bins === form.bins && frames === (form.frames ?? frames) && size >= bins * 2 && size % 2 === 0 && isSmooth(size);

const NO_PARAMETERS: Texts = {
  zh: '参数表里没有这个模型',
  en: 'No parameter table knows this model',
};
const WRONG_PARAMETERS: Texts = {
  zh: '参数表里的数和模型对不上',
  en: 'The parameters in the table don’t fit the model',
};
const NOT_CONVERTED: Texts = {
  zh: '要先转成 ONNX，引擎才能用',
  en: 'The engine can use it once it is converted to ONNX',
};
const LEAD: Texts = {
  zh: 'Vocals 是主唱，Instrumental 里有和声',
  en: 'Vocals is the lead voice; the choir stays in Instrumental',
};

/** What the engine makes of a network. `beside` are the fields of the file of the same name that may lie beside it. */
function networkOf(
  { path, inputs = [], outputs = [] }: Inspected,
  known: Parameters | undefined,
  beside: unknown,
): Omit<Model, 'sha256' | 'path' | 'name' | 'familyLabel'> | undefined {
  const form = formOf(inputs, outputs);
  if (form?.family === 'demucs') {
    const normalize = (beside as { normalize?: unknown } | undefined)?.normalize === true;
    const { stems } = form;
    const recipe: Recipe = { ...form, file: path, normalize };
    return { family: 'demucs', stems: DEMUCS_STEMS.slice(0, stems), primaryStem: 'Vocals', notes: [], recipe };
  }
  if (!form) return undefined;
  const lacking = { family: 'mdx', stems: [], primaryStem: '', lacks: 'parameters' } as const;
  if (!known) return { ...lacking, stems: [], notes: [NO_PARAMETERS] };
  if (!fits(known, form)) return { ...lacking, stems: [], notes: [WRONG_PARAMETERS] };
  const { stem, isLead, ...numbers } = known;
  return {
    family: 'mdx',
    stems: [stem, counterpartOf(stem)],
    primaryStem: stem,
    notes: isLead ? [LEAD] : [],
    recipe: { family: 'mdx', file: path, ...numbers },
  };
}

/** A file as a model, or why it is none. `converted` is the same network in the engine's form. */
export function modelOf(
  file: Inspected,
  tables: Tables,
  { beside, converted }: { beside?: unknown; converted?: Inspected | undefined } = {},
): Model | { why: Texts } {
  const { path, sha256 } = file;
  const fileName = path.split(/[\\/]/).at(-1)!;
  const name = tables.names.get(fileName) ?? tables.names.get(plainName(path)) ?? plainName(path);
  const { inputs = [], outputs = [], error, end } = converted ?? file;
  // Fields beside the file go before the tables, and there the converted file's `end` before that
  // of the original.
  const known = parametersIn(beside) ?? tables.parameters.get(end) ?? tables.parameters.get(file.end);
  const made = networkOf(converted ?? file, known, beside);
  // Hash, path and name stay those of the original file, even when the recipe points to the
  // converted one.
  if (made) return { sha256, path, name, familyLabel: FAMILY_LABELS[made.family], ...made };

  const shapes = `${shapesOf(inputs)} → ${shapesOf(outputs)}`;
  const why: Texts =
    error === undefined
      ? { zh: `不是认识的分离模型：${shapes}`, en: `No kind of separation model that is known: ${shapes}` }
      : { zh: `文件坏了，或者读不出来：${error}`, en: `The file is broken or can’t be read: ${error}` };
  const family = BY_ENDING[fileName.split('.').at(-1)!.toLowerCase()];
  if (!family) return { why };
  // Once a conversion exists, the note tells why that one was not accepted instead of asking for
  // another.
  const notes = [converted ? why : NOT_CONVERTED];
  const rest = { familyLabel: FAMILY_LABELS[family], stems: [], primaryStem: '', notes };
  return { sha256, path, name, family, ...rest, lacks: 'conversion' };
}
