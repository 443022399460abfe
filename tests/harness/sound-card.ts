import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'vitest';
import { needPeer } from './peers.ts';

export const SOUND_RATE = 48_000;

/**
 * A sound server with two outputs of air, `out` and `second`. What they play can be heard, and the microphone `mic`
 * stands before the second one.
 */
export interface SoundCard {
  /** For programs that are to play there; this process has it already. */
  environment: Record<string, string>;
  /** All that an output plays until `stop`, as interleaved stereo, and the moment when the first sound came. */
  listen(output?: string): Promise<{
    /** What has arrived so far; on a busy machine that is less than was played. */
    samples(): Float32Array;
    stop(): Promise<{ samples: Float32Array; heardAt: number | undefined }>;
  }>;
  /** Takes one output away. */
  unplug(output: string): Promise<void>;
  /** As when the whole sound server crashes, and is back. */
  stopServer(): Promise<void>;
  startServer(): Promise<void>;
  /** Plays interleaved stereo; resolves when all of it is out. */
  play(samples: Float32Array, output?: string): Promise<void>;
  close(): Promise<void>;
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  // What it has printed may arrive after its exit.
  const gone = once(child, 'close');
  child.kill();
  await gone;
}

function isLoud(piece: Buffer): boolean {
  for (let at = 0; at + 4 <= piece.length; at += 4) if (Math.abs(piece.readFloatLE(at)) > 0.005) return true;
  return false;
}

const outputs = ['out', 'second'].map(
  (name) =>
    `module-null-sink sink_name=${name} rate=${SOUND_RATE} format=float32le sink_properties=device.description=${name}`,
);

export async function startSoundCard(test: Pick<TestContext, 'skip'>): Promise<SoundCard> {
  if (process.platform !== 'linux') test.skip('PulseAudio is for Linux');
  const server = needPeer(test, 'pulseaudio');
  const recorder = needPeer(test, 'parec');
  const folder = mkdtempSync(join(tmpdir(), 'sound-'));
  chmodSync(folder, 0o700);
  const settings = join(folder, 'asound.conf');
  writeFileSync(settings, 'pcm.!default { type pulse }\nctl.!default { type pulse }\n');
  const environment = {
    XDG_RUNTIME_DIR: folder,
    PULSE_RUNTIME_PATH: join(folder, 'pulse'),
    ALSA_CONFIG_PATH: `/usr/share/alsa/alsa.conf:${settings}`,
  };
  mkdirSync(environment.PULSE_RUNTIME_PATH, { mode: 0o700 });
  const before = Object.fromEntries(Object.keys(environment).map((name) => [name, process.env[name]]));
  Object.assign(process.env, environment);

  const microphone =
    'module-remap-source master=second.monitor source_name=mic source_properties=device.description=mic';
  const loads = ['module-native-protocol-unix', ...outputs, microphone].flatMap((module) => ['-L', module]);
  let pulse: ChildProcess | undefined;
  async function startServer(): Promise<void> {
    const args = ['-n', '--daemonize=no', '--exit-idle-time=-1', '--log-level=error', ...loads];
    const started = spawn(server, args, { stdio: 'ignore' });
    pulse = started;
    for (let tries = 0; ; tries++) {
      try {
        execFileSync('pactl', ['info'], { stdio: 'ignore' });
        return;
      } catch (error) {
        if (tries > 100 || started.exitCode !== null) throw error;
        await new Promise((done) => setTimeout(done, 100));
      }
    }
  }
  async function stopServer(): Promise<void> {
    if (pulse) await end(pulse);
  }
  await startServer();

  return {
    environment,
    async listen(output = 'out') {
      const args = [
        '-d',
        `${output}.monitor`,
        '--raw',
        '--format=float32le',
        `--rate=${SOUND_RATE}`,
        '--latency-msec=20',
      ];
      const child = spawn(recorder, args, { stdio: ['ignore', 'pipe', 'ignore'] });
      const pieces: Buffer[] = [];
      let heardAt: number | undefined;
      child.stdout.on('data', (piece: Buffer) => {
        pieces.push(piece);
        if (heardAt === undefined && isLoud(piece)) heardAt = performance.now();
      });
      await once(child.stdout, 'data');
      const samples = () => {
        const bytes = Buffer.concat(pieces);
        const whole = bytes.length - (bytes.length % 8);
        return new Float32Array(Uint8Array.from(bytes.subarray(0, whole)).buffer);
      };
      return {
        samples,
        async stop() {
          await end(child);
          return { heardAt, samples: samples() };
        },
      };
    },
    async play(samples, output = 'second') {
      const args = ['-d', output, '--raw', '--format=float32le', `--rate=${SOUND_RATE}`, '--latency-msec=1000'];
      const child = spawn(needPeer(test, 'pacat'), args, { stdio: ['pipe', 'ignore', 'ignore'] });
      const gone = once(child, 'exit');
      // The card may be gone before all of it is out.
      child.stdin.on('error', () => undefined);
      child.stdin.end(new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength));
      await gone;
    },
    startServer,
    stopServer,
    async unplug(output) {
      const modules = execFileSync('pactl', ['list', 'short', 'modules'], { encoding: 'utf8' }).split('\n');
      const [number] = modules.find((line) => line.includes(`sink_name=${output} `))?.split('\t') ?? [];
      execFileSync('pactl', ['unload-module', String(number)]);
    },
    async close() {
      await stopServer();
      for (const [name, value] of Object.entries(before)) {
        if (value === undefined) delete process.env[name];
        else process.env[name] = value;
      }
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
