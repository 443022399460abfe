/*
 * Carries out one separation: it has the sound prepared, sends it through the stages, and delivers
 * the stems that are left. Each stage reads either the prepared sound or the stem that the one
 * before it passes on, and is skipped when an earlier run's stems are at hand. Work on samples
 * happens in the separator's process; this side holds paths, progress and the reply. `estimate`
 * and `separate` both start with `prepare`, since the digest of the sound is what earlier runs are
 * found by.
 */
import { dirname, join } from 'node:path';
import type { Texts } from '@lumivane/core/music';
import { type Context, issueOf, type Remark, refusal, type Song, type ToolCall } from '../engine/index.ts';
import type { Backend } from '../networks/index.ts';
import { bringOut, type Place, type Stem } from './deliver.ts';
import { type Planned, rememberStems, withEarlier } from './earlier.ts';
import type { Registry } from './models/registry.ts';
import type { Stage } from './plan.ts';
import { FAILED, type Separator } from './process.ts';
import type { Source } from './source.ts';

export interface Order extends Place {
  jobId: string;
  source: Source;
  stages: Stage[];
  /**
   * `auto` runs on the processor; only `gpu` asks for the graphics card.
   */
  backend: 'auto' | Backend;
  format: 'wav' | 'flac';
}

const PHASES = {
  reading: { zh: '读取声音', en: 'Reading the sound' },
  separating: { zh: '分离', en: 'Separating' },
  writing: { zh: '写文件', en: 'Writing the files' },
} satisfies Record<string, Texts>;

/** The share of the whole that reading takes, and with the writing. */
const READING = 0.04;
/**
 * What lies between the two is shared equally by the stages, and the rest is left for writing.
 */
const SEPARATING = 0.95;

const LOUD: Remark = {
  code: 'separate.clipped',
  severity: 'warn',
  message: {
    zh: '有的茎比满刻度还响，FLAC 装不下，峰值被削掉了',
    en: 'Some stems are louder than full scale, which FLAC can’t hold: their peaks were cut off',
  },
  fixHint: { zh: '选 WAV 就不会', en: 'WAV keeps them' },
};

/** One separation, from the source to the files of its stems. */
export class Run {
  private readonly context: Context;
  private readonly registry: Registry;
  private readonly separator: Separator;
  private readonly order: Order;
  private readonly folder: string;
  private readonly call: ToolCall;
  /**
   * Set when the object is made, so the time includes the reading.
   */
  private readonly begin = performance.now();

  /** `folder` is for what is made on the way. */
  constructor(
    context: Context,
    registry: Registry,
    separator: Separator,
    order: Order,
    folder: string,
    call: ToolCall,
  ) {
    this.context = context;
    this.registry = registry;
    this.separator = separator;
    this.order = order;
    this.folder = folder;
    this.call = call;
  }

  private get seconds(): number {
    return (performance.now() - this.begin) / 1000;
  }

  /** Tells of the whole job as one, and of the time that it still takes. */
  private tell(phase: keyof typeof PHASES, fraction: number, stage = 0): void {
    const { jobId, stages } = this.order;
    this.call.progress(fraction);
    // Until 0.06 of the whole is done, too little has passed to tell the rest from it. Later, 20
    // seconds at a fraction of 0.25 give 20 / 0.25 * 0.75 = 60 seconds to go.
    const isKnown = phase === 'separating' && fraction > READING * 1.5;
    const event = {
      event: 'separate.progress',
      jobId,
      phase: PHASES[phase][this.context.lang()],
      fraction,
      stage: [stage, stages.length],
      ...(isKnown && { etaS: Math.round((this.seconds / fraction) * (1 - fraction)) }),
    };
    this.context.ports.emit({ ev: 'separate', event });
  }

  /** The sound as models want it, and the stages with what is left of them from earlier runs. */
  private async prepare(): Promise<{ sound: string; stages: Planned[] }> {
    const { source, stages, format } = this.order;
    const { signal } = this.call;
    this.tell('reading', 0);
    const progress = (done: number) => this.tell('reading', done * READING);
    const file = await source.file(this.folder, { signal, progress });
    const { from, to } = source;
    const sound = join(this.folder, 'source.wav');
    // `to` is left out when the source has no end, instead of being sent as undefined.
    const task = { ...file, from, ...(to !== undefined && { to }), out: sound };
    const { frames, digest } = await this.separator.ask('prepare', task, { signal });
    // Stops before any model is started on an empty sound.
    if (frames === 0) throw refusal(FAILED, '这一段里没有声音', 'There is no sound in this part');
    return { sound, stages: await withEarlier(this.registry, digest, stages, format) };
  }

  /** What a run would take. */
  async estimate(): Promise<object> {
    // Reads and prepares the whole sound, as it can't otherwise be known which stages are kept,
    // but runs no model.
    const { stages } = await this.prepare();
    const told = stages.map(async ({ model, kept }) => ({
      model: { name: model.name, sha256: model.sha256 },
      estimatedMemoryMb: await this.registry.memoryOf(model),
      cache: kept !== undefined,
    }));
    const { backend: requested } = this.order;
    // Whether a graphics card can do it shows when it has to.
    const backend = requested !== 'gpu' && { backend: { requested, effective: 'cpu', models: [] } };
    return { stages: await Promise.all(told), issues: [], ...backend };
  }

  async separate(song: Song): Promise<{ stems: Stem[]; reply: object }> {
    const { source, backend: requested, format } = this.order;
    const { signal } = this.call;
    const { sound, stages } = await this.prepare();
    const stems: Stem[] = [];
    const models: { name: string; effective: Backend; reason?: string }[] = [];
    let peak = 0;
    // Moves on from stage to stage: first the prepared sound, then whichever stem was passed on.
    let input = sound;
    for (const [stage, { model, passes, names, kept }] of stages.entries()) {
      // With two stages each gets 0.455, so the second begins at 0.495.
      const share = (SEPARATING - READING) / stages.length;
      const before = READING + stage * share;
      // In the order of `model.stems`, by which the results are matched again below. The number of
      // the stage keeps files of different stages apart.
      const outs = model.stems.map((_, index) => join(this.folder, `${stage}-${index}.wav`));
      this.tell('separating', before, stage);
      // A kept stage adds nothing to `models` or `peak`, so the reply names just the models that
      // ran this time.
      if (!kept) {
        const progress = (done: number) => this.tell('separating', before + done * share, stage);
        const backend = requested === 'gpu' ? 'gpu' : 'cpu';
        const task = { recipe: model.recipe, backend, source: input, outs } as const;
        const ran = await this.separator.ask('separate', task, { signal, progress });
        await this.registry.noteMemory(model, ran.memoryMb);
        models.push({
          name: model.name,
          effective: ran.backend,
          ...(ran.reason && { reason: ran.reason[this.context.lang()] }),
        });
        peak = Math.max(peak, ...ran.peaks);
      }
      for (const [index, stem] of model.stems.entries()) {
        // Kept files are found by the name of the stem, new ones by position. A kept stage may
        // lack the stem that it passes on; `input` then stays as it was.
        const path = kept ? kept.find(({ name }) => name === stem)?.path : outs[index];
        // The stem that is passed on is not delivered. The last stage passes none, so all of its
        // stems are.
        if (stem !== passes) stems.push({ stage, stem, name: names[index], path: path!, isKept: kept !== undefined });
        else if (path) input = path;
      }
    }
    this.tell('writing', SEPARATING, stages.length - 1);
    // The set names a model once even if it works in two stages, as in "song - Low - Quarters".
    const title = [source.name, ...new Set(stages.map(({ model }) => model.name))].join(' - ');
    const { outputDir, outputDirExact } = this.order;
    const place = { title, format, outputDir, outputDirExact };
    const out = await bringOut(this.context, song, stems, place, signal);
    // Comes after the delivery because it needs the final paths; those in `folder` are only for
    // the way.
    await rememberStems(this.registry, stages, out);
    // One stage on the graphics card is enough for `gpu`. When every stage was kept, it says
    // `cpu`.
    const effective = models.some((one) => one.effective === 'gpu') ? 'gpu' : 'cpu';
    // A peak of 1 is full scale. It is the highest of all stages that ran, including stems that
    // were only passed on.
    const issues = peak > 1 && format === 'flac' ? [issueOf(LOUD, this.context.lang())] : [];
    const reply = {
      stems: out.map(({ name, path }) => ({ name, path })),
      outputDir: dirname(out[0].path),
      seconds: Math.round(this.seconds * 10) / 10,
      backend: { requested, effective, models },
      issues,
    };
    return { stems: out, reply };
  }
}
