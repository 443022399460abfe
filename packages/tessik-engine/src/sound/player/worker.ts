import { setTimeout as setTimeoutAsync } from 'node:timers/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { Banks } from '../tracks/index.ts';
import type { FromPlayer, PlayerOptions, ToPlayer } from './messages.ts';
import { Player } from './player.ts';
import { openDevice, type Sink, silentSink } from './sink.ts';

const PUMP_MS = 4;
/** While nothing is to be heard; whatever arrives is answered at once. */
const REST_MS = 50;
const FADE_MS = 150;
/** How often a device that went away is looked for again. */
const RETRY_MS = 3000;

const { sampleRate, silent, device } = workerData as PlayerOptions;
const say = (message: FromPlayer, transfer: ArrayBuffer[] = []) => parentPort!.postMessage(message, transfer);

async function open(id: string | undefined): Promise<{ sink: Sink; silent?: string }> {
  if (silent) return { sink: silentSink(sampleRate), silent: 'off' };
  try {
    return { sink: await openDevice(sampleRate, id) };
  } catch (error) {
    return { sink: silentSink(sampleRate), silent: error instanceof Error ? error.message : String(error) };
  }
}

let chosen = device;
let opened = await open(chosen);
await Banks.ready();
const player = new Player(sampleRate, new Banks(), opened.sink, say);

const started = () =>
  say({
    is: 'started',
    latency: opened.sink.latency / sampleRate,
    ...(opened.silent !== undefined && { silent: opened.silent }),
  });

let changing = Promise.resolve();
let lastTry = performance.now();

function change(id: string | undefined): void {
  chosen = id;
  changing = changing.then(async () => {
    const old = opened.sink;
    const next = await open(id);
    opened = next;
    player.use(next.sink);
    await old.close().catch(() => undefined);
    started();
  });
}

function watchDevice(): void {
  const now = performance.now();
  if (silent || now - lastTry < RETRY_MS) return;
  if (opened.silent === undefined && opened.sink.alive()) return;
  lastTry = now;
  change(chosen);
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
  await opened.sink.close().catch(() => undefined);
  parentPort!.close();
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
