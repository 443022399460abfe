import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AudioContext } from 'node-web-audio-api';

/** Where sound goes, with a clock of its own, counted in frames since it was opened. */
export interface Sink {
  /** The frame that is being taken at the moment. */
  now(): number;
  /** From there to the ear, in frames. */
  readonly latency: number;
  write(left: Float32Array, right: Float32Array, frame: number): void;
  /** For how long the device's clock has stood still. */
  stillMs(): number;
  close(): Promise<void>;
}

/** Keeps the time without being heard. */
export function silentSink(sampleRate: number): Sink {
  const start = performance.now();
  return {
    now: () => ((performance.now() - start) * sampleRate) / 1000,
    latency: 0,
    write: () => undefined,
    stillMs: () => 0,
    close: async () => undefined,
  };
}

const THROUGH_SERVER = 'pcm.!default { type pulse }\nctl.!default { type pulse }\n';

/** A sound server may have a device where ALSA's own way to it is not installed: the library then goes straight there. */
async function orThroughServer<Opened>(open: () => Promise<Opened>): Promise<Opened> {
  try {
    return await open();
  } catch (error) {
    const { ALSA_CONFIG_PATH: chosen, XDG_RUNTIME_DIR: folder } = process.env;
    if (process.platform !== 'linux' || chosen || !folder) throw error;
    try {
      const file = join(folder, 'lumivane-alsa.conf');
      writeFileSync(file, THROUGH_SERVER);
      process.env.ALSA_CONFIG_PATH = `/usr/share/alsa/alsa.conf:${file}`;
      return await open();
    } catch {
      // A device may still come.
      delete process.env.ALSA_CONFIG_PATH;
      throw error;
    }
  }
}

export async function openDevice(sampleRate: number, device?: string): Promise<Sink> {
  // The library opens the device that this names; the system's own choice without it.
  if (process.platform === 'linux') {
    if (device) process.env.PULSE_SINK = device;
    else delete process.env.PULSE_SINK;
  }
  const audio = await import('node-web-audio-api');
  const sinkId = process.platform !== 'linux' && device ? { sinkId: device } : {};
  const context = await orThroughServer(async () => {
    const made: AudioContext = new audio.AudioContext({ latencyHint: 'playback', sampleRate, ...sinkId });
    await made.resume();
    return made;
  });
  const start = context.currentTime;
  let seen = start;
  let seenAt = performance.now();
  return {
    now: () => (context.currentTime - start) * sampleRate,
    get latency() {
      return Math.round((context.baseLatency + context.outputLatency) * sampleRate) || 0;
    },
    write(left, right, frame) {
      const buffer = new audio.AudioBuffer({ numberOfChannels: 2, length: left.length, sampleRate });
      buffer.copyToChannel(left as Float32Array<ArrayBuffer>, 0);
      buffer.copyToChannel(right as Float32Array<ArrayBuffer>, 1);
      const source = new audio.AudioBufferSourceNode(context, { buffer });
      source.connect(context.destination);
      source.start(start + frame / sampleRate);
    },
    stillMs() {
      const now = performance.now();
      if (context.currentTime !== seen) {
        seen = context.currentTime;
        seenAt = now;
      }
      return now - seenAt;
    },
    close: () => context.close(),
  };
}
