/*
 * Plays one share of a song in a worker thread and measures or stores what its outputs give. For
 * each block the performer plays, with the sums of other threads added by way of `inject`; then
 * the recorders take their sound, and a share that has `gives` writes its gathered strips for the
 * thread that mixes. Progress goes to the parent as messages, and the measurements follow when all
 * is closed.
 */
import { closeSync, openSync, writeSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { type Loudness, LoudnessMeter, type Spectrum, SpectrumMeter } from '../../signal/index.ts';
import { BLOCK } from '../effects/index.ts';
import { Strip } from '../mixer/index.ts';
import { Performer } from '../performer.ts';
import { Banks } from '../tracks/index.ts';
import type { FromRenderer, Measured, Output, Share } from './job.ts';
import { SumsReader, SumsWriter } from './sums.ts';

const PIECE = BLOCK * 256;
/** Below this nothing is left that 24 bits would show. */
const SILENCE = 1e-7;
/** It has ended when nothing was heard for so long. */
const END_SECONDS = 0.5;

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
    // Keeps room for one more whole block of both sides, so add() never runs over the end as long
    // as `count` is at most BLOCK.
    if (this.filled > this.piece.length - BLOCK * 2) this.flush();
  }

  private flush(): void {
    const bytes = new Uint8Array(this.piece.buffer, 0, this.filled * 4);
    // writeSync may take fewer bytes than it was offered, so it goes on from where the last call
    // stopped.
    for (let written = 0; written < bytes.length; ) written += writeSync(this.file, bytes, written);
    this.filled = 0;
  }

  close(): void {
    this.flush();
    closeSync(this.file);
  }
}

/** One strip's sound on its way to a file and a meter. */
class Recorder {
  private readonly left: Float32Array;
  private readonly right: Float32Array;
  private readonly master: Strip | undefined;
  private readonly file: OutputFile | undefined;
  private readonly meter: LoudnessMeter | undefined;
  private readonly spectrum: SpectrumMeter | undefined;
  /** What looks ahead gives its first sound so many frames later than others. */
  readonly latency: number;
  private skip: number;
  private room: number;

  constructor(
    { strip, tap, file, measure, spectrum, throughMaster }: Output,
    performer: Performer,
    { plan, master }: Share,
    longest: number,
  ) {
    const found = performer.mixer.strip(strip);
    if (!found) throw new Error(`no strip ${strip}`);
    // These arrays are fetched once and read again at each take(), so the strip has to go on
    // writing into the same ones.
    [this.left, this.right] = tap === 'post' ? [found.left, found.right] : found.tap(tap);
    this.master = throughMaster && master ? new Strip(master, plan.sampleRate) : undefined;
    this.file = file === undefined ? undefined : new OutputFile(file);
    this.meter = measure ? new LoudnessMeter(plan.sampleRate) : undefined;
    this.spectrum = spectrum ? new SpectrumMeter(plan.sampleRate) : undefined;
    // The input tap lies before the strip's own effects and has none of their delay; a master adds
    // its delay to either.
    this.latency = (tap === 'input' ? 0 : found.latency) + (this.master?.latency ?? 0);
    this.skip = this.latency;
    this.room = longest;
  }

  /** True when there is anything to hear. */
  take(tick: number): boolean {
    let { left, right } = this;
    // The sound is copied into a master of this recorder's own: the strip's buffers stay as they
    // are for other recorders and for the writer, which read them later in the same block.
    if (this.master) {
      this.master.left.set(left);
      this.master.right.set(right);
      this.master.fed = true;
      this.master.process(tick, () => undefined);
      ({ left, right } = this.master);
    }
    const loud = isLoud(left, right);
    // Drops the frames of the latency, then stops at `longest`. With a latency of two and a half
    // blocks, the first two calls add nothing and the third adds its second half.
    const first = Math.min(this.skip, BLOCK);
    const count = Math.min(BLOCK - first, this.room);
    this.skip -= first;
    this.room -= count;
    if (first > 0) [left, right] = [left.subarray(first), right.subarray(first)];
    this.file?.add(left, right, count);
    this.meter?.add(left, right, count);
    this.spectrum?.add(left, right, count);
    return loud;
  }

  close(): { loudness: Loudness | undefined; spectrum: Spectrum | undefined } {
    this.file?.close();
    return { loudness: this.meter?.result, spectrum: this.spectrum?.result };
  }
}

function isLoud(left: Float32Array, right: Float32Array): boolean {
  for (let i = 0; i < BLOCK; i++) if (Math.abs(left[i]) > SILENCE || Math.abs(right[i]) > SILENCE) return true;
  return false;
}

const say = (message: FromRenderer) => parentPort!.postMessage(message);

async function render(share: Share): Promise<Measured> {
  const { plan, from, to, tailSeconds, outputs, gives, takes } = share;
  await Banks.ready();
  const performer = new Performer(plan.sampleRate, new Banks());
  performer.update(plan);
  performer.seek(from);
  performer.play();
  const { mixer } = performer;
  const length = to - from;
  const longest = length + Math.round(tailSeconds * plan.sampleRate);
  const recorders = outputs.map((output) => new Recorder(output, performer, share, longest));
  const writer = gives && new SumsWriter(gives);
  const gathered = gives?.strips.map((id) => mixer.strip(id)!) ?? [];
  const readers = takes.map((sums) => ({
    sums: new SumsReader(sums),
    strips: sums.strips.map((id) => mixer.strip(id)!),
  }));
  const inject = () => {
    for (const { sums, strips } of readers) sums.add(strips);
  };

  const late = recorders.reduce((most, { latency }) => Math.max(most, latency), 0);
  // Counts frames as the most delayed recorder gives them. With a latency of 100 and a `longest`
  // of 1000, 1100 frames are played, and a recorder without latency stops at 1000 because its room
  // is used up.
  let frames = -late;
  let quiet = 0;
  let said = 0;
  // The song itself is played to its end even through silence; the tail ends at `longest` or after
  // half a second of quiet, and quiet from before the song's end counts towards that.
  while (frames < longest && (frames < length || quiet < plan.sampleRate * END_SECONDS)) {
    const { tick } = performer;
    performer.block(inject);
    let loud = gathered.some(({ left, right }) => isLoud(left, right));
    // take() must stand before the `||`: behind it, a loud strip would keep the later recorders
    // from getting this block.
    for (const recorder of recorders) loud = recorder.take(tick) || loud;
    writer?.write(gathered);
    quiet = loud ? 0 : quiet + BLOCK;
    frames = Math.min(frames + BLOCK, longest);
    if (frames - said < plan.sampleRate) continue;
    said = frames;
    say({ done: Math.min(frames / length, 1) });
  }
  writer?.end();
  // This share may end before those that feed it, and a writer with a full ring would then wait
  // for ever.
  for (const { sums } of readers) sums.leave();
  performer.close();
  const heard = recorders.map((recorder) => recorder.close());
  return { frames, loudness: heard.map(({ loudness }) => loudness), spectra: heard.map(({ spectrum }) => spectrum) };
}

// Sent after the recorders have closed their files, so these are complete when the message
// arrives.
render(workerData as Share).then((measured) => say({ measured }));
