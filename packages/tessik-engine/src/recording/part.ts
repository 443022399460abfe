/*
 * Offers recording as methods by project, with one recorder per song, made on first use and closed
 * before its song closes. Calibration runs in the background: one method starts it and another is
 * asked for the outcome. Recorders and calibration share the same latencies, so a measured delay
 * holds for the next recording.
 */
import { REFUSALS } from '@lumivane/core/music';
import { type MakePart, refusal, type Song } from '../engine/index.ts';
import { inputOfTrack } from '../inputs/index.ts';
import { listDevices } from '../sound/index.ts';
import { Latencies } from './latency.ts';
import { Recorder } from './recorder.ts';

/** Sound and notes are recorded into songs here. */
export const makeRecording: MakePart = (context) => {
  const latencies = new Latencies(context);
  const recorders = new WeakMap<Song, Recorder>();
  const measured = new WeakMap<Song, { pending: boolean; latencyMs?: number }>();
  const of = (project: string): Recorder => {
    const song = context.songs.get(project);
    let recorder = recorders.get(song);
    if (!recorder) {
      const made = new Recorder(context, song, latencies);
      recorder = made;
      recorders.set(song, made);
      song.beforeClose(() => made.close());
    }
    return recorder;
  };

  return {
    methods: {
      'record.start': ({ project, args }) => of(project).start(args),
      'record.stop': ({ project, args }) => of(project).stop(args?.keepPlaying),
      'record.status': ({ project }) => of(project).status(),
      'record.recover': ({ project, restore }) => of(project).recover(restore),
      'record.calibrate': async ({ project }) => {
        const song = context.songs.get(project);
        const { trackOrder } = song.tables.project._;
        const { inputs } = await listDevices();
        const armed = trackOrder.map((id) => song.tables.tracks[id]).find((track) => track.record?.armed);
        const device = inputOfTrack(armed ?? {}, inputs)?.device;
        if (!device)
          throw refusal(REFUSALS.notAvailable, '没有找到声音输入设备', 'No device for sound input was found');
        // This object marks the run. When a second calibration begins before the first is done,
        // the entry holds another object, and the late result of the first is ignored.
        const measuring = { pending: true };
        measured.set(song, measuring);
        const end = (latencyMs?: number) => {
          if (measured.get(song) === measuring) measured.set(song, { pending: false, latencyMs });
        };
        // Not awaited, so the call answers at once. A failure is only logged and ends as a result
        // without a latency.
        latencies.measure(song, device).then(end, (error: unknown) => {
          context.ports.log(`calibration: ${String(error)}`);
          end();
        });
        return {};
      },
      'record.calibrationResult': ({ project }) => {
        // A null result with pending true means it still runs; null with pending false means that
        // none was started, no tone came back, or it failed.
        const { pending = false, latencyMs } = measured.get(context.songs.get(project)) ?? {};
        return { result: latencyMs === undefined ? null : { latencyMs }, pending };
      },
    },
    // Before the songs are saved.
    shutdown: async () => {
      await Promise.all(context.songs.all().map((song) => recorders.get(song)?.close()));
    },
  };
};
