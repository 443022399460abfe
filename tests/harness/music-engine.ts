/*
 * Runs the music engine inside the test's own process, with plain functions in the place of its
 * host: events are kept and passed to listeners, and files are written to disk. Requests go
 * through `call`, which adds the open project and turns the reply into a promise. `pitchAt` needs
 * no engine: it tells from samples which note sounds, to be compared with `SCALE`. Whoever starts
 * an engine must call `stop`, which also removes its folder.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Command, EngineEvent, HostOptions, OpenProject, Reply } from '@lumivane/core/music';
import { createEngine } from '../../packages/tessik-engine/src/index.ts';

/**
 * C major from middle C, as MIDI numbers: four notes for each of the two bars.
 */
export const SCALE = [60, 62, 64, 65, 67, 69, 71, 72];
/** Seconds between the notes of the scale. */
export const SCALE_BEAT = 0.4;

type Heard = EngineEvent & { bin?: Uint8Array };

/** The music engine in this process, with an open song: a scale on a flute, two bars at 150 beats a minute. */
export async function startMusicEngine(options: Partial<HostOptions> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'music-'));
  const events: Heard[] = [];
  const listeners = new Set<(event: Heard) => void>();
  const engine = createEngine(
    { nativePath: '', libraryRoot: join(folder, 'sounds'), idleExitMs: 60_000, lang: 'en', ...options },
    {
      emit(event, bin) {
        const heard = bin ? { ...event, bin } : event;
        events.push(heard);
        for (const listener of listeners) listener(heard);
      },
      save: (path, content) => writeFile(path, content),
      cacheFolder: folder,
      log: console.error,
    },
  );
  async function call<T>(method: string, params: object = {}): Promise<T> {
    // `project` is still undefined while the project is being created. As `params` is spread last,
    // a caller can name another project.
    const reply = await new Promise<Reply>((done) => engine.request(method, { project, ...params }, done));
    if (!reply.ok) throw new Error(`${reply.error.code}: ${reply.error.message}`);
    return reply.result as T;
  }
  let project: string | undefined;
  // At 150 beats a minute a beat lasts 60 / 150 = 0.4 seconds, which is `SCALE_BEAT`; the two must
  // change together.
  const fresh = { title: 'Scale', bpm: 150, timeSignature: [4, 4], bars: 2 };
  const path = join(folder, 'Scale.tessik.json');
  project = (await call<OpenProject>('project.create', { path, new: fresh })).project;
  const edit = (...commands: Command[]) => call('project.transact', { commands });
  // Bar 1 takes notes 0 to 3 of the scale and bar 2 notes 4 to 7. Notes start 960 ticks apart and
  // last 900, so a short gap parts them.
  const bar = (barNumber: number) => ({
    barNumber,
    notes: SCALE.slice((barNumber - 1) * 4, barNumber * 4).map((midiPitch, beat) => ({
      onsetTickInBar: beat * 960,
      durationTicks: 900,
      midiPitch,
    })),
  });
  const instrument = { engine: 'synth', program: 73 } as const;
  await edit(
    { cmd: 'addTrack', track: { id: 'flute', name: 'Flute', kind: 'instrument', instrument } },
    { cmd: 'writeBarClip', trackId: 'flute', startBar: 1, endBar: 2, bars: [bar(1), bar(2)] },
  );
  return {
    engine,
    folder,
    events,
    call,
    edit,
    /** The next event of which this is true. */
    until: (wanted: (event: Heard) => boolean) =>
      new Promise<Heard>((done) => {
        // Hears only events that come after `until` was called, so call it before the action that
        // causes the event. Earlier ones are in `events`.
        const listener = (event: Heard) => {
          if (!wanted(event)) return;
          listeners.delete(listener);
          done(event);
        };
        listeners.add(listener);
      }),
    async stop() {
      await new Promise<void>((done) => engine.shutdown(done));
      await rm(folder, { recursive: true, force: true });
    },
  };
}

/** The pitch of a moment as a MIDI number, by autocorrelation of the left channel. */
export function pitchAt(samples: Float32Array, second: number, sampleRate = 48_000): number {
  const length = 4096;
  const start = Math.round(second * sampleRate);
  // Left and right samples alternate, hence the step of two. What lies past the end counts as
  // silence.
  const heard = Float64Array.from({ length }, (_, i) => samples[(start + i) * 2] ?? 0);
  const likeness = (lag: number) => {
    let sum = 0;
    // Not zero, so that silence gives a likeness of 0 and not a division of zero by zero.
    let power = 1e-12;
    for (let i = 0; i + lag < length; i++) {
      sum += heard[i] * heard[i + lag];
      power += heard[i] ** 2 + heard[i + lag] ** 2;
    }
    // Lies between -1 and 1 however loud the sound is; a wave moved by a whole period comes close
    // to 1.
    return (2 * sum) / power;
  };
  const lags = Array.from({ length: 1500 }, (_, lag) => likeness(lag));
  // The smallest lags are left out, as any sound resembles itself when hardly moved: lag 0 gives
  // nearly 1.
  const highest = Math.max(...lags.slice(20));
  // The first peak that is as good as any: later ones are its multiples.
  const lag = lags.findIndex((value, at) => at > 20 && value > highest * 0.95 && value >= lags[at + 1]);
  const [before, here, after] = [lags[lag - 1], lags[lag], lags[lag + 1]];
  // Puts a parabola through the peak and its neighbours to find the top between whole lags. With
  // 0.98, 1 and 0.96 it moves by 0.02 / -0.12, a sixth of a sample towards the higher neighbour.
  const exact = lag + (before - after) / (2 * (before - 2 * here + after));
  // A lag of about 109.09 samples at 48,000 a second is 440 Hz, which gives 69.
  return 69 + 12 * Math.log2(sampleRate / exact / 440);
}
