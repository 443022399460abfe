/*
 * Opens a live input and passes its sound to a listener as interleaved 32-bit floats. `openSource`
 * chooses the way by platform: on Linux a `parec` child process writes raw bytes that are cut into
 * whole frames, elsewhere a Web Audio graph gives blocks per channel that are woven together. In
 * both, the listener is called as sound arrives, and the returned `Source` is what stops it.
 */
import { spawn } from 'node:child_process';

export interface Source {
  close(): void;
}

export interface Listener {
  /** Interleaved sound, as it arrives. */
  hear(samples: Float32Array): void;
  /** The device gives nothing any more. */
  end(reason: string): void;
}

interface Wanted {
  device?: string;
  channels: number;
  sampleRate: number;
  latencyMs?: number;
}

/** Less would wake the sound server so often that the song itself is held up on a busy computer. */
const LATENCY_MS = 100;

/** On Linux the sound server's own recorder loses nothing; the library that plays does. */
function fromPulse({ device, channels, sampleRate, latencyMs = LATENCY_MS }: Wanted, listener: Listener): Source {
  const args = [
    '--raw',
    '--format=float32le',
    `--rate=${sampleRate}`,
    `--channels=${channels}`,
    `--latency-msec=${latencyMs}`,
  ];
  const child = spawn('parec', [...(device ? [`--device=${device}`] : []), ...args], {
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // A float takes 4 bytes, so a stereo frame has 8.
  const frame = channels * 4;
  let rest = Buffer.alloc(0);
  let said = '';
  let closed = false;
  child.stderr.on('data', (text: Buffer) => {
    said = text.toString().trim();
  });
  // A pipe may break the stream anywhere, even inside a sample. In stereo, a piece of 20 bytes
  // gives 16 to the listener and leaves 4 in `rest`, to go before the next piece.
  child.stdout.on('data', (piece: Buffer) => {
    const bytes = rest.length > 0 ? Buffer.concat([rest, piece]) : piece;
    const whole = bytes.length - (bytes.length % frame);
    rest = Buffer.from(bytes.subarray(whole));
    // A Buffer may lie at an odd offset inside a larger shared block. `Uint8Array.from` copies
    // just these bytes, so that the floats start at byte 0 and nothing foreign is read.
    if (whole > 0) listener.hear(new Float32Array(Uint8Array.from(bytes.subarray(0, whole)).buffer));
  });
  child.on('error', (error: NodeJS.ErrnoException) => {
    if (!closed) listener.end(error.code === 'ENOENT' ? 'parec: not found' : error.message);
    closed = true;
  });
  // `killed` is the signal's name. The flag set by an earlier `error` keeps the listener from
  // hearing of the end twice.
  child.on('close', (code, killed) => {
    if (!closed) listener.end(said || `parec: ${killed ?? code}`);
    closed = true;
  });
  return {
    close() {
      // Set before the kill, so that the exit it causes is not reported as a lost device.
      closed = true;
      child.kill();
    },
  };
}

async function fromSystem(
  { device, channels, sampleRate, latencyMs = LATENCY_MS }: Wanted,
  listener: Listener,
): Promise<Source> {
  const { AudioContext, mediaDevices } = await import('node-web-audio-api');
  const stream = await mediaDevices.getUserMedia({ audio: device ? { deviceId: device } : true });
  const context = new AudioContext({ sampleRate, latencyHint: latencyMs < LATENCY_MS ? 'interactive' : 'playback' });
  const tap = context.createScriptProcessor(latencyMs < LATENCY_MS ? 256 : 1024, channels, 1);
  tap.onaudioprocess = ({ inputBuffer }) => {
    const samples = new Float32Array(inputBuffer.length * channels);
    for (let channel = 0; channel < channels; channel++) {
      const from = inputBuffer.getChannelData(Math.min(channel, inputBuffer.numberOfChannels - 1));
      // Frame 3 of the second of two channels lands at 3 * 2 + 1 = 7.
      for (let i = 0; i < from.length; i++) samples[i * channels + channel] = from[i];
    }
    listener.hear(samples);
  };
  context.createMediaStreamSource(stream).connect(tap);
  // The processor has to be connected onward to be run; its output is never filled, so nothing is
  // heard.
  tap.connect(context.destination);
  return { close: () => void context.close() };
}

export const openSource = async (wanted: Wanted, listener: Listener): Promise<Source> =>
  process.platform === 'linux' ? fromPulse(wanted, listener) : fromSystem(wanted, listener);
