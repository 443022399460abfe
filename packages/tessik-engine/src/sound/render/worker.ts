import { closeSync, openSync, writeSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { BLOCK } from '../effects/index.ts';
import { Performer } from '../performer.ts';
import { Banks } from '../tracks/index.ts';
import type { FromRenderer, RenderJob } from './job.ts';

const PIECE = BLOCK * 256;
/** Below this nothing is left that 24 bits would show. */
const SILENCE = 1e-7;

class OutputFile {
  private readonly file: number;
  private readonly piece = new Float32Array(PIECE * 2);
  private filled = 0;

  constructor(path: string) {
    this.file = openSync(path, 'w');
  }

  add(left: Float32Array, right: Float32Array, count: number): void {
    for (let i = 0; i < count; i++) {
      this.piece[this.filled++] = left[i];
      this.piece[this.filled++] = right[i];
    }
    if (this.filled >= this.piece.length - BLOCK * 2) this.flush();
  }

  private flush(): void {
    const bytes = new Uint8Array(this.piece.buffer, 0, this.filled * 4);
    for (let written = 0; written < bytes.length; ) written += writeSync(this.file, bytes, written);
    this.filled = 0;
  }

  close(): void {
    this.flush();
    closeSync(this.file);
  }
}

const say = (message: FromRenderer) => parentPort!.postMessage(message);

async function render({ plan, from, to, tailSeconds, outputs }: RenderJob): Promise<number> {
  await Banks.ready();
  const performer = new Performer(plan.sampleRate, new Banks());
  performer.update(plan);
  performer.seek(from);
  performer.play();
  const targets = outputs.map(({ strip, tap, file }) => {
    const found = performer.mixer.strip(strip);
    const sound = tap === 'pre' ? found?.tap('pre') : found && [found.left, found.right];
    if (!sound) throw new Error(`no strip ${strip}`);
    return { sound, file: new OutputFile(file) };
  });
  const length = to - from;
  const longest = length + tailSeconds * plan.sampleRate;
  let frames = 0;
  let quiet = 0;
  let said = 0;
  while (frames < longest && (frames < length || quiet < plan.sampleRate / 2)) {
    performer.block();
    const count = Math.min(BLOCK, longest - frames);
    let loud = false;
    for (const { sound, file } of targets) {
      for (let i = 0; i < count && !loud; i++)
        loud = Math.abs(sound[0][i]) > SILENCE || Math.abs(sound[1][i]) > SILENCE;
      file.add(sound[0], sound[1], count);
    }
    quiet = loud ? 0 : quiet + count;
    frames += count;
    if (frames - said < plan.sampleRate) continue;
    said = frames;
    say({ done: Math.min(frames / length, 1) });
  }
  for (const { file } of targets) file.close();
  performer.close();
  return frames;
}

render(workerData as RenderJob).then(
  (frames) => say({ frames }),
  (error: unknown) => say({ error: error instanceof Error ? (error.stack ?? error.message) : String(error) }),
);
