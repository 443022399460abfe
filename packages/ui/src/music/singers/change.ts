import { tx } from '@lumivane/core/i18n';
import type { Command, PrepareState, TrackRow } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { commitEdit } from '../edits/index.ts';
import { currentProject } from '../session/index.ts';
import { type InstalledVoicebank, type PendingSinger, useVoicebankList } from './voicebanks.ts';

const POLL_MS = 1000;
const LONGEST_MS = 15 * 60_000;
/** The engine stands still so often, and still plays an older version: then it has given up. */
const MOST_STALLS = 2;

let lastToken = 0;

const pendingOf = (trackId: string): PendingSinger | undefined => useVoicebankList.getState().pending[trackId];

function setPending(trackId: string, next: PendingSinger | undefined): void {
  useVoicebankList.setState(({ pending: { [trackId]: _, ...others } }) => ({
    pending: next ? { ...others, [trackId]: next } : others,
  }));
}

interface LiveVersion {
  live?: number;
  prep?: PrepareState;
  err?: string;
}

/** What the engine plays now, and how far it is with what comes next. */
export async function readLiveVersion(): Promise<LiveVersion> {
  const project = currentProject();
  if (!project) return {};
  const heard = project.playhead.latest?.version;
  const state = await project.transportState().catch(() => undefined);
  const live = heard ?? state?.version;
  const err = state?.stats.lastError;
  return { ...(live !== undefined && { live }), ...(state && { prep: state.prepare }), ...(err && { err }) };
}

/** Follows the engine while it sings a track anew, until that is heard. */
export function watchVoicebankSynth(trackId: string, tok: number): void {
  const started = Date.now();
  let stalls = 0;
  let isAsking = false;
  const timer = setInterval(async () => {
    if (isAsking) return;
    isAsking = true;
    const pending = pendingOf(trackId);
    const isOurs = pending?.tok === tok;
    const { live, prep, err } = isOurs ? await readLiveVersion() : {};
    isAsking = false;
    const version = pending?.version ?? 0;
    const isBehind = live !== undefined && live < version;
    stalls = prep && !prep.building && isBehind && !isSinging(prep, trackId) ? stalls + 1 : 0;
    if (isOurs && isBehind && stalls < MOST_STALLS && Date.now() - started < LONGEST_MS) {
      const { done, total } = prep?.tracks.find(({ track }) => track === trackId) ?? {};
      if (total && (done !== pending.done || total !== pending.total) && pendingOf(trackId)?.tok === tok)
        setPending(trackId, { ...pending, done, total });
      return;
    }
    clearInterval(timer);
    if (pendingOf(trackId)?.tok !== tok) return;
    setPending(trackId, undefined);
    if (stalls >= MOST_STALLS && err) useAppStore.getState().showToast(err);
  }, POLL_MS);
}

/** Voices are sung while the rest plays, so the engine isn't building then. */
const isSinging = ({ tracks }: PrepareState, trackId: string) =>
  tracks.some(({ track, done, total }) => track === trackId && done < total);

/** Gives a track another singer. True once the edit is made; how far the engine is with it stands in `pending`. */
export async function changeVoicebank(
  { id }: Pick<TrackRow, 'id'>,
  command: Command,
  bank: InstalledVoicebank,
): Promise<boolean> {
  const tok = ++lastToken;
  setPending(id, { tok, phase: 'commit', bank });
  const edited = await commitEdit([command], tx('换音源'));
  if (pendingOf(id)?.tok !== tok) return edited !== false;
  if (!edited) {
    setPending(id, undefined);
    return false;
  }
  const { live } = await readLiveVersion();
  if (pendingOf(id)?.tok !== tok) return true;
  if (live === undefined || live >= edited.version) {
    setPending(id, undefined);
    return true;
  }
  setPending(id, { tok, phase: 'synth', bank, version: edited.version });
  watchVoicebankSynth(id, tok);
  return true;
}
