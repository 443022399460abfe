/*
 * Keeps a local mirror of one open song in step with the engine and sends the edits, audio
 * commands and library requests that concern it. A load fetches a snapshot, queues the patches
 * that arrive meanwhile and then applies the newer ones. Afterwards patches go straight to the
 * mirror, and one that it can't take starts another load. `#resync` decides between the two paths
 * and tells an abandoned load to stop. `EngineClient` calls the underscore methods when events
 * come, the line drops or a new port is there. Promises of `whenVersion` are settled by loads,
 * patches or the loss of the project.
 */
import { tx } from '@lumivane/core/i18n';
import {
  type Command,
  ENGINE_ERRORS,
  type EngineEvent,
  type Flags,
  type Issue,
  type LibraryVerb,
  type LibraryVerbs,
  type OpenProject,
  type PackedSnapshot,
  type Params,
  type PatchEvent,
  type PeakTile,
  type ProjectSnapshot,
  REFUSALS,
  type SongOutline,
  type SpectrumEvent,
  TessikError,
  unpackTables,
} from '@lumivane/core/music';
import { float32, MeterStore, type PeakSource, PeaksCache, PlayheadClock } from '../live/index.ts';
import { ProjectMirror } from '../mirror/index.ts';
import type { EngineClient } from './engine-client.ts';
import { Listeners } from './listeners.ts';
import type { AnyMethod, CallOptions, ResultOf } from './methods.ts';
import { PreviewSession } from './preview.ts';
import { type ProjectParams, ProjectRequests } from './project-requests.ts';
import { answerOf, type SeparateOptions, startSeparation, type ToolAnswer } from './separation.ts';

/**
 * `_reconnect` takes up a project that is `offline` or in `error`, but leaves a `closed` one
 * alone.
 */
export type ProjectStatus = 'resyncing' | 'ready' | 'offline' | 'error' | 'closed';

/** By which a project is opened again after the engine's restart. */
export type ReopenParams = Params<'project.open'> & { cacheDir?: string; assetRoots?: string[] };
export type TransactOptions = Omit<ProjectParams<'project.transact'>, 'commands'>;
export type AudioOptions = ProjectParams<'audio.start'>;

type PrepareEvent = Extract<EngineEvent, { ev: 'prepare' }>;

interface Resync {
  /** Patches that have come since the snapshot was asked for. */
  events: PatchEvent[];
  done: Promise<void>;
}

/**
 * A promise of `whenVersion`, met by this version or a later one.
 */
interface Waiter {
  version: number;
  resolve(): void;
  reject(error: TessikError): void;
}

/** The next line may do better. */
const isDisconnected = (error: unknown) => (error as TessikError).code === ENGINE_ERRORS.disconnected;

const POSITION_AND_METERS = ['position', 'meters'];

/** A song that is open on the engine, with a copy of its rows that follows every edit of anybody. */
export class ProjectClient extends ProjectRequests {
  /** The engine's name for the project; another one after each restart. */
  handle: string;
  readonly path: string;
  info: OpenProject;
  status: ProjectStatus = 'resyncing';
  canUndo: boolean;
  canRedo: boolean;
  /**
   * Counted once the engine has opened the project again, before its song is loaded.
   */
  reconnects = 0;
  /**
   * Loads that replace a song the mirror already had; filling in the notes of an outline isn't
   * counted.
   */
  resyncs = 0;
  lastError: TessikError | null = null;
  /** As the sound was last started; null while it is off. */
  audio: AudioOptions | null = null;
  /** How far the engine is with preparing the sound. */
  prepare: PrepareEvent | null = null;

  readonly mirror = new ProjectMirror();
  readonly playhead: PlayheadClock;
  readonly meters: MeterStore;
  readonly peaks: PeaksCache;

  readonly #client: EngineClient;
  readonly #reopen: ReopenParams;
  /**
   * Set while a load runs. Patches queue in it, and a load that finds another value here after
   * waiting gives up without touching the project.
   */
  #resync: Resync | null = null;
  /** The mirror has all but the notes. */
  #isOutline = false;
  #waiters: Waiter[] = [];
  /**
   * The newest findings by track; the version serves to keep out late ones.
   */
  readonly #lint = new Map<string, { version: number; issues: Issue[] }>();
  readonly #statuses = new Listeners<[ProjectStatus]>();
  readonly #edits = new Listeners<[Promise<unknown>]>();
  readonly #spectra = new Listeners<[SpectrumEvent, Float32Array]>();
  readonly #lints = new Listeners<[track: string, issues: Issue[], version: number]>();
  readonly #assets = new Listeners<[EngineEvent]>();
  readonly #prepares = new Listeners<[PrepareEvent]>();

  constructor(client: EngineClient, opened: OpenProject, reopen: ReopenParams) {
    super();
    this.#client = client;
    this.#reopen = reopen;
    this.handle = opened.project;
    this.path = opened.path;
    this.info = opened;
    this.canUndo = opened.canUndo;
    this.canRedo = opened.canRedo;
    // Reads the clock's offset at each call, so playhead and meters follow later syncs.
    const now = client.clock.engineNow;
    this.playhead = new PlayheadClock({ now });
    this.meters = new MeterStore({ now });
    this.peaks = new PeaksCache((source, start, end, samplesPerPixel) =>
      this.#fetchPeaks(source, { start, end, samplesPerPixel }),
    );
  }

  get version(): number {
    return this.mirror.version;
  }

  hasFeature = (flag: string): boolean => this.#client.hasFeature(flag);
  supports = (method: string): boolean => this.#client.supports(method);

  onStatus = this.#statuses.add;
  /** Hears of every edit that is sent, with the engine's answer to come. */
  onEdit = this.#edits.add;
  onSpectrum = this.#spectra.add;
  onLint = this.#lints.add;
  onAssets = this.#assets.add;
  onPeaks = (listener: (source: PeakSource) => void) => this.peaks.subscribe(listener);
  onPrepare(listener: (event: PrepareEvent) => void): () => void {
    // Who comes late hears the last known state at once.
    if (this.prepare) listener(this.prepare);
    return this.#prepares.add(listener);
  }

  lintIssues = (track: string): Issue[] | undefined => this.#lint.get(track)?.issues;
  trackPeaks = (id: string, first: number, end: number, samplesPerPixel: number) =>
    this.peaks.get({ kind: 'track', id }, first, end, samplesPerPixel);
  audioClipPeaks = (id: string, first: number, end: number, samplesPerPixel: number) =>
    this.peaks.get({ kind: 'audioClip', id }, first, end, samplesPerPixel);

  override call<M extends AnyMethod>(method: M, params: ProjectParams<M>, options?: CallOptions): Promise<ResultOf<M>> {
    // `project` is spread last, so the current handle wins over one in `params`, and callers
    // needn't notice that a restart has changed it.
    return this.#client.call(method as AnyMethod, { ...params, project: this.handle }, options);
  }

  async transact(commands: Command[], options: TransactOptions = {}) {
    // Who writes a clip anew from what the mirror has of it would delete its notes.
    if (this.#isOutline) throw new TessikError(REFUSALS.versionConflict, tx('工程还没有读完'));
    const answering = this.call('project.transact', { commands, ...options });
    // Told before the answer is awaited, so listeners can follow an edit from the moment it is
    // sent, through to its failure.
    this.#edits.tell(answering);
    const answer = await answering;
    // An answer without a commit leaves the flags alone. With one, flags that are missing mean
    // that undo is possible and redo isn't.
    if (answer.commit) this.#setFlags({ canUndo: answer.canUndo ?? true, canRedo: answer.canRedo ?? false });
    return answer;
  }

  async undo(actor?: string): Promise<Flags> {
    return this.#setFlags(await this.call('project.undo', { actor }));
  }

  async redo(actor?: string): Promise<Flags> {
    return this.#setFlags(await this.call('project.redo', { actor }));
  }

  async refreshInfo(): Promise<OpenProject> {
    this.info = await this.call('project.info', {});
    this.#setFlags(this.info);
    return this.info;
  }

  beginPreview = (): PreviewSession => new PreviewSession(this);

  /** Resolves once the mirror shows a version of the song. */
  whenVersion(version: number): Promise<void> {
    if (this.version >= version) return Promise.resolve();
    if (['offline', 'closed', 'error'].includes(this.status)) return Promise.reject(this.#missed());
    // `resyncing` waits too, since the load may bring the version: a waiter for 9 is met when the
    // mirror goes from 7 to 10.
    return new Promise((resolve, reject) => this.#waiters.push({ version, resolve, reject }));
  }

  async startAudio(options: AudioOptions = {}) {
    const answer = await this.call('audio.start', options);
    // Remembered after the engine has agreed, so that `_reconnect` doesn't repeat a start that was
    // refused.
    this.audio = options;
    // A leftover with a higher `seq` would make `#takePrepare` drop the events of the new start.
    if (!answer.alreadyRunning) this.prepare = null;
    // Another window may have started it long ago.
    if (answer.prepare) this.#takePrepare({ ev: 'prepare', project: this.handle, ...answer.prepare });
    await this.call('host.subscribe', { topics: POSITION_AND_METERS });
    return answer;
  }

  async stopAudio(): Promise<void> {
    // Forgotten before the requests go out, so that a restart in between doesn't bring the sound
    // back.
    this.audio = null;
    this.prepare = null;
    this.playhead.reset();
    this.meters.reset();
    // A failure here must not keep `audio.stop` from being sent.
    await this.call('host.unsubscribe', { topics: POSITION_AND_METERS }).catch(() => {});
    await this.call('audio.stop', {});
  }

  async setOutputDevice(deviceId: string | null): Promise<void> {
    await this.call('audio.setOutputDevice', { deviceId });
    if (!this.audio) return;
    const { deviceId: _, ...others } = this.audio;
    // Kept for the next reconnection: null takes the device out of the options, an id replaces the
    // former one.
    this.audio = deviceId === null ? others : { ...others, deviceId };
  }

  listDevices = () => this.#client.call('audio.devices', {});

  async setSpectrum(options: ProjectParams<'transport.setSpectrum'>) {
    const answer = await this.call('transport.setSpectrum', options);
    // Follows the engine's answer, not the options. A failed subscription is thrown; a failed end
    // of one is ignored.
    const method = answer.on ? 'host.subscribe' : 'host.unsubscribe';
    await this.call(method, { topics: ['spectrum'] }).catch((error) => {
      if (answer.on) throw error;
    });
    return answer;
  }

  library = <Verb extends LibraryVerb>(
    verb: Verb,
    args: LibraryVerbs[Verb][0],
    options?: { lang?: string; actor?: string },
  ) => this.#client.library(verb, args, { ...options, project: this.handle });

  separate = (args: Record<string, unknown>, options: SeparateOptions = {}) =>
    startSeparation(this.#client, this.tool, args, options);
  cancelSeparate = (jobId: string, actor?: string): Promise<ToolAnswer> =>
    answerOf(this.tool('tessik_separate_cancel', { jobId }, { actor }));

  close(): void {
    if (this.status === 'closed') return;
    // Read before `_closed` overwrites the status. While offline there is no connection on which
    // the handle could be released.
    const wasOffline = this.status === 'offline';
    if (this._closed() && !wasOffline) this.#release();
  }

  /** Loads the song anew; whoever asks meanwhile gets the same load. */
  resync(): Promise<void> {
    if (this.#resync) return this.#resync.done;
    const resync: Resync = { events: [], done: Promise.resolve() };
    // Set before `#load` starts, because patches must queue from then on and the load compares its
    // own object with this field.
    this.#resync = resync;
    resync.done = this.#load(resync);
    return resync.done;
  }

  /**
   * Meters and spectra without bytes are passed over. A `closed` from the engine ends the project
   * here without a `project.close` in return.
   */
  _event(event: EngineEvent, bin?: Uint8Array): void {
    if (event.ev === 'patch') this.#takePatch(event);
    else if (event.ev === 'position') this.playhead.feed(event);
    else if (event.ev === 'meters' && bin) this.meters.feed(event, float32(bin));
    else if (event.ev === 'spectrum' && bin) this.#spectra.tell(event, float32(bin));
    else if (event.ev === 'lint') this.#takeLint(event);
    else if (event.ev === 'prepare') this.#takePrepare(event);
    else if (event.ev === 'assets') this.#assets.tell(event);
    else if (event.ev === 'project' && event.state === 'closed') this._closed();
  }

  /** Shows the song while the engine still reads its notes, which come with the next load. */
  _takeOutline({ packed, ...outline }: SongOutline): void {
    this.mirror.load({ ...outline, tables: unpackTables(packed) });
    // From here on `transact` refuses edits, and `#load` asks for the notes alone.
    this.#isOutline = true;
  }

  /** The line to the engine has dropped. */
  _offline(): void {
    if (this.status === 'closed') return;
    // Calls off a running load, which finds the field changed and returns without setting a
    // status.
    this.#resync = null;
    this.playhead.reset();
    this.meters.reset();
    this.mirror.clearPreview();
    this.#setStatus('offline');
    this.#rejectWaiters();
  }

  /** Opens the project on the engine's next process. */
  async _reconnect(): Promise<void> {
    if (this.status === 'closed') return;
    // Otherwise `#takeLint` would compare the new process's versions with those of the old one and
    // could drop its findings.
    this.#lint.clear();
    try {
      const opened = await this.#client.call('project.open', this.#reopen);
      // Set before the check below, since `#release` closes whatever handle is current.
      this.handle = opened.project;
      // The project may have been closed while the request was under way; the handle just opened
      // is then released. The cast is needed because TypeScript still takes `closed` for ruled out
      // by the first check.
      if ((this.status as ProjectStatus) === 'closed') return this.#release();
      this.info = opened;
      this.reconnects++;
      this.peaks.clear();
      await this.resync();
      // A failed load doesn't throw, so the status has to tell whether the sound can be resumed.
      if (this.audio && (this.status as ProjectStatus) === 'ready') await this.#resumeAudio(this.audio);
    } catch (error) {
      // After a lost line the project stays as it is for the next port; other errors are its own
      // and end in `error`.
      if (!isDisconnected(error)) this._fail(error);
    }
  }

  _fail(error: unknown): void {
    const { message } = error as Error;
    // Other kinds of error are wrapped, so that `lastError` has a code to go by.
    this.lastError = error instanceof TessikError ? error : new TessikError('engine.failed', message);
    this.#setStatus('error');
    this.#rejectWaiters();
  }

  /** Ends it on this side; whether nobody else here holds the engine's project. */
  _closed(): boolean {
    // Comes first, so that the project is out of events and reconnections before any status
    // listener runs.
    const isLast = this.#client._forget(this);
    this.#resync = null;
    this.#setStatus('closed');
    // After the status is set, because `#missed` words its error by it.
    this.#rejectWaiters();
    return isLast;
  }

  async #resumeAudio(options: AudioOptions): Promise<void> {
    try {
      // Overrides the remembered value, so that a restart doesn't begin playback unasked.
      await this.startAudio({ ...options, startPlaying: false });
    } catch (error) {
      // The options stay for the next reconnection. Any other failure gets one more try without
      // the device; null then ends the recursion and the sound counts as off.
      if (isDisconnected(error)) return;
      // The output may have gone meanwhile.
      if (options.deviceId) await this.#resumeAudio({ ...options, deviceId: null });
      else this.audio = null;
    }
  }

  #release(): void {
    this.call('project.close', {}).catch(() => {});
  }

  async #load(resync: Resync): Promise<void> {
    if (this.version >= 0 && !this.#isOutline) this.resyncs++;
    this.#setStatus('resyncing');
    try {
      let isWhole = false;
      while (!isWhole) {
        // If the notes turn out to be of another version than the outline, `#takeSnapshot` clears
        // the flag and the next round fetches the whole song.
        const snapshot = await (this.#isOutline ? this.notesSnapshot() : this.snapshot());
        if (this.#resync !== resync) return;
        // `splice` empties the array in place, so patches that come during a further round gather
        // in it anew.
        isWhole = this.#takeSnapshot(snapshot, resync.events.splice(0));
      }
      // Listeners of the mirror ran in between and may have closed the project.
      if (this.#resync !== resync) return;
      // Nothing is awaited between applying the queue and this line, so no patch can be left
      // behind in the queue.
      this.#resync = null;
      this.peaks.invalidate();
      this.#setStatus('ready');
      this.#resolveWaiters();
    } catch (error) {
      if (this.#resync !== resync) return;
      this.#resync = null;
      this._fail(error);
    }
  }

  /** False when patches have come that need a newer snapshot. */
  #takeSnapshot(snapshot: ProjectSnapshot | PackedSnapshot, since: PatchEvent[]): boolean {
    const isRest = this.#isOutline;
    this.#isOutline = false;
    // They belong to other clips.
    if (isRest && snapshot.version !== this.version) return false;
    this.mirror.clearPreview();
    this.#setFlags(snapshot);
    const tables = 'packed' in snapshot ? unpackTables(snapshot.packed) : snapshot.tables;
    if (isRest) this.mirror.addNotes(tables.notes);
    else this.mirror.load({ ...snapshot, tables });
    // With a snapshot of version 12 and queued patches 11, 12 and 13, only 13 is applied. `every`
    // stops at the first that asks for a resync, and `#load` goes round again.
    return since.filter(({ version }) => version > snapshot.version).every((event) => this.#apply(event) !== 'resync');
  }

  #takePatch(event: PatchEvent): void {
    if (this.#resync) this.#resync.events.push(event);
    else if (this.#apply(event) === 'resync') void this.resync();
  }

  #apply(event: PatchEvent): 'applied' | 'ignored' | 'resync' {
    // A patch that the mirror is already past must not bring back old flags.
    if (event.version > this.version) {
      // Before the mirror tells its listeners, who read these too.
      this.#setFlags(event);
      // A patch that touches nothing but `motifs` leaves the cached peaks valid.
      if (event.patches.some(({ table }) => table !== 'motifs')) this.peaks.invalidate();
    }
    const outcome = this.mirror.apply(event);
    if (outcome === 'applied') this.#resolveWaiters();
    return outcome;
  }

  #takeLint({ track, issues, version }: Extract<EngineEvent, { ev: 'lint' }>): void {
    // A track without findings takes any version. With 7 stored, 6 is dropped and another 7
    // replaces it.
    if ((this.#lint.get(track)?.version ?? version) > version) return;
    this.#lint.set(track, { version, issues });
    this.#lints.tell(track, issues, version);
  }

  #takePrepare(event: PrepareEvent): void {
    // An equal `seq` is still taken; a lower one came late.
    if (this.prepare && event.seq < this.prepare.seq) return;
    this.prepare = event;
    this.#prepares.tell(event);
  }

  async #fetchPeaks(source: PeakSource, range: { start: number; end: number; samplesPerPixel: number }) {
    // The handle is read at the time of the request, so it is right after a restart too. A clip's
    // id goes under the key `audioClip`, to the method `peaks.audioClip`.
    const params = { ...range, project: this.handle, [source.kind]: source.id };
    // `call` would drop the bytes that come with the answer.
    const { result, bin } = await this.#client.callRaw(`peaks.${source.kind}`, params);
    return { result: result as { tiles: PeakTile[] }, bin };
  }

  #setFlags(flags: Flags): Flags {
    this.canUndo = flags.canUndo;
    this.canRedo = flags.canRedo;
    return flags;
  }

  #setStatus(status: ProjectStatus): void {
    if (status === this.status) return;
    this.status = status;
    this.#statuses.tell(status);
  }

  #resolveWaiters(): void {
    // At version 5, waiters for 4 and 5 are met and one for 6 stays. The met ones leave the list
    // before they are resolved.
    const met = this.#waiters.filter(({ version }) => version <= this.version);
    this.#waiters = this.#waiters.filter((waiter) => !met.includes(waiter));
    for (const { resolve } of met) resolve();
  }

  #rejectWaiters(): void {
    // `splice(0)` empties the list as it hands it over, so no waiter is rejected twice.
    for (const { reject } of this.#waiters.splice(0)) reject(this.#missed());
  }

  #missed(): TessikError {
    const message = this.status === 'closed' ? tx('工程已经关了') : tx('引擎断开了，镜像等不到那一版');
    return new TessikError(ENGINE_ERRORS.disconnected, message);
  }
}
