/*
 * Serves a recorded session as if an engine were at the other end of an in-memory port pair. Time
 * passes in small steps: each sends the recorded events that have come due, then moves the
 * simulated transport. Once a client plays, stops, seeks or sets a loop, recorded positions and
 * measurements are skipped, and the transport's own positions and the frames measured at its place
 * go out instead. Requests go to a table of local handlers first, then to the recorded replies.
 * The patches sent so far determine the song's version, which decides whether a recorded patch or
 * edit still fits.
 */
import type { EngineEvent, PatchEvent, TransportState } from '@lumivane/core/music';
import { createPortPair, type Port, type PortMessage, PROTOCOL_VERSION } from '../wire/index.ts';
import { type Emitted, FIXTURE_FORMAT, type Fixture, fromBase64, HANDLE } from './fixture.ts';
import { createReplies } from './replies.ts';
import { type Region, SimulatedTransport } from './transport.ts';

export interface ReplayOptions {
  /** Off: time moves only by `advance`. */
  autoplay?: boolean;
  /** The recording starts again after its end. */
  loop?: boolean;
}

export interface Replay {
  /** For `EngineClient.attachPort`. */
  port: Port;
  /** Lets so many milliseconds pass. */
  advance(ms: number): void;
  close(): void;
  /** What was asked for in vain, though the recorded engine could have told. */
  unanswered: ReadonlySet<string>;
}

type Params = Record<string, unknown>;

const STEP_MS = 1000 / 60;
const SUBSCRIBED = new Set(['position', 'meters', 'spectrum']);

/** Sounds that were measured while the song played, by the place in the song. */
function measuredFrames({ events }: Fixture, topic: 'meters' | 'spectrum') {
  const frames: (Emitted & { sample: number })[] = [];
  let last: { sample: number; perMs: number; at: number } | undefined;
  for (const { at, ev, bin } of events) {
    // Samples per millisecond: rate 1 at 48000 Hz gives 48, so a frame 10 ms after a position at
    // sample 96000 lies at 96480. A rate of 0 leaves out the frames that follow.
    if (ev.ev === 'position') last = { sample: ev.sample, perMs: (ev.rate * ev.sampleRate) / 1000, at };
    else if (ev.ev === topic && last && last.perMs > 0)
      frames.push({ ev, bin, sample: last.sample + (at - last.at) * last.perMs });
  }
  // The recording may have jumped back, but the search below needs ascending places.
  frames.sort((one, other) => one.sample - other.sample);
  const first = frames[0]?.sample ?? 0;
  const length = (frames.at(-1)?.sample ?? 0) - first;
  /** Where nothing was measured, what was goes on in a circle. */
  return (sample: number): Emitted | undefined => {
    // The second remainder keeps places before the first frame in range: with first 100 and length
    // 400, sample 50 gives -50, then 350, and so place 450. With a single frame the length is 0
    // and its place serves for every sample.
    const place = length > 0 ? first + ((((sample - first) % length) + length) % length) : first;
    return frames.findLast((frame) => frame.sample <= place);
  };
}

/** Plays a recording as if it were the engine. Nothing can be changed in it but what was changed then. */
export function createReplay(fixture: Fixture, { autoplay = true, loop = false }: ReplayOptions = {}): Replay {
  if (fixture.format !== FIXTURE_FORMAT) throw new Error(`Unknown format of a recorded session: ${fixture.format}`);
  const [port, end] = createPortPair();
  const replies = createReplies(fixture);
  const framesAt = { meters: measuredFrames(fixture, 'meters'), spectrum: measuredFrames(fixture, 'spectrum') };
  // The frame that `advance` last sent for each topic, so that it isn't sent again on the next
  // step.
  const shown: Partial<Record<string, Emitted>> = {};
  const topics = new Set<string>();
  const began = performance.now();
  // Follows real time, even when `advance` alone moves the recording.
  const clockMs = () => fixture.startClockMs + performance.now() - began;
  /** What has been changed since the recorded snapshot. */
  const patches: PatchEvent[] = [];
  const version = () => patches.at(-1)?.version ?? fixture.snapshot.version;
  const layouts = fixture.events.flatMap(({ ev }) => (ev.ev === 'meters' && ev.strips ? [ev] : []));

  // `time` is the place in the recording in milliseconds, `next` the first event not yet handled,
  // and `jumps` what is added to recorded jump counts.
  let time = 0;
  let next = 0;
  let jumps = 0;

  // `position` is declared later, which works because the constructor only stores this callback.
  const transport = new SimulatedTransport(fixture.snapshot, () => post(position()));
  const position = (): EngineEvent => ({
    ...transport.position(),
    project: HANDLE,
    tMs: clockMs(),
    version: version(),
  });

  function post(event: EngineEvent, bin?: string): void {
    if (SUBSCRIBED.has(event.ev) && !topics.has(event.ev)) return;
    end.post({ t: 'ev', ...event, ...(bin && { bin: fromBase64(bin) }) });
  }

  function emit({ ev, bin }: Emitted): void {
    if (ev.ev === 'patch') {
      // A patch counts only on the version it was made on. Once a patch from 7 to 8 is in, the
      // same patch in a second round has base 7 against version 8 and is dropped.
      if (ev.baseVersion !== version()) return;
      patches.push(ev);
      post(ev);
    } else if (ev.ev === 'position') {
      // The simulated transport follows the recording, so that a later play or stop goes on from
      // the place last shown.
      transport.jumpGen = jumps + ev.jumpGen;
      transport.sample = ev.sample;
      transport.playing = ev.playing;
      post({ ...ev, jumpGen: transport.jumpGen, tMs: clockMs(), version: version() });
    } else if (ev.ev === 'meters') {
      // Who has just begun to listen doesn't know the strips yet.
      const layout = layouts.find((known) => known.layout === ev.layout);
      post({ ...layout, ...ev, tMs: clockMs() }, bin);
    } else post(ev, bin);
  }

  // Holds for events on the recorded time line only: frames picked by `advance` and events that
  // come with a reply go straight to `emit`.
  const isOverridden = ({ ev }: EngineEvent) => transport.driven && SUBSCRIBED.has(ev);

  function replayEvents(): void {
    // Overridden events are passed over for good, since `next` moves on with them.
    for (; next < fixture.events.length && fixture.events[next].at <= time; next++) {
      const event = fixture.events[next];
      if (!isOverridden(event.ev)) emit(event);
    }
    if (!loop || time < fixture.durationMs) return;
    time = 0;
    next = 0;
    // If a round ends at jump count 3, a recorded 0 is sent as 4 in the next, so the return to the
    // start reads as a jump.
    jumps = transport.jumpGen + 1;
  }

  function advance(ms: number): void {
    // Long spans are cut into steps, 40 ms into about 16.7, 16.7 and 6.7, so that measured frames
    // in between get their turn. Zero or less does nothing.
    for (let left = ms; left > 0; left -= STEP_MS) {
      const step = Math.min(left, STEP_MS);
      time += step;
      replayEvents();
      transport.step(step);
      if (!transport.driven || !transport.playing) continue;
      for (const topic of ['meters', 'spectrum'] as const) {
        const frame = framesAt[topic](transport.sample);
        if (!frame || frame === shown[topic]) continue;
        shown[topic] = frame;
        emit(frame);
      }
    }
  }

  function transportState(params: Params): TransportState {
    const { playing, metronome, loop: samples, loopTicks, sampleRate } = transport;
    const { tick, sample } = transport.position();
    const state = {
      latency: 0,
      prepare: { seq: 0, building: false, tracks: [] },
      stats: { late: 0 },
    };
    // Looked up first because `replies.answer` would throw without a recorded reply. Below,
    // recorded fields replace the defaults, and the transport's live ones replace both.
    const recorded = fixture.replies.find(({ method }) => method === 'transport.state');
    return {
      ...state,
      ...(recorded && (replies.answer('transport.state', params).result as TransportState)),
      ...{ playing, metronome, loop: samples, loopTicks, sampleRate },
      position: { tick, sample },
      version: version(),
    };
  }

  /** What the replay answers by itself. */
  const own: Record<string, (params: Params) => unknown> = {
    'host.ping': () => ({ clockMs: clockMs() }),
    'host.subscribe': (params) => {
      for (const topic of params.topics as string[]) topics.add(topic);
      return {};
    },
    'host.unsubscribe': (params) => {
      for (const topic of params.topics as string[]) topics.delete(topic);
      return {};
    },
    'project.open': () => fixture.project,
    'project.create': () => fixture.project,
    'project.snapshot': () => fixture.snapshot,
    'transport.play': () => transport.set({ playing: true }),
    'transport.stop': () => transport.set({ playing: false }),
    'transport.seekTick': ({ tick }) => transport.set({ sample: transport.sampleOf(tick as number) }),
    'transport.seekSample': ({ sample }) => transport.set({ sample: sample as number }),
    'transport.seekBar': ({ bar }) => transport.set({ sample: transport.sampleOf(transport.tickOfBar(bar as number)) }),
    'transport.setLoopTicks': ({ region }) => setLoop(region as Region | null),
    'transport.setLoopBars': ({ region }) =>
      setLoop((region as Region | null)?.map(transport.tickOfBar) as Region | undefined),
    'transport.setMetronome': ({ on, gainDb = 0 }) => {
      // Set directly and not through `set`, so the recorded positions go on showing and no report
      // is sent.
      transport.metronome = { on: on === true, gainDb: gainDb as number };
    },
    'transport.setSpectrum': ({ strip }) => ({ on: strip !== null }),
    'transport.position': position,
    'transport.state': transportState,
  };

  // `undefined` becomes null here; `setLoopBars` passes it for a null region.
  function setLoop(loopTicks: Region | null = null): void {
    // A client that has just opened the song tells that there is no loop: that moves nothing.
    if (loopTicks || transport.loopTicks) transport.set({ loopTicks });
  }

  function answer(id: number, method: string, { project: _, ...given }: Params): void {
    const params = JSON.parse(JSON.stringify(given)) as Params;
    if (Object.hasOwn(own, method)) {
      // The handler runs before its answer is posted, so a position reported by `transport.set`
      // goes ahead of the response.
      end.post({ t: 'res', id, ok: true, result: own[method](params) ?? {} });
      // The recorded snapshot is older than these.
      if (method === 'project.snapshot') for (const patch of patches) post(patch);
      return;
    }
    const isEdit = method === 'project.transact';
    const {
      result,
      error,
      bin,
      emits = [],
    } = isEdit ? replies.transact(params, version()) : replies.answer(method, params);
    if (error) end.post({ t: 'res', id, ok: false, error });
    else end.post({ t: 'res', id, ok: true, result, ...(bin && { bin: fromBase64(bin) }) });
    // Sent after the response. A patch among them moves the version that the next edit is matched
    // against.
    for (const event of emits) emit(event);
  }

  end.onMessage((message: PortMessage) => {
    if (message.t === 'hello') {
      const now = clockMs();
      end.post({
        t: 'welcome',
        protocol: PROTOCOL_VERSION,
        gen: 1,
        engine: { ...fixture.engine, clockMs: now },
        clockMs: now,
      });
    } else if (message.t === 'req') {
      // Whatever is thrown becomes a failed response, so the client isn't left waiting. Errors
      // without a code get `engine.failed`.
      try {
        answer(message.id, message.method, message.params as Params);
      } catch (error) {
        const {
          code = 'engine.failed',
          message: text,
          issues = [],
        } = error as { code?: string; message: string; issues?: [] };
        end.post({ t: 'res', id: message.id, ok: false, error: { code, message: text, issues } });
      }
    }
  });

  let last = performance.now();
  const timer = autoplay
    ? setInterval(() => {
        const now = performance.now();
        // What a sleeping computer has missed is left out.
        advance(Math.min(now - last, 1000));
        last = now;
      }, STEP_MS)
    : undefined;
  const close = () => {
    clearInterval(timer);
    port.close();
  };
  // The client may close its port without calling `close`, and the timer must stop then too.
  port.onClose(() => clearInterval(timer));
  return { port, advance, close, unanswered: replies.unanswered };
}
