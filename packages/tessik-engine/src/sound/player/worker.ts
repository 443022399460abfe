import { setTimeout as setTimeoutAsync } from 'node:timers/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { listDevices } from '../devices.ts';
import { Banks } from '../tracks/index.ts';
import type { FromPlayer, PlayerOptions, ToPlayer } from './messages.ts';
import { Player } from './player.ts';
import { openDevice, type Sink, silentSink } from './sink.ts';

const PUMP_MS = 4;
/** While nothing is to be heard; whatever arrives is answered at once. */
const REST_MS = 50;
const FADE_MS = 150;
/** After so long a device that went away is looked for again, and then ever more seldom. */
const RETRY_MS = 3000;
const LONGEST_RETRY_MS = 60_000;
/** A device whose clock stands still for so long may be gone, and then is. */
const STALL_MS = 300;
const DEAD_MS = 5000;
/** A sound server may lead the sound elsewhere without any pause: so often the chosen output is looked for. */
const LOOK_MS = 3000;
/** As often while its clock stands, which a busy computer does too: each look starts programs. */
const STALLED_LOOK_MS = 1000;

const { sampleRate, silent, device } = workerData as PlayerOptions;
const say = (message: FromPlayer, transfer: ArrayBuffer[] = []) => parentPort!.postMessage(message, transfer);

interface Opened {
  sink: Sink;
  silent?: string;
  /** The system's own output took the place of the chosen one. */
  fallback?: true;
}

async function open(id: string | undefined): Promise<Opened> {
  if (silent) return { sink: silentSink(sampleRate), silent: 'off' };
  try {
    return { sink: await openDevice(sampleRate, id) };
  } catch (error) {
    return { sink: silentSink(sampleRate), silent: error instanceof Error ? error.message : String(error) };
  }
}

let chosen = device;
let opened: Opened = await open(chosen);
await Banks.ready();
const player = new Player(sampleRate, new Banks(), opened.sink, say);

const started = (lost = false) =>
  say({
    is: 'started',
    lost,
    ...(opened.fallback && { fallback: true }),
    latency: opened.sink.latency / sampleRate,
    ...(opened.silent !== undefined && { silent: opened.silent }),
  });

let changing = Promise.resolve();
let nextTry = performance.now() + RETRY_MS;
let retryMs = RETRY_MS;

function use(next: () => Promise<Opened>, lost: boolean): void {
  changing = changing.then(async () => {
    const old = opened;
    const found = await next();
    // Looked for again, in vain.
    if (lost && old.silent !== undefined && found.silent !== undefined) return;
    retryMs = RETRY_MS;
    opened = found;
    player.use(found.sink);
    started(lost);
    // A device that is gone never answers.
    void old.sink.close().catch(() => undefined);
  });
}

function change(id: string | undefined, lost = false): void {
  chosen = id;
  use(() => open(id), lost);
}

let looking = false;
let looked = 0;

/** A chosen output that is unplugged is not reported: the library goes on into nothing. */
async function replaceLost(): Promise<void> {
  if (looking || chosen === undefined || opened.fallback) return;
  looking = true;
  const { outputs } = await listDevices();
  looking = false;
  if (outputs.length === 0 || outputs.some(({ id }) => id === chosen)) return;
  use(async () => ({ ...(await open(undefined)), fallback: true }), true);
}

function watchDevice(): void {
  const now = performance.now();
  if (silent) return;
  const stillMs = opened.sink.stillMs();
  const stalled = stillMs > STALL_MS && stillMs < DEAD_MS;
  const sinceLook = now - looked;
  if ((!player.resting && sinceLook > LOOK_MS) || (stalled && sinceLook > STALLED_LOOK_MS)) {
    looked = now;
    void replaceLost();
  }
  if (now < nextTry) return;
  if (opened.silent === undefined && stillMs < DEAD_MS) return;
  nextTry = now + retryMs;
  retryMs = Math.min(retryMs * 2, LONGEST_RETRY_MS);
  change(chosen, true);
}

let timer: NodeJS.Timeout | undefined;

function run(): void {
  player.pump();
  // Between two rounds there is time for one sample, or for several while nothing plays.
  const until = performance.now() + PUMP_MS;
  let more = player.prepare();
  while (more && performance.now() < until) more = player.prepare();
  watchDevice();
  timer = setTimeout(run, player.resting && !more ? REST_MS : PUMP_MS);
}

/** The last sound fades, and is heard, before the device closes. */
async function close(): Promise<void> {
  player.hear({ do: 'gain', db: Number.NEGATIVE_INFINITY });
  await changing;
  if (!player.resting) await setTimeoutAsync(FADE_MS);
  clearTimeout(timer);
  player.close();
  await Promise.race([opened.sink.close().catch(() => undefined), setTimeoutAsync(FADE_MS)]);
  process.exit();
}

parentPort!.on('message', (message: ToPlayer) => {
  if (message.do === 'device') change(message.device);
  else if (message.do === 'close') void close();
  else {
    player.hear(message);
    clearTimeout(timer);
    run();
  }
});
started();
run();
