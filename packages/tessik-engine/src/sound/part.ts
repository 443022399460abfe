/*
 * Answers requests about sound by handing each one to the playback of the project it names. What
 * steers the transport calls that playback directly, while keys, previews and the spectrum go to
 * it as messages through `tell`. Units and defaults are settled here first: bars become ticks,
 * milliseconds become seconds, and velocities are brought to the scale of 127. `shutdown` ends all
 * playbacks of the context.
 */
import { barStartTick, PROJECT_ROW, pitchOfTypingKey, REFUSALS } from '@lumivane/core/music';
import { type MakePart, refusal } from '../engine/index.ts';
import { automatable } from './automatable.ts';
import { listDevices } from './devices.ts';
import { OFFERED_EFFECTS } from './effects/index.ts';
import { endAll, playbackOf } from './playbacks.ts';

/** Songs are heard through here: transport, device, and what the mixer can do. */
export const makeSound: MakePart = (context) => {
  // Looks the song up at each call, so no method holds on to a playback of its own.
  const of = (project: string) => playbackOf(context, context.songs.get(project));

  return {
    features: ['audio.startAsync', 'record.monitor'],
    methods: {
      'audio.start': async ({ project, deviceId, startPlaying }) => {
        const playback = of(project);
        const started = await playback.start(deviceId ?? null);
        const { alreadyRunning, silent } = started;
        // Refuses only a device that was asked for by name, on a fresh start, while there are
        // outputs to choose from. Without any output, or without a name, the silent start stands
        // and the caller reads `silent` in the answer.
        if (deviceId && silent !== undefined && !alreadyRunning && (await listDevices()).outputs.length > 0) {
          // Whoever named it can choose another.
          await playback.end();
          throw refusal(REFUSALS.notAvailable, silent, silent);
        }
        // Comes after the refusal above, so nothing plays on a device that is turned down.
        if (startPlaying) await playback.play();
        return { ...started, prepare: playback.prepare };
      },
      'audio.stop': async ({ project }) => {
        await of(project).end();
        return {};
      },
      'audio.devices': listDevices,
      'audio.setOutputDevice': async ({ project, deviceId }) => {
        await of(project).setDevice(deviceId ?? undefined);
        return {};
      },

      'transport.play': async ({ project }) => {
        await of(project).play();
        return {};
      },
      'transport.stop': ({ project }) => {
        of(project).stop();
        return {};
      },
      'transport.seekTick': ({ project, tick }) => {
        of(project).seekTick(tick);
        return {};
      },
      'transport.seekSample': ({ project, sample }) => {
        of(project).seek(sample);
        return {};
      },
      'transport.seekBar': ({ project, bar }) => {
        of(project).seekBar(bar);
        return {};
      },
      'transport.setLoopTicks': ({ project, region }) => {
        of(project).setLoop(region);
        return {};
      },
      'transport.setLoopBars': ({ project, region }) => {
        const { bars } = context.songs.get(project);
        // The last bar belongs to the loop, which therefore ends where the next bar starts: [2, 3]
        // runs from the start of bar 2 to the start of bar 4. An empty region is passed on as it
        // is.
        of(project).setLoop(region && [barStartTick(bars, region[0]), barStartTick(bars, region[1] + 1)]);
        return {};
      },
      'transport.setMetronome': ({ project, on, gainDb }) => {
        of(project).setMetronome(on, gainDb);
        return {};
      },
      'transport.setOutputGain': ({ project, db }) => {
        of(project).setOutputGain(db);
        return {};
      },
      'transport.waitLive': async ({ project, timeoutMs }, { signal }) => ({
        live: await of(project).waitLive(timeoutMs, signal),
      }),
      'transport.position': ({ project }) => of(project).event(),
      'transport.state': ({ project }) => of(project).transport(),
      'transport.previewStrip': async ({ project, strip, ...values }) => {
        await of(project).tell({ do: 'preview', strip, values });
        return {};
      },
      'transport.audition': async ({ project, track, midiPitch, on = true, velocity = 100, durationMs }) => {
        // Without an end it is held until the same pitch comes with `on` false.
        const seconds = durationMs === undefined ? {} : { seconds: durationMs / 1000 };
        // Takes both scales: up to 1 it is a fraction, so 0.5 becomes 63.5 and 1 becomes 127,
        // while 100 stays 100. A velocity of 1 on the scale of 127 can't be asked for.
        const strength = velocity <= 1 ? velocity * 127 : velocity;
        await of(project).tell({ do: 'key', track, pitch: midiPitch, down: on, velocity: strength, ...seconds });
        return {};
      },
      'midi.key': async ({ project, key, down, octave, velocity = 0.8, track }) => {
        const pitch = pitchOfTypingKey(key, octave);
        const { trackOrder } = context.songs.get(project).tables.project[PROJECT_ROW];
        const sounding = track ?? trackOrder[0];
        // A key without a pitch, or a song without tracks when none is named, is passed over
        // without an error.
        if (pitch === null || sounding === undefined) return {};
        // Here the velocity is a fraction throughout: the default 0.8 gives 101.6.
        await of(project).tell({ do: 'key', track: sounding, pitch, down, velocity: velocity * 127 });
        return {};
      },
      'transport.setSpectrum': async ({ project, strip, fftSize = 4096, hz = 30 }) => {
        await of(project).tell({ do: 'spectrum', strip, fftSize, hz });
        // `strip` as `null` is still sent on, and the answer then says that the spectrum is off.
        return { on: strip !== null };
      },

      'params.automatable': ({ project, strip }) => automatable(context.songs.get(project), strip),
      'plugins.status': () => ({ effects: OFFERED_EFFECTS }),
    },
    shutdown: () => endAll(context),
  };
};
