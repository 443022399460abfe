/*
 * Takes sound files dragged from the desktop over the arrangement and turns them into audio clips.
 * While they hover, the place where they would land is marked; the drop works out that place again
 * and then measures the files in turn, as each clip after the first starts where the one before it
 * lets it. The commands gather in one list and go out as a single edit, unless a length can only
 * be read from a clip that exists already: then the list so far is committed early.
 */
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { barAt, barStartTick, type Command } from '@lumivane/core/music';
import type { DragEvent } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { canEditProject, capability, tryProjectTool } from '../../session/index.ts';
import { currentArrangement, type DropTarget, noteTempi, useArrangeView } from '../../state/index.ts';
import { editing, soundEnd } from '../clips/selection.ts';

/**
 * Goes by the ending of the name alone, in upper or lower case: "Take.WAV" and "a.aif" pass,
 * "a.wav.zip" doesn't.
 */
const AUDIO = /\.(wav|wave|aiff?|flac|mp3|ogg|oga|opus|m4a|aac)$/i;
const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

/** An audio track takes the sound itself; for any other one it gets a new track. */
function landing(target: DropTarget | null): DropTarget | null {
  // Null and targets of other kinds pass unchanged. A track stays the target only if the mirror
  // has it as audio, so with no song at hand the answer is a new track.
  if (target?.kind !== 'track') return target;
  return editing()?.mirror.getRow('tracks', target.trackId)?.kind === 'audio' ? target : { kind: 'new' };
}

export function onFilesOver(event: DragEvent): void {
  if (!carriesFiles(event)) return;
  // Without this the browser refuses the drop, and no drop event would follow.
  event.preventDefault();
  event.stopPropagation();
  const lanes = currentArrangement();
  const target = canEditProject() ? landing(lanes?.dropAt(event.clientX, event.clientY) ?? null) : null;
  event.dataTransfer.dropEffect = target ? 'copy' : 'none';
  lanes?.setDropTarget(target);
}

/** Seconds of a sound file, as far as the page can tell. */
function durationOf(file: File): Promise<number | null> {
  return new Promise((resolve) => {
    const address = URL.createObjectURL(file);
    const audio = new Audio();
    // The events and the timeout all end here. The timer is cleared and the object URL given back,
    // whichever comes first.
    const end = (seconds: number | null) => {
      clearTimeout(timer);
      audio.removeAttribute('src');
      URL.revokeObjectURL(address);
      resolve(seconds);
    };
    const timer = setTimeout(() => end(null), 3000);
    audio.preload = 'metadata';
    // A stream without a known length reports Infinity, which counts as unknown here.
    audio.onloadedmetadata = () => end(Number.isFinite(audio.duration) ? audio.duration : null);
    audio.onerror = () => end(null);
    audio.src = address;
  });
}

interface Heard {
  seconds: number | null;
  loopMode?: { sourceBpm: number; followTempo: true };
  /** What its tempo may be as well, as half or double. */
  tempi?: { bpm: number }[];
}

/** Longer sounds are recordings, whatever beat they have. */
const LONGEST_LOOP = 60;

/** Only what the engine hears as a loop follows the song's tempo; a take or a whole song keeps its own. */
async function hear(file: File, path: string): Promise<Heard> {
  const seconds = await durationOf(file);
  // An unknown length counts as 0, so a file that the page can't read still goes to the engine.
  // One of 60 seconds goes too, one of 61 doesn't.
  if ((seconds ?? 0) > LONGEST_LOOP || !capability('loops')) return { seconds };
  const answer = await tryProjectTool('tessik_analyze_loop', {
    path,
  });
  if (!answer?.ok) return { seconds };
  // The length from the engine wins over the page's; without one, the page's stays, which may be
  // null.
  const { kind, bpm, seconds: exact = seconds, tempoCandidates: tempi = [] } = answer.r;
  return { seconds: exact, ...(kind === 'loop' && bpm && { loopMode: { sourceBpm: bpm, followTempo: true }, tempi }) };
}

/** Places sound files from the desktop, one after the other, each at its own speed. */
export async function dropAudioFiles(event: DragEvent): Promise<void> {
  if (!carriesFiles(event)) return;
  event.preventDefault();
  event.stopPropagation();
  const lanes = currentArrangement();
  const target = landing(lanes?.dropAt(event.clientX, event.clientY) ?? null);
  lanes?.setDropTarget(null);
  if (!lanes || !target || !canEditProject()) return;
  const startBar = lanes.barAtPage(event.clientX);
  const { library } = useAppStore.getState().platform?.music ?? {};
  // The files are taken out before the first await, because the browser empties the transfer once
  // the handler has returned. Only the last ending is cut off: "kick.01.wav" becomes "kick.01".
  const files = [...event.dataTransfer.files].flatMap((file) => {
    const path = AUDIO.test(file.name) ? library?.pathFor(file) : null;
    return path ? [{ file, path, name: file.name.replace(/\.[^.]+$/, '') }] : [];
  });
  const song = editing();
  if (!song) return;
  if (files.length === 0) {
    useAppStore.getState().showToast(tx('这里只能放音频文件'));
    return;
  }

  const { map } = song;
  const label = tx('放入音频');
  const trackId = target.kind === 'track' ? target.trackId : newId();
  const ids: string[] = [];
  let commands: Command[] =
    target.kind === 'new' ? [{ cmd: 'addTrack', track: { id: trackId, name: files[0].name, kind: 'audio' } }] : [];
  let startTick = barStartTick(map, startBar);
  for (const [index, { file, path }] of files.entries()) {
    const id = newId();
    ids.push(id);
    const { loopMode, tempi, ...heard } = await hear(file, path);
    if (tempi) noteTempi(id, tempi);
    commands.push({ cmd: 'addAudioClip', trackId, startTick, path, id, ...(loopMode && { loopMode }) });
    // Nothing follows the last file, so its length isn't needed and forces no early commit.
    if (index === files.length - 1) break;
    let { seconds } = heard;
    if (seconds === null) {
      // Only the engine can read it: what follows must wait for its length.
      if (!(await commitEdit(commands, label))) return;
      // Starts afresh, or the track and the clips just committed would be sent a second time.
      commands = [];
      const clip = song.mirror.getRow('audioClips', id);
      seconds = clip ? clip.lengthSamples / clip.source.sampleRate : 0;
    }
    // The same rate goes into the length and the source, so that their quotient is the seconds
    // again: 2 seconds make 96,000 samples.
    const sampleRate = 48_000;
    const sound = { startTick, lengthSamples: seconds * sampleRate, source: { path, sampleRate }, loopMode };
    const { bar, tickInBar } = barAt(map, Math.round(soundEnd(song, sound)));
    // The next clip starts on a bar line: an end inside bar 4 leads to bar 5, an end right on the
    // line of bar 5 stays there.
    startTick = barStartTick(map, tickInBar > 0 ? bar + 1 : bar);
  }
  if (!(await commitEdit(commands, label))) return;
  useArrangeView.setState({ selTrack: trackId, selClips: new Set(ids), focus: 'tracks', inHand: 'clips' });
}
