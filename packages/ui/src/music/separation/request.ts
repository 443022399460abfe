/*
 * Translates between the separation form and the engine: form and target go out as plain
 * arguments, and loosely typed replies come back as results, estimates and backend summaries.
 * `separationRequest` serves trials and real jobs alike and gives null when a needed model is
 * missing or the range is unusable, so its callers just test for null. The readers go through the
 * reply field by field instead of relying on its shape.
 */
import type { Issue } from '@lumivane/core/music';
import { fieldsOf, listOf, numberOf, textOf } from '../session/index.ts';
import type {
  BackendSummary,
  SeparationEstimate,
  SeparationForm,
  SeparationResult,
  SeparationTarget,
} from '../state/index.ts';

type Arguments = Record<string, unknown>;

const reference = (sha256: string) => ({ sha256 });

/** Which models work, in what order. Null while one is missing. */
function modelsOf({ mode, pick, chain }: SeparationForm): Arguments | null {
  const { model, main, splitter, deverber, denoiser } = pick;
  switch (mode) {
    case 'chain': {
      // One step without a model stops the whole chain.
      if (chain.length === 0 || chain.some((step) => !step.model)) return null;
      const steps = chain.map((step) => {
        const keep = step.keep.trim();
        // `' vocals '` is sent as `vocals`, and a blank `keep` is not sent.
        return { modelRef: reference(step.model), ...(keep && { keep }) };
      });
      return { chain: steps };
    }
    case 'stems':
      return model ? { preset: 'single', presetArgs: { model: reference(model) } } : null;
    case 'karaoke': {
      if (!main || !splitter) return null;
      const presetArgs = { main: { model: reference(main) }, splitter: { model: reference(splitter) } };
      return { preset: 'vocal_split', presetArgs };
    }
    case 'deverb': {
      if (!main || !deverber) return null;
      // The shapes differ: `main` wraps its reference in `model`, while `deverber` is the bare
      // reference.
      const presetArgs = { main: { model: reference(main) }, deverber: reference(deverber) };
      return { preset: 'deverb_vocals', presetArgs };
    }
    default:
      // Any other mode runs as a chain of one step, not as a preset.
      return denoiser ? { chain: [{ modelRef: reference(denoiser) }] } : null;
  }
}

/** Names with commas or blanks between them. */
export const stemNames = (text: string): string[] => text.split(/[,，\s]+/).filter(Boolean);

const sourceOf = (target: SeparationTarget): Arguments => {
  if (target.kind === 'file') return { audioPath: target.path };
  const { trackId } = target;
  return target.kind === 'clip' ? { trackId, audioClipId: target.audioClipId } : { trackId };
};

/** What the engine is asked for. Null when the form can't run. */
export function separationRequest(
  form: SeparationForm,
  target: SeparationTarget,
  { dryRun = false }: { dryRun?: boolean } = {},
): Arguments | null {
  const { mode, range, outputFormat, backend, outExact } = form;
  const models = modelsOf(form);
  if (!models) return null;
  // The negated test also refuses NaN, for which every comparison is false. A start of 0 is fine;
  // a range from 3 to 3 is empty and refused.
  if (range.on && !(range.start >= 0 && range.end > range.start)) return null;
  const outputDir = form.outDir.trim();
  const namePrefix = form.prefix.trim();
  // Text that is left in the field is not sent in the other modes.
  const stems = mode === 'stems' || mode === 'chain' ? stemNames(form.placeStems) : [];
  const place = { asNewTracks: true, ...(namePrefix && { namePrefix }), ...(stems.length > 0 && { stems }) };
  // Spreading a false or empty value adds no field, so options that are off don't appear at all.
  // `outputDirExact` goes along only with a folder, and a trial never carries `place`.
  return {
    ...sourceOf(target),
    ...models,
    ...(range.on && { range: { startS: range.start, endS: range.end } }),
    options: { outputFormat, backend },
    ...(outputDir && { outputDir, ...(outExact && { outputDirExact: true }) }),
    ...(form.place && !dryRun && { place }),
    source: { kind: form.source },
    ...(dryRun && { dryRun: true }),
  };
}

export function backendSummary(reply: unknown): BackendSummary | null {
  const backend = fieldsOf(fieldsOf(reply)?.backend);
  // `effective` decides whether there is a summary: a number in it gives null.
  if (typeof backend?.effective !== 'string') return null;
  return {
    requested: textOf(backend.requested),
    effective: backend.effective,
    models: listOf(backend.models).map(({ name, effective, reason }) => ({
      name: textOf(name),
      effective: textOf(effective),
      reason: typeof reason === 'string' ? reason : null,
    })),
  };
}

/**
 * Issues without a message are dropped; the others keep their further fields as the engine sent
 * them.
 */
const issuesOf = (value: unknown): Issue[] =>
  listOf(value).flatMap((issue) =>
    textOf(issue.message) ? [{ ...issue, code: textOf(issue.code), message: textOf(issue.message) } as Issue] : [],
  );

export function readSeparation(reply: unknown): Extract<SeparationResult, { ok: true }> {
  const fields = fieldsOf(reply) ?? {};
  const { outputDir } = fields;
  const seconds = numberOf(fields.seconds);
  // `seconds` is compared with null because 0 is a value worth keeping, which a truth test would
  // lose.
  return {
    ok: true,
    stems: listOf(fields.stems).map(({ name, stem, path }) => ({
      name: textOf(name) || textOf(stem),
      path: textOf(path),
    })),
    placed: listOf(fields.placed).map(({ trackId }) => String(trackId ?? '')),
    ...(typeof outputDir === 'string' && { outputDir }),
    ...(seconds !== null && { seconds }),
    issues: issuesOf(fields.issues),
    backend: backendSummary(reply),
  };
}

export function readEstimate(reply: unknown): SeparationEstimate {
  const { stages, issues } = fieldsOf(reply) ?? {};
  // A stage goes by its model's name first and by its own name only when that is empty.
  return {
    stages: listOf(stages).map(({ name, model, estimatedMemoryMb, cache }) => ({
      name: textOf(fieldsOf(model)?.name) || textOf(name),
      memMb: numberOf(estimatedMemoryMb),
      cache: cache === true,
    })),
    issues: issuesOf(issues),
    backend: backendSummary(reply),
  };
}
