/*
 * Lists outputs and inputs in one shape on every platform. On Linux it puts three questions to
 * `pactl` and joins the answers; elsewhere it asks `node-web-audio-api`, which is loaded only when
 * needed. `listDevices` chooses between the two and turns a failure of either into empty lists, so
 * callers can't tell a failure from a machine without devices.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { AudioDevice } from '@lumivane/core/music';

const run = promisify(execFile);

interface PulseDevice {
  name: string;
  description: string;
  sample_specification: string;
  monitor_source?: string;
}

/**
 * Rejects when the program is missing, fails, takes longer than three seconds or prints something
 * other than JSON. The type `T` is taken on faith, as nothing checks the parsed value.
 */
async function pactl<T>(...args: string[]): Promise<T> {
  // The sound server's messages follow the user's language; these words are read.
  const { stdout } = await run('pactl', ['-f', 'json', ...args], {
    timeout: 3000,
    env: { ...process.env, LC_ALL: 'C' },
  });
  return JSON.parse(stdout) as T;
}

function fromPulse(device: PulseDevice, standard: string | undefined): AudioDevice {
  // A specification such as `s16le 6ch 48000Hz` gives 6; without a match the device counts as
  // stereo.
  const channels = Number(/(\d+)ch/.exec(device.sample_specification)?.[1] ?? 2);
  return { id: device.name, name: device.description, default: device.name === standard, channels };
}

/**
 * The defaults are known only by name from `info`, so they are matched against the names in both
 * lists.
 */
async function pulseDevices(): Promise<{ outputs: AudioDevice[]; inputs: AudioDevice[] }> {
  const info = await pactl<{ default_sink_name?: string; default_source_name?: string }>('info');
  const sinks = await pactl<PulseDevice[]>('list', 'sinks');
  const sources = await pactl<PulseDevice[]>('list', 'sources');
  return {
    outputs: sinks.map((sink) => fromPulse(sink, info.default_sink_name)),
    inputs: sources
      .filter(({ name }) => !name.endsWith('.monitor'))
      .map((source) => fromPulse(source, info.default_source_name)),
  };
}

async function otherDevices(): Promise<{ outputs: AudioDevice[]; inputs: AudioDevice[] }> {
  const { mediaDevices } = await import('node-web-audio-api');
  const found = await mediaDevices.enumerateDevices();
  // The entries say nothing of defaults or channels: the first of each kind counts as the default,
  // and two channels are assumed.
  const of = (kind: MediaDeviceKind) =>
    found
      .filter((device) => device.kind === kind)
      .map(({ deviceId, label }, index) => ({ id: deviceId, name: label, default: index === 0, channels: 2 }));
  return { outputs: of('audiooutput'), inputs: of('audioinput') };
}

/** What can play and record. Empty lists where there is nothing, or no way to ask. */
export async function listDevices(): Promise<{ outputs: AudioDevice[]; inputs: AudioDevice[] }> {
  if (process.env.KQ_MUSIC_NULL_AUDIO === '1') return { outputs: [], inputs: [] };
  const list = process.platform === 'linux' ? pulseDevices : otherDevices;
  return list().catch(() => ({ outputs: [], inputs: [] }));
}
