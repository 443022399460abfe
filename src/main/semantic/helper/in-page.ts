// These functions run in the page, each by itself: they share nothing but `model`.
import type { Wllama } from '@wllama/wllama';

declare const self: { model?: Wllama };
declare const navigator: { gpu?: { requestAdapter(): Promise<{ info: { isFallbackAdapter: boolean } } | null> } };

interface Picture {
  width: number;
  height: number;
  close(): void;
}
interface Painter {
  fillStyle: string;
  fillRect(x: number, y: number, width: number, height: number): void;
  drawImage(picture: Picture, x: number, y: number, width: number, height: number): void;
}
declare const createImageBitmap: (file: Blob) => Promise<Picture>;
declare class OffscreenCanvas {
  constructor(width: number, height: number);
  width: number;
  height: number;
  getContext(kind: '2d'): Painter | null;
  convertToBlob(): Promise<Blob>;
}

export async function loadModel(given: {
  module: string;
  wasm: string;
  files: string[];
  ctx: number;
  threads: number;
}) {
  const { module, wasm, files, ctx, threads } = given;
  const library: typeof import('@wllama/wllama') = await import(module);
  await self.model?.exit();
  self.model = undefined;
  const model = new library.Wllama({ default: wasm }, { suppressNativeLog: true });
  // Its code for other browsers would come from the network.
  model.setCompat(null);
  const adapter = await navigator.gpu?.requestAdapter().catch(() => null);
  const gpu = !!adapter && !adapter.info.isFallbackAdapter;
  const blobs = await Promise.all(files.map(async (address) => (await fetch(address)).blob()));
  const sizes = { n_ctx: ctx, n_batch: ctx, n_ubatch: ctx, n_parallel: 1, n_threads: threads };
  await model.loadModel(blobs, { embeddings: true, ...sizes, ...(!gpu && { n_gpu_layers: 0 }) });
  self.model = model;
  return { gpu, media: model.supportInputModality('image') };
}

/** A text that is longer than the batch is refused, and only the model knows its length: it is cut until it fits. */
export async function embedText(text: string): Promise<number[]> {
  for (let length = text.length; ; length = Math.floor(length * 0.7)) {
    try {
      const { data } = await self.model!.createEmbedding({ input: text.slice(0, length).toWellFormed() || ' ' });
      return data[0]!.embedding as number[];
    } catch (error) {
      if (length < 200) throw error;
    }
  }
}

/** `budget` is in tokens, each of which stands for a square of 48 pixels. */
export async function embedImage({ address, budget }: { address: string; budget: number }): Promise<number[]> {
  const picture = await createImageBitmap(await (await fetch(address)).blob());
  const scale = Math.min(1, Math.sqrt((budget * 48 * 48) / (picture.width * picture.height)));
  const canvas = new OffscreenCanvas(Math.ceil(picture.width * scale), Math.ceil(picture.height * scale));
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#fff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  const png = await (await canvas.convertToBlob()).arrayBuffer();
  const { data } = await self.model!.createEmbedding({ input: [{ type: 'image', data: png }] });
  return data[0]!.embedding as number[];
}
