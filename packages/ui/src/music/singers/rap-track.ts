/*
 * Tells whether a vocal track has a note in rap mode, going through its clips and notes again only
 * when the mirror's revision of the track has changed.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';

const known = new WeakMap<object, Map<string, { rev: number; rap: boolean }>>();

/** Whether somebody raps on this track. */
export function isRapTrack({ mirror }: Pick<ProjectClient, 'mirror'>, trackId: string): boolean {
  if (mirror.getRow('tracks', trackId)?.kind !== 'vocal') return false;
  const rev = mirror.trackRevision(trackId);
  const tracks = known.get(mirror) ?? new Map<string, { rev: number; rap: boolean }>();
  known.set(mirror, tracks);
  const last = tracks.get(trackId);
  // A stored false counts too, so tracks without rap aren't searched again either.
  if (last?.rev === rev) return last.rap;
  const speaks = (clip: string) =>
    [...mirror.noteIdsOfClip(clip)].some((note) => mirror.getRow('notes', note)?.vocalMode === 'rap');
  const rap = [...mirror.clipIdsOfTrack(trackId)].some(speaks);
  tracks.set(trackId, { rev, rap });
  return rap;
}
