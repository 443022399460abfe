import { setTimeout as setTimeoutAsync } from 'node:timers/promises';
import { SHARE_ENV, Worker } from 'node:worker_threads';
import {
  barStartTick,
  type PositionEvent,
  PROJECT_ROW,
  type PrepareState,
  playheadTick,
  REFUSALS,
  sameValue,
  sampleOfTick,
  type TimeMap,
  type TransportState,
} from '@lumivane/core/music';
import {
  type Context,
  errorRecord,
  issueOf,
  missingRuntime,
  Refusal,
  refusal,
  type Song,
  tellRefusal,
} from '../engine/index.ts';
import { inputOfTrack } from '../inputs/index.ts';
import { dropUnwanted, SINGING_FAILED } from '../singer/index.ts';
import { VOICE_FAILED, voicesOf } from '../voices/index.ts';
import { type OutputChange, watchOutputs } from './device-watch.ts';
import { listDevices } from './devices.ts';
import { type Planner, type SongPlan, touchedBy } from './plan/index.ts';
import {
  type FromPlayer,
  type PlayerOptions,
  type Position,
  planChange,
  playerWorker,
  type ReferencePlan,
  type ToPlayer,
} from './player/index.ts';
import { materialsOf, plannerOf } from './song-plan.ts';

const CLOSE_MS = 1500;
/** An agent may edit a song many times a second, and each plan holds up its next call. */
const REPLAN_MS = 250;
/** New material is planned no more often than this. */
const MATERIAL_MS = 40;
/** So often the player gets samples that only keys played by hand need. */
const GROW_MS = 100;
/** Clients let the playhead run on by themselves: of so many reports of a steady one they hear one. */
const REPORTS_TOLD = 3;
/** Of one that stands they hear so often, as a window may have begun to listen only now. */
const STANDING_MS = 300;
/** A peak above this can be heard. */
const AUDIBLE = 1e-4;

const SWITCHED_OFF = refusal(REFUSALS.notAvailable, '声音输出已关闭', 'Sound output is switched off');
const NO_DEVICE = refusal(
  REFUSALS.notAvailable,
  '找不到能用的声音设备：接上耳机或音箱，或者看看系统的声音设置',
  'No sound device can be used: connect headphones or speakers, or look at the system’s sound settings',
);

const goesOn = (a: Position, b: Position) =>
  a.playing === b.playing &&
  a.counting === b.counting &&
  a.jump === b.jump &&
  a.version === b.version &&
  (b.playing ? a.sample < b.sample : a.sample === b.sample) &&
  a.loop?.[0] === b.loop?.[0] &&
  a.loop?.[1] === b.loop?.[1];

interface Running {
  worker: Worker;
  /** Why nothing is heard, if so. */
  silent: string | undefined;
  latency: number;
}

/** Playhead, loop and metronome of one song, and the thread that plays it while audio is on. */
export class Playback {
  private readonly context: Context;
  private readonly song: Song;
  private readonly planner: Planner;
  private running: Promise<Running> | undefined;
  private worker: Worker | undefined;
  private state: Running | undefined;
  private sent: SongPlan | undefined;
  private planning: NodeJS.Timeout | undefined;
  private plannedAt = Number.NEGATIVE_INFINITY;
  /** What has changed since the last plan; undefined when it may be anything. */
  private touched: ReadonlySet<string> | undefined;
  private waitsForMaterial = false;
  /** How far each voice is that still sings, and the last version of which all was sung. */
  private singing: PrepareState['tracks'] = [];
  private sungVersion: number | undefined;
  /** Tracks that keep their own voice though they are given another. */
  private voices: NonNullable<PrepareState['voices']> = [];
  private command = 0;
  /** Counts play and stop: who stops while the device still opens wants nothing to play then. */
  private attempt = 0;
  private at: Position = {
    tMs: 0,
    sample: 0,
    tick: 0,
    jump: 0,
    playing: false,
    command: 0,
    loop: null,
    version: 0,
  };
  /** How many times the player has reported of the playhead since it began to run or stand as it does. */
  private reports = 0;
  /** The time of the last report that clients have heard. */
  private toldAt = 0;
  private loopTicks: [number, number] | null = null;
  private metronome = { on: false, gainDb: -12 };
  private outputDb = 0;
  private device: string | undefined;
  private prepared: PrepareState = { seq: 0, building: false, tracks: [] };
  /** Tracks whose samples are still being decoded. */
  private samples: PrepareState['tracks'] = [];
  private growing = false;
  private preparedVersion = 0;
  private late = 0;
  private lateMaxMs = 0;
  private lastError: string | undefined;
  /** Why recordings and voices were silent, as it was told. */
  private readonly unheard = new Set<string>();
  /** Also while the song stands: a key that is held, or what dies away. */
  private sounds = false;
  private reference: ReferencePlan | null = null;
  private layout = { number: 0, key: '' };
  /** The tracks whose inputs are heard, with what each listens to. */
  private monitored = '[]';
  private readonly waiting = new Set<() => void>();
  private readonly positions = new Set<(at: Position) => void>();
  private readonly beeps = new Set<(tMs: number) => void>();
  private readonly endWatch: () => void;
  private readonly endVoiceWatch: () => void;
  private endOutputWatch: () => void = () => undefined;

  constructor(context: Context, song: Song) {
    this.context = context;
    this.song = song;
    this.planner = plannerOf(
      context,
      song,
      (error) => this.tellUnheard(error),
      () => this.at.tick,
    );
    this.endWatch = song.onChange(({ patches, resync, actor }) => {
      const touched = resync ? undefined : touchedBy(patches, song.tables);
      this.touched = touched && this.touched?.union(touched);
      this.replan(actor.kind === 'agent');
    });
    this.endVoiceWatch = voicesOf(context).onChange(() => {
      this.touched = undefined;
      this.replan();
    });
  }

  get time(): TimeMap {
    return this.planner.timeOf(this.song.tables);
  }

  private plan(): SongPlan {
    const { tables, version } = this.song;
    const rowsOf: Song['rowsOf'] = (table, owner) => this.song.rowsOf(table, owner);
    const { song, waits } = this.planner.plan(tables, version, { rowsOf, touched: this.touched });
    this.touched = new Set();
    this.waitsForMaterial = waits.length > 0;
    const unready = (kind: 'singing' | 'samples') =>
      song.tracks.flatMap(({ id, [kind]: progress }) =>
        progress && progress.done < progress.total ? { track: id, ...progress } : [],
      );
    const singing = unready('singing');
    const samples = unready('samples');
    const voices = song.tracks.flatMap(({ id, ownVoice }) =>
      ownVoice ? [{ track: id, issue: issueOf(ownVoice, this.context.lang()) }] : [],
    );
    const hasNews = !sameValue(voices, this.voices);
    for (const { id, ownVoice } of song.tracks)
      if (
        ownVoice?.code === VOICE_FAILED &&
        !this.voices.some(({ track, issue }) => track === id && issue.code === VOICE_FAILED)
      )
        tellRefusal(this.context, this.song, refusal(ownVoice.code, ownVoice.message.zh, ownVoice.message.en));
    this.voices = voices;
    if (hasNews || singing.length + this.singing.length + samples.length + this.samples.length > 0) {
      this.singing = singing;
      this.samples = samples;
      this.tellPrepared({});
    }
    // Until all is sung, some of what sounds is an older version.
    if (singing.length === 0) this.sungVersion = version;
    this.sungVersion ??= version;
    return { ...song, version: this.sungVersion };
  }

  private tellPrepared(change: Partial<PrepareState>): void {
    this.prepared = { ...this.prepared, ...change, seq: this.prepared.seq + 1 };
    this.context.ports.emit({ ev: 'prepare', project: this.song.id, ...this.prepare });
  }

  /** Several edits at once are played as one, and those of a song that stands wait for each other. */
  private replan(byAgent = false): void {
    // The playhead stays in its bar when the tempo changes.
    if (!this.worker) this.at = { ...this.at, sample: Math.round(sampleOfTick(this.time, this.at.tick)) };
    if (!this.worker || this.planning) return;
    const isHeard = this.at.playing || this.sounds || this.monitored !== '[]';
    const pause = byAgent ? REPLAN_MS : this.plannedAt + REPLAN_MS - performance.now();
    this.planning = setTimeout(() => this.send(), isHeard ? 0 : Math.max(0, pause));
  }

  /** Whoever is about to hear the song hears its newest version, and its samples count by the newest tempo. */
  private settle(): void {
    if (this.planning) this.send();
  }

  private send(): void {
    clearTimeout(this.planning);
    this.planning = undefined;
    if (!this.worker) return;
    this.plannedAt = performance.now();
    const plan = this.plan();
    this.post({ do: 'plan', change: planChange(this.sent, plan) });
    this.sent = plan;
    void this.monitor();
    if (!this.waitsForMaterial) {
      void this.grow();
      return;
    }
    // Many small pieces may come one after the other.
    const due = performance.now() + MATERIAL_MS;
    void materialsOf(this.context)
      .next()
      .then(() => setTimeout(() => this.replan(), Math.max(0, due - performance.now())).unref());
  }

  /** Large instruments play before all their samples are decoded: the others follow, while nothing else waits. */
  private async grow(): Promise<void> {
    if (this.growing) return;
    this.growing = true;
    while (this.worker && !this.waitsForMaterial) {
      const grown = this.planner.grow(this.song.tables);
      for (const samples of grown) this.post({ do: 'samples', ...samples });
      if (grown.length === 0) break;
      await Promise.all([materialsOf(this.context).next(), setTimeoutAsync(GROW_MS, undefined, { ref: false })]);
    }
    this.growing = false;
  }

  /** Opens the inputs of the tracks on which they are to be heard. */
  private async monitor(): Promise<void> {
    const { tables } = this.song;
    const tracks = tables.project[PROJECT_ROW].trackOrder.flatMap((id) => {
      const { kind, record } = tables.tracks[id];
      const { monitor: mode = 'off' } = record ?? {};
      return kind === 'audio' && mode !== 'off' ? [{ id, mode, record }] : [];
    });
    const key = JSON.stringify(tracks);
    if (key === this.monitored) return;
    this.monitored = key;
    const { inputs } = tracks.length > 0 ? await listDevices() : { inputs: [] };
    if (this.monitored !== key) return;
    const heard = tracks.flatMap((track) => {
      const input = inputOfTrack(track, inputs);
      return input ? [{ ...input, track }] : [];
    });
    if (heard.length < tracks.length) this.tellUnmonitored(undefined);
    const devices = [...Map.groupBy(heard, ({ device }) => device)].map(([{ id, channels }, own]) => ({
      device: id,
      channels,
      tracks: own.map(({ track, channels: chosen }) => ({ id: track.id, mode: track.mode, channels: chosen })),
    }));
    this.post({ do: 'monitor', inputs: devices });
  }

  /** Once for each time that the song is played. */
  private tellUnheard(fault: Error): void {
    const { code, message } = errorRecord(fault, this.context.lang());
    if (!this.worker || this.unheard.has(message)) return;
    this.unheard.add(message);
    if (fault instanceof Refusal && code === SINGING_FAILED) {
      tellRefusal(this.context, this.song, fault);
      return;
    }
    const unheard = refusal(code, `有录音放不出来：${message}`, `A recording can't be played: ${message}`);
    tellRefusal(this.context, this.song, unheard);
  }

  private tellUnmonitored(reason: string | undefined): void {
    const unmonitored =
      reason === undefined
        ? refusal(REFUSALS.notAvailable, '没有找到声音输入设备', 'No device for sound input was found')
        : refusal(REFUSALS.notAvailable, `输入监听断了：${reason}`, `The input is no longer heard: ${reason}`);
    tellRefusal(this.context, this.song, unmonitored);
  }

  private post(message: ToPlayer): void {
    this.worker?.postMessage(message);
  }

  /** Opens the device, if there is one, and begins to keep ahead of it. Null is the system's own. */
  async start(device: string | null | undefined = this.device): Promise<{ alreadyRunning: boolean; silent?: string }> {
    const alreadyRunning = this.running !== undefined;
    // Another window may have asked, which knows neither the place nor the speed yet.
    if (alreadyRunning) this.reports = -1;
    else this.device = device ?? undefined;
    this.running ??= this.open();
    const { silent } = await this.running;
    return { alreadyRunning, ...(silent !== undefined && { silent }) };
  }

  private open(): Promise<Running> {
    const { sampleRate } = this.song.tables.project[PROJECT_ROW].metadata;
    const workerData: PlayerOptions = {
      sampleRate,
      silent: process.env.KQ_MUSIC_NULL_AUDIO === '1',
      ...(this.device && { device: this.device }),
    };
    const worker = new Worker(playerWorker, { workerData, env: SHARE_ENV });
    this.worker = worker;
    this.endOutputWatch = watchOutputs((change) => this.outputsChanged(change));
    // Until the player says otherwise, the first sounds are still being decoded.
    this.prepared = { seq: this.prepared.seq + 1, building: true, tracks: [] };
    this.sent = undefined;
    this.monitored = '[]';
    this.send();
    this.post({ do: 'seek', sample: this.at.sample, jump: this.at.jump, command: this.command });
    this.post({ do: 'loop', ticks: this.loopTicks, command: this.command });
    this.post({ do: 'metronome', ...this.metronome });
    this.post({ do: 'gain', db: this.outputDb });
    this.post({ do: 'reference', reference: this.reference });
    return new Promise((resolve, reject) => {
      worker.on('message', (message: FromPlayer) => {
        if (this.worker !== worker) return;
        if (message.is === 'started') {
          const before = this.state;
          this.state = { worker, silent: this.reason(message.silent), latency: message.latency };
          if (before && message.lost) void this.tellOutput(before.silent, this.state.silent, message.fallback === true);
          resolve(this.state);
          this.wake();
        } else this.hear(message);
      });
      worker.on('error', (error) => {
        this.lastError = String(error);
        this.context.ports.log(`player: ${error.stack ?? error}`);
        reject(error);
      });
      worker.on('exit', () => {
        reject(new Error('The player has ended'));
        if (this.worker === worker) this.forget();
      });
    });
  }

  /** The output went away, or is there again: whoever listens should know why. */
  private async tellOutput(before: string | undefined, now: string | undefined, fallback: boolean): Promise<void> {
    // Tried again, in vain.
    if (before !== undefined && now !== undefined) return;
    const { outputs } = await listDevices();
    const chosen = fallback ? undefined : this.device;
    const to = outputs.find(({ id, default: standard }) => (chosen === undefined ? standard : id === chosen));
    const reason = before === undefined ? 'lost' : 'recover';
    const told =
      now === undefined
        ? { switched: { to: { deviceName: to?.name }, reason, ...(fallback && { fallback }) } }
        : { switchFailed: { running: false, error: now } };
    this.tellDevices({ all: outputs, ...told });
  }

  private tellDevices(data: Record<string, unknown>): void {
    const { ports } = this.context;
    ports.emit({ ev: 'recording', project: this.song.id, kind: 'devices', data: { kind: 'audio_output', ...data } });
  }

  /** The player itself finds out when its own output is gone. */
  private outputsChanged({ all, added, removed, standard }: OutputChange): void {
    const back = added.find(({ id }) => id === this.device);
    if (back) this.post({ do: 'device', device: back.id });
    this.tellDevices({
      all,
      added,
      removed,
      ...(!this.device && standard && { rerouted: standard.id }),
      ...(back && { switched: { to: { deviceName: back.name }, reason: 'recover' } }),
    });
  }

  private reason(silent: string | undefined): string | undefined {
    if (silent === undefined) return undefined;
    const lang = this.context.lang();
    if (silent === 'off') return SWITCHED_OFF.texts[lang];
    this.lastError = silent;
    return (missingRuntime() ?? NO_DEVICE).texts[lang];
  }

  private forget(): void {
    this.endOutputWatch();
    this.prepared = { seq: this.prepared.seq + 1, building: false, tracks: [] };
    this.worker = undefined;
    this.running = undefined;
    this.state = undefined;
    this.sent = undefined;
    if (this.at.playing) this.move({ playing: false });
    for (const listener of [...this.positions]) listener(this.at);
    this.wake();
  }

  private wake(): void {
    for (const done of this.waiting) done();
  }

  private hear(message: Exclude<FromPlayer, { is: 'started' }>): void {
    const { ports } = this.context;
    const project = this.song.id;
    switch (message.is) {
      case 'position':
        this.late = message.late;
        this.lateMaxMs = message.lateMaxMs;
        // What was already on its way when the playhead was moved says nothing new.
        if (message.at.command < this.command) return;
        this.reports = goesOn(this.at, message.at) ? this.reports + 1 : 0;
        this.at = message.at;
        this.tellPosition();
        for (const listener of [...this.positions]) listener(message.at);
        this.wake();
        break;
      case 'beeped':
        for (const done of this.beeps) done(message.tMs);
        this.beeps.clear();
        break;
      case 'meters': {
        const { strips, kinds, tMs, levels } = message;
        this.sounds = levels.subarray(0, strips.length * 4).some((level) => level > AUDIBLE);
        const key = strips.join('\n');
        if (key !== this.layout.key) this.layout = { number: this.layout.number + 1, key };
        const bytes = new Uint8Array(levels.buffer);
        ports.emit({ ev: 'meters', project, layout: this.layout.number, strips, kinds, extra: 3, tMs }, bytes);
        break;
      }
      case 'spectrum': {
        const { strip, fftSize, bins } = message;
        const { sampleRate } = this.song.tables.project[PROJECT_ROW].metadata;
        ports.emit({ ev: 'spectrum', project, strip, fftSize, sampleRate }, new Uint8Array(bins.buffer));
        break;
      }
      case 'prepare':
        this.preparedVersion = message.version;
        this.tellPrepared(message.state);
        this.wake();
        break;
      case 'unmonitored':
        this.tellUnmonitored(message.reason);
        break;
      case 'problem':
        this.lastError = message.message;
        break;
    }
  }

  private tellPosition(): void {
    const { playing, tMs } = this.at;
    const isDue = playing ? this.reports % REPORTS_TOLD === 0 : tMs - this.toldAt >= STANDING_MS;
    // From the first two they know its speed.
    if (this.reports >= 2 && !isDue) return;
    this.toldAt = tMs;
    this.context.ports.emit(this.event());
  }

  /** The playhead as clients get it. */
  event(rate = this.at.playing && !this.at.counting ? 1 : 0): PositionEvent {
    const { tMs, sample, tick, jump, playing, loop, version } = this.at;
    return {
      ev: 'position',
      project: this.song.id,
      tMs: tMs || this.context.clockMs(),
      sample,
      tick,
      jumpGen: jump,
      playing,
      rate,
      sampleRate: this.song.tables.project[PROJECT_ROW].metadata.sampleRate,
      loop,
      loopTicks: this.loopTicks,
      metronome: this.metronome.on,
      version: version || this.song.version,
      realtime: true,
      lateMaxMs: this.lateMaxMs,
    };
  }

  /** Shows at once what the player will do within a few hundredths of a second. */
  private move(change: Partial<Position>): void {
    this.command++;
    this.at = { ...this.at, ...change, command: this.command, tMs: this.context.clockMs() };
    this.reports = -1;
    // Until the first sound is out, which may have to be prepared, the playhead stands.
    this.context.ports.emit(this.event(change.playing ? 0 : undefined));
  }

  /** Hears where the playhead is whenever the player tells it. */
  onPosition(listener: (at: Position) => void): () => void {
    this.positions.add(listener);
    return () => this.positions.delete(listener);
  }

  /** The sample of the song that is heard at a moment; undefined while it stands. */
  sampleAt(ms: number): number | undefined {
    const { at, time } = this;
    if (!at.playing || at.counting) return undefined;
    return at.sample + ((ms - at.tMs) * time.sampleRate) / 1000;
  }

  /** Whether the song goes on past its end. */
  endless(on: boolean): void {
    this.post({ do: 'endless', on });
  }

  /** A finished recording in the place of the mix, until there is none any more. */
  hearReference(reference: ReferencePlan | null): void {
    this.reference = reference;
    this.post({ do: 'reference', reference });
  }

  /** Plays a test tone, and tells when it was heard. */
  async beep(): Promise<number> {
    await this.start();
    return new Promise((resolve) => {
      this.beeps.add(resolve);
      this.post({ do: 'beep' });
    });
  }

  async play({ countInBars = 0, endless = false } = {}): Promise<void> {
    const attempt = ++this.attempt;
    this.unheard.clear();
    await this.start();
    if (this.at.playing || attempt !== this.attempt) return;
    if (this.planner.lookAgain()) this.send();
    const { end } = this.plan();
    const [first, last] = this.loopTicks ?? [0, 0];
    // From the end it begins anew, with the loop if there is one.
    const isOver = Math.round(sampleOfTick(this.time, this.at.tick)) >= end && this.at.tick >= last;
    if (isOver && !endless) this.seekTick(first);
    this.settle();
    this.endless(endless);
    this.move({ playing: true });
    this.post({ do: 'play', command: this.command, ...(countInBars > 0 && { countInBars }) });
  }

  stop(): void {
    this.attempt++;
    if (!this.at.playing) return;
    this.move({ playing: false });
    this.post({ do: 'stop', command: this.command });
  }

  seek(sample: number): void {
    this.settle();
    const wanted = Math.max(0, Math.round(sample));
    this.move({ sample: wanted, tick: playheadTick(this.time, wanted), jump: this.at.jump + 1 });
    this.post({ do: 'seek', sample: wanted, jump: this.at.jump, command: this.command });
  }

  seekTick(tick: number): void {
    this.seek(sampleOfTick(this.time, Math.max(0, tick)));
  }

  seekBar(bar: number): void {
    this.seekTick(barStartTick(this.song.bars, bar));
  }

  setLoop(region: [number, number] | null): void {
    this.loopTicks = region && region[1] > region[0] ? region : null;
    const { time } = this;
    const sampleOf = (tick: number) => Math.round(sampleOfTick(time, tick));
    this.move({ loop: this.loopTicks && [sampleOf(this.loopTicks[0]), sampleOf(this.loopTicks[1])] });
    this.post({ do: 'loop', ticks: this.loopTicks, command: this.command });
  }

  setMetronome(on: boolean, gainDb = this.metronome.gainDb): void {
    this.metronome = { on, gainDb };
    this.post({ do: 'metronome', ...this.metronome });
    this.context.ports.emit(this.event());
  }

  setOutputGain(db: number): void {
    this.outputDb = Math.min(db, this.context.options.maxOutputGainDb ?? 12);
    this.post({ do: 'gain', db: this.outputDb });
  }

  async setDevice(device: string | undefined): Promise<void> {
    this.device = device;
    if (!this.running) return;
    await this.running;
    this.settle();
    const opened = new Promise<void>((done) => {
      const before = this.state;
      const look = () => {
        if (this.state === before) return;
        this.waiting.delete(look);
        done();
      };
      this.waiting.add(look);
    });
    this.post({ do: 'device', ...(device && { device }) });
    await opened;
    if (this.state?.silent && process.env.KQ_MUSIC_NULL_AUDIO !== '1')
      throw refusal(REFUSALS.notAvailable, this.state.silent, this.state.silent);
  }

  /** For what lasts only as long as nobody asks for something else. */
  async tell(message: Extract<ToPlayer, { do: 'preview' | 'key' | 'spectrum' }>): Promise<void> {
    // A key that is let go of has nothing to start the audio for.
    if (message.do === 'key' && message.down) await this.start();
    this.settle();
    this.post(message);
  }

  get live(): boolean {
    const { version } = this.song;
    const heard = this.at.version >= version && this.preparedVersion >= version;
    return heard && !this.prepared.building && !this.waitsForMaterial;
  }

  /** Whether the newest version plays, at the latest after a while. */
  waitLive(timeoutMs: number, signal: AbortSignal): Promise<boolean> {
    this.settle();
    return new Promise((resolve) => {
      const finish = (live: boolean) => {
        clearTimeout(timer);
        this.waiting.delete(look);
        signal.removeEventListener('abort', stop);
        resolve(live);
      };
      const look = () => {
        if (this.live || !this.worker) finish(this.live);
      };
      const stop = () => finish(false);
      const timer = setTimeout(stop, timeoutMs);
      this.waiting.add(look);
      signal.addEventListener('abort', stop);
      look();
    });
  }

  get prepare(): PrepareState {
    const { prepared, samples, singing, voices } = this;
    const building = prepared.building || samples.length > 0;
    const unready = [...samples, ...singing];
    const others = prepared.tracks.filter(({ track }) => !unready.some((one) => one.track === track));
    return { ...prepared, building, tracks: [...unready, ...others], voices };
  }

  transport(): TransportState {
    const { sample, tick, playing, loop, version } = this.at;
    return {
      playing,
      position: { tick, sample },
      loop,
      loopTicks: this.loopTicks,
      metronome: this.metronome,
      version: version || this.song.version,
      sampleRate: this.song.tables.project[PROJECT_ROW].metadata.sampleRate,
      latency: this.state?.latency ?? 0,
      prepare: this.prepare,
      stats: { late: this.late, ...(this.lastError !== undefined && { lastError: this.lastError }) },
    };
  }

  /** Closes the device. The playhead stays where it is. */
  async end(): Promise<void> {
    const { worker } = this;
    if (!worker) return;
    this.stop();
    this.worker = undefined;
    this.forget();
    worker.postMessage({ do: 'close' } satisfies ToPlayer);
    const gone = Promise.withResolvers<void>();
    worker.once('exit', gone.resolve);
    // A device that was unplugged can hold its thread for ever. The song is closed all the same.
    const tooLong = setTimeout(() => {
      void worker.terminate();
      gone.resolve();
    }, CLOSE_MS);
    await gone.promise;
    clearTimeout(tooLong);
  }

  async dispose(): Promise<void> {
    this.endWatch();
    this.endVoiceWatch();
    this.planner.end();
    void dropUnwanted();
    void voicesOf(this.context).dropOutdated();
    await this.end();
  }
}
