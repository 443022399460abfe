/*
 * Builds the tools that list separation models, take sound apart and cancel a running separation.
 * The first two share a registry, which lists the models and finds one by its sha256. A separation
 * settles its source and its stages first, and only then enters `jobs`, where a Run estimates or
 * does the work and the stems may be placed on tracks. Cancelling reaches that work through the
 * same `jobs`, by job id.
 */
import { randomUUID } from 'node:crypto';
import { REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { findFfmpeg } from '../delivery/index.ts';
import {
  type Context,
  confine,
  isAgent,
  issueOf,
  oneOf,
  type Remark,
  refusal,
  type Tool,
  toolOf,
} from '../engine/index.ts';
import { placeStems, STEMS_FOLDER } from './deliver.ts';
import type { Jobs } from './jobs.ts';
import type { Registry } from './models/registry.ts';
import { planFields, stagesOf } from './plan.ts';
import { Run } from './run.ts';
import { sourceOf } from './source.ts';

const { Optional: optional } = Type;
const text = optional(Type.String());
/**
 * Keeps out negative times only; that the end comes after the start is checked in `sourceOf`.
 */
const seconds = Type.Number({ minimum: 0 });

/**
 * Added to the reply only when the caller says the kind is unknown. Saying nothing about the
 * source brings no warning.
 */
const UNKNOWN_SOURCE: Remark = {
  code: 'separate.unknown_source',
  severity: 'warn',
  message: {
    zh: '来源不明的声音，发布前要先弄清楚能不能用',
    en: 'Find out whether you may use sound of unknown origin before you publish it',
  },
};

/**
 * Texts come from the registry in both languages and leave here in the one that the context gives
 * at the time of the call.
 */
const listTool = (context: Context, registry: Registry) =>
  toolOf({
    name: 'tessik_list_sep_models',
    category: 'read',
    description: {
      zh: '列出用户有的分离模型：sha256 是它们在 tessik_separate_audio 里的名字，converted 为 true 的才能用，stems 是它们给出的茎。给出的文件夹会记住。',
      en: 'Lists the separation models that the user has: tessik_separate_audio knows them by sha256, only those with converted true can run, and stems is what they give. Folders that are named are remembered.',
    },
    pathParams: ['modelsDir', 'uvrDir', 'conversionsDir', 'tableFiles'],
    fields: {
      modelsDir: text,
      uvrDir: text,
      conversionsDir: text,
      tableFiles: optional(Type.Array(Type.String(), { maxItems: 50 })),
    },
    async run(_, places, { signal }) {
      const lang = context.lang();
      const found = await registry.list(places, signal);
      // Keeps every other field of a fault and swaps its pair of texts for a single string.
      const told = <Fault extends { why: { zh: string; en: string } }>(faults: Fault[]) =>
        faults.map((fault) => ({ ...fault, why: fault.why[lang] }));
      // A recipe never leaves as such: the reply only tells through `converted` whether there is
      // one, and `lacks` is dropped.
      return {
        models: found.models.map(({ recipe, lacks: _lacks, notes, ...model }) => ({
          ...model,
          converted: recipe !== undefined,
          notes: notes.map((note) => note[lang]),
        })),
        imports: { unrecognized: told(found.unrecognized), skipped: told(found.skipped) },
        attached: found.attached.map(({ dir, error }) => ({ dir, ...(error && { error: error[lang] }) })),
        discovered: found.discovered,
        registry: registry.path,
        issues: found.issues.map(({ params, ...remark }) => ({ ...issueOf(remark, lang), ...(params && { params }) })),
      };
    },
  });

/**
 * What can be settled beforehand is settled before `jobs.run`, so a refused source or a failed
 * model lookup ends the call without starting a job.
 */
const separateTool = (context: Context, registry: Registry, jobs: Jobs) =>
  toolOf({
    name: 'tessik_separate_audio',
    category: 'heavy',
    description: {
      zh: '用用户的模型把声音分成茎（模型见 tessik_list_sep_models）。声音：audioPath、audioClipId，或整条 trackId；range 是其中的秒数。preset single 用 presetArgs.model，vocal_split 分出主唱与和声（main.model、splitter.model），deverb_vocals 给人声去混响（main.model、deverber）；或者用 chain 自己串，keep 是传给下一级的茎。place 把茎放到新轨道上。一首歌可能要它一两倍的长度；dryRun 只估计。',
      en: 'Takes sound apart into stems with the user’s models (see tessik_list_sep_models). The sound: audioPath, audioClipId, or a whole trackId; range is in seconds of it. preset single takes presetArgs.model, vocal_split parts lead and backing voices (main.model, splitter.model), deverb_vocals takes the reverb off the voice (main.model, deverber); or chain models yourself, where keep is the stem that the next one gets. place puts the stems on new tracks. A song may take once or twice its length; dryRun only estimates.',
    },
    pathParams: ['audioPath', 'outputDir'],
    fields: {
      audioPath: text,
      trackId: text,
      audioClipId: text,
      ...planFields,
      range: optional(Type.Object({ startS: seconds, endS: seconds })),
      options: optional(
        Type.Object({ outputFormat: optional(oneOf('wav', 'flac')), backend: optional(oneOf('auto', 'gpu', 'cpu')) }),
      ),
      outputDir: text,
      outputDirExact: optional(Type.Boolean()),
      place: optional(
        Type.Object({
          asNewTracks: optional(Type.Boolean()),
          namePrefix: text,
          stems: optional(Type.Array(Type.String(), { maxItems: 50 })),
        }),
      ),
      source: optional(Type.Object({ kind: oneOf('own', 'licensed', 'unknown') })),
      dryRun: optional(Type.Boolean()),
      jobId: text,
    },
    async run(song, args, call) {
      // A caller that picks its own `jobId` knows from the start what to hand to the cancel tool.
      const { jobId = randomUUID(), options = {}, place, outputDir, outputDirExact, dryRun } = args;
      const { outputFormat: format = 'wav', backend = 'auto' } = options;
      // A song from elsewhere may have a link in its place.
      if (isAgent(call.actor)) confine([STEMS_FOLDER], song.folder);
      // Looked up ahead of the work and only for flac; the result isn't kept here.
      if (format === 'flac') findFfmpeg(context);
      // Gets all arguments, and naming more than one sound is no error: the order of preference in
      // `sourceOf` decides.
      const source = sourceOf(context, song, args);
      const stages = await stagesOf(args, (sha256) => registry.find(sha256, call.signal));
      const order = { jobId, source, stages, backend, format, outputDir, outputDirExact };
      // From here on the work takes `own`, the call that `jobs.run` hands over, in place of the
      // outer `call`.
      return jobs.run(jobId, song, call, async (folder, own) => {
        const run = new Run(context, registry, jobs.separator, order, folder, own);
        // An estimate returns before anything is separated or placed, and without the warning
        // about the source.
        if (dryRun) return run.estimate();
        const { stems, reply } = await run.separate(song);
        // An empty `place` object is enough to ask for new tracks; only an explicit false for
        // `asNewTracks` holds them back.
        const places = place && place.asNewTracks !== false;
        const placed = places ? await placeStems(song, stems, source, place, own) : [];
        const issues = args.source?.kind === 'unknown' ? [issueOf(UNKNOWN_SOURCE, context.lang())] : [];
        // The run's own issues come first. The spread needs them to be a list, which the cast
        // asserts but doesn't check.
        return { ...reply, placed, issues: [...(reply as { issues: unknown[] }).issues, ...issues] };
      });
    },
  });

const cancelTool = (jobs: Jobs) =>
  toolOf({
    name: 'tessik_separate_cancel',
    category: 'read',
    description: {
      zh: '停下正在进行的分离，不留下没写完的文件。',
      en: 'Stops a separation that is running, and leaves no unfinished file.',
    },
    fields: { jobId: Type.String() },
    // Waits for the answer of `jobs.cancel`; a falsy one becomes a refusal, so a caller never
    // hears of a cancellation that didn't happen.
    async run(_, { jobId }) {
      if (await jobs.cancel(jobId)) return { cancelled: true };
      throw refusal(REFUSALS.notFound, '这个分离已经结束了', 'This separation has already ended');
    },
  });

/**
 * The separating and the cancelling tool must get the same `jobs`, or a running id couldn't be
 * found.
 */
export const separationTools = (context: Context, registry: Registry, jobs: Jobs): Tool[] => [
  listTool(context, registry),
  separateTool(context, registry, jobs),
  cancelTool(jobs),
];
