import { REFUSALS } from '@lumivane/core/music';
import { type MakePart, refusal, type Song } from '../engine/index.ts';
import { listDevices } from '../sound/index.ts';
import { Latencies } from './latency.ts';
import { Recorder } from './recorder.ts';

/** Sound and notes are recorded into songs here. */
export const makeRecording: MakePart = (context) => {
  const latencies = new Latencies(context);
  const recorders = new WeakMap<Song, Recorder>();
  const measured = new WeakMap<Song, number | undefined>();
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
        const device =
          inputs.find(({ id }) => id === armed?.record?.inputDevice) ?? inputs.find((one) => one.default) ?? inputs[0];
        if (!device)
          throw refusal(REFUSALS.notAvailable, '没有找到声音输入设备', 'No device for sound input was found');
        measured.delete(song);
        latencies.measure(song, device).then(
          (latencyMs) => measured.set(song, latencyMs),
          (error: unknown) => context.ports.log(`calibration: ${String(error)}`),
        );
        return {};
      },
      'record.calibrationResult': ({ project }) => {
        const latencyMs = measured.get(context.songs.get(project));
        return { result: latencyMs === undefined ? null : { latencyMs } };
      },
    },
    // Before the songs are saved.
    shutdown: async () => {
      await Promise.all(context.songs.all().map((song) => recorders.get(song)?.close()));
    },
  };
};
