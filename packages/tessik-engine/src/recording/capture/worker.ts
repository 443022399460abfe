/*
 * Records devices into WAV files inside a worker thread, from the moment it is loaded until a
 * `finish` message comes. Sound from a device passes through a `FrameClock`, which holds it back
 * for about a second and finds what is missing; then each file gets its own channels of it.
 * Meanwhile timers report levels, start times and devices that fell silent.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { openSource, type Source } from '../../inputs/index.ts';
import { WavWriter } from '../../signal/index.ts';
import { FrameClock, type Piece } from './frame-clock.ts';
import type { CapturedFile, CaptureOptions, FromCapture, Gap, InputPlan, Levels, ToCapture } from './messages.ts';

const LEVELS_MS = 50;
const NOTE_MS = 500;
/** How long to wait for the last sound when the device is slow. */
const TAIL_MS = 600;
/** Some systems don't tell that a device is gone: it only falls silent. */
const GONE_MS = 4000;

const { sampleRate, inputs: plans } = workerData as CaptureOptions;
const say = (message: FromCapture) => parentPort!.postMessage(message);
/**
 * Milliseconds since the epoch, but counted on from a fixed origin, so that setting the system's
 * clock makes no jump in the recording.
 */
const clock = () => performance.timeOrigin + performance.now();

/** One device, written to its files while it runs. */
class Input {
  readonly plan: InputPlan;
  /**
   * Settles once: with the first sound, or with an error if the source ends before any came.
   */
  readonly started: Promise<void>;
  private readonly time: FrameClock;
  private readonly files: { writer: WavWriter; trackId: string; path: string; channels: number[] }[];
  private readonly gaps: Gap[] = [];
  private readonly peaks: Float32Array;
  private source: Source | undefined;
  /**
   * Frames written so far, silence for gaps included, and so the place in the files where the next
   * piece goes.
   */
  private frames = 0;
  private heard = 0;
  private silentNotes = 0;
  private lost: string | undefined;
  private begin: () => void = () => undefined;
  private fail: (error: Error) => void = () => undefined;
  /**
   * Tracks whose problem was already told. Only the first one is sent for each, even if another
   * kind follows.
   */
  private readonly told = new Set<string>();

  constructor(plan: InputPlan) {
    this.plan = plan;
    this.time = new FrameClock(plan.channels, sampleRate);
    this.peaks = new Float32Array(plan.channels);
    this.files = plan.files.map((file) => ({
      ...file,
      writer: new WavWriter(file.path, file.channels.length, sampleRate),
    }));
    this.started = new Promise((resolve, reject) => {
      this.begin = resolve;
      this.fail = reject;
    });
  }

  async open(): Promise<void> {
    const { device, channels } = this.plan;
    const wanted = { channels, sampleRate, ...(device !== undefined && { device }) };
    this.source = await openSource(wanted, {
      hear: (samples) => this.hear(samples),
      end: (reason) => {
        this.lost = reason;
        this.fail(new Error(reason));
        for (const { trackId } of this.files) this.tell(trackId, 'gone');
      },
    });
    // An open source is not enough; the caller waits until sound has really arrived.
    await this.started;
  }

  private tell(trackId: string, problem: string): void {
    if (this.told.has(trackId)) return;
    this.told.add(trackId);
    say({ is: 'problem', trackId, problem });
  }

  private hear(samples: Float32Array): void {
    this.heard = clock();
    this.silentNotes = 0;
    const { channels } = this.plan;
    // The channels are interleaved: with two of them, sample 5 belongs to channel 1.
    for (let i = 0; i < samples.length; i++) {
      const level = Math.abs(samples[i]);
      if (level > this.peaks[i % channels]) this.peaks[i % channels] = level;
    }
    // The pieces that come out are older than these samples, and may be none at all during the
    // first second.
    for (const piece of this.time.add(samples, this.heard)) this.write(piece);
    this.begin();
  }

  private write({ samples, missing }: Piece): void {
    const { channels } = this.plan;
    if (missing > 0) {
      // Noted before `frames` moves on: with 96,000 frames written and 4800 missing, the gap is at
      // 96,000 and the piece begins at 100,800.
      this.gaps.push({ frame: this.frames, frames: missing });
      // Each file of the device skips the same number, which keeps its tracks in step.
      for (const { writer } of this.files) writer.skip(missing);
    }
    const frames = samples.length / channels;
    for (const { writer, channels: chosen, trackId } of this.files) {
      const own = new Float32Array(frames * chosen.length);
      // Picks the chosen channels out of each frame. With two channels and `chosen` being [1],
      // frame 3 takes sample 3 * 2 + 1 = 7.
      for (let frame = 0; frame < frames; frame++)
        for (let at = 0; at < chosen.length; at++)
          own[frame * chosen.length + at] = samples[frame * channels + chosen[at]];
      writer.write(own);
      if (writer.problem !== undefined) this.tell(trackId, writer.problem);
    }
    this.frames += missing + frames;
  }

  levels(): Levels[] {
    const { device } = this.plan;
    const found = Array.from(this.peaks, (peak, channel) => ({
      ...(device !== undefined && { device }),
      channel,
      peak,
      clipped: peak >= 1,
    }));
    // Starts afresh, so that each report has the peaks since the one before.
    this.peaks.fill(0);
    return found;
  }

  note(): void {
    for (const { writer } of this.files) writer.note();
    // Counted, since a computer that wakes up has heard nothing for hours.
    this.silentNotes++;
    // Eight silent notes make 4000 ms, which is not yet more than `GONE_MS`; the ninth tells it.
    // Any sound sets the count back to 0.
    if (this.silentNotes * NOTE_MS > GONE_MS) for (const { trackId } of this.files) this.tell(trackId, 'gone');
  }

  get startMs(): number {
    return this.time.startMs;
  }

  /** All that was heard up to a moment. */
  async finish(atMs: number): Promise<CapturedFile[]> {
    const latest = clock() + TAIL_MS;
    // Sound that arrives at `atMs` or later shows that the device has got that far. A lost device
    // is not waited for, and with `atMs` 0, as sent after a failed start, the loop ends at once.
    while (this.lost === undefined && this.heard < atMs && clock() < latest)
      await new Promise((done) => setTimeout(done, 10));
    this.source?.close();
    // What the clock still holds has to be written before the writers close, or the last second
    // would be cut off.
    for (const piece of this.time.rest()) this.write(piece);
    return this.files.map(({ writer, trackId, path }) => {
      writer.close();
      // The writer's own problem goes first, as it tells more about this file than the lost device
      // does.
      const problem = writer.problem ?? (this.lost === undefined ? undefined : 'gone');
      const { frames } = writer;
      return {
        trackId,
        path,
        startMs: this.startMs,
        frames,
        gaps: this.gaps,
        ...(problem !== undefined && { problem }),
      };
    });
  }
}

let inputs: Input[] = [];
const tellStart = () =>
  say({
    is: 'started',
    startMs: Object.fromEntries(
      inputs.flatMap((input) => input.plan.files.map(({ trackId }) => [trackId, input.startMs])),
    ),
  });

const timers: NodeJS.Timeout[] = [];

parentPort!.on('message', async ({ atMs }: ToCapture) => {
  // Stopped first, so that no levels or start times are sent while the files are being finished.
  for (const timer of timers) clearInterval(timer);
  const files = await Promise.all(inputs.map((input) => input.finish(atMs)));
  say({ is: 'finished', files: files.flat() });
  // The open port keeps the thread alive; closing it lets the thread end.
  parentPort!.close();
});

try {
  // Assigned before anything is opened, so that a `finish` after a failed start still reaches the
  // inputs.
  inputs = plans.map((plan) => new Input(plan));
  await Promise.all(inputs.map((input) => input.open()));
  tellStart();
  timers.push(setInterval(() => say({ is: 'levels', inputs: inputs.flatMap((input) => input.levels()) }), LEVELS_MS));
  timers.push(
    setInterval(() => {
      for (const input of inputs) input.note();
      // Sent again because the clock may still move the start earlier during its first second.
      tellStart();
    }, NOTE_MS),
  );
} catch (error) {
  say({ is: 'failed', message: error instanceof Error ? error.message : String(error) });
}
