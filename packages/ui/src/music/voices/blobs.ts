import { tx } from '@lumivane/core/i18n';
import { type AudioClipRow, pitchName, pitchOfName, type TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { keyReleased } from '../keys/index.ts';
import { canRunMusicTools, reportMusicError, runProjectTool } from '../session/index.ts';
import { type BlobView, clamp, type SungBlob, useArrangeView, useVocalEditor } from '../state/index.ts';
import { readIssues, tellIssues } from './issues.ts';
import { fieldsOf, listOf, numberOf, textOf } from './reading.ts';

const { getState: get, setState: set } = useVocalEditor;

type Song = Pick<ProjectClient, 'mirror'>;

export interface BlobTarget {
  track: TrackRow;
  /** None for a sung track, or while a track holds no recording. */
  clip: AudioClipRow | null;
  clips: readonly AudioClipRow[];
}

/** The recording whose notes are edited: of the selected track. */
export function blobTarget({ mirror }: Song): BlobTarget | null {
  const { selTrack, selClips } = useArrangeView.getState();
  const track = selTrack === null ? undefined : mirror.getRow('tracks', selTrack);
  if (track?.kind === 'vocal') return { track, clip: null, clips: [] };
  if (track?.kind !== 'audio') return null;
  const clips = mirror
    .list('audioClips')
    .filter(({ trackId }) => trackId === track.id)
    .sort((a, b) => a.startTick - b.startTick);
  const { blobClip } = get();
  const clip = clips.find(({ id }) => id === blobClip) ?? clips.find(({ id }) => selClips.has(id)) ?? clips[0];
  return { track, clip: clip ?? null, clips };
}

/** Another stretch or another file under the same clip has other notes. */
function keyOf(trackId: string, clip: AudioClipRow | null | undefined): string {
  const { id = '', source, offsetSamples, lengthSamples, comp } = clip ?? {};
  return [trackId, id, source?.path, offsetSamples, lengthSamples, comp?.length].join('|');
}

export const targetKey = ({ track, clip }: BlobTarget): string => keyOf(track.id, clip);

const pitches = (values: unknown): number[] =>
  Array.isArray(values) ? values.map((value) => numberOf(value) ?? Number.NaN) : [];

function readBlob(blob: Record<string, unknown>): SungBlob {
  const { kind, vibrato, note } = blob;
  return {
    id: textOf(blob.id),
    kind: kind === 'sibilant' || kind === 'unvoiced' ? kind : 'note',
    t0: numberOf(blob.startSeconds) ?? 0,
    t1: numberOf(blob.endSeconds) ?? 0,
    center: numberOf(blob.centerCents),
    note: typeof note === 'string' ? note : undefined,
    drift: numberOf(blob.driftRangeCents),
    vibrato: typeof vibrato === 'object' && vibrato !== null ? fieldsOf(vibrato) : undefined,
    sibilant: Boolean(blob.sibilant),
    levelDb: numberOf(blob.levelDb) ?? 0,
  };
}

export function readBlobView(reply: unknown): BlobView {
  const { trackId, audioClipId, version, issues, ...others } = fieldsOf(reply);
  const view = fieldsOf(others.view);
  const surgery = view.surgery ?? others.surgery;
  return {
    trackId: textOf(trackId),
    clipId: typeof audioClipId === 'string' ? audioClipId : null,
    sampleRate: numberOf(view.sampleRate) ?? 48_000,
    lengthSeconds: numberOf(view.lengthSeconds) ?? 0,
    step: numberOf(view.curveStepSeconds) ?? 0.01,
    pitch: pitches(view.pitchCents),
    edited: Array.isArray(view.editedPitchCents) ? pitches(view.editedPitchCents) : null,
    blobs: listOf(view.blobs).map(readBlob),
    surgery: surgery ? fieldsOf(surgery) : null,
    version: numberOf(version) ?? 0,
    codes: readIssues(issues).map(({ code }) => code),
  };
}

interface Reading {
  key: string;
  abort: AbortController;
  done: Promise<BlobView | null>;
}

let reading: Reading | null = null;

/** What the engine hears in the target; asks only when the target is another one, or when told to. */
export function loadBlobs(project: Song, force = false): Promise<BlobView | null> {
  const target = blobTarget(project);
  const { blobs, blobsKey } = get();
  const key = target ? targetKey(target) : '';
  if (target && !force && key === blobsKey) {
    if (blobs) return Promise.resolve(blobs);
    if (reading?.key === key) return reading.done;
  }
  reading?.abort.abort();
  reading = null;
  // Notes that stayed here would be taken for those of the new target, and edits would reach it.
  const isOther = key !== blobsKey && { blobs: null, blobSel: new Set<string>(), preview: null };
  set({ blobsKey: key, loading: target !== null, heard: 0, blobsError: null, ...isOther });
  if (!target) return Promise.resolve(null);
  const own: Reading = { key, abort: new AbortController(), done: Promise.resolve(null) };
  reading = own;
  own.done = read(target, own);
  return own.done;
}

async function read({ track, clip }: BlobTarget, own: Reading): Promise<BlobView | null> {
  const isNewest = () => reading === own && get().blobsKey === own.key;
  let error: string | null = null;
  const reply = await runProjectTool(
    'tessik_list_blobs',
    { trackId: track.id, every: 2, ...(clip && { audioClipId: clip.id }) },
    {
      quiet: true,
      signal: own.abort.signal,
      onProgress: ({ fraction }) => isNewest() && set({ heard: fraction }),
      onError: (message) => {
        error = message;
      },
    },
  );
  if (!isNewest()) return null;
  reading = null;
  if (!reply || reply.ok === false) {
    set({ loading: false, blobs: null, preview: null, blobsError: error ?? (reply ? tx('听不了这段录音') : null) });
    return null;
  }
  const blobs = readBlobView(reply);
  const ids = new Set(blobs.blobs.map(({ id }) => id));
  set(({ blobSel }) => ({ loading: false, blobs, preview: null, blobSel: blobSel.intersection(ids) }));
  return blobs;
}

export function cancelBlobs(): void {
  reading?.abort.abort();
  reading = null;
  set({ loading: false, blobsError: tx('已取消') });
}

/** Without more it only names a note, for what is asked of them all. */
export type BlobEdit = { id: string } & (
  | { centerCents: number }
  | { shiftCents: number }
  | { steady: number }
  | { glideMs: number }
  /** Cuts it in two there, in seconds of the analysed sound. */
  | { cutSeconds: number }
  /** Makes one note of it and the one before. */
  | { join: true }
  | { reset: true }
  | Record<never, never>
);

interface SurgeryOptions {
  /** How loud hisses are. */
  sibilanceDb?: number;
  /** Whether the notes, or all without any, keep their colour when they are moved. */
  resynth?: boolean;
}

/**
 * Changes notes of the recording that the key names, which is the one that shows unless told otherwise. Whether the
 * engine took it.
 */
export async function applySurgery(
  project: Song,
  blobEdits: readonly BlobEdit[],
  { sibilanceDb, resynth }: SurgeryOptions = {},
  key = get().blobsKey,
): Promise<boolean> {
  if (key === '' || (blobEdits.length === 0 && sibilanceDb === undefined && resynth === undefined)) return false;
  const [trackId, clipId] = key.split('|');
  const clip = clipId ? project.mirror.getRow('audioClips', clipId) : null;
  const isOther = clip === undefined || keyOf(trackId, clip) !== key;
  if (isOther || !canRunMusicTools()) {
    set({ preview: null });
    reportMusicError(isOther ? tx('这段录音刚刚变了，没有改') : tx('引擎还没准备好，没有改。等一会儿再试。'));
    return false;
  }
  const reply = await runProjectTool('tessik_surgery_vocal', {
    trackId,
    blobEdits,
    ...(clip && { audioClipId: clip.id }),
    ...(sibilanceDb !== undefined && { sibilanceDb }),
    ...(resynth !== undefined && { resynth }),
  });
  if (!reply) {
    set({ preview: null });
    return false;
  }
  tellIssues(reply, ['surgery.unknown_blobs', 'surgery.needs_vocoder', 'surgery.too_short', 'surgery.too_far']);
  if (get().blobsKey === key) void loadBlobs(project, true);
  return true;
}

/** Shifts that wait for the engine, by the key of their recording. */
const waiting = new Map<string, Map<string, number>>();
let isSending = false;

/** Moves notes up or down. What is asked for until the key is let go, or while the engine works, adds up to one step. */
export async function shiftBlobs(project: Song, ids: Iterable<string>, cents: number): Promise<void> {
  const { blobsKey } = get();
  const shifts = waiting.get(blobsKey) ?? new Map<string, number>();
  for (const id of ids) shifts.set(id, clamp((shifts.get(id) ?? 0) + cents, -2400, 2400));
  if (shifts.size === 0) return;
  waiting.set(blobsKey, shifts);
  set({
    preview: { ids: new Set(shifts.keys()), cents: Math.max(...shifts.values()) || Math.min(...shifts.values()) },
  });
  if (isSending) return;
  isSending = true;
  try {
    for (const [key, next] of waiting) {
      await keyReleased();
      waiting.delete(key);
      const edits = [...next].filter(([, shiftCents]) => shiftCents !== 0);
      await applySurgery(
        project,
        edits.map(([id, shiftCents]) => ({ id, shiftCents })),
        {},
        key,
      );
    }
  } finally {
    isSending = false;
  }
}

/** Where the notes are now, in cents: as heard, or where they were moved. */
export function currentCenters({ blobs, surgery }: Pick<BlobView, 'blobs' | 'surgery'>): Map<string, number> {
  const moved = new Map(listOf(surgery?.blobs).map(({ id, centerCents }) => [id, numberOf(centerCents)]));
  return new Map(
    blobs.flatMap(({ id, center }) => (center === undefined ? [] : [[id, moved.get(id) ?? center] as const])),
  );
}

/** A pitch in cents as people write it, such as `C4 +35`. */
export function pitchText(cents: number): string {
  const pitch = Math.round(cents / 100);
  const rest = Math.round(cents - pitch * 100);
  return `${pitchName(pitch)}${rest === 0 ? '' : ` ${rest > 0 ? '+' : '−'}${Math.abs(rest)}`}`;
}

export function centsOfText(text: string): number | undefined {
  const plain = text.replace(/\s/g, '').replace('♯', '#').replace('♭', 'b').replace('−', '-');
  const [, name = '', rest = '0'] = /^([a-g][#b]?-?\d)([+-]\d{1,3})?$/i.exec(plain) ?? [];
  const pitch = pitchOfName(name);
  return pitch === undefined ? undefined : clamp(pitch * 100 + Number(rest), 0, 12_700);
}

/** Where a dragged note lands: on a semitone, or exactly there when fine. */
export const landingCents = (cents: number, isFine: boolean): number =>
  clamp(isFine ? Math.round(cents) : Math.round(cents / 100) * 100, 0, 12_700);

/** What brings notes to a place that lies `cents` away. */
export function moveEdits(centers: ReadonlyMap<string, number>, ids: Iterable<string>, cents: number): BlobEdit[] {
  return [...ids].flatMap((id) => {
    const center = centers.get(id);
    return center === undefined ? [] : [{ id, centerCents: clamp(Math.round(center + cents), 0, 12_700) }];
  });
}
