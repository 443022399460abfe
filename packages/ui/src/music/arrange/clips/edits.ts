/*
 * Turns what the user does to clips into engine commands. An edit takes the open song from ready,
 * splits the ids into note clips and audio clips with clipsOf, builds one list of commands and
 * hands it to commitEdit as a single commit. Note clips are counted in whole bars and audio clips
 * in ticks, which is why most edits have two branches. Functions that return a boolean say whether
 * an edit was sent, not whether the engine took it; those that return a promise wait for the
 * outcome. The selection in useArrangeView is read here and also changed, so that it points at
 * clips that remain or are new.
 */
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type AudioClipRow, barStartTick, type ClipRow, type Command } from '@lumivane/core/music';
import { useAppStore } from '../../../frame/app/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { mayEditProject } from '../../session/index.ts';
import { useArrangeView } from '../../state/index.ts';
import { type BarRange, overlaps } from './ranges.ts';
import { clipsOf, type Editing, editing, soundEnd } from './selection.ts';

const toast = (text: string) => useAppStore.getState().showToast(text);
/**
 * The way in for edits: null when editing is not allowed or no song is open. cutTick and mergeable
 * call editing directly, as they only answer questions.
 */
const ready = (): Editing | null => (mayEditProject() ? editing() : null);
const idsOf = (rows: readonly { id: string }[]) => rows.map(({ id }) => id);
/**
 * An empty list gives Infinity here and -Infinity in most, so a result may be used only where the
 * list is known to have entries.
 */
const least = (values: readonly number[]) => values.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY);
const most = (values: readonly number[]) => values.reduce((a, b) => Math.max(a, b), Number.NEGATIVE_INFINITY);

export interface MoveRequest {
  /** For clips with notes. */
  deltaBars: number;
  /** For audio clips. */
  dTicks: number;
  /**
   * Left out, each clip stays on its own track. When given, the request counts as a move even with
   * a shift of zero.
   */
  toTrackId?: string;
  /**
   * Leaves the originals in place and makes new clips at the shifted position.
   */
  copy: boolean;
}

/** Audio clips move by one shift: the earliest of them stops all at the song's start. Gives the ids of copies. */
export async function moveSelectedClips(
  selection: Iterable<string>,
  { deltaBars, dTicks, toTrackId, copy }: MoveRequest,
): Promise<string[]> {
  const song = ready();
  if (!song) return [];
  const { midi, audio } = clipsOf(song.mirror, selection);
  const target = toTrackId === undefined ? {} : { toTrackId };
  const commands: Command[] = [];
  // A shift of zero on the same track sends nothing, so dropping a clip where it was makes no
  // edit.
  if (midi.length > 0 && (deltaBars !== 0 || toTrackId !== undefined))
    commands.push({ cmd: copy ? 'duplicateClips' : 'moveClips', clipIds: idsOf(midi), deltaBars, ...target });
  if (audio.length > 0 && (dTicks !== 0 || toTrackId !== undefined)) {
    // The lower bound is minus the earliest start: with starts at 7680 and 11520 and a shift of
    // -34560 it gives -7680, and the first clip lands on tick 0. Clamping each clip by itself
    // would push them together.
    const shift = Math.max(Math.round(dTicks), -least(audio.map((clip) => clip.startTick)));
    // Copies share one command with a relative shift. A move needs one command for each clip, with
    // its new absolute start.
    if (copy) commands.push({ cmd: 'duplicateAudioClips', audioClipIds: idsOf(audio), deltaTicks: shift, ...target });
    else
      for (const clip of audio)
        commands.push({
          cmd: 'updateAudioClip',
          audioClipId: clip.id,
          startTick: clip.startTick + shift,
          ...(toTrackId !== undefined && { trackId: toTrackId }),
        });
  }
  if (commands.length === 0) return [];
  const done = await commitEdit(commands, copy ? tx('复制片段') : tx('移动片段'));
  // An edit that did not go through gives no ids, and leaves the selected track as it was.
  if (!done) return [];
  if (toTrackId !== undefined) useArrangeView.setState({ selTrack: toTrackId });
  // Only rows of the two clip tables count, because repeatSelection puts these ids into the
  // selection.
  return idsOf(done.created.filter(({ table }) => table === 'clips' || table === 'audioClips'));
}

/** The bar line within a clip that is nearest to a tick. */
function barLineWithin({ map }: Pick<Editing, 'map'>, { startBar, endBar }: BarRange, tick: number): number | null {
  const start = barStartTick(map, startBar);
  // The end is exclusive: a tick on the line after the last bar belongs to what follows.
  if (tick < start || tick >= barStartTick(map, endBar + 1)) return null;
  let nearest = startBar;
  // Goes one past the last bar so that the right edge can win too. In bars 3 and 4 of 3840 ticks,
  // tick 14000 is nearest to the edge at 15360, so there is no cut instead of one at 11520. On a
  // tie the earlier line stays.
  for (let bar = startBar; bar <= endBar + 1; bar++)
    if (Math.abs(barStartTick(map, bar) - tick) < Math.abs(barStartTick(map, nearest) - tick)) nearest = bar;
  // The result is the first bar of the right part. Either edge would leave a part without bars, so
  // a clip of one bar has no line to cut at.
  return nearest > startBar && nearest <= endBar ? nearest : null;
}

/** A tick strictly inside of an audio clip. */
function soundCut(song: Editing, clip: AudioClipRow, tick: number): number | null {
  // Rounded before the comparison, so that a tick just inside an edge cannot be rounded onto it
  // and give an empty part.
  const at = Math.round(tick);
  return at > clip.startTick && at < soundEnd(song, clip) ? at : null;
}

/** Where a clip would be cut for a tick; for clips with notes that is a bar line. */
export function cutTick(clipId: string, tick: number): number | null {
  const song = editing();
  const clip = song?.mirror.getRow('clips', clipId);
  if (!song) return null;
  if (clip) {
    // The same choice as in splitCommand, so the cut that is shown is the one that is made.
    const bar = barLineWithin(song, clip, tick);
    return bar === null ? null : barStartTick(song.map, bar);
  }
  const sound = song.mirror.getRow('audioClips', clipId);
  return sound ? soundCut(song, sound, tick) : null;
}

/**
 * Null when the clip is gone or the tick allows no cut. Notes are split by bar number, sound by
 * tick.
 */
function splitCommand(song: Editing, clipId: string, tick: number): Command | null {
  const clip = song.mirror.getRow('clips', clipId);
  if (clip) {
    const atBar = barLineWithin(song, clip, tick);
    return atBar === null ? null : { cmd: 'splitClip', clipId, atBar };
  }
  const sound = song.mirror.getRow('audioClips', clipId);
  const atTick = sound ? soundCut(song, sound, tick) : null;
  return atTick === null ? null : { cmd: 'splitAudioClip', audioClipId: clipId, atTick };
}

export function splitClipAt(clipId: string, tick: number): boolean {
  const song = ready();
  const command = song && splitCommand(song, clipId, tick);
  if (!command) return false;
  void commitEdit([command], tx('分割片段'));
  return true;
}

/** Cuts all selected clips that lie under a tick. */
export function splitSelectedAt(tick: number): boolean {
  const song = ready();
  if (!song) return false;
  const { midi, audio } = clipsOf(song.mirror, useArrangeView.getState().selClips);
  // Kept apart from the cuts because a clip can lie under the tick and still have no usable bar
  // line. That case gets a message; a tick beside the clips does not.
  const under = midi.filter(
    ({ startBar, endBar }) => tick >= barStartTick(song.map, startBar) && tick < barStartTick(song.map, endBar + 1),
  );
  // The empty array drops clips without a cut from the list, so the others are still split.
  const cuts = under.flatMap((clip) => splitCommand(song, clip.id, tick) ?? []);
  const commands = [...cuts, ...audio.flatMap((clip) => splitCommand(song, clip.id, tick) ?? [])];
  if (commands.length > 0) {
    void commitEdit(commands, tx('分割片段'));
    return true;
  }
  if (under.length > 0) toast(tx('切不了：最近的小节线在片段边上'));
  return false;
}

export function deleteClipIds(ids: Iterable<string>): boolean {
  const song = ready();
  if (!song) return false;
  const { midi, audio } = clipsOf(song.mirror, ids);
  const commands: Command[] = [
    ...(midi.length > 0 ? [{ cmd: 'deleteClips' as const, clipIds: idsOf(midi) }] : []),
    ...(audio.length > 0 ? [{ cmd: 'deleteAudioClips' as const, audioClipIds: idsOf(audio) }] : []),
  ];
  if (commands.length === 0) return false;
  // The deleted ids leave the selection at once, without waiting for the engine. Other selected
  // clips stay selected.
  const gone = new Set([...idsOf(midi), ...idsOf(audio)]);
  useArrangeView.setState(({ selClips }) => ({ selClips: new Set([...selClips].filter((id) => !gone.has(id))) }));
  void commitEdit(commands, tx('删除片段'));
  return true;
}

/** Whether clips would land on others after a shift by some bars. */
export function wouldOverlap(
  { mirror }: Pick<Editing, 'mirror'>,
  clips: readonly ClipRow[],
  deltaBars: number,
  { toTrackId, copy }: Pick<MoveRequest, 'toTrackId' | 'copy'>,
): boolean {
  // When clips move, their old places become free and must not count. Bars 3 and 4 may move on by
  // one bar, but a copy with the same shift would meet its original in bar 4.
  const moving = new Set(idsOf(clips));
  const moved = clips.map(({ id, trackId, startBar, endBar }) => ({
    id,
    trackId: toTrackId ?? trackId,
    startBar: startBar + deltaBars,
    endBar: endBar + deltaBars,
  }));
  // The moved clips are also compared with each other, each pair once. They can meet when clips
  // from several tracks go to one target track.
  return moved.some(
    (clip, index) =>
      moved.some((other, at) => at > index && other.trackId === clip.trackId && overlaps(other, clip)) ||
      mirror.clipIdsOfTrack(clip.trackId).some((id) => {
        const other = copy || !moving.has(id) ? mirror.getRow('clips', id) : undefined;
        return other !== undefined && overlaps(other, clip);
      }),
  );
}

/**
 * The last repeat that was started, for as long as it runs. Later ones queue up behind it.
 */
let repeating: Promise<unknown> | null = null;

/** Copies the selection right behind itself, and selects the copies: the next time goes on after them. */
export function repeatSelection(): boolean {
  // A waiting repeat reads the selection only when its turn comes, and by then it holds the copies
  // of the one before. It counts as started here, even if it later finds no room; without a queue,
  // a refusal is known at once and gives false.
  const repeat = repeating ? repeating.then(repeatOnce) : repeatOnce();
  if (!repeat) return false;
  repeating = repeat;
  void repeat.then(() => {
    // Cleared only by the last in the queue. If an earlier one did it, a new call would run beside
    // the one still waiting.
    if (repeating === repeat) repeating = null;
  });
  return true;
}

/** Notes and sound keep their distance: both move by whole bars. */
function repeatOnce(): Promise<void> | null {
  const song = ready();
  if (!song) return null;
  const selected = useArrangeView.getState().selClips;
  const { midi, audio } = clipsOf(song.mirror, selected);
  if (midi.length === 0 && audio.length === 0) return null;
  // Without audio clips this and the next value are infinite. That does no harm, since the tick
  // shift is then not used for anything.
  const first = least(audio.map((clip) => clip.startTick));
  const end = most(audio.map((clip) => soundEnd(song, clip)));
  let deltaBars = 0;
  let dTicks = end - first;
  if (midi.length > 0) {
    const startBar = least(midi.map((clip) => clip.startBar));
    // Both ends belong to the clips, hence the 1: bars 3 to 4 repeat two bars on.
    deltaBars = most(midi.map((clip) => clip.endBar)) - startBar + 1;
    if (audio.length > 0) {
      const from = barStartTick(song.map, startBar);
      // Measured on the bar map after each step, so the length of every bar passed is counted as
      // it is.
      const distance = () => barStartTick(song.map, startBar + deltaBars) - from;
      // The span from the earliest start to the latest end of notes and sound together. Notes from
      // tick 7680 to 15360 with a sound up to 16000 span 8320 ticks; two bars of 3840 are too
      // short, so the loop goes to three. The end is rounded so that a fraction of a tick past a
      // bar line does not cost another bar.
      const whole = Math.max(Math.round(end), from + distance()) - Math.min(first, from);
      while (distance() < whole) deltaBars++;
      dTicks = distance();
    }
    // Only notes are checked; a repeated sound may come to lie over another one.
    if (wouldOverlap(song, midi, deltaBars, { copy: true })) {
      toast(tx('后面放不下，会压到别的片段'));
      return null;
    }
  }
  return moveSelectedClips(selected, { deltaBars, dTicks, copy: true }).then((copies) => {
    // If nothing was copied, the old selection stays and the repeat can be tried again.
    if (copies.length > 0) useArrangeView.setState({ selClips: new Set(copies) });
  });
}

/** Makes an empty clip and selects it. */
export async function newClip(trackId: string, { startBar, endBar }: BarRange): Promise<void> {
  if (!mayEditProject()) return;
  // The id is chosen here, so the new clip can be selected without looking for it in the answer.
  const clipId = newId();
  const done = await commitEdit([{ cmd: 'writeBarClip', trackId, startBar, endBar, clipId }], tx('新建片段'));
  if (done) useArrangeView.setState({ selTrack: trackId, selClips: new Set([clipId]) });
}

/** Clips of one track without another one between them. */
export function mergeable(selection: Iterable<string>): ClipRow[] | null {
  const song = editing();
  if (!song) return null;
  const { midi, audio } = clipsOf(song.mirror, selection);
  // Sorts midi itself, a fresh array from clipsOf. The returned list is therefore in song order,
  // and mergeSelected relies on its first entry being the leftmost clip.
  const [first, ...others] = midi.sort((a, b) => a.startBar - b.startBar);
  // Fewer than two note clips leave others empty. This also covers an empty list, where first is
  // undefined.
  if (audio.length > 0 || others.length === 0 || others.some((clip) => clip.trackId !== first.trackId)) return null;
  const within = { startBar: first.startBar, endBar: most(midi.map((clip) => clip.endBar)) };
  const chosen = new Set(idsOf(midi));
  // Looks for unselected clips of the track anywhere in the whole span. A row that is missing
  // counts as bar 0, which lies before the first bar and so overlaps nothing.
  const between = song.mirror
    .clipIdsOfTrack(first.trackId)
    .some((id) => !chosen.has(id) && overlaps(song.mirror.getRow('clips', id) ?? { startBar: 0, endBar: 0 }, within));
  return between ? null : midi;
}

export function mergeSelected(): boolean {
  const clips = mayEditProject() ? mergeable(useArrangeView.getState().selClips) : null;
  if (!clips) return false;
  // The merged clip keeps the id of the first one, so the selection can be set before the edit is
  // done.
  useArrangeView.setState({ selClips: new Set([clips[0].id]) });
  void commitEdit([{ cmd: 'mergeClips', clipIds: idsOf(clips) }], tx('合并片段'));
  return true;
}

/** Joins a clip with the one to its right; of sound only what was one recording before. */
export function joinRight(clipId: string): boolean {
  const song = ready();
  if (!song) return false;
  const { mirror } = song;
  const clip = mirror.getRow('clips', clipId);
  if (clip) {
    // The nearest clip that starts after this one ends; bars left empty between them do not
    // matter.
    const right = mirror
      .clipIdsOfTrack(clip.trackId)
      .flatMap((id) => mirror.getRow('clips', id) ?? [])
      .filter(({ startBar }) => startBar > clip.endBar)
      .sort((a, b) => a.startBar - b.startBar)[0];
    if (right) void commitEdit([{ cmd: 'mergeClips', clipIds: [clipId, right.id] }], tx('合并片段'));
    return right !== undefined;
  }
  const sound = mirror.getRow('audioClips', clipId);
  // The other clip must go on in the same file at the very sample where this one stops, and lie
  // right behind it. Starts are whole ticks while ends are worked out from samples, so the two may
  // differ by a little under 2 ticks.
  const follows = (other: AudioClipRow) =>
    sound !== undefined &&
    other.trackId === sound.trackId &&
    other.source.path === sound.source.path &&
    other.offsetSamples === sound.offsetSamples + sound.lengthSamples &&
    Math.abs(other.startTick - soundEnd(song, sound)) < 2;
  const rest = mirror.list('audioClips').find(follows);
  if (!sound || !rest) return false;
  // Undoes a split: parts of 57 600 and 62 400 samples give one clip of 120 000. Its start and
  // offset stay as they are.
  const lengthSamples = sound.lengthSamples + rest.lengthSamples;
  const commands: Command[] = [
    { cmd: 'deleteAudioClips', audioClipIds: [rest.id] },
    { cmd: 'updateAudioClip', audioClipId: clipId, lengthSamples },
  ];
  void commitEdit(commands, tx('合并片段'));
  return true;
}
