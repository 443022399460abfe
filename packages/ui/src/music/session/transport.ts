import { tx } from '@lumivane/core/i18n';
import type { PrepareState } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type ArrangeView, useArrangeView } from '../state/index.ts';
import { isAudioRunning, startMusicAudio } from './audio.ts';
import { currentProject, isMusicReadOnly, reportMusicError, useMusicSession } from './store.ts';

/** Run just before play is sent, such as committing what is being typed. */
export const beforePlayHooks = new Set<() => unknown>();

/** Seeks are ignored while anybody here says so: a recording runs. */
const seekLocks = new Set<() => boolean>();
export function lockSeeking(locked: () => boolean): () => void {
  seekLocks.add(locked);
  return () => void seekLocks.delete(locked);
}
export const seekLocked = (): boolean => [...seekLocks].some((locked) => locked());

let play = 0;
let playSent = false;
let seek = 0;

const pending = (playPending: 0 | 1 | 2) => useMusicSession.setState({ playPending });

const PREPARE_MS = 20_000;
const SETTLE_MS = 3000;

/** Resolves when the engine has its sounds together, when nobody waits for it any more, or after a while. */
function prepared(project: ProjectClient, current: () => boolean): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (current() && project.prepare?.building) return;
      end();
      clearTimeout(timer);
      clearInterval(steady);
      resolve();
    };
    const end = project.onPrepare(look);
    const steady = setInterval(look, 200);
    const timer = setTimeout(() => {
      end();
      clearInterval(steady);
      resolve();
    }, PREPARE_MS);
  });
}

async function settled(project: ProjectClient, current: () => boolean): Promise<void> {
  const until = Date.now() + SETTLE_MS;
  while (current() && Date.now() < until && !project.playhead.read().playing) {
    await new Promise((resolve) => setTimeout(resolve, 16));
  }
}

const mustWait = (prepare: PrepareState | undefined) => prepare?.building === true;

/** Plays, stops, or gives up a start that still waits. */
export async function togglePlay(): Promise<void> {
  const project = currentProject();
  if (!project) return;
  if (useMusicSession.getState().playPending !== 0) {
    play++;
    if (playSent) project.stop().catch(() => {});
    playSent = false;
    pending(0);
    return;
  }
  if (isAudioRunning(project) && project.playhead.read().playing) {
    await project.stop().catch(reportMusicError);
    return;
  }
  const attempt = ++play;
  const current = () => attempt === play && currentProject() === project;
  playSent = false;
  pending(1);
  try {
    const fresh = !isAudioRunning(project);
    if (fresh) await startMusicAudio();
    if (!current()) return;
    if (project.playhead.read().playing) {
      await project.stop();
      return;
    }
    for (const hook of [...beforePlayHooks]) await hook();
    const state = fresh ? await project.transportState().catch(() => null) : null;
    if (!current()) return;
    if (mustWait(state?.prepare ?? project.prepare ?? undefined)) {
      pending(2);
      await prepared(project, current);
      if (!current()) return;
    }
    playSent = true;
    await project.play();
    await settled(project, current);
  } catch (error) {
    if (current()) reportMusicError(error);
  } finally {
    if (current()) {
      playSent = false;
      pending(0);
    }
  }
}

/** Moves the playhead; what fails is shown. */
export async function seekToTick(given: number): Promise<void> {
  const project = currentProject();
  if (!project || seekLocked()) return;
  const attempt = ++seek;
  const tick = Math.max(0, Math.round(given));
  try {
    await project.seekTick(tick).catch(async () => {
      await startMusicAudio();
      await project.seekTick(tick);
    });
    if (project.playhead.read().playing) return;
    // The stopped playhead shows the new place at once, not with its next report.
    const position = await project.call('transport.position', {});
    if (currentProject() !== project || attempt !== seek) return;
    project.playhead.feed({ ...(position as object), ev: 'position', project: project.handle } as never);
  } catch (error) {
    reportMusicError(error);
  }
}

export interface ValuePreview {
  move(value: number): void;
  commit(): Promise<unknown>;
  cancel(): void;
}

/** A fader under the pointer: heard at once, one step of undo at the end. */
export function stripFaderPreview(stripId: string): ValuePreview | null {
  const project = currentProject();
  if (!project || isMusicReadOnly()) return null;
  const preview = project.beginPreview();
  let level: number | undefined;
  const letGo = () => {
    if (level !== undefined) project.previewStrip(stripId, { faderDb: null }).catch(() => {});
  };
  return {
    move(faderDb) {
      level = faderDb;
      preview.set('strips', stripId, { faderDb });
      project.previewStrip(stripId, { faderDb }).catch(() => {});
    },
    async commit() {
      if (level === undefined) preview.cancel();
      else {
        const commands = [{ cmd: 'setStrip' as const, stripId, faderDb: level }];
        await preview.commit(commands, { actor: 'human', label: tx('音量') }).catch((error) => {
          letGo();
          reportMusicError(error);
        });
      }
    },
    cancel() {
      preview.cancel();
      letGo();
    },
  };
}

type LoopAndClicks = Pick<ArrangeView, 'loop' | 'loopOn' | 'metronome'>;

/** While the engine is being told, its reports still speak of what was before. */
let telling = 0;

/** Sets the loop or the metronome, here and in the engine, from which other windows hear of it. */
export async function setTransport(project: ProjectClient, change: Partial<LoopAndClicks>): Promise<void> {
  useArrangeView.setState(change);
  const { loop, loopOn, metronome } = useArrangeView.getState();
  telling++;
  try {
    if ('loop' in change || 'loopOn' in change) await project.setLoopTicks(loopOn ? loop : null);
    if ('metronome' in change) await project.setMetronome(metronome);
  } catch (error) {
    reportMusicError(error);
  } finally {
    telling--;
  }
}

/** Shows the engine's loop and metronome, whichever window has set them; one that has started anew gets them from here. */
export function keepTransport(project: ProjectClient): () => void {
  let known: number | undefined;
  let heard = '';
  /** Where the playhead was last, since a new engine begins at the song's start. */
  let place = 0;
  const take = (loopTicks: [number, number] | null, metronome: boolean) => {
    const state = JSON.stringify([loopTicks, metronome]);
    if (known !== project.reconnects || state === heard) return;
    heard = state;
    if (telling > 0) return;
    useArrangeView.setState({ metronome, loopOn: loopTicks !== null, ...(loopTicks && { loop: loopTicks }) });
  };
  const begin = async () => {
    const { status, reconnects } = project;
    if (status !== 'ready' || known === reconnects) return;
    const isFirst = known === undefined;
    known = reconnects;
    if (!isFirst) {
      const { loop, loopOn, metronome } = useArrangeView.getState();
      await setTransport(project, { loop, loopOn, metronome });
      if (place > 0 && currentProject() === project) await seekToTick(place);
      return;
    }
    const state = await project.transportState().catch(() => null);
    if (state && currentProject() === project) take(state.loopTicks, state.metronome.on);
  };
  const follow = () => {
    const { latest } = project.playhead;
    if (latest && known === project.reconnects) place = project.playhead.read().tick;
    if (latest?.metronome !== undefined) take(latest.loopTicks, latest.metronome);
  };
  void begin();
  const ends = [project.onStatus(() => void begin()), project.playhead.subscribe(follow)];
  return () => {
    for (const end of ends) end();
  };
}
