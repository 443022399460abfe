/*
 * Does the work behind the list of loops: folders, previews, placing and the text of a row. A
 * preview is rendered by a project tool and then played in one shared audio element; the counter
 * `previews` tells a call after each wait whether a later preview or a stop has overtaken it.
 * `dragLoop` and `placeLoopAt` settle the track and leave the rest to `placeLoop`, which selects
 * the new clip.
 */
import { tx } from '@lumivane/core/i18n';
import type { AudioClipRow, Loop, MusicToolReplies } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { dragToLanes } from '../panels/index.ts';
import { currentProject, runProjectTool, useMusicSession } from '../session/index.ts';
import { noteTempi, useArrangeView, useDeliverView } from '../state/index.ts';

/** Folders with samples that the user has added to the list, on this device. */
export const loopFolders = preference<readonly string[]>('music-loop-folders', [], (stored) =>
  Array.isArray(stored) ? stored.filter((path) => typeof path === 'string') : undefined,
);

/**
 * A path that is already listed changes nothing; otherwise a new array is stored and the old one
 * is left untouched.
 */
export function addLoopFolder(path: string): void {
  const folders = loopFolders.get();
  if (!folders.includes(path)) loopFolders.set([...folders, path]);
}

let audio: HTMLAudioElement | undefined;
let previews = 0;

export function stopLoopPreview(): void {
  // Makes a preview that is still waiting for its sound give up.
  previews++;
  audio?.pause();
  useDeliverView.setState({ previewing: null });
}

/** Plays a loop at the song's tempo; asked for again, it stops. */
export async function previewLoop({ id, path }: Loop): Promise<void> {
  // Has to be read before the stop, which clears it; the next check needs it to tell a second
  // press on the same loop.
  const before = useDeliverView.getState().previewing;
  stopLoopPreview();
  if (before?.id === id) return;
  // With the counter at 4, the stop makes it 5 and this preview gets 6; any later stop or preview
  // moves it on, and the checks below fail.
  const preview = ++previews;
  useDeliverView.setState({ previewing: { id, state: 'rendering' } });
  const reply = await runProjectTool('tessik_preview_loop', id.includes(':') ? { id } : { path });
  if (preview !== previews) return;
  const deliver = useAppStore.getState().platform?.music?.deliver;
  // A missing platform and a failed request both end without an address, which clears the state
  // below.
  const address = reply?.previewPath && (await deliver?.loopPreviewUrl(reply.previewPath).catch(() => undefined));
  // Asked again because there was another wait; else an old loop could start over a newer one.
  if (preview !== previews) return;
  if (!address) {
    useDeliverView.setState({ previewing: null });
    return;
  }
  audio ??= new Audio();
  const { status } = useMusicSession.getState();
  // A muted element still plays to its end, so the state goes through the same steps.
  audio.muted = status?.nullAudio === true || status?.readOnly === true;
  const end = () => {
    // The element is shared, so a late event of an older preview must not stop the current one.
    if (preview === previews) stopLoopPreview();
  };
  audio.onended = end;
  audio.onerror = end;
  audio.src = address;
  useDeliverView.setState({ previewing: { id, state: 'playing' } });
  await audio.play().catch(end);
}

/**
 * Without `trackId` the sound goes onto a new track.
 */
export interface LoopTarget {
  startBar: number;
  trackId?: string;
}

/** Puts a sound on a track, or on a new one, and selects it. */
export async function placeLoop(
  path: string,
  { startBar, trackId }: LoopTarget,
): Promise<MusicToolReplies['tessik_set_loop_mode'] | null> {
  // Bars are whole and start at 1: 2.6 is sent as 3, and 0.3 as 1.
  const reply = await runProjectTool('tessik_set_loop_mode', {
    path,
    startBar: Math.max(1, Math.round(startBar)),
    ...(trackId !== undefined && { trackId }),
  });
  const clipId = reply?.audioClipId;
  // No clip came of it, so the selection stays.
  if (!reply || !clipId) return null;
  const candidates = reply.analysis?.tempoCandidates ?? [];
  if (candidates.length > 0) noteTempi(clipId, candidates);
  useArrangeView.setState({ selTrack: reply.trackId, selClips: new Set([clipId]) });
  return reply;
}

const isAudioTrack = (trackId: string | null) =>
  trackId !== null && currentProject()?.mirror.getRow('tracks', trackId)?.kind === 'audio';

export function dragLoop(event: PointerEvent, path: string, name: string): void {
  dragToLanes(event, {
    name,
    // Null refuses a track that holds no audio; other targets pass unchanged.
    landing: (target) => (target?.kind === 'track' && !isAudioTrack(target.trackId) ? null : target),
    drop: (target, startBar) =>
      void placeLoop(path, { startBar, ...(target.kind === 'track' && { trackId: target.trackId }) }),
  });
}

/** Onto the selected audio track, else onto a new one. */
export function placeLoopAt(path: string, startBar: number): Promise<MusicToolReplies['tessik_set_loop_mode'] | null> {
  const { selTrack } = useArrangeView.getState();
  return placeLoop(path, { startBar, ...(selTrack !== null && isAudioTrack(selTrack) && { trackId: selTrack }) });
}

/** What a row says of a loop; `target` is the tempo to which it would be bent. */
export function loopDetails({ bpm, key, kind, bars, percussive }: Omit<Loop, 'origin'>, target?: number): string {
  // Both tempos are rounded before they are compared: 92.4 with a target of 92 reads "92 BPM",
  // with 120 "92 → 120". A loop without a tempo shows none, whatever the target.
  const own = bpm === undefined ? undefined : Math.round(bpm);
  const wanted = target === undefined ? own : Math.round(target);
  const tempo = own === undefined ? undefined : own === wanted ? `${own} BPM` : `${own} → ${wanted}`;
  // At most two decimals: 2.3333 becomes 2.33.
  const length = bars === undefined ? undefined : tx('{n} 小节', { n: Math.round(bars * 100) / 100 });
  return [tempo, key, kind === 'oneshot' ? tx('单发') : length, percussive ? tx('打击') : undefined]
    .filter(Boolean)
    .join(' · ');
}

/** Changes how a clip follows the song's tempo. */
export const setLoopMode = ({ id }: AudioClipRow, change: { followTempo: boolean; sourceBpm?: number }) =>
  runProjectTool('tessik_set_loop_mode', { audioClipId: id, ...change });
