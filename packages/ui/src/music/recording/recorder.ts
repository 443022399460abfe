/*
 * Keeps the recording store and the live meters in step with the engine, and starts, stops and
 * recovers recordings. `attachRecording` subscribes for the open song and hands its events to
 * `onEvent`, which updates the store through `takeState`, `onLevels` and `onRecordingFinished`.
 * `toggleRecord` goes the other way and calls the engine. Since calls are awaited while songs may
 * change, `generation` marks which answers still count. What the meters draw is kept in
 * `liveRecording`, outside the store, and `tellLive` announces its changes.
 */
import { fromEnglish, tx } from '@lumivane/core/i18n';
import {
  buildBarMap,
  buildTimeMap,
  PROJECT_ROW,
  type RecordingEvent,
  type RecordingReport,
  type RecordingStatus,
  type Result,
  type TimeMap,
  tickOfSample,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { currentProject, isMusicReadOnly, musicClient, reportMusicError, startMusicAudio } from '../session/index.ts';
import { useArrangeView, useRecording } from '../state/index.ts';
import { startMidi } from './arming.ts';
import { inputOf, liveRecording, tellLive } from './live.ts';
import { fourBarsFrom, recordStartArgs } from './start-args.ts';
import { showNewTakes } from './takes/open-takes.ts';

/** Work for a project that is no longer open is dropped. */
let generation = 0;
/**
 * Session id of the last report handled. The answer to `record.stop` and the `finished` event may
 * both bring the same report.
 */
let lastFinished = '';
/** The song whose recording this window has begun, while it runs. */
let recordedHere: ProjectClient | null = null;

const toast = (text: string) => useAppStore.getState().showToast(text);

/**
 * The count-in counts as recording, so pressing record during it stops instead of starting anew.
 */
const isRecording = () => ['count_in', 'recording'].includes(useRecording.getState().phase);
export const seekingLocked = (): boolean => isRecording();

/**
 * Null until the project row has arrived, so callers must check. The maps are built afresh on each
 * call.
 */
export function mapsOf({ mirror }: ProjectClient) {
  const row = mirror.getRow('project', PROJECT_ROW);
  if (!row) return null;
  const bars = buildBarMap(row.timelineMap, row.metadata.ppq);
  // The time map is a function so that callers who need only bars don't pay for building it.
  return { bars, time: (): TimeMap => buildTimeMap(row.timelineMap, bars, row.metadata.sampleRate) };
}

/**
 * `env` starts empty for each live track. A null `jumpGen` says that no level report has been seen
 * yet, so the first one can't be taken for a loop turn.
 */
function beginSession(live: RecordingStatus['engine']['liveTracks'], startTick: number): void {
  const tracks = new Map(live.map((track) => [track.trackId, { ...track, env: [] }]));
  liveRecording.session = { startTick, lastTick: startTick, headTick: startTick, jumpGen: null, tracks };
  useRecording.setState({ pass: 1 });
}

function takeState(project: ProjectClient, { phase, engine }: Pick<RecordingStatus, 'phase' | 'engine'>): void {
  useRecording.setState({ phase, engine, capturing: phase !== 'off' });
  const running = phase === 'count_in' || phase === 'recording';
  // Only the first running state begins a session. The step from count-in to recording keeps it,
  // with its passes and envelopes.
  if (running && !liveRecording.session) beginSession(engine.liveTracks, Math.round(project.playhead.read().tick));
  if (phase === 'off') {
    // Cleared so that the next running state begins a fresh session, and `finishRecording` no
    // longer sees a recording of this window.
    liveRecording.session = null;
    recordedHere = null;
  }
  tellLive();
}

/** Asks how the recording stands; also finds what an engine that died has left. */
async function refreshRecording(project: ProjectClient): Promise<void> {
  // Taken before the call: if another song is attached during the wait, the numbers differ and the
  // answer is dropped.
  const mine = generation;
  const status = await project.call('record.status', {}).catch(() => null);
  if (!status || mine !== generation) return;
  takeState(project, status);
  useRecording.setState({ recover: status.recover.count > 0 ? status.recover : null, folder: status.folder });
}

function onRecordingFinished(project: ProjectClient, report: RecordingReport): void {
  // A second report for the same session would show the toast or the new takes twice. A report
  // without an id is never treated as a repeat.
  if (report.sessionId && report.sessionId === lastFinished) return;
  lastFinished = report.sessionId;
  liveRecording.session = null;
  tellLive();
  const { ok, error, errors = [], gaps = [] } = report;
  if (errors.length > 0 || !ok) {
    // Uses the joined list of errors, else the single error, else a general text. The refresh that
    // follows finds what can still be recovered.
    toast(errors.map(fromEnglish).join(tx('；')) || fromEnglish(error ?? '') || tx('录音没能保存'));
    void refreshRecording(project);
    return;
  }
  // Gaps are no failure: the takes are still shown after the toast.
  if (gaps.length > 0) toast(tx('录音中断过 {n} 次，缺的地方是静音', { n: gaps.length }));
  showNewTakes(project);
}

function onLevels(project: ProjectClient, levels: NonNullable<typeof liveRecording.levels>): void {
  const now = performance.now();
  // Levels are stored in every phase, so the input meters also move when nothing is recorded.
  Object.assign(liveRecording, { levels, levelsAt: now });
  const { session, clipAt } = liveRecording;
  const { tick, jumpGen } = project.playhead.read();
  if (session && useRecording.getState().phase === 'recording') {
    // Between reports the playhead is guessed, and may step back a little without a jump.
    if (tick + 1 < session.lastTick && session.jumpGen !== null && jumpGen !== session.jumpGen) {
      // The playhead jumped back, as at a loop turn: from 3800 to 40 with a new `jumpGen`, the
      // envelopes are emptied and the pass goes up by one. The same step back without a new
      // `jumpGen` changes nothing.
      for (const track of session.tracks.values()) track.env = [];
      useRecording.setState(({ pass }) => ({ pass: pass + 1 }));
    }
    // Must come after the comparison above, which needs the values of the report before.
    Object.assign(session, { lastTick: tick, headTick: tick, jumpGen });
  }
  for (const id of project.mirror.trackOrder()) {
    const track = project.mirror.getRow('tracks', id);
    if (track?.kind !== 'audio') continue;
    const { peak, clipped } = inputOf(levels, track);
    // The time of clipping is noted for each audio track, whether or not it takes part in the
    // session.
    if (clipped) clipAt.set(id, now);
    // Ticks and peaks alternate in one flat array, and readers must take them in pairs. Nothing is
    // added during the count-in.
    if (useRecording.getState().phase === 'recording') session?.tracks.get(id)?.env.push(tick, peak);
  }
  tellLive();
}

function onEvent(project: ProjectClient, event: RecordingEvent): void {
  if (event.kind === 'levels') onLevels(project, event.data.inputs);
  else if (event.kind === 'state') takeState(project, event.data);
  else if (event.kind === 'played') {
    for (const track of event.data.tracks) liveRecording.playedAt.set(track, performance.now());
    tellLive();
  } else if (event.kind === 'finished') onRecordingFinished(project, event.data);
  else if (event.kind === 'error' && event.data.error) toast(fromEnglish(event.data.error));
  else if (event.kind === 'devices' && event.data.kind === 'midi_input') {
    // For MIDI inputs the event's data is read in the shape of the `midi.start` answer; a null
    // error means that MIDI has started.
    const { inputs, error = null } = event.data as Result<'midi.start'>;
    useRecording.setState({ midiStarted: error === null, midiError: error, midiInputs: inputs });
  }
}

/** Follows the recordings of the open song. Gives the function that ends this. */
export function attachRecording(project: ProjectClient): () => void {
  // Makes answers still under way for the song before stale.
  generation++;
  lastFinished = '';
  liveRecording.session = null;
  useRecording.setState({
    supported: project.supports('record.start'),
    phase: 'off',
    engine: null,
    capturing: false,
    recover: null,
    folder: null,
    calib: null,
    midiStarted: false,
    midiError: null,
    pass: 1,
  });
  // Handle of the song last subscribed for, so that repeated status reports don't subscribe again.
  let known = '';
  const follow = () => {
    const supported = project.supports('record.start');
    useRecording.setState({ supported });
    // An engine that died comes back, and may name the song as before.
    if (project.status !== 'ready') known = '';
    if (project.status !== 'ready' || !supported || known === project.handle) return;
    known = project.handle;
    // A failed subscription is ignored; the state is still asked for once below.
    project.call('host.subscribe', { topics: ['recording'] }).catch(() => {});
    void refreshRecording(project);
    const { mirror } = project;
    // Only an armed instrument track needs MIDI input; an armed audio track doesn't start it.
    const plays = (id: string) => {
      const track = mirror.getRow('tracks', id);
      return track?.kind === 'instrument' && track.record?.armed;
    };
    if (mirror.trackOrder().some(plays)) void startMidi(project);
  };
  const ends = [
    project.onStatus(follow),
    musicClient().onEvent((event) => {
      // The client carries events for other songs too. The handle is read at each event, as it may
      // change while the song stays open.
      if (event.ev === 'recording' && event.project === project.handle) onEvent(project, event);
    }),
  ];
  // Run once by hand, so that a song that is ready already needn't wait for its next status
  // change.
  follow();
  return () => {
    // Raised here as well, so that a late answer can't write into the store after the end.
    generation++;
    for (const end of ends) end();
    liveRecording.session = null;
    useRecording.setState({ phase: 'off', capturing: false, recover: null });
  };
}

async function stop(project: ProjectClient, keepPlaying: boolean): Promise<void> {
  onRecordingFinished(project, await project.call('record.stop', { args: { keepPlaying } }));
}

/** Resolves when the song has the take that runs here. One that another window has begun goes on. */
export async function finishRecording(): Promise<void> {
  const project = currentProject();
  // `recordedHere` is set only by `start`, so a recording begun elsewhere is left running.
  if (project && project === recordedHere && useRecording.getState().phase !== 'off') await stop(project, false);
}

async function start(project: ProjectClient, current: () => boolean): Promise<void> {
  const { settings } = useRecording.getState();
  const armed = (id: string) => project.mirror.getRow('tracks', id)?.record?.armed === true;
  if (!project.mirror.trackOrder().some(armed)) {
    toast(tx('先在轨道头按 R 预备一条轨'));
    return;
  }
  if (project.playhead.read().playing && settings.punch !== 'manual') {
    toast(tx('播放中只能手动补录：先停下再录'));
    return;
  }
  await startMusicAudio();
  if (!current()) return;
  // Read after the wait for audio, as the playhead may have moved or stopped since the check
  // above.
  const { playing, tick } = project.playhead.read();
  const { loop, loopOn } = useArrangeView.getState();
  const maps = mapsOf(project);
  const args = recordStartArgs(settings, {
    playing,
    playheadTick: tick,
    loop,
    loopOn,
    fourBarsFrom: (from) => fourBarsFrom(from, maps?.bars ?? null),
  });
  const { recordFromSample } = await project.call('record.start', { args });
  // Noted before the check below, because the engine is recording by now even if another song was
  // opened meanwhile.
  recordedHere = project;
  if (!current()) return;
  // The engine's own first sample replaces the session's start, which was only the rounded
  // playhead at the time of the state event.
  const from = maps && tickOfSample(maps.time(), recordFromSample);
  if (from !== null && liveRecording.session)
    Object.assign(liveRecording.session, { startTick: from, lastTick: from, headTick: from });
  await refreshRecording(project);
}

/** Starts a recording on the armed tracks, or ends the one that runs. */
export async function toggleRecord(): Promise<void> {
  const project = currentProject();
  const { supported, phase, settings } = useRecording.getState();
  if (!project || !supported || isMusicReadOnly()) return;
  const mine = generation;
  // Both must hold: the same attachment, and the same open song.
  const current = () => mine === generation && currentProject() === project;
  try {
    // Playback goes on only after a manual punch during playback. Stopping in the count-in, or in
    // any other mode, stops the song too.
    if (!isRecording()) await start(project, current);
    else await stop(project, settings.punch === 'manual' && phase === 'recording' && project.playhead.read().playing);
  } catch (error) {
    // An error that belongs to a song no longer open isn't shown in the present one.
    if (!current()) return;
    reportMusicError(error);
    await refreshRecording(project);
  }
}

/** Puts recordings into the song that an engine that died has left. */
export async function recoverRecordings(): Promise<void> {
  const project = currentProject();
  if (!project) return;
  try {
    const { left } = await project.call('record.recover', { restore: true });
    if (left > 0) toast(tx('还有 {n} 份录音未能恢复', { n: left }));
  } catch (error) {
    toast(cleanErrorText(error));
  }
  // Runs after success and failure alike, so the offer to recover matches what is really left.
  await refreshRecording(project);
}
