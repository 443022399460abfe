// The program that computes vectors: JSON lines on its standard input and output, and llama.cpp as WebAssembly in an
// off-screen page. Its browser's profile is the folder that KQ_EMBED_PROFILE names.
import { rm } from 'node:fs/promises';
import { availableParallelism, loadavg } from 'node:os';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { openComputePage } from '@lumivane/runtime/compute';
import { embedImage, embedText, loadModel } from './in-page.ts';

type Request = { id: number } & (
  | { op: 'init'; text: string; mmproj: string | null; ctx: number }
  | { op: 'text'; inputs: string[] }
  | { op: 'image'; inputs: string[]; budget: number }
);

/** No item is longer, and a larger batch would take more memory than WebAssembly has. */
const LARGEST_BATCH = 2048;

/** Half of the free cores. The threads spin while they wait for each other, so more would be slower than one. */
const threadCount = (): number => Math.max(1, Math.round((availableParallelism() - loadavg()[0]!) / 2));

const profile = process.env.KQ_EMBED_PROFILE!;
const script = new URL(import.meta.resolve('@wllama/wllama'));
const opening = openComputePage(profile).then((page) => {
  void page.ended.then(() => leave(1));
  const [module, wasm] = [script, new URL('wasm/wllama.wasm', script)].map((file) => page.offer(fileURLToPath(file)));
  return { page, module: module!.address, wasm: wasm!.address };
});
opening.catch((error) => {
  console.error(error.message);
  process.exit(1);
});

let leaving = false;
async function leave(code: number): Promise<void> {
  if (leaving) return;
  leaving = true;
  await (await opening).page.close();
  await rm(profile, { recursive: true, force: true }).catch(() => {});
  process.exit(code);
}

/** Of an error in the page only its message is of use. */
const messageOf = (error: unknown): string =>
  String((error as Error).message)
    .split('\n')[0]!
    .replace(/^\w*Error: /, '');

function packed(rows: (number[] | null)[]) {
  const dim = rows.find(Boolean)?.length ?? 0;
  const bytes = Buffer.alloc(4 * dim * rows.length);
  for (const [at, row] of rows.entries())
    for (const [j, value] of (row ?? []).entries()) bytes.writeFloatLE(value, 4 * (at * dim + j));
  return { count: rows.length, vectors: bytes.toString('base64') };
}

async function answer(request: Request): Promise<object> {
  const { page, module, wasm } = await opening;
  if (request.op === 'init') {
    const start = performance.now();
    using text = page.offer(request.text);
    using projector = request.mmproj ? page.offer(request.mmproj) : undefined;
    const files = [text.address, ...(projector ? [projector.address] : [])];
    const ctx = Math.min(request.ctx, LARGEST_BATCH);
    const info = await page.run(loadModel, { module, wasm, files, ctx, threads: threadCount() });
    return { ...info, ms: Math.round(performance.now() - start) };
  }
  const rows: (number[] | null)[] = [];
  if (request.op === 'text') {
    for (const text of request.inputs) rows.push(await page.run(embedText, text));
    return packed(rows);
  }
  if (request.op !== 'image') throw new Error('unknown op');
  const errors: (string | null)[] = [];
  for (const file of request.inputs) {
    using picture = page.offer(file);
    const row = await page.run(embedImage, { address: picture.address, budget: request.budget }).catch(messageOf);
    rows.push(typeof row === 'string' ? null : row);
    errors.push(typeof row === 'string' ? row : null);
  }
  return { ...packed(rows), errors };
}

let queue = Promise.resolve();
process.stdout.on('error', () => leave(0));
createInterface({ input: process.stdin })
  .on('line', (line) => {
    const request: Request | { op: 'quit' } = JSON.parse(line);
    if (request.op === 'quit') return void leave(0);
    queue = queue.then(async () => {
      const reply = await answer(request).then(
        (fields) => ({ ok: true, ...fields }),
        (error) => ({ ok: false, error: messageOf(error) }),
      );
      process.stdout.write(`${JSON.stringify({ id: request.id, ...reply })}\n`);
    });
  })
  .on('close', () => leave(0));
