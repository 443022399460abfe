/*
 * Runs a recording of one song from start to placement. Starting opens the inputs, listens to
 * notes and the playhead, and sets the song running; the reports of the playhead then build
 * passes, which tell when each stretch of the song was heard. Stopping, by request or because the
 * song stops or reaches the end of the range, goes through one shared ending that closes the files
 * and turns passes, files and notes into a single change of the song. Meanwhile the session is
 * noted on disk again and again, so that what never reached the song can be found and recovered.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import {
  type AudioDevice,
  barAt,
  barStartTick,
  type Command,
  type Params,
  PROJECT_ROW,
  REFUSALS,
  type RecordingEvent,
  type RecordingReport,
  type RecordingStatus,
  sampleOfTick,
  type TrackRow,
} from '@lumivane/core/music';
import { type Context, missingRuntime, type Refusal, refusal, type Song, tellRefusal } from '../engine/index.ts';
import { inputOfTrack } from '../inputs/index.ts';
import { type Played, performanceOf } from '../keyboard/index.ts';
import { listDevices, type Playback, type Position, playbackOf } from '../sound/index.ts';
import { Capture, type CapturedFile, type InputPlan } from './capture/index.ts';
import type { Latencies } from './latency.ts';
import { noteCommands } from './notes.ts';
import {
  endSession,
  FOLDER,
  forgetSession,
  lostSessions,
  type RecordedFile,
  type Session,
  writeSession,
} from './session.ts';
import { audioCommands } from './takes.ts';

type Phase = RecordingStatus['phase'];
type StartArgs = Params<'record.start'>['args'];

/**
 * How often the session is written to disk; if the process dies, about this much of the played
 * notes is missing from the note.
 */
const NOTE_MS = 1000;
/** When the song is heard so much later than before, for so many reports, its sound has been interrupted. */
const HELD_UP_MS = 40;
const REPORTS = 10;
/** The head of a recorded WAV file. */
const HEAD_BYTES = 58;

interface Running {
  session: Session;
  capture: Capture | undefined;
  tracks: TrackRow[];
  /** Notes as they are played; their ends come later. */
  played: Played[];
  /**
   * The jump count of the playhead when the current pass began; another value in a report means
   * that the song went elsewhere and a new pass is due.
   */
  jump: number | undefined;
  /** The last reports of the playhead. */
  reports: { sample: number; zeroMs: number }[];
  /** The loop as it was before; undefined when the recording has none of its own. */
  loopBefore?: [number, number] | null;
  /** Whether the song runs for it: from then on, whoever stops the song stops the recording too. */
  runs: boolean;
  errors: string[];
  timer: NodeJS.Timeout;
  endWatch: () => void;
}

/**
 * Makes a track's name fit for a file name: characters that Windows forbids and control characters
 * become a space, so "A/B" gives "A B". A name of nothing else falls back to "Track".
 */
const safeName = (name: string) =>
  name
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, ' ')
    .trim()
    .slice(0, 60) || 'Track';

/** Records what is played and sung to one song. */
export class Recorder {
  private readonly context: Context;
  private readonly song: Song;
  private readonly latencies: Latencies;
  private phase: Phase = 'off';
  private running: Running | undefined;
  /** Until the devices are open, which can take a moment. */
  private starting: Promise<unknown> | undefined;
  /**
   * Set while a recording is being ended, so that whoever else wants to stop it waits for the same
   * report.
   */
  private ending: Promise<RecordingReport> | undefined;
  /**
   * The search for lost recordings, kept so that asking for the status doesn't read the disk each
   * time. The end of a recording and a recovery clear it.
   */
  private lost: Promise<Session[]> | undefined;
  /** What the song has got, though it may not be on the disk yet. */
  private readonly placed = new Set<string>();

  constructor(context: Context, song: Song, latencies: Latencies) {
    this.context = context;
    this.song = song;
    this.latencies = latencies;
  }

  private text(zh: string, en: string): string {
    return this.context.lang() === 'zh' ? zh : en;
  }

  private get playback(): Playback {
    return playbackOf(this.context, this.song);
  }

  private emit(event: Pick<RecordingEvent, 'kind' | 'data'>): void {
    this.context.ports.emit({ ev: 'recording', project: this.song.id, ...event } as RecordingEvent);
  }

  private enter(phase: Phase): void {
    if (this.phase === phase) return;
    this.phase = phase;
    this.emit({ kind: 'state', data: { phase, engine: this.live } });
  }

  private get live(): RecordingStatus['engine'] {
    return { liveTracks: (this.running?.tracks ?? []).map(({ id, kind }) => ({ trackId: id, kind })) };
  }

  async status(): Promise<RecordingStatus> {
    this.lost ??= this.findLost();
    const { length } = await this.lost;
    return { phase: this.phase, engine: this.live, recover: { count: length }, folder: FOLDER };
  }

  /** Recordings that the song doesn't have. */
  private async findLost(): Promise<Session[]> {
    const { folder, path, tables } = this.song;
    const rows = Object.values(tables.audioClips);
    // Earlier takes count too: a file may be in the song without being the source its clip plays
    // now.
    const known = new Set(rows.flatMap(({ source, takes = [] }) => [source.path, ...takes.map((take) => take.path)]));
    const lost: Session[] = [];
    for (const session of await lostSessions(folder, basename(path))) {
      if (this.placed.has(session.id)) continue;
      // The engine died after the song was saved.
      if (session.files.some((file) => known.has(file.path))) await forgetSession(folder, session);
      else lost.push(session);
    }
    return lost;
  }

  /** Which devices are needed, and what of them each track gets. */
  private async inputsFor(tracks: readonly TrackRow[], id: string): Promise<InputPlan[]> {
    const audio = tracks.filter(({ kind }) => kind === 'audio');
    // Instrument tracks need no input, so they can be recorded even with sound switched off or no
    // device connected.
    if (audio.length === 0) return [];
    if (process.env.KQ_MUSIC_NULL_AUDIO === '1')
      throw refusal(REFUSALS.notAvailable, '声音已关闭，录不了音', 'Sound is switched off: nothing can be recorded');
    const { inputs } = await listDevices();
    if (inputs.length === 0)
      throw refusal(REFUSALS.notAvailable, '没有找到声音输入设备', 'No device for sound input was found');
    const heard = audio.map((track, index) => {
      this.tellOtherInput(track, inputs);
      // Tracks may have one name, also those that listen to different devices.
      const file = `${safeName(track.name)} ${id}${index > 0 ? ` ${index + 1}` : ''}.wav`;
      return { trackId: track.id, path: join(this.song.folder, FOLDER, file), ...inputOfTrack(track, inputs)! };
    });
    // Tracks that listen to the same device share one plan, so it is opened once. The grouping
    // goes by the device object itself, not by its id.
    return [...Map.groupBy(heard, ({ device }) => device)].map(([device, own]) => ({
      device: device.id,
      channels: device.channels,
      files: own.map(({ trackId, path, channels }) => ({ trackId, path, channels })),
    }));
  }

  /** A whole take from the wrong microphone would be found out too late. */
  private tellOtherInput(track: TrackRow, inputs: readonly AudioDevice[]): void {
    const wanted = track.record?.inputDevice;
    const { name } = inputOfTrack(track, inputs)!.device;
    // Nothing is told when the track has no chosen device or the chosen one is connected.
    if (wanted === undefined || inputs.some(({ id }) => id === wanted)) return;
    const replaced = refusal(
      REFUSALS.notFound,
      `${track.name}：选的输入设备不在，改用“${name}”录音`,
      `${track.name}: the chosen input is not connected, and “${name}” is recorded instead`,
    );
    tellRefusal(this.context, this.song, replaced);
  }

  async start(args: StartArgs = {}): Promise<{ recordFromSample: number }> {
    // A recording that is just ending doesn't stand in the way of a new one: begin waits until it
    // is done.
    if (this.starting || (this.running && !this.ending))
      throw refusal(REFUSALS.badRequest, '已经在录音了', 'It is already recording');
    const starting = this.begin(args);
    this.starting = starting;
    try {
      return await starting;
    } finally {
      this.starting = undefined;
    }
  }

  /** Whoever stops or closes right after the start means this recording. */
  private async begun(): Promise<void> {
    // Waits for a start under way unless a recording already runs. Its failure is swallowed here
    // because the caller of start receives it.
    if (!this.running || this.ending) await this.starting?.catch(() => undefined);
  }

  /**
   * Prepares everything that can fail, the devices last, before it listens to notes or the
   * playhead, so a refusal up to there leaves no listener or timer behind. Only then does
   * `running` exist, and from then on finish has to clean up.
   */
  private async begin(args: StartArgs): Promise<{ recordFromSample: number }> {
    // The ending clears `running` as one of its last steps and would wipe out a recording begun
    // before that.
    await this.ending;
    const { tables, folder } = this.song;
    const { trackOrder, mixer, metadata } = tables.project[PROJECT_ROW];
    const tracks = trackOrder
      .map((id) => tables.tracks[id])
      .filter(({ id, kind, record }) => record?.armed && kind !== 'vocal' && !mixer?.strips?.[id]?.frozen);
    if (tracks.length === 0)
      throw refusal(REFUSALS.badRequest, '先在轨道头按 R 预备一条轨', 'Arm a track first, with R on its head');

    const { playback } = this;
    // The time to the second, then four random characters that keep apart recordings begun within
    // the same second.
    const id = `${new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-')}-${randomUUID().slice(0, 4)}`;
    const inputs = await this.inputsFor(tracks, id);
    const { time } = playback;
    const sampleAt = (tick: number) => Math.round(sampleOfTick(time, tick));
    const { punchTicks, loopTicks, midiMode = 'overdub', countInBars = 0, preRollBars = 0 } = args;
    // Not recursive on purpose of the result: an existing folder is fine, but when the song's own
    // folder is gone the start fails and doesn't create it anew.
    await mkdir(join(folder, FOLDER)).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });

    const session: Session = {
      id,
      song: basename(this.song.path),
      pid: process.pid,
      sampleRate: metadata.sampleRate,
      latencyMs: this.latencies.of(inputs[0]?.device),
      midiMode,
      range: [0, null],
      passes: [],
      files: [],
      instruments: tracks.filter(({ kind }) => kind === 'instrument').map((track) => track.id),
      notes: [],
    };
    // Paths are kept relative to the song's folder and with a forward slash, the form in which
    // findLost compares them with the clips. The start times are filled in by the capture while
    // this same array is in use, so it must not be replaced by a copy.
    const files: RecordedFile[] = inputs.flatMap((input) =>
      input.files.map(({ trackId, path, channels }) => ({
        trackId,
        path: `${FOLDER}/${path.slice(join(folder, FOLDER).length + 1)}`,
        channels: channels.length,
        startMs: 0,
      })),
    );
    const errors: string[] = [];
    const capture = inputs.length > 0 ? await this.open(inputs, session, files, errors) : undefined;
    session.files = files;

    const performance = performanceOf(this.context, this.song);
    const played: Played[] = [];
    // The note objects themselves are kept, not copies, because their ends are read from them
    // later.
    const stopNotes = performance.onNote((note) => played.push(note));
    if (session.instruments.length > 0) performance.live = session.instruments;
    const stopPositions = playback.onPosition((at) => this.follow(at));
    const now = playback.transport();
    const running: Running = {
      session,
      capture,
      tracks,
      played,
      jump: undefined,
      reports: [],
      runs: now.playing,
      errors,
      timer: setInterval(() => void this.note(running), NOTE_MS),
      endWatch: () => {
        clearInterval(running.timer);
        stopNotes();
        stopPositions();
        performance.live = [];
      },
    };
    this.running = running;

    if (loopTicks) {
      running.loopBefore = now.loopTicks;
      playback.setLoop(loopTicks);
    }
    // A running song is joined where it is: count-in and pre-roll are not used. Without a punch
    // range the recording begins at what is heard now, or at the last reported position when that
    // isn't known.
    if (now.playing) {
      const from = punchTicks
        ? sampleAt(punchTicks[0])
        : (playback.sampleAt(this.context.clockMs()) ?? now.position.sample);
      session.range = [from, punchTicks ? sampleAt(punchTicks[1]) : null];
      playback.endless(true);
      this.enter('recording');
      return { recordFromSample: Math.round(from) };
    }
    const { tick } = now.position;
    const outside = loopTicks && (tick < loopTicks[0] || tick >= loopTicks[1]);
    // A playhead outside the loop starts at the beginning of the loop instead.
    const startTick = outside ? loopTicks[0] : tick;
    const { bar, tickInBar } = barAt(this.song.bars, startTick);
    // Goes back by whole bars and keeps the place within the bar: from tick 120 of bar 5, two bars
    // of pre-roll lead to tick 120 of bar 3. Before bar 1 there is nothing, so from bar 1 there is
    // no pre-roll.
    const rollTick = Math.max(0, barStartTick(this.song.bars, Math.max(1, bar - preRollBars)) + tickInBar);
    // A loop goes round between its ends only.
    const from = punchTicks ? sampleAt(punchTicks[0]) : sampleAt(startTick);
    // Later rounds come back to the start of the loop, which may lie before the place where the
    // first began. With a loop from sample 48000 and a start at 96000, the range has to begin at
    // 48000 or the later rounds would lose their first part.
    session.range = [
      loopTicks && !punchTicks ? Math.min(from, sampleAt(loopTicks[0])) : from,
      punchTicks ? sampleAt(punchTicks[1]) : null,
    ];
    if (rollTick !== tick) playback.seekTick(rollTick);
    this.enter(countInBars > 0 || sampleAt(rollTick) < from ? 'count_in' : 'recording');
    try {
      await playback.play({ countInBars, endless: true });
      // Until here follow ignores reports that the song stands still, since it hasn't begun to
      // run. A stop during that time would go unseen, which is why the transport is asked once
      // more below.
      running.runs = true;
      // Stopped while the device was opening.
      if (this.running && !playback.transport().playing) await this.finish();
    } catch (error) {
      // Closes the inputs and removes the listeners. If the song never ran there is no pass, and
      // place deletes the files.
      await this.finish();
      throw error;
    }
    return { recordFromSample: from };
  }

  private async open(inputs: InputPlan[], session: Session, files: RecordedFile[], errors: string[]): Promise<Capture> {
    try {
      return await Capture.start(
        { sampleRate: session.sampleRate, inputs },
        {
          levels: (levels) => this.emit({ kind: 'levels', data: { inputs: levels } }),
          started: (startMs) => {
            // Changes the entries in place, so the session sees the true start times whether or
            // not its `files` is set yet.
            for (const file of files) file.startMs = startMs[file.trackId] ?? file.startMs;
          },
          // Cuts short one track and doesn't end the recording. The user is told at once, and the
          // text also goes into the final report.
          problem: (trackId, problem) => {
            const cutShort = this.cutShort(trackId, problem);
            errors.push(cutShort.texts[this.context.lang()]);
            tellRefusal(this.context, this.song, cutShort);
          },
        },
      );
    } catch (error) {
      // No session has been noted on disk yet, so nothing else would lead to these files.
      for (const { files: made } of inputs) for (const { path } of made) await rm(path, { force: true });
      const reason = error instanceof Error ? error.message : String(error);
      throw (
        missingRuntime() ??
        refusal(REFUSALS.notAvailable, `打不开声音输入：${reason}`, `The sound input can't be opened: ${reason}`)
      );
    }
  }

  private cutShort(trackId: string, problem: string): Refusal {
    // The track may have been deleted while it was being recorded; then its id has to do.
    const name = this.song.tables.tracks[trackId]?.name ?? trackId;
    if (problem === 'full')
      return refusal(
        REFUSALS.diskFull,
        `磁盘满了：${name} 只录到这里，前面的都留着`,
        `The disk is full: ${name} is recorded up to here, and all before is kept`,
      );
    if (problem === 'gone')
      return refusal(
        'record.failed',
        `输入设备断开了：${name} 只录到这里，前面的都留着`,
        `The input device is gone: ${name} is recorded up to here, and all before is kept`,
      );
    return refusal(
      'record.failed',
      `${name} 没能录完：${problem}`,
      `${name} could not be recorded to its end: ${problem}`,
    );
  }

  /** Learns from the playhead what of the song is heard when. */
  private follow(at: Position): void {
    const { running } = this;
    if (!running || this.phase === 'finishing') return;
    if (!at.playing) {
      // Before the song runs for the recording, a standing playhead is normal and must not end it.
      if (running.runs) void this.finish();
      return;
    }
    // During the count-in the song doesn't move, so such a report says nothing about when its
    // samples are heard.
    if (at.counting) return;
    const { session } = running;
    // The clock time at which sample 0 would have been heard: sample 96000 heard at 10000, with
    // 48000 samples per second, gives 8000. While the song runs evenly this stays the same, so a
    // lasting change shows an interruption.
    const zeroMs = at.tMs - (at.sample * 1000) / session.sampleRate;
    let pass = session.passes.at(-1);
    if (!pass || running.jump !== at.jump) {
      // The last report came a little before the turn, but the round was heard up to the end of
      // the loop.
      if (pass && at.loop) pass.to = Math.max(pass.to, at.loop[1]);
      // The first report of a pass comes a little after its beginning. In a loop from 48000, a
      // second round first reported at 50000 begins at 48000. After another jump the reported
      // place counts, and the very first pass reaches back at least to the start of the range.
      const from =
        at.loop && at.sample >= at.loop[0] && pass
          ? at.loop[0]
          : pass
            ? at.sample
            : Math.min(at.sample, session.range[0]);
      pass = { from, to: at.sample, round: (pass?.round ?? 0) + 1, zeroMs };
      session.passes.push(pass);
      running.jump = at.jump;
      // Older reports belong to another relation of clock and song and would look like an
      // interruption.
      running.reports = [];
    }
    const { reports } = running;
    reports.push({ sample: at.sample, zeroMs });
    if (reports.length > REPORTS) reports.shift();
    const lately = Math.min(...reports.map((report) => report.zeroMs));
    // Judged by the earliest of ten reports, so single late ones don't count. With a pass at 8000,
    // ten reports that are all later than 8040 mean an interruption; one at 8005 among them means
    // none.
    if (reports.length === REPORTS && lately - pass.zeroMs > HELD_UP_MS) {
      // Whoever plays along is later from there on, too.
      const [{ sample }] = reports;
      // Within the first second of a pass its time is corrected as a whole; a cut would leave only
      // a scrap before it.
      if (sample - pass.from < session.sampleRate) pass.zeroMs = lately;
      else {
        // The pass is split where the ten late reports began. Both parts keep the same round
        // number, because the song didn't go round.
        pass.to = sample;
        pass = { from: sample, to: at.sample, round: pass.round, zeroMs: lately };
        session.passes.push(pass);
      }
    }
    // The device tells the time in steps; the earliest is the truest.
    pass.zeroMs = Math.min(pass.zeroMs, zeroMs);
    const end = at.loop && pass.from < at.loop[1] ? at.loop[1] : Number.POSITIVE_INFINITY;
    // The end only grows, and never beyond the end of the loop, even when a report overshoots it.
    // A pass that begins behind the loop has no such limit.
    pass.to = Math.min(Math.max(pass.to, at.sample), end);
    // Without a loop, reaching the end of the range finishes the recording. In a loop it goes
    // round until someone stops it.
    const [first, past] = session.range;
    if (this.phase === 'count_in' && at.sample >= first) this.enter('recording');
    // The song plays on.
    if (past !== null && !at.loop && at.sample >= past) void this.finish(true);
  }

  /** Keeps on disk what a recovery would need. */
  private async note({ session, played }: Running): Promise<void> {
    // Built anew each time, because a note that was still held at the last writing may have its
    // end by now.
    session.notes = played.map(({ pitch, velocity, on, off }) => ({
      pitch,
      velocity,
      on,
      ...(off !== undefined && { off }),
    }));
    // A failed write is only logged: the recording goes on, and the next turn of the timer tries
    // again.
    await writeSession(this.song.folder, session).catch((error: unknown) =>
      this.context.ports.log(`recording: ${String(error)}`),
    );
  }

  async stop(keepPlaying = false): Promise<RecordingReport> {
    await this.begun();
    // Joins an ending under way; whether the song plays on was decided by the call that began it.
    if (this.ending) return this.ending;
    if (!this.running) return { sessionId: '', ok: true };
    return this.finish(keepPlaying);
  }

  private finish(keepPlaying = false): Promise<RecordingReport> {
    // The first call starts the ending, and later ones get the same promise, so a session can't be
    // placed twice.
    this.ending ??= this.end(keepPlaying).finally(() => {
      this.ending = undefined;
    });
    return this.ending;
  }

  private async end(keepPlaying: boolean): Promise<RecordingReport> {
    const running = this.running!;
    const { session, capture, errors } = running;
    const { playback } = this;
    const now = this.context.clockMs();
    const last = session.passes.at(-1);
    // Asked before the playback is stopped below, while the playhead still tells what is heard
    // now.
    const until = playback.sampleAt(now);
    const { loop } = playback.transport();
    const end = loop && last && last.from < loop[1] ? loop[1] : Number.POSITIVE_INFINITY;
    if (last && until !== undefined) last.to = Math.min(Math.max(last.to, Math.round(until)), end);
    // The phase changes and the listeners go before the playback stops. Otherwise its last report
    // could call finish again while `ending` is not yet set.
    this.enter('finishing');
    running.endWatch();
    playback.endless(false);
    if (!keepPlaying) playback.stop();
    if (running.loopBefore !== undefined) playback.setLoop(running.loopBefore);
    let captured: CapturedFile[] = [];
    try {
      // Sound comes in later than it was heard by the latency, so the capture has to reach that
      // much further, with 20 ms to spare: with a latency of 30, up to 50 ms after now.
      captured = (await capture?.finish(now + session.latencyMs + 20)) ?? [];
      for (const file of session.files)
        file.startMs = captured.find(({ trackId }) => trackId === file.trackId)?.startMs ?? file.startMs;
    } catch (error) {
      // An error on closing doesn't keep back the recording: what the files hold is still placed.
      errors.push(String(error));
    }
    // Brings the session up to date with the last notes. The placement reads them from there, and
    // so would a recovery if it fails.
    await this.note(running);
    const failed = await this.place(session);
    errors.push(...failed);
    endSession(session);
    this.running = undefined;
    // The next status has to search again, since a session that couldn't be placed may have been
    // added.
    this.lost = undefined;
    const gaps = captured.flatMap(({ trackId, gaps: own }) =>
      own.map(({ frame, frames }) => ({ trackId, atSample: frame, samples: frames })),
    );
    // Only a failed placement makes it not ok. A track that was cut short leaves an error, but its
    // part is in the song.
    const report: RecordingReport = {
      sessionId: session.id,
      ok: failed.length === 0,
      ...(errors.length > 0 && { errors }),
      ...(gaps.length > 0 && { gaps }),
    };
    this.enter('off');
    this.emit({ kind: 'finished', data: report });
    return report;
  }

  /** Puts a recording into the song, as one step of undo. What can't be placed stays to be recovered. */
  private async place(session: Session): Promise<string[]> {
    const { song } = this;
    const { time } = this.playback;
    const failed: string[] = [];
    const commands: Command[] = [];
    /** Waits for its tracks to be there again. */
    const rest: Session = { ...session, files: [], instruments: [] };
    if (session.passes.length === 0) {
      // Stopped before the song began to run.
      for (const { path } of session.files) await rm(join(song.folder, path), { force: true });
      await forgetSession(song.folder, session);
      return [];
    }
    for (const file of session.files) {
      const size = await stat(join(song.folder, file.path)).then(
        (found) => found.size,
        () => 0,
      );
      // Samples take 4 bytes each, so a stereo file of 384058 bytes has 384000 / 4 / 2 = 48000
      // frames. An incomplete frame at the end is left out.
      const frames = Math.floor((size - HEAD_BYTES) / 4 / file.channels);
      if (song.tables.tracks[file.trackId]?.kind === 'audio')
        commands.push(...audioCommands(song, time, session, file, frames));
      else rest.files.push(file);
    }
    // Without played notes a missing track is no loss, so it isn't kept for recovery.
    for (const trackId of session.instruments)
      if (song.tables.tracks[trackId]) commands.push(...noteCommands(song, time, session, trackId));
      else if (session.notes.length > 0) rest.instruments.push(trackId);
    if (rest.files.length + rest.instruments.length > 0)
      failed.push(this.text('要录到的轨已经不在了', 'The track to record on no longer exists'));
    try {
      if (commands.length > 0) song.transact(commands, { actor: 'human', label: this.text('录音', 'Recording') });
    } catch (error) {
      this.context.ports.log(`recording: ${error instanceof Error ? error.stack : String(error)}`);
      // The session on disk is neither forgotten nor reduced, so the whole recording can still be
      // recovered.
      return [...failed, error instanceof Error ? error.message : String(error)];
    }
    if (failed.length > 0) {
      // The song has the others, which must not come twice.
      await this.context.songs
        .save(song.id)
        .then(() => writeSession(song.folder, rest))
        .catch((error: unknown) => this.context.ports.log(`recording: ${String(error)}`));
      endSession(session);
      // The id is not put into `placed`, or findLost would pass over the part that still waits for
      // its track.
      return failed;
    }
    // Set before saving: if that fails, the session stays on disk, and without this mark a
    // recovery would place it a second time.
    this.placed.add(session.id);
    // A song that can't be saved says so itself, and is saved later.
    await this.context.songs.save(song.id).then(
      () => forgetSession(song.folder, session),
      () => undefined,
    );
    return [];
  }

  /** Puts what an engine that died has recorded into the song, or forgets it; its files stay in any case. */
  async recover(restore: boolean): Promise<{ restored: number; left: number }> {
    // Searches afresh and doesn't rely on the count from status, which may be out of date.
    const sessions = await this.findLost();
    let restored = 0;
    // One after the other, since each placement changes and saves the same song.
    for (const session of sessions) {
      if (!restore) await forgetSession(this.song.folder, session);
      else if ((await this.place(session)).length === 0) restored++;
    }
    this.lost = undefined;
    // Of three sessions with two placed, one is left. After forgetting, nothing is.
    return { restored, left: restore ? sessions.length - restored : 0 };
  }

  async close(): Promise<void> {
    await this.begun();
    // An ending under way is waited for too: `running` stays set until it is nearly done, and
    // finish hands back the same promise.
    if (this.running) await this.finish();
  }
}
