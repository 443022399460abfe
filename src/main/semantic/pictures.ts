/*
 * Turns batches of pictures and PDF pages into vectors, one result per request and in the same
 * order, with null where none could be had. Pages are first drawn to files, which the helper then
 * reads. `started` holds what was drawn ahead for the next batch; `tidy` releases what no batch
 * came to fetch.
 */
import { tx } from '@lumivane/core/i18n';
import type { ImageRequest } from '@lumivane/core/semantic';
import type { Rendered } from './documents.ts';
import type { EmbedHelper } from './embed-helper.ts';

export interface PicturePorts {
  helper: Pick<EmbedHelper, 'ensure' | 'images'>;
  place(path: string): string;
  renderPages(path: string, pages: number[]): Promise<Rendered>;
}

/** Tokens of the model for one picture. */
const IMAGE_BUDGET = 280;

/** The pages that are asked of each PDF. */
function pagesOf(requests: ImageRequest[]): [pdf: string, pages: number[]][] {
  const byPdf = Map.groupBy(
    requests.filter((request) => 'pdf' in request),
    ({ pdf }) => pdf,
  );
  // Requests for a.pdf page 3, b.pdf page 1 and a.pdf page 5 give a.pdf with [3, 5] and b.pdf with
  // [1].
  return [...byPdf].map(([pdf, asked]) => [pdf, asked.map(({ page }) => page)]);
}

/** Embeds pictures and pages of PDFs. The next batch's pages are drawn while the model works on this one. */
export function createPictures({ helper, place, renderPages }: PicturePorts) {
  const started = new Map<string, Promise<Rendered | undefined>>();
  let perImage = 0.8;

  const keyOf = (pdf: string, pages: number[]) => `${pdf}#${pages.join()}`;

  function render(pdf: string, pages: number[]): Promise<Rendered | undefined> {
    const rendering =
      started.get(keyOf(pdf, pages)) ??
      renderPages(pdf, pages).catch((error) => void console.warn(tx('[semantic] 渲染失败'), pdf, error.message));
    started.set(keyOf(pdf, pages), rendering);
    return rendering;
  }

  async function embedImages(batch: ImageRequest[], next: ImageRequest[]): Promise<(Float32Array | null)[]> {
    await helper.ensure('full');
    const start = performance.now();
    const groups = pagesOf(batch);
    const rendering = groups.map(async ([pdf, pages]) => [pdf, await render(pdf, pages)] as const);
    // The callbacks above have already run as far as their first await, so the keys are there to
    // delete. From here on this batch alone releases these renderings, and `tidy` cannot take them
    // away while the model reads the files.
    for (const [pdf, pages] of groups) started.delete(keyOf(pdf, pages));
    for (const [pdf, pages] of pagesOf(next)) void render(pdf, pages);
    const rendered = new Map(await Promise.all(rendering));
    try {
      const files = batch.map((one) =>
        'image' in one ? place(one.image) : rendered.get(one.pdf)?.files.get(one.page),
      );
      const present = files.filter((file) => file !== undefined);
      const { vectors = [], errors = [] } = present.length > 0 ? await helper.images(present, IMAGE_BUDGET) : {};
      for (const [at, error] of errors.entries())
        if (error) console.warn(tx('[semantic] 图片算不了'), present[at], error);
      // A moving average in seconds, without the time to load the model. From 0.8, a batch of 4
      // that takes 2 s gives 0.56 + 0.3 * 0.5 = 0.71, so 100 pictures are then put at 71 s.
      perImage = 0.7 * perImage + (0.3 * (performance.now() - start)) / 1000 / Math.max(1, batch.length);
      // Vectors follow `present`, which has no gaps. Files [x, undefined, y] with vectors [v0, v1]
      // become [v0, null, v1].
      return files.map((file) => (file ? (vectors[present.indexOf(file)] ?? null) : null));
    } finally {
      await Promise.allSettled([...rendered.values()].map((pages) => pages?.done()));
    }
  }

  return {
    embedImages,
    secondsFor: (count: number): number => Math.round(count * perImage),
    /** Drops what was drawn ahead and not used. */
    tidy(): void {
      for (const rendering of started.values()) rendering.then((pages) => pages?.done()).catch(() => {});
      started.clear();
    },
  };
}

export type Pictures = ReturnType<typeof createPictures>;
